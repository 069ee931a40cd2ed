#include <mlir/Dialect/Func/IR/FuncOps.h>

#include <cmath>
#include <fstream>
#include <random>
#include <sstream>

#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"
#include "proprietary/backends/zuna/v3/engines/EncodeDriver.h"
#include "tests/support/ExpectedText.h"
#include "tests/support/ZunaModule.h"

namespace quiren::test {
namespace {

using mlir::ModuleOp;
using mlir::OwningOpRef;
using testing::ElementsAre;
using testing::HasSubstr;
using zuna::V3_0::CmdStreamAssembler;

std::string ReadFile(const std::string& name) {
  std::ostringstream text;
  text << std::ifstream(QUIREN_TEST_DATA "/" + name).rdbuf();
  return text.str();
}

// Short names for the types and attributes in the modules of this file.
constexpr const char* kNames = R"(
!tensor = !qir.shape<[1x8x8x16x!qir.Int8]>
!int8 = !qir.Int8
!sb = !zuna.node.SharedBuffer
!ewe = !zuna.node.EweInternalResult
!sbldCfg = !zuna.node.SbldCfgResult
!cbldCfg = !zuna.node.CbldCfgResult
!cfldCfg = !zuna.node.CfldCfgResult
!hsflCfg = !zuna.node.HsflCfgResult
!signal = !zuna.node.HWSemaphoreResult
#one = #qir.size<height : 1, width : 1>
#nothing = #qir.padding<top : 0, right : 0, bottom : 0, left : 0>
)";

// Operations that load %input into the share buffer and store it as %stored.
constexpr const char* kStore = R"(
  %cfg = "zuna.SBLD_CFG"() : () -> !sbldCfg
  %loaded = "zuna.SBLD_ACT1"(%cfg, %input) : (!sbldCfg, !tensor) -> !sb
  %stored = "zuna.STE"(%loaded) : (!sb) -> !tensor
)";

struct Scaled {
  const char* type;
  float scale;  // 0: not quantised
};
// Returns the text that gives a name to a type of tensors. An asymmetric one has a zero point of 7.
std::string MakeType(const char* name, const std::string& extents, const Scaled& element) {
  std::string text = fmt::format("!{} = !qir.shape<[{}x!qir.{}]", name, extents, element.type);
  if (element.scale != 0) text += fmt::format(", !qir.qscales<{{{:e}}}>", element.scale);
  if (std::string(element.type).starts_with("asymmetric")) text += ", !qir.qoffsets<{7}>";
  return text + ">\n";
}

// Returns the first packet for the engine.
zuna3::Packet FindPacket(const std::vector<uint32_t>& words, zuna3::Engine engine) {
  zuna3::StreamReader reader(words);
  while (auto packet = reader.Next()) {
    if (packet->engine == engine) return *packet;
  }
  return {};
}

class EncodersTest : public testing::Test, protected ZunaModules {
 protected:
  // Returns a module with one flow of these operations, which can read %input. `names` has the
  // types that they need beside those of kNames.
  OwningOpRef<ModuleOp> MakeFlow(const std::string& operations, const std::string& names = "") {
    OwningOpRef<ModuleOp> module = Read(kNames + names + R"(
func.func @main() {
  %input = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 0>} : () -> !tensor
  "zuna.br"() [^flow] : () -> ()
^flow:
)" + operations + R"(
  "zuna.flow_indicator"()[^flow, ^end] {coreId = 0 : ui8} : () -> ()
^end:
  return
})");
    EXPECT_TRUE(module) << errors;
    return module;
  }

  // Encodes the module for two cores, and numbers its buffers from 1. Returns false after an error.
  bool Encode(ModuleOp module) {
    uint64_t numObjects = 0;
    AssignObjectIds(module, [&](DramBufferInterface) { return ++numObjects; });
    cores = {};
    return succeeded(EncodeModule(module, cores, &origins));
  }
  // Returns the words of core 0, with object n placed at address n * 0x1000.
  const std::vector<uint32_t>& EncodeAndPlace(ModuleOp module) {
    EXPECT_TRUE(Encode(module)) << errors;
    words = cores[0].Words();
    for (const dla::Binding& binding : cores[0].Bindings()) {
      binding.Apply(reinterpret_cast<uint8_t*>(words.data()), binding.mObjId * 0x1000);
    }
    return words;
  }

  std::array<CmdStreamAssembler, 2> cores;
  std::vector<uint32_t> words;  // kept, since the packets of FindPacket refer to them
  platforms::OpOriginMap origins;
};

// Each .mlir file has operations, the .txt file of the same name their commands.
TEST_F(EncodersTest, OperationsBecomeCommands) {
  for (const std::string name : {"Convolution", "Pool", "Sum", "Fused", "Others", "Signals"}) {
    OwningOpRef<ModuleOp> module = Read(ReadFile(name + ".mlir"));
    ASSERT_TRUE(module) << errors;
    if (name == "Signals") {
      // Annotate the operations with the signals between engines, which the file leaves out.
      DependencyAnalysis analysis;
      module->walk([&](DependencyInterface op) { op.analyzeDependency(analysis); });
    }
    test::ExpectText(zuna3::ToText(EncodeAndPlace(*module)), QUIREN_TEST_DATA "/" + name + ".txt");
  }
}

TEST_F(EncodersTest, CommandsDoNotDependOnWhatWasCompiledBefore) {
  const auto encode = [&](const char* name) {
    OwningOpRef<ModuleOp> module = Read(ReadFile(name));
    EXPECT_TRUE(Encode(*module)) << errors;
    return cores[0].Words();
  };
  const std::vector<uint32_t> words = encode("Others.mlir");
  encode("Fused.mlir");
  EXPECT_EQ(encode("Others.mlir"), words);
}

