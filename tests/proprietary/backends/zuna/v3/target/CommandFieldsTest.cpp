#include <gmock/gmock.h>

#include "host/soc/Soc.h"
#include "quiren/proprietary/zuna3/Commands.h"
#include "tests/support/FusingZunaNetwork.h"
#include "tests/support/ZunaLayers.h"
#include "tests/support/ZunaRun.h"

// Whether a wrong field would be noticed at all.

namespace quiren::zuna::V3_0 {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using qir::DataType;
using test::FusingZunaNetwork;
using test::ZunaGraph;
using FieldName = std::string;  // "CONV_CFG.dde_func"

// What only tells the accelerator how to schedule its work. A star stands for anything.
constexpr std::string_view kSchedule[] = {"*.*wait*",
                                          "*.*wakeup_*",
                                          "*.*wsbuf_consumer",
                                          "*.*buf_ctrl_mode",
                                          "*.*sbuf_mode",
                                          "CFG_FLOW.flow_id",
                                          "CFG_FLOW.tile_*",
                                          "CFG_FLOW.first_tile_*",
                                          "CFG_FLOW.step_*",
                                          "CFG_FLOW.pad_*",
                                          "CFG_FLOW.blk_walker_mode",
                                          "CFG_FLOW.dlf_*_reload",
                                          "CFLD_CFG.cfld_cnt_dist",
                                          "CFLD_CFG.oc",
                                          "CFLD_CFG.ewe_*",
                                          "SBLD_CFG.func",
                                          "SBLD_CFG.?h_en",
                                          "SBLD_CFG.sbld_bl_en",
                                          "SBLD_ACT*.blk_cfg",
                                          "CBLD_CFG.ae_src",
                                          "CBLD_CFG.cbld_dde_*",
                                          "CBLD_CFG.stride_*",
                                          "CBLD_CFG.fc_md",
                                          "CBLD_CFG.*_early_start_en",
                                          "CBLD_CFG.find_max_en",
                                          "CBLD_CFG.act_cb_shift",
                                          "CBLD_CFG.act?_start",
                                          "CBLD_CFG.cb_row_cnt",
                                          "CBLD_CFG.tile_ic",
                                          "CBLD_ACT.tile_ic_1",
                                          "CBLD_WT.wt?_start",
                                          "CBLD_WT.wt_oc",
                                          "CBLD_WT.wt_f_size",
                                          "CBLD_WT.conv_weight_mode",
                                          "CBLD_WT.it_mode",
                                          "CONV_CFG.dde_zero_skip_en",
                                          "CONV_CFG.dde_fc_mode",
                                          "CONV_CFG.dde_wt_compress",
                                          "CONV_CFG.dde_dynamic_wt_en",
                                          "CONV_CFG.dde_early_start_enable_*",
                                          "CONV_CFG.dde_blk_*",
                                          "CONV_CFG.dde_cb_*",
                                          "CONV_CFG.dde_tile_ic*",
                                          "CONV_CFG.dde_wt_cb_shift",
                                          "CONV_CFG.dde_dlf_cb_ring_last_pair",
                                          "CONV_CFG.dde_wt_psize",
                                          "CONV_CFG.conv_const_sram_shift",
                                          "CONV_CFG.conv_dynamic_wt_asymq8_en",
                                          "CONV_CFG.conv_acc_sat_en",
                                          "CONV_CFG.rqu_c_pitch_in_sb_blk",
                                          "EWE_CFG.broadcast_sb_hl_switch",
                                          "POOL_CFG.xy_broadcasting_en",
                                          "POOL_CFG.oblk_shape",
                                          "POOL_CFG.pool_fp16_*",
                                          "POOL_CFG.pad_value",
                                          "HSFL_CFG.*",
                                          "HSFL_R.*",
                                          "HSFL_B.*",
                                          "HSFL_M.*",
                                          "?BLD_?H.*",
                                          "STE_CFG.flow_end",
                                          "STE_CFG.act_addr_boundary*",
                                          "*.ring_*",
                                          "STE_RESHAPE.reshape_size_n"};

// Changes a bit on its way to the accelerator, until the next change or the end.
class ChangingEngine : public host::soc::Engine {
 public:
  ChangingEngine() { host::soc::SetEngine(kType, this); }
  ~ChangingEngine() override {
    Restore();
    host::soc::SetEngine(kType, nullptr);
  }

  std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand& command) override {
    if (command.core != 0) return engine_.Start(command);
    const std::span<uint8_t> code = command.buffers[2];
    words_ = {reinterpret_cast<uint32_t*>(code.data()), code.size() / 4};
    if (at_ < words_.size()) words_[at_] ^= mask_;
    return engine_.Start(command);
  }

  void Change(size_t word, uint32_t mask) {
    at_ = word;
    mask_ = mask;
  }
  void Restore() {
    if (at_ < words_.size()) words_[at_] ^= mask_;
    at_ = ~size_t{0};
  }
  std::span<const uint32_t> words() const { return words_; }

