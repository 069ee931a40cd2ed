#include <fnmatch.h>
#include <gmock/gmock.h>
#include <llvm/ADT/StringExtras.h>

#include "tests/support/FusingZunaNetwork.h"
#include "tests/support/WatchedSimulator.h"
#include "tests/support/ZunaLayers.h"
#include "tests/support/ZunaRun.h"

// Changes single fields in the commands of compiled networks, and runs them on the simulated
// accelerator. If no change of a field changes a result, tests that compare results can't notice
// that the compiler fills in this field wrongly.

namespace quiren::zuna::V3_0 {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using qir::DataType;
using test::FusingZunaNetwork;
using test::ZunaGraph;
using FieldName = std::string;  // "CONV_CFG.dde_func"

// Fields that only tell the accelerator how to schedule its work, as patterns for fnmatch.
constexpr llvm::StringLiteral kSchedule = R"(
*.*wait* *.*wakeup_* *.*wsbuf_consumer *.*buf_ctrl_mode *.*sbuf_mode
CFG_FLOW.flow_id CFG_FLOW.tile_* CFG_FLOW.first_tile_* CFG_FLOW.step_* CFG_FLOW.pad_*
CFG_FLOW.blk_walker_mode CFG_FLOW.dlf_*_reload
CFLD_CFG.cfld_cnt_dist CFLD_CFG.oc CFLD_CFG.ewe_*
SBLD_CFG.func SBLD_CFG.?h_en SBLD_CFG.sbld_bl_en SBLD_ACT*.blk_cfg
CBLD_CFG.ae_src CBLD_CFG.cbld_dde_* CBLD_CFG.stride_* CBLD_CFG.fc_md
CBLD_CFG.*_early_start_en CBLD_CFG.find_max_en CBLD_CFG.act_cb_shift CBLD_CFG.act?_start
CBLD_CFG.cb_row_cnt CBLD_CFG.tile_ic CBLD_ACT.tile_ic_1 CBLD_WT.wt?_start CBLD_WT.wt_oc
CBLD_WT.wt_f_size CBLD_WT.conv_weight_mode CBLD_WT.it_mode
CONV_CFG.dde_zero_skip_en CONV_CFG.dde_fc_mode CONV_CFG.dde_wt_compress
CONV_CFG.dde_dynamic_wt_en CONV_CFG.dde_early_start_enable_* CONV_CFG.dde_blk_*
CONV_CFG.dde_cb_* CONV_CFG.dde_tile_ic* CONV_CFG.dde_wt_cb_shift
CONV_CFG.dde_dlf_cb_ring_last_pair CONV_CFG.dde_wt_psize CONV_CFG.conv_const_sram_shift
CONV_CFG.conv_dynamic_wt_asymq8_en CONV_CFG.conv_acc_sat_en CONV_CFG.rqu_c_pitch_in_sb_blk
EWE_CFG.broadcast_sb_hl_switch POOL_CFG.xy_broadcasting_en POOL_CFG.oblk_shape
POOL_CFG.pool_fp16_* POOL_CFG.pad_value
HSFL_CFG.[!r]* HSFL_CFG.right_en* HSFL_[RB].* HSFL_M.start_[!a]* HSFL_M.*end_? HSFL_M.pitch_w *_M*.start_addr2
*_MH.pitch_? ?BLD_[LT]H.*
STE_CFG.flow_end STE_CFG.act_addr_boundary* *.ring_* STE_RESHAPE.reshape_size_n)";

// Returns whether `kSchedule` has a pattern for the field. Numbers of signals ("mrv_id") are
// tested, although the patterns for waits and wake-ups fit them.
bool IsForScheduling(const FieldName& field) {
  if (field.find("mrv_id") != field.npos) return false;
  llvm::SmallVector<llvm::StringRef> patterns;
  llvm::SplitString(kSchedule, patterns);
  return llvm::any_of(patterns, [&](llvm::StringRef pattern) {
    return fnmatch(pattern.str().c_str(), field.c_str(), 0) == 0;
  });
}