// For each batch of commands, the encoder notes from which layers its operations come, so that a
// profile can name them. The layers here are "add" and "relu".
TEST_F(EncodersTest, BatchesKnowTheirLayers) {
  auto module = MakeFlow(kStore);

  // Let the loads come from layer 7, "add", and the store from layer 9, "relu". All run on core 1.
  const auto getLocation = [&](const char* id, const char* name) {
    const mlir::Location locations[] = {
        mlir::NameLoc::get(mlir::StringAttr::get(context.get(), id)),
        mlir::NameLoc::get(mlir::StringAttr::get(context.get(), name))};
    return mlir::FusedLoc::get(locations, mlir::Attribute(), context.get());
  };
  Find<SbldCfgOp>(*module)->setLoc(getLocation("7", "add"));
  Find<SbldAct1Op>(*module)->setLoc(getLocation("7", "add"));
  Find<SteOp>(*module)->setLoc(getLocation("9", "relu"));
  Find<FlowIndicatorOp>(*module).setCoreIdAttr(mlir::OpBuilder(*module).getIntegerAttr(
      mlir::IntegerType::get(context.get(), 8, mlir::IntegerType::Unsigned), 1));
  ASSERT_TRUE(Encode(*module)) << errors;

  // A key has the core in its upper 32 bits, and then the batch. The lowest 16 bits number the
  // layers of the batch, from 0.
  constexpr uint64_t kFirstBatchOfCore1 = uint64_t{1} << 32;
  ASSERT_EQ(origins.commands.size(), 2);
  EXPECT_EQ(origins.commands.at(kFirstBatchOfCore1).origins.at(0).name, "add");
  EXPECT_EQ(origins.commands.at(kFirstBatchOfCore1 + 1).origins.at(0).id, 9);
}