 private:
  static constexpr auto kType = host::soc::EngineType::kZuna;
  Engine& engine_ = *host::soc::FindEngine(kType);
  std::span<uint32_t> words_;
  size_t at_ = ~size_t{0};
  uint32_t mask_ = 0;
};

bool Matches(std::string_view pattern, std::string_view text) {
  if (pattern.empty()) return text.empty();
  if (pattern[0] == '*') {
    return Matches(pattern.substr(1), text) || (!text.empty() && Matches(pattern, text.substr(1)));
  }
  return !text.empty() && (pattern[0] == '?' || pattern[0] == text[0]) &&
         Matches(pattern.substr(1), text.substr(1));
}
bool IsForScheduling(const FieldName& field) {
  if (field.find("mrv_id") != field.npos) return false;
  return llvm::any_of(kSchedule, [&](std::string_view p) { return Matches(p, field); });
}

class CommandFieldsTest : public ZunaPhoneTest {
 protected:
  // Tries each field of the network's commands that hasn't shown yet.
  void Try(ZunaGraph& network, const std::vector<std::string>& arguments) {
    const test::NetworkExample example(network.graph);
    const auto runtime = Compile(network, arguments).runtime;
    ASSERT_TRUE(runtime);
    ChangingEngine engine;
    const auto expected = example.Infer(*runtime);
    ASSERT_TRUE(expected);
    const std::vector<uint32_t> stream(engine.words().begin(), engine.words().end());
    std::map<FieldName, uint32_t> count;
    for (zuna3::StreamReader reader(stream); const auto packet = reader.Next();) {
      for (const zuna3::Command& command : packet->commands) {
        for (const zuna3::FieldInfo& field : command.info->fields.subspan(1)) {
          const FieldName name = fmt::format("{}.{}", command.info->name, field.name);
          if (IsForScheduling(name) || shown_.contains(name) || ++count[name] > 3) continue;
          silent_.insert(name);
          // The lowest bit of a factor changes little, a high one of an extent everything.
          const bool isSeen = llvm::any_of(std::array{0, field.width * 3 / 4}, [&](uint32_t bit) {
            engine.Change(command.words - stream.data() + field.word, 1u << (field.bit + bit));
            const bool hasOtherNumbers = example.Infer(*runtime) != expected;
            engine.Restore();
            return hasOtherNumbers;
          });
          if (!isSeen) continue;
          shown_.insert(name);
          silent_.erase(name);
        }
      }
    }
    EXPECT_EQ(example.Infer(*runtime), expected);
  }

  std::set<FieldName> shown_, silent_;
};

// What random networks and single layers hardly bring.
qir::Tensor* AddRareLayers(ZunaGraph& g) {
  using namespace qir;
  g.AddOutput(g.Convolve<DepthwiseConv2DLayer>(g.AddInput({1, 8, 8, 4}), 16, {}));
  Tensor* wide = g.AddInput(g.Type({1, 4, 4, 8}, 2));
  g.AddOutput(g.Add<ReLU1Layer>(g.Type({1, 4, 4, 8}), {wide}));
  g.AddOutput(g.Add<ElementWiseAddLayer>({wide, g.AddInput({1, 4, 4, 1})}));
  return g.Add<PReluLayer>({wide, g.MakeConstant({1})});
}

TEST_P(CommandFieldsTest, AreNoticedWhenTheyAreWrong) {
  for (uint32_t seed = 0; seed < 40; ++seed) {
    FusingZunaNetwork network(seed);
    Try(network, {"test", seed % 4 ? "--opt=3" : "--num-zuna=2"});
  }
  for (const auto type : {DataType::Float16, DataType::UInt8Asymmetric}) {
    const auto run = [&](auto add) {
      ZunaGraph network(type, target);
      qir::Tensor* result = add(network);
      if (result) network.AddOutput(result);
      if (result && IsTaken(network)) Try(network, {"test"});
    };
    for (const test::ZunaLayer& layer : test::kLayers) run(layer.add);
    run(AddRareLayers);
  }
  EXPECT_GT(shown_.size(), 350u);
  // EWE_CFG says the same as the first one. Nobody sets the second, the third and the fifth. No
  // operation comes together with an activation to another type. Nobody waits for the signals.
  EXPECT_THAT(silent_, testing::ElementsAre(
                           "CFLD_CFG.bn_1ch_en", "CFLD_CFG.front_invalid_c_size",
                           "CONV_CFG.dde_front_invalid_c_size_1", "EWE_CFG.type_conv_in_acti",
                           "SBLD_ACT2.pad_value", "STE_CFG.wakeup_ste_mrv_id_1",
                           "STE_CFG.wakeup_ste_mrv_id_2", "STE_CFG.wakeup_ste_mrv_id_3",
                           "STE_CFG.wakeup_ste_mrv_id_4", "STE_CFG.wakeup_ste_mrv_id_5",
                           "STE_CFG.wakeup_ste_mrv_id_6", "STE_CFG.wakeup_ste_mrv_id_7"));
}

INSTANTIATE_TEST_SUITE_P(Generation, CommandFieldsTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, 3000000)));

}  // namespace
}  // namespace quiren::zuna::V3_0