class CommandFieldsTest : public ZunaPhoneTest {
 protected:
  // Compiles the network, and runs it again and again, each time with one bit of one field changed.
  // Skips fields that are only for scheduling, and those that have changed a result before.
  void ChangeFields(ZunaGraph& network, const std::vector<std::string>& arguments) {
    const test::NetworkExample example(network.graph);
    const auto runtime = Compile(network, arguments).runtime;
    ASSERT_TRUE(runtime);
    // A bit is changed just before the first core runs the program, and changed back afterwards.
    std::span<uint32_t> program;
    size_t changedWord = 0;
    uint32_t changedBits = 0;
    const test::WatchedSimulator simulator([&](std::span<uint32_t> words, uint32_t core) {
      if (core != 0) return;
      program = words;
      program[changedWord] ^= changedBits;
    });
    std::optional<std::vector<Values>> expected;
    // Returns whether the network computes other results, or fails, with this bit changed.
    const auto changesResults = [&](size_t word, uint32_t bit) {
      changedWord = word;
      changedBits = 1u << bit;
      const bool isOther = example.Infer(*runtime) != expected;
      program[changedWord] ^= std::exchange(changedBits, 0);
      return isOther;
    };
    expected = example.Infer(*runtime);
    ASSERT_TRUE(expected);

    // Go through all commands of the program. A field can occur in many of them, but is only
    // changed in up to three of each network, and in up to `kMaxTries` of all networks together.
    const std::vector<uint32_t> stream(program.begin(), program.end());
    std::map<FieldName, uint32_t> count;
    for (zuna3::StreamReader reader(stream); const auto packet = reader.Next();) {
      for (const zuna3::Command& command : packet->commands) {
        const auto fieldsAfterOpcode = command.info->fields.subspan(1);
        for (const zuna3::FieldInfo& field : fieldsAfterOpcode) {
          const FieldName name = fmt::format("{}.{}", command.info->name, field.name);
          if (IsForScheduling(name) || effective_.contains(name) || ++count[name] > 3) continue;
          if (++tries_[name] > kMaxTries) continue;

          ineffective_.insert(name);
          // If the lowest bit changes no result, as in a factor, a higher one may do so.
          const size_t word = command.words - stream.data() + field.word;
          if (!changesResults(word, field.bit) &&
              !changesResults(word, field.bit + field.width * 3 / 4)) {
            continue;
          }
          effective_.insert(name);
          ineffective_.erase(name);
        }
      }
    }
    // All changes have been undone, so the results are the first ones again.
    EXPECT_EQ(example.Infer(*runtime), expected);
  }

  static constexpr uint32_t kMaxTries = 100;
  std::map<FieldName, uint32_t> tries_;
  std::set<FieldName> effective_;    // fields whose change has changed a result
  std::set<FieldName> ineffective_;  // fields that have been changed, but never changed a result
};

// Adds layers with fields that random networks and single layers hardly ever use.
qir::Tensor* AddRareLayers(ZunaGraph& g) {
  using namespace qir;
  g.AddOutput(g.Convolve<DepthwiseConv2DLayer>(g.AddInput({1, 8, 8, 4}), 16, {}));
  Tensor* wide = g.AddInput(g.Type({1, 4, 4, 8}, 2));
  g.AddOutput(g.Add<ReLU1Layer>(g.Type({1, 4, 4, 8}), {wide}));
  g.AddOutput(g.Add<ElementWiseAddLayer>({wide, g.AddInput({1, 4, 4, 1})}));
  return g.Add<PReluLayer>({wide, g.MakeConstant({1})});
}

// Changes fields in the commands of random networks, and of networks with a single layer. Each
// field that isn't only for scheduling must change a result at least once. The list at the end has
// the exceptions, with the reason for each. If there is a new one, no result of these networks
// depends on this field, so they can't show whether the compiler fills it in correctly.
TEST_P(CommandFieldsTest, AreNoticedWhenTheyAreWrong) {
  for (uint32_t seed = 52; seed < 68; ++seed) {
    FusingZunaNetwork network(seed);
    ChangeFields(network, {"test", seed % 2 ? "--opt=3" : "--num-zuna=2"});
  }
  for (const auto type : {DataType::Float16, DataType::UInt8Asymmetric}) {
    const auto run = [&](auto add) {
      ZunaGraph network(type, target);
      qir::Tensor* result = add(network);
      if (result) network.AddOutput(result);
      if (result && IsTaken(network)) ChangeFields(network, {"test"});
    };
    run(AddRareLayers);
    for (const test::ZunaLayer& layer : test::kLayers) run(layer.add);
  }

  // Fields that were never changed are in neither set. So the first set must be large, or the list
  // below would prove little.
  EXPECT_GT(effective_.size(), 350u);
  EXPECT_THAT(
      ineffective_,
      testing::ElementsAre("CFLD_CFG.bn_1ch_en",                   // EWE_CFG has the same field
                           "CFLD_CFG.front_invalid_c_size",        // the compiler never sets it
                           "CONV_CFG.dde_front_invalid_c_size_1",  // the compiler never sets it
                           // No operation is joined with an activation that changes the type.
                           "EWE_CFG.type_conv_in_acti",
                           "SBLD_ACT2.pad_value",  // the compiler never sets it
                           // Nobody waits for the signals that these fields give when changed.
                           "STE_CFG.wakeup_ste_mrv_id_1", "STE_CFG.wakeup_ste_mrv_id_2",
                           "STE_CFG.wakeup_ste_mrv_id_3", "STE_CFG.wakeup_ste_mrv_id_4",
                           "STE_CFG.wakeup_ste_mrv_id_5", "STE_CFG.wakeup_ste_mrv_id_6",
                           "STE_CFG.wakeup_ste_mrv_id_7"));
}

INSTANTIATE_TEST_SUITE_P(Generation, CommandFieldsTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, 3000000)));

}  // namespace
}  // namespace quiren::zuna::V3_0