// The input, the output and the constant each have a buffer. The result that is stored lies in the
// buffer of the output.
TEST_F(EncodersTest, BuffersAreDeclaredOnce) {
  auto module = MakeFlow(kStore + std::string(R"(
  %constant = "zuna.const_tensor"() {value = #qir.data<value_0102>} : () -> !pair
  "zuna.output_tensor"(%stored) {iolink = #qir.iolink<frontend : 0>, origShape = !flat} : (!tensor) -> ()
)"),
                         "!pair = !qir.shape<[1x1x1x2x!qir.Int8]>\n"
                         "!flat = !qir.shape<[1x1024x!qir.Int8]>\n");
  // Number the buffers by their kind: 10 is the input, 11 the output and 12 the constant.
  AssignObjectIds(*module, [](DramBufferInterface owner) -> uint64_t {
    return 10 + static_cast<uint64_t>(owner.getMemoryKind());
  });
  dla::ObjectDeclTable objects;
  EXPECT_EQ(RegisterBuffer(Find<InputTensorOp>(*module).getResult(), objects), 10);
  EXPECT_EQ(RegisterBuffer(Find<SteOp>(*module).getResult(), objects), 11);
  EXPECT_EQ(RegisterBuffer(Find<ConstTensorOp>(*module).getResult(), objects), 12);
  // The second call for the output finds its buffer, and adds no further one.
  EXPECT_EQ(RegisterBuffer(Find<SteOp>(*module).getResult(), objects), 11);
  ASSERT_EQ(objects.size(), 3);

  // The output has its original shape, !flat, not that of the stored tensor.
  const dla::ObjectDecl& output = *objects.Find(11);
  EXPECT_EQ(output.kind, dla::ObjectKind::kOutput);
  EXPECT_EQ(output.dims, (qir::Dimensions{1, 1024}));
  EXPECT_EQ(output.size, 1024);

  // The constant has the bytes 1 and 2. Its buffer is filled up to a line of 16 bytes.
  std::vector<uint8_t> bytes(objects.Find(12)->size, 0xFF);
  objects.Find(12)->fill(bytes.data(), bytes.size());
  EXPECT_THAT(bytes, ElementsAre(1, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
}

// With a stride of 2, a transposed convolution has four phases. Pixel (r, c) of phase (i, j)
// becomes pixel (2 * r + i, 2 * c + j) of the result.
TEST_F(EncodersTest, StoresBehindATransposedConvolutionInterleave) {
  auto module = MakeFlow(kStore + std::string(R"(
  %whole = "zuna.tnps_conv_interleave"(%stored) {stride = #qir.size<height : 2, width : 2>} : (!tensor) -> !tensor
)"));
  using zuna3::STE_CFG;
  const zuna3::Packet packet = FindPacket(EncodeAndPlace(*module), zuna3::Engine::STE);
  const int64_t pixel = 16, row = 8 * pixel;  // their sizes in the whole result, in bytes
  // Neighbouring rows and columns of a phase are two rows and two columns of the result apart.
  EXPECT_EQ(packet.Get(STE_CFG::act_pitch_w), 2 * row);
  EXPECT_EQ(packet.Get(STE_CFG::act_pitch_c), 2 * pixel);
  // These fields have the distances in the result itself, in lines of 16 bytes.
  EXPECT_EQ(packet.Get(STE_CFG::s2b_pitch_h) * 16, row);
  EXPECT_EQ(packet.Get(STE_CFG::act_pitch_h) * 16, pixel);
}

// The buffer has no gaps, which BufferCMode = 32768 tells. The engine writes blocks of 16 or 4
// channels, and begins each row at a multiple of 16 bytes. It has to reshape a result that would
// have gaps like that.
TEST_F(EncodersTest, StoresFillDenseBuffersWithoutGaps) {
  const struct {
    const char* extents;
    int blocks;  // how many channels a block has
    bool isReshaped;
  } cases[] = {
      {"1x8x5x16", 16, false},  // a pixel fills its block
      {"1x8x5x8", 16, true},    // 8 of 16 channels would be a gap
      {"1x8x8x4", 4, false},    // a row has 8 * 4 bytes, a multiple of 16
      {"1x8x5x4", 4, true},     // a row has 5 * 4 bytes, so there would be a gap behind it
      {"1x8x8x4", 16, true},    // 12 of 16 channels would be a gap
      {"1x8x8x3", 4, true},     // 1 of 4 channels would be a gap
  };
  for (const auto& [extents, blocks, isReshaped] : cases) {
    SCOPED_TRACE(fmt::format("{}, {}", extents, blocks));
    auto module = MakeFlow(fmt::format(R"(
  %cfg = "zuna.SBLD_CFG"() : () -> !sbldCfg
  %loaded = "zuna.SBLD_ACT1"(%cfg, %input) : (!sbldCfg, !tensor) -> !sb
  %stored = "zuna.STE"(%loaded) {{BufferCMode = 32768 : ui32, BufferCModeRequirement = {} : ui32}} : (!sb) -> !result
)",
                                       blocks),
                           MakeType("result", extents, {"Int8", 0}));
    const zuna3::Packet packet = FindPacket(EncodeAndPlace(*module), zuna3::Engine::STE);
    EXPECT_EQ(packet.Get(zuna3::STE_CFG::reshape_en), isReshaped);
  }
}

// The engine can skip zeros of the input instead of multiplying them. A compressed filter leaves
// out a certain value. If this value isn't 0, the engine can't skip zeros.
TEST_F(EncodersTest, ConvolutionsSkipZerosUnlessTheFilterLeavesOutAnotherValue) {
  for (const int leftOut : {0, 1}) {
    auto module = MakeFlow(fmt::format(R"(
  %filter = "zuna.repack_weight"() {{weight = #qir.data<value_00>, stride = #one, sparseValue = {} : ui16, cTileSize = 1 : ui32, bankPitch = 1 : ui32}} : () -> !filter
  %cfg = "zuna.CBLD_CFG"() : () -> !cbldCfg
  %act = "zuna.CBLD_ACT"(%cfg, %input) {{paddingValue = 0 : si16}} : (!cbldCfg, !tensor) -> !zuna.node.CbldActResult
  %weight = "zuna.CBLD_WT"(%cfg, %filter) {{weightMode = #zuna.ConvWeightMode_Wgt1OC}} : (!cbldCfg, !filter) -> !zuna.node.CbldWTResult
  %conv = "zuna.CONV"(%act, %weight) {{mode = #zuna.ConvMode_Conv, stride = #one, padding = #nothing, dilationRate = #one, resultType = !tensor, actShape = !tensor}} : (!zuna.node.CbldActResult, !zuna.node.CbldWTResult) -> !zuna.node.ConvResult)",
                                       leftOut),
                           "!filter = !qir.shape<[16x1x1x16x!qir.Int8]>\n");
    const zuna3::Packet packet = FindPacket(EncodeAndPlace(*module), zuna3::Engine::CONV);
    EXPECT_EQ(packet.Get(zuna3::CONV_CFG::dde_zero_skip_en), leftOut == 0);
  }
}

// One half of the channels comes from memory, the other one from the share buffer.
TEST_F(EncodersTest, AConvolutionReadsTwoTensorsAsOne) {
  for (const bool isSharedFirst : {true, false}) {
    auto module = MakeFlow(fmt::format(R"(
  %filter = "zuna.const_tensor"() {{value = #qir.data<value_00>}} : () -> !filter
  %sbldCfg = "zuna.SBLD_CFG"() : () -> !sbldCfg
  %loaded = "zuna.SBLD_ACT1"(%sbldCfg, %input) : (!sbldCfg, !tensor) -> !sb
  %cfg = "zuna.CBLD_CFG"() : () -> !cbldCfg
  %memory = "zuna.CBLD_ACT"(%cfg, %input) {{paddingValue = 0 : si16}} : (!cbldCfg, !tensor) -> !act
  %shared = "zuna.CBLD_FUSE"(%cfg, %loaded) {{paddingValue = 0 : si16, FuseConcatEn}} : (!cbldCfg, !sb) -> !act
  %both = "zuna.fused_cb_act"({}) : (!act, !act) -> !act
  %weight = "zuna.CBLD_WT"(%cfg, %filter) {{weightMode = #zuna.ConvWeightMode_Wgt1OC}} : (!cbldCfg, !filter) -> !zuna.node.CbldWTResult
  %conv = "zuna.CONV"(%both, %weight) {{mode = #zuna.ConvMode_Conv, stride = #one, padding = #nothing, dilationRate = #one, resultType = !tensor, actShape = !tensor}} : (!act, !zuna.node.CbldWTResult) -> !zuna.node.ConvResult)",
                                       isSharedFirst ? "%shared, %memory" : "%memory, %shared"),
                           "!filter = !qir.shape<[16x1x1x32x!qir.Int8]>\n"
                           "!act = !zuna.node.CbldActResult\n");
    using zuna3::CBLD_CFG;
    const zuna3::Packet packet = FindPacket(EncodeAndPlace(*module), zuna3::Engine::CBLD);
    EXPECT_EQ(packet.Get(CBLD_CFG::fuse_concat_en), 1);
    // Where the second half comes from: 0 is memory, 1 the share buffer.
    EXPECT_EQ(packet.Get(CBLD_CFG::af_src), isSharedFirst ? 0 : 1);
    EXPECT_EQ(packet.Get(CBLD_CFG::pitch_c), 16);     // the channels of the tensor in memory
    EXPECT_EQ(packet.Get(zuna3::CBLD_WT::wt_c), 32);  // the channels of both tensors
  }
}

// With a stride of 2, a transposed convolution has four phases. Each phase has a row of 120
// addends, one for each output, which is filled up to 128, a multiple of 16. The command tells the
// distance between two rows in units of 16 addends.
TEST_F(EncodersTest, ATransposedConvolutionFindsItsRowsOfAddends) {
  auto module = MakeFlow(R"(
  %filter = "zuna.const_tensor"() {value = #qir.data<value_00>} : () -> !filter
  %addends = "zuna.conv_add_const"() {mode = #zuna.ConvMode_TnpsConv, weight = #qir.data<value_00>, bias = #qir.data<value_00>, weightType = !filter, convInputType = !image, convOutputType = !result} : () -> !addends
  %image = "zuna.reshape_load_view"(%input) : (!tensor) -> !image
  %tablesCfg = "zuna.CFLD_CFG"() {oc = 512 : ui32} : () -> !cfldCfg
  %tables = "zuna.cfld_conv_tables"(%tablesCfg, %addends) {operandSegmentSizes = array<i32: 1, 1, 0, 0, 0>} : (!cfldCfg, !addends) -> !zuna.node.CfldConvTablesResult
  %cfg = "zuna.CBLD_CFG"() : () -> !cbldCfg
  %act = "zuna.CBLD_ACT"(%cfg, %image) {paddingValue = 0 : si16} : (!cbldCfg, !image) -> !zuna.node.CbldActResult
  %weight = "zuna.CBLD_WT"(%cfg, %filter) {weightMode = #zuna.ConvWeightMode_Wgt1OC} : (!cbldCfg, !filter) -> !zuna.node.CbldWTResult
  %conv = "zuna.CONV"(%act, %weight, %tables) {mode = #zuna.ConvMode_TnpsConv, stride = #qir.size<height : 2, width : 2>, padding = #nothing, dilationRate = #one, resultType = !result, actShape = !image} : (!zuna.node.CbldActResult, !zuna.node.CbldWTResult, !zuna.node.CfldConvTablesResult) -> !zuna.node.ConvResult)",
                         MakeType("image", "1x8x8x16", {"asymmetric.UInt8", 0.5f}) +
                             MakeType("filter", "480x1x1x16", {"asymmetric.UInt8", 0.5f}) +
                             MakeType("result", "1x16x16x120", {"asymmetric.UInt8", 64}) +
                             MakeType("addends", "120", {"Int32", 0}));
  const zuna3::Packet packet = FindPacket(EncodeAndPlace(*module), zuna3::Engine::CONV);
  EXPECT_EQ(packet.Get(zuna3::CONV_CFG::conv_const_sram_shift), 128 / 16);
}

// The field wt_bank_pitch has the size of the filter in whole lines of 16 bytes, so it is 0 for 4
// bytes. For a constant filter, 0 lines are an error. But this filter is an input of the network,
// and can be so small.
TEST_F(EncodersTest, AFilterCanHaveFourBytes) {
  auto module = MakeFlow(R"(
  %image = "zuna.reshape_load_view"(%input) : (!tensor) -> !image
  %filter = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 1>} : () -> !filter
  %cfg = "zuna.CBLD_CFG"() : () -> !cbldCfg
  %act = "zuna.CBLD_ACT"(%cfg, %image) {paddingValue = 0 : si16} : (!cbldCfg, !image) -> !zuna.node.CbldActResult
  %weight = "zuna.CBLD_WT"(%cfg, %filter) {weightMode = #zuna.ConvWeightMode_WgtDynamicConv} : (!cbldCfg, !filter) -> !zuna.node.CbldWTResult
  %conv = "zuna.CONV"(%act, %weight) {mode = #zuna.ConvMode_Conv, stride = #one, padding = #nothing, dilationRate = #one, resultType = !image, actShape = !image} : (!zuna.node.CbldActResult, !zuna.node.CbldWTResult) -> !zuna.node.ConvResult)",
                         "!image = !qir.shape<[1x8x64x2x!qir.Int8]>\n"
                         "!filter = !qir.shape<[2x1x1x2x!qir.Int8]>\n");
  const zuna3::Packet packet = FindPacket(EncodeAndPlace(*module), zuna3::Engine::CBLD);
  EXPECT_EQ(packet.Get(zuna3::CBLD_CFG::wt_src), 2);  // not constant, for a plain convolution
  EXPECT_EQ(packet.Get(zuna3::CBLD_WT::wt_c), 2);     // the filter's input channels
}

// --- Signals between cores ---

// Returns operations that give `count` signals when %stored, the result of kStore, is in memory.
std::string WakeUps(int count) {
  std::string text;
  for (int i = 0; i < count; ++i) {
    text += fmt::format("  %signal{} = \"zuna.wake_up\"(%stored) : (!tensor) -> !signal\n", i);
  }
  return text;
}

// Other cores can wait until a tensor is stored. The store gives a signal to each of them.
TEST_F(EncodersTest, AStoreWakesEightCoresAtMost) {
  // Give the first of two signals the number 5. The second one has no number yet.
  auto module = MakeFlow(kStore + WakeUps(2));
  Find<WakeUpOp>(*module)->setAttr(annotations::hseId,
                                   mlir::OpBuilder(*module).getI32IntegerAttr(5));
  ASSERT_TRUE(Encode(*module));
  zuna3::StreamReader reader(cores[0].Words());
  const uint32_t* store = nullptr;
  while (auto packet = reader.Next()) {
    if (const auto* command = packet->Find(zuna3::CommandId::STE_CFG)) store = command->words;
  }
  // Words 2 and 3 of the command have a byte for each of eight signals, beginning with the lowest
  // byte. The first one is 5, the second one gets its number when the program is placed, and 0xFF
  // stands for none.
  EXPECT_EQ(store[2], 0xFFFF0005);
  EXPECT_EQ(store[3], 0xFFFFFFFF);

  // A binding tells where to write the number of the second signal.
  const auto isSignal = [](const dla::Binding& binding) {
    return binding.mAttrs.mValue == static_cast<uint64_t>(zuna3::AddressKind::kSignal);
  };
  const auto& bindings = cores[0].Bindings();
  ASSERT_EQ(llvm::count_if(bindings, isSignal), 1);
  const auto binding = llvm::find_if(bindings, isSignal);
  EXPECT_EQ(binding->mObjId, 1);  // the second signal of the module
  // The number belongs into the second byte of word 2. The offset is in bytes.
  EXPECT_EQ(binding->mOffset, (store + 2 - cores[0].Words().data()) * 4 + 1);

  // The command has no room for a ninth signal.
  EXPECT_TRUE(Encode(*MakeFlow(kStore + WakeUps(8))));
  EXPECT_FALSE(Encode(*MakeFlow(kStore + WakeUps(9))));
  EXPECT_THAT(errors, HasSubstr("too many operations wait for this result"));
}

// The command for waiting has room for eight signals, and the operation waits for nine.
TEST_F(EncodersTest, AWaitForMoreThanEightSignalsTakesTwoCommands) {
  std::string operands, types;
  for (int i = 0; i < 9; ++i) {
    operands += fmt::format("{}%signal{}", i ? ", " : "", i);
    types += i ? ", !signal" : "!signal";
  }
  // A store can't give nine signals, so there are two stores.
  auto module = MakeFlow(kStore + WakeUps(8) + R"(
  %again = "zuna.STE"(%loaded) : (!sb) -> !tensor
  %signal8 = "zuna.wake_up"(%again) : (!tensor) -> !signal
)" + fmt::format("  \"zuna.wait\"({}) : ({}) -> ()\n", operands, types));
  ASSERT_TRUE(Encode(*module)) << errors;
  const std::string text = zuna3::ToText(cores[0].Words());
  // The text leaves out fields that are 0, and signals have the number 0 until the program is
  // placed. So the first command has eight signals. The second one has a single signal, in
  // mrv_id_0, and 255 stands for none in the other fields.
  EXPECT_THAT(text, HasSubstr("CTRL\n  WAIT_VID\n  WAIT_VID: mrv_id_1 255"));
}

// --- Errors ---

// Two of these operations have no commands. The errors name both, and the commands of the others
// are there all the same.
TEST_F(EncodersTest, OperationsThatCannotBeEncodedDoNotStopOthers) {
  // There are no commands for HSFL_R_SW and SBLD_TH_SW.
  auto module = MakeFlow(R"(
  %cfg = "zuna.SBLD_CFG"() : () -> !sbldCfg
  %loaded = "zuna.SBLD_ACT1"(%cfg, %input) : (!sbldCfg, !tensor) -> !sb
  %rows = "zuna.SBLD_TH_SW"(%cfg, %input) {sizeH = 1 : ui16} : (!sbldCfg, !tensor) -> !zuna.node.SbldHistoryResult
  %hsfl = "zuna.HSFL_CFG"(%loaded) : (!sb) -> !hsflCfg
  %kept = "zuna.HSFL_R_SW"(%hsfl) {sizeW = 1 : ui16, fifoSize = 2 : ui16} : (!hsflCfg) -> !tensor
  %turned = "zuna.TNPS"(%loaded) : (!sb) -> !sb
  %stored = "zuna.STE"(%turned) : (!sb) -> !tensor
)");
  EXPECT_FALSE(Encode(*module));
  EXPECT_EQ(errors, "encoder is not implemented\nencoder is not implemented\n");
  const std::string text = zuna3::ToText(cores[0].Words());
  for (const char* command : {"SBLD_ACT1:", "TNPS_CFG:", "STE_CFG:"}) {
    EXPECT_THAT(text, HasSubstr(command));
  }
}

// Commands belong to the batch of the flow that follows them. Behind the last flow, there is none.
TEST_F(EncodersTest, CommandsBehindTheLastFlowAreAnError) {
  // Add an operation that waits for signal 1 behind the only flow.
  auto module = MakeFlow("");
  mlir::Operation* const last = Find<mlir::func::FuncOp>(*module).getBody().back().getTerminator();
  mlir::OpBuilder builder(last);
  auto wait = builder.create<WaitOp>(last->getLoc(), mlir::ValueRange());
  EXPECT_FALSE(Encode(*module));  // the operation has no signal yet, which is another error
  wait->setAttr(annotations::hseId, builder.getI32IntegerAttr(1));
  EXPECT_FALSE(Encode(*module));
  EXPECT_TRUE(cores[0].HasOpenBatch());

  wait->erase();
  EXPECT_TRUE(Encode(*module));
}

// --- Factors ---

// The engine multiplies sums by input scale * filter scale / output scale, whatever the types. The
// test computes this factor from the fields of the command. Half precision has no scale, so its
// scale counts as 1.
TEST_F(EncodersTest, ConvolutionsRescaleTheirSums) {
  using zuna3::CONV_CFG;
  const Scaled int8 = {"symmetric.Int8", 0.02f}, uint8 = {"asymmetric.UInt8", 0.7f},
               int16 = {"symmetric.Int16", 0.001f}, half = {"Float16", 0};
  const struct {
    Scaled input, filter, output;
    int shift;  // of the sums: the annotation "Acc40BitShiftLength"
  } cases[] = {{int8, int8, int8, 0},   {uint8, uint8, uint8, 0}, {int16, int16, int16, 3},
               {int16, int8, int16, 1}, {int8, int8, half, 0},    {int16, int16, half, 4},
               {half, int8, half, 0},   {half, half, int8, 0},    {half, int8, uint8, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(fmt::format("{} {} {}", c.input.type, c.filter.type, c.output.type));
    auto module = MakeFlow(fmt::format(R"(
  %filter = "zuna.const_tensor"() {{value = #qir.data<value_00>}} : () -> !filter
  %image = "zuna.reshape_load_view"(%input) : (!tensor) -> !image
  %cfg = "zuna.CBLD_CFG"() : () -> !cbldCfg
  %act = "zuna.CBLD_ACT"(%cfg, %image) {{paddingValue = 0 : si16}} : (!cbldCfg, !image) -> !zuna.node.CbldActResult
  %weight = "zuna.CBLD_WT"(%cfg, %filter) {{weightMode = #zuna.ConvWeightMode_Wgt1OC}} : (!cbldCfg, !filter) -> !zuna.node.CbldWTResult
  %conv = "zuna.CONV"(%act, %weight) {{mode = #zuna.ConvMode_Conv, stride = #one, padding = #nothing, dilationRate = #one, resultType = !result, actShape = !image, Acc40BitShiftLength = {} : ui4}} : (!zuna.node.CbldActResult, !zuna.node.CbldWTResult) -> !zuna.node.ConvResult)",
                                       c.shift),
                           MakeType("image", "1x8x8x16", c.input) +
                               MakeType("filter", "16x1x1x16", c.filter) +
                               MakeType("result", "1x8x8x16", c.output));
    const zuna3::Packet packet = FindPacket(EncodeAndPlace(*module), zuna3::Engine::CONV);
    const int64_t exponentBias = packet.Get(CONV_CFG::rqu_fp_exp_bias);
    const int64_t shift = packet.Get(CONV_CFG::rqu_shift_const);
    // The factor is rqu_mul_const * 2^exponent. How the exponent follows from the other two fields
    // depends on whether the engine reads or writes half precision. In these formulas, s is the
    // result of RequantMultiplier::GetShift:
    //   writes it:      exponent = -30 - s - shift, and exponentBias = 27 - s
    //   only reads it:  exponent = -31 - s, and exponentBias = 151 + s
    //   neither:        exponent = -31 - shift
    const bool readsHalf = c.input.scale == 0, writesHalf = c.output.scale == 0;
    const int64_t exponent = writesHalf  ? exponentBias - shift - 57
                             : readsHalf ? 120 - exponentBias
                                         : -31 - shift;
    // The sums have already been shifted by c.shift bits.
    const double factor =
        std::ldexp(static_cast<double>(packet.Get(CONV_CFG::rqu_mul_const)), exponent - c.shift);
    const auto getScale = [](const Scaled& element) { return element.scale ? element.scale : 1.0; };
    const double expected = getScale(c.input) * getScale(c.filter) / getScale(c.output);
    EXPECT_NEAR(factor / expected, 1, 1e-6);
    EXPECT_EQ(packet.Get(CONV_CFG::rqu_use_scale), 1);
    // The zero point of the output: MakeType gives asymmetric types a 7.
    EXPECT_EQ(packet.Get(CONV_CFG::rqu_add_const), c.output.type == uint8.type ? 7 : 0);
  }
}

// Strides can be 1, 2, 3, 4 or 8, and dilations the same except for 3. Both the loader and the
// convolution engine check them, so there are two errors for each. For the width, the message of
// the convolution engine says "weight".
TEST_F(EncodersTest, StridesAndDilationsThatTheEngineLacksAreErrors) {
  const auto encode = [&](const char* stride, const char* dilation) {
    errors.clear();
    return Encode(*MakeFlow(fmt::format(R"(
  %filter = "zuna.const_tensor"() {{value = #qir.data<value_00>}} : () -> !filter
  %cfg = "zuna.CBLD_CFG"() : () -> !cbldCfg
  %act = "zuna.CBLD_ACT"(%cfg, %input) {{paddingValue = 0 : si16}} : (!cbldCfg, !tensor) -> !zuna.node.CbldActResult
  %weight = "zuna.CBLD_WT"(%cfg, %filter) {{weightMode = #zuna.ConvWeightMode_Wgt1OC}} : (!cbldCfg, !filter) -> !zuna.node.CbldWTResult
  %conv = "zuna.CONV"(%act, %weight) {{mode = #zuna.ConvMode_Conv, stride = #qir.size<{}>, padding = #nothing, dilationRate = #qir.size<{}>, resultType = !tensor, actShape = !tensor}} : (!zuna.node.CbldActResult, !zuna.node.CbldWTResult) -> !zuna.node.ConvResult)",
                                        stride, dilation),
                            "!filter = !qir.shape<[16x3x3x16x!qir.Int8]>\n"));
  };
  EXPECT_TRUE(encode("height : 3, width : 8", "height : 1, width : 1"));
  EXPECT_TRUE(encode("height : 1, width : 1", "height : 1, width : 2"));
  EXPECT_FALSE(encode("height : 1, width : 5", "height : 1, width : 1"));
  EXPECT_EQ(errors, "stride width '5' is unsupported.\nstride weight '5' is unsupported.\n");
  EXPECT_FALSE(encode("height : 1, width : 1", "height : 3, width : 1"));
  EXPECT_EQ(errors,
            "dilated rate height '3' is unsupported.\ndilated rate height '3' is unsupported.\n");
}

// Computes what the element-wise engine makes of two stored numbers, as its commands tell. Stored
// numbers are quantized: a real number is (stored number - zero point) * scale.
class ElementWiseEngine {
 public:
  ElementWiseEngine(const zuna3::Packet& packet, bool is8Bit)
      : packet_(packet), hiddenShift_(is8Bit ? 11 : 19) {}

  // Returns the stored number of the result. The engine computes an operation on `first` and
  // `second`, an activation of `first`, or both, in one order or the other.
  double Compute(double first, double second) const {
    using namespace zuna3;
    const bool activates = Get(EWE_CFG::acti_func) != 0,
               operates = Get(EWE_CFG::ewe_requant_en) != 0;
    const bool activatesFirst = Get(EWE_CFG::func_order) != 0;
    if (activates && activatesFirst) {
      first = Activate(first, Get(EWE_REQUANT::act1_add_const), !operates);
    }
    if (!operates) return first;
    const double result = Operate(first, second, activates && activatesFirst);
    if (!activates || activatesFirst) return result;
    return Activate(result, Get(EWE_REQUANT::add_out_const), true);
  }

 private:
  template <typename Field>
  double Get(Field field) const {
    return static_cast<double>(packet_.Get(field));
  }
  static double AsSigned(double byte) { return static_cast<int8_t>(static_cast<int64_t>(byte)); }

  // Returns the clamped value with the scale and zero point of the activation's result.
  double Activate(double value, double zeroPoint, bool isLast) const {
    using namespace zuna3;
    value = std::clamp(value, Get(EWE_ACT_RELU::acti_relu_min), Get(EWE_ACT_RELU::acti_relu_max));
    // If an operation follows, the result becomes one of its operands, and has that one's zero
    // point.
    const bool isSecond = !isLast && Get(EWE_CFG::large_scale_for_2nd_tensor) != 0;
    const double resultZero =
        AsSigned(isSecond ? Get(EWE_REQUANT::act2_add_const) : Get(EWE_ACT_PRELU::acti_prelu_zp));
    return resultZero +
           std::ldexp((value - AsSigned(zeroPoint)) * Get(EWE_ACT_PRELU::pos_mul_const),
                      -Get(EWE_ACT_PRELU::pos_shift_const) - hiddenShift_);
  }

  // Returns the result of the operation, such as a sum, with its scale and zero point.
  double Operate(double first, double second, bool isBehindActivation) const {
    using namespace zuna3;
    // The operand with the larger scale comes first: `a` is that one without its zero point.
    const bool exchanged = Get(EWE_CFG::large_scale_for_2nd_tensor) != 0;
    const double aZero = AsSigned(isBehindActivation ? Get(EWE_ACT_PRELU::acti_prelu_zp)
                                                     : Get(EWE_REQUANT::act1_add_const));
    const double a = (exchanged ? second : first) - aZero;
    const double b = exchanged ? first : second;
    const double bWithoutZero = b - AsSigned(Get(EWE_REQUANT::act2_add_const));
    const double factor = Get(EWE_REQUANT::act1_mul_const);
    const double shift = Get(EWE_REQUANT::act1_shift_const);
    const double other = std::ldexp(bWithoutZero * Get(EWE_REQUANT::act2_mul_const),
                                    -Get(EWE_REQUANT::act2_shift_const));
    const auto scale = [&](double value, int hiddenShift) {
      return AsSigned(Get(EWE_REQUANT::add_out_const)) + std::ldexp(value, -shift - hiddenShift);
    };
    switch (static_cast<ElementWiseFunction>(Get(EWE_CFG::ewe_func))) {
      case ElementWiseFunction::kAdd:
        return scale(a * factor + other, hiddenShift_);
      case ElementWiseFunction::kSubtract:
        return scale(a * factor - other, hiddenShift_);
      case ElementWiseFunction::kSubtractFrom:
        return scale(other - a * factor, hiddenShift_);
      case ElementWiseFunction::kMultiply:
        return scale(a * bWithoutZero * factor, kHiddenProductShift);
      case ElementWiseFunction::kLarger:
        return scale(std::max(a, b - aZero) * factor, hiddenShift_);
      case ElementWiseFunction::kNegate:
        return scale(-a * factor, hiddenShift_);
      case ElementWiseFunction::kSquare:
        return scale(a * a * factor, kHiddenProductShift);
      default:
        return scale(a * factor, hiddenShift_);
    }
  }

  const zuna3::Packet& packet_;
  // The engine shifts results by this number of bits without being told, products by another one.
  const int hiddenShift_;
  static constexpr int kHiddenProductShift = 31;
};

// Operations with random scales and zero points, alone, before or behind an activation. The engine
// must compute the real result, whichever operand has the larger scale.
TEST_F(EncodersTest, ElementWiseOperationsKnowTheScalesOfTheirOperands) {
  const struct {
    const char* mode;
    int operands;
    double (*compute)(double a, double b);
  } operations[] = {
      {"ELW_Add", 2, [](double a, double b) { return a + b; }},
      {"ELW_Sub12", 2, [](double a, double b) { return a - b; }},
      {"ELW_Sub21", 2, [](double a, double b) { return b - a; }},
      {"ELW_Mul", 2, [](double a, double b) { return a * b; }},
      {"ELW_Max", 2, [](double a, double b) { return std::max(a, b); }},
      {"ELW_Neg", 1, [](double a, double) { return -a; }},
      {"ELW_Sqr", 1, [](double a, double) { return a * a; }},
      {"None", 1, [](double a, double) { return a; }},
  };
  enum Activation { kNone, kBefore, kBehind };
  std::mt19937 random(1);
  const auto draw = [&](double low, double high) {
    return std::uniform_real_distribution(low, high)(random);
  };
  for (int round = 0; round < 600; ++round) {
    // Go through all combinations of 8 operations, 3 places for the activation and 2 types.
    const auto& operation = operations[round % std::size(operations)];
    const auto activation = static_cast<Activation>(round / 8 % 3);
    const bool is8Bit = round / 24 % 2 == 0;
    const std::string mode = operation.mode;
    const bool hasOneScale = mode == "ELW_Max" || operation.operands == 1;
    const bool isProduct = mode == "ELW_Mul" || mode == "ELW_Sqr";

    // Draw the scales of the input, of both operands (`first` and `second`), of the operation's
    // result (`sum`) and of the activation's (`result`). An activation before the operation makes
    // the first operand from the input. Without one, `input` doesn't matter.
    const double input = std::exp2(draw(-6, 2)), first = std::exp2(draw(-6, 2));
    const double second = hasOneScale ? first : std::exp2(draw(-40, 2));
    const double sum =
        std::exp2(draw(0, 4)) * (isProduct ? first * second * 64 : std::max(first, second));
    const double result = std::exp2(draw(0, 2)) * sum;

    // Draw the zero points of the same tensors. For 16-bit numbers, they are 0.
    const auto drawZero = [&] { return is8Bit ? int(draw(-100, 100)) : 0; };
    const int inputZero = drawZero(), firstZero = drawZero(), sumZero = drawZero(),
              resultZero = drawZero();
    const int secondZero = hasOneScale ? firstZero : drawZero();

    // Write a flow with these operations as text, and encode it.
    const std::string type = is8Bit ? "!int8" : "!qir.Int16";
    // Returns the text of a ReLU. `scale` and `zero` belong to its input, `to` and `toZero` to its
    // result.
    const auto activate = [&](const char* name, const char* from, double scale, int zero, double to,
                              int toZero) {
      return fmt::format(
          "  {} = \"zuna.EWE_ACTI\"({}) {{operandSegmentSizes = array<i32: 1, 0, 0>, "
          "mode = #zuna.ActiMode_Relu, resultDataType = {}, act1DataType = {}, realMax = {:e} : "
          "f32, "
          "realMin = 0.0 : f32, realMultiplier1 = {:e} : f32, input1Offset = {} : si32, "
          "outputOffset = "
          "{} : si32, input1Scale = {:e} : f32, EnableActRqu}} : (!ewe) -> !ewe\n",
          name, from, type, type, scale * 1e6, scale / to, zero, toZero, scale);
    };
    std::string text = R"(
  %cfg = "zuna.SBLD_CFG"() : () -> !sbldCfg
  %loaded = "zuna.SBLD_ACT1"(%cfg, %input) : (!sbldCfg, !tensor) -> !sb
  %loaded2 = "zuna.SBLD_ACT2"(%cfg, %input) : (!sbldCfg, !tensor) -> !sb
  %first = "zuna.SB_TO_EWE_ACT1"(%loaded) : (!sb) -> !ewe
  %second = "zuna.SB_TO_EWE_ACT2"(%loaded2) : (!sb) -> !ewe
)";
    if (activation == kBefore)
      text += activate("%active", "%first", input, inputZero, first, firstZero);
    const bool hasSecondScale = operation.operands == 2 && !hasOneScale;
    const double factor = mode == "ELW_Mul"   ? first * second / sum
                          : mode == "ELW_Sqr" ? first * first / sum
                                              : first / sum;
    text += fmt::format(
        "  %sum = \"zuna.EWE_ELW\"({}{}) {{mode = #zuna.ElwMode_{}, resultDataType = {}, "
        "act1DataType = "
        "{}, realMultiplier1 = {:e} : f32, input1Offset = {} : si32, outputOffset = {} : "
        "si32{}{}}} : "
        "(!ewe{}) -> !ewe\n",
        activation == kBefore ? "%active" : "%first", operation.operands == 2 ? ", %second" : "",
        mode, type, type, factor, firstZero, sumZero,
        hasSecondScale ? fmt::format(", input2Offset = {} : si32", secondZero) : "",
        hasSecondScale && !isProduct ? fmt::format(", realMultiplier2 = {:e} : f32", second / sum)
                                     : "",
        operation.operands == 2 ? ", !ewe" : "");
    if (activation == kBehind)
      text += activate("%active", "%sum", sum, sumZero, result, resultZero);
    text += fmt::format("  %stored = \"zuna.EWE_TO_SB\"({}) : (!ewe) -> !sb\n",
                        activation == kBehind ? "%active" : "%sum");
    SCOPED_TRACE(text);
    auto module = MakeFlow(text);
    const zuna3::Packet packet = FindPacket(EncodeAndPlace(*module), zuna3::Engine::EWE);

    // Compare what the engine makes of stored numbers, `code`, with the result for the real ones.
    for (int i = 0; i < 4; ++i) {
      const double a = int(draw(-100, 100)), b = int(draw(-100, 100));
      double real =
          activation == kBefore ? std::max(0.0, (a - inputZero) * input) : (a - firstZero) * first;
      real = operation.compute(real, (b - secondZero) * second);
      double expected = sumZero + real / sum;
      if (std::abs(expected) > 120) continue;  // the engine saturates, unlike ElementWiseEngine
      if (activation == kBehind) expected = resultZero + std::max(0.0, real) / result;
      const double code = ElementWiseEngine(packet, is8Bit).Compute(a, b);
      ASSERT_NEAR(code, expected, 1e-3 * std::abs(real / sum) + 0.01);
    }
  }
}

}  // namespace
}  // namespace quiren::test
