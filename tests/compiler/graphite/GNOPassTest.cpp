#include <gmock/gmock.h>

#include "compiler/Compiler.h"
#include "compiler/directcouple/DirectCouple.h"
#include "compiler/directcouple/ISPPass.h"
#include "compiler/graphite/CostModel.h"
#include "compiler/graphite/GNOPass.h"
#include "compiler/graphite/MemoryPlanner.h"
#include "host/platform/LogRecords.h"
#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"
#include "tests/support/TestTarget.h"

namespace quiren::compiler::graphite {
namespace {

using qir::Layer;
using qir::Tensor;
using testing::Contains;
using testing::ElementsAre;

// A cost model in which more rows of tiles always cost less.
struct EagerCosts : CostModel {
  bool Describe(const TiledLayer& layer, LayerWork& work) const override {
    work.isolatedNanoseconds = 1000 - layer.result[qir::Dimensions::H].count;
    return true;
  }
  uint64_t GetLatency(std::span<const LayerWork> layers) override {
    return layers[0].isolatedNanoseconds;
  }
  uint32_t GetFusionLength(const Layer&) const override { return 2; }
};
struct EagerTarget : test::TestTarget {
  using TestTarget::TestTarget;
  std::unique_ptr<CostModel> MakeCostModel() const override {
    return std::make_unique<EagerCosts>();
  }
};

// Tests of the pass that cuts layers into tiles. Agents plan the tiles, by their own rules or by
// orders that a test gives them.
class GNOPassTest : public test::GraphTest {
 protected:
  GNOPassTest() {
    targets.Add<EagerTarget>(TargetId::ZUNA_3_0, [this](const Layer&) { return takesLayers; });
  }

  CompilerOptions MakeOptions(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "test");
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    options.targets = {TargetId::ZUNA_3_0};
    return options;
  }
  bool Run(std::vector<std::string> arguments, Orders orders = {}) {
    const CompilerOptions options = MakeOptions(std::move(arguments));
    host::TakeLogRecords();
    return GNOPass(options, {}, std::move(orders)).Run(graph);
  }

  // Gives the layers that follow this id, by which orders name them.
  void BeginLayer(uint32_t id) { builder.origin = context.CreateOrigin(id, ""); }

  void AddConvolutionAndReLU() {
    const qir::Shape result(qir::DataType::Float32, {1, 64, 32, 16});
    BeginLayer(1);
    Tensor* x = Add<qir::Conv2DLayer>(
        result, {AddInput(result), MakeFloats({16, 3, 3, 16}), MakeFloats({16})}, NNSize{1, 1},
        NNPadding{1, 1, 1, 1}, NNSize{1, 1});
    BeginLayer(2);
    AddOutput(Add<qir::ReLULayer>({x}));
  }
  // Returns the order to compute layers 1 and 2 together, in this many rows and columns of tiles.
  static Orders CutInto(uint32_t rows, uint32_t columns) {
    const OutputTiling tiling{2, {{{1}, SplitEvenly(64, rows), SplitEvenly(32, columns), {16}}}};
    return {.config = ConfigOrder{{{1, 2, {tiling}}}}};
  }

  bool takesLayers = true;  // whether ZUNA supports the layers
  test::TestTargets targets;
};

// A tile reads one more row than it computes, as the filter has three rows.
TEST_F(GNOPassTest, GivesEachCoreHalfOfTheRows) {
  AddConvolutionAndReLU();
  ASSERT_TRUE(Run({"--gno=SMP", "--num-zuna=2"}));
  EXPECT_EQ(Kinds(),
            "SliceLayer Conv2DLayer ReLULayer SliceLayer Conv2DLayer ReLULayer ConcatLayer");
  std::vector<int32_t> firstRows;
  std::vector<uint32_t> heights;
  std::vector<NNPadding> paddings;
  for (const Layer& layer : graph) {
    if (layer.Is<qir::SliceLayer>()) {
      firstRows.push_back(qir::GetConstantValues<int32_t>(layer.GetInput(1))[1]);
      heights.push_back(layer.GetOutput()->shape[1]);
    }
    if (const auto* conv = layer.As<qir::Conv2DLayer>()) paddings.push_back(conv->padding);
  }
  EXPECT_THAT(firstRows, ElementsAre(0, 31));
  EXPECT_THAT(heights, ElementsAre(33, 33));
  EXPECT_THAT(paddings, ElementsAre(NNPadding{1, 1, 0, 1}, NNPadding{0, 1, 1, 1}));
  EXPECT_EQ(graph.outputs[0]->GetInput(0)->GetProducer()->As<qir::ConcatLayer>()->axis, 1u);
}

TEST_F(GNOPassTest, ChangesNothingForOneCore) {
  for (const char* cores : {"--num-zuna=0", "--num-zuna=1"}) {
    AddConvolutionAndReLU();
    const std::string before = Print();
    ASSERT_TRUE(Run({"--gno=SMP", cores}));
    EXPECT_EQ(Print(), before);
  }
}

// LinearizeGraphPass puts each output right behind the layer that computes it, here between layers
// that are cut together. Their tiles stand behind all of these.
TEST_F(GNOPassTest, MovesOutputsBehindTheirTiles) {
  Tensor* x = Add<qir::ReLULayer>({AddInput({1, 64, 32, 16})});
  AddOutput(Add<qir::SigmoidLayer>({x}));
  AddOutput(Add<qir::TanhLayer>({x}));
  ASSERT_TRUE(qir::LinearizeGraphPass().Run(graph));
  RunAndCompare(GNOPass(MakeOptions({"--gno=NDF"})));
  EXPECT_TRUE(CheckLayerOrder(graph));
  EXPECT_THAT(Kinds(), testing::HasSubstr("SliceLayer ReLULayer"));
}

// The ReLU can't be cut into 11 rows of tiles, one for each core, since its result has only one or
// eight rows and is an output. The layer behind it can.
TEST_F(GNOPassTest, CutsTheLayerBehindASmallOutput) {
  for (const uint32_t rows : {1, 8}) {
    Tensor* small = Add<qir::ReLULayer>({AddInput({1, rows, 8, 4})});
    AddOutput(small);
    const qir::Shape type(qir::DataType::Float32, {1, 64, 8, 4});
    Tensor* large = rows == 1 ? Add<qir::ElementWiseAddLayer>(type, {AddInput(type), small})
                              : Add<qir::ResizeLayer>(type, {small}, qir::ResizeMode::kNearest,
                                                      /*alignCorners=*/false,
                                                      /*halfPixelCenters=*/false);
    AddOutput(large);
    const qir::LayerKind kind = large->GetProducer()->GetKind();
    ASSERT_TRUE(Run({"--gno=NDF", "--num-zuna=11"}));
    const auto isTile = [&](const Layer& layer) { return layer.GetKind() == kind; };
    EXPECT_GE(llvm::count_if(graph, isTile), 11) << rows;
    graph.Clear();
    graph.inputs.clear();
    graph.outputs.clear();
  }
}

// Here no target supports the slices that tiles begin with.
TEST_F(GNOPassTest, CutsNothingIfNoTargetSupportsTheNewLayers) {
  takesLayers = false;
  targets.Add(TargetId::QVM, [](const Layer&) { return false; });
  targets.Add(TargetId::NEON, [](const Layer& layer) { return !layer.Is<qir::SliceLayer>(); });
  AddConvolutionAndReLU();
  CompilerOptions options = MakeOptions({"--gno=NDF"});
  options.targets = {TargetId::ZUNA_3_0, TargetId::NEON};
  qir::PassPipeline pipeline = BuildQirPipeline(options);
  ASSERT_TRUE(qir::PassManager::Run(pipeline, context.GetModule()).ok);
  EXPECT_EQ(Kinds(), "Conv2DLayer ReLULayer");
}

// The number of a tile decides which core computes it, so each compilation must give it the same.
TEST_F(GNOPassTest, NumbersTheTilesOfEachCompilationFromZero) {
  AddConvolutionAndReLU();
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(Run({"--gno=Config"}, CutInto(3, 1)));
    std::vector<int64_t> branches;
    for (const Layer& layer : graph) {
      if (layer.Is<qir::ReLULayer>())
        branches.push_back(layer.annotations.Find("BranchId")->integer);
    }
    EXPECT_THAT(branches, ElementsAre(0, 1, 2));
    graph.Clear();
    graph.inputs.clear();
    graph.outputs.clear();
    AddConvolutionAndReLU();
  }
}

TEST_F(GNOPassTest, PreparesDirectCouple) {
  AddConvolutionAndReLU();
  const DirectCoupleOrder::Tiling tiling{2, SplitEvenly(64, 4), SplitEvenly(32, 2)};
  const std::vector<std::string> arguments = {"--gno=DC", "--direct-couple=isp:smp:2"};
  ASSERT_TRUE(Run(arguments, {.directCouple = DirectCoupleOrder{{{1, 2, {tiling}}}}}));
  targets.Add(TargetId::EDMA_3_0, test::Only<qir::OutputLayer, qir::WaitLayer, qir::WakeLayer>());
  CompilerOptions options = MakeOptions(arguments);
  options.targets.push_back(TargetId::EDMA_3_0);
  EXPECT_TRUE(ISPPass(options).Run(graph));
  EXPECT_EQ(graph.outputs.size(), 8u);
}

// A compilation goes on if an order is wrong or an agent finds nothing to do.
TEST_F(GNOPassTest, LogsAWrongOrderAndLeavesTheGraphAsItIs) {
  AddConvolutionAndReLU();
  const std::string before = Print();
  const auto withSizes = [](int64_t layer, std::vector<uint32_t> rows) {
    return Orders{.config = ConfigOrder{{{1, 2, {{layer, {{{1}, std::move(rows), {32}, {16}}}}}}}}};
  };
  const char* const kIllegal =
      "ERROR: GNO ConfigAgent Abort: Illegal config to construct Supernodes";
  const struct {
    const char* agent;
    Orders orders;
    const char* message;
  } kCases[] = {
      {"Config", {}, "ERROR: GNO ConfigAgent Abort: Invalid USI."},
      {"Config", {.config = ConfigOrder{{{1, 2}}}}, kIllegal},
      {"Config",
       {.config = ConfigOrder{{{7, 2, CutInto(2, 1).config->supernodes[0].outputs}}}},
       "ERROR: GNO ConfigAgent Abort: Cannot find front id 7"},
      {"Config", withSizes(1, {32, 32}), "ERROR: 1"},
      {"Config", withSizes(2, {32, 31}), kIllegal},
      {"Config", withSizes(2, {64, 0}), kIllegal},
      {"Config", withSizes(2, {32, 32, ~0u}), kIllegal},
      {"Split",
       {.split = SplitOrder{Grid{1, 0, 1, 1}, {}}},
       "ERROR: GNO SplitAgent Abort: Illegal config to construct Supernode"},
      {"Slice",
       {.slice = SliceOrder{}},
       "ERROR: GNO SliceAgent Abort: Illegal config to construct Supernode"},
      {"NDF", {.ndf = NDFConfig{"1:8"}}, "ERROR: GNO NDFAgent Abort: Invalid USI."},
      {"DC", {}, "ERROR: DCAgent Abort: No found USO."},
      {"DC",
       {.directCouple = DirectCoupleOrder{{{1, 1}, {1, 2}}}},
       "ERROR: DCAent abort: Given DirectCouple configuration has overlaped."},
      {"BMP", {}, "WARNING: BMP aborted: Input shape in batch dimension should be greater than 1."},
  };
  for (const auto& [agent, orders, message] : kCases) {
    EXPECT_TRUE(Run({std::string("--gno=") + agent, "--direct-couple=isp:smp:2"}, orders));
    EXPECT_THAT(host::TakeLogTexts(), Contains(message));
    EXPECT_EQ(Print(), before) << message;
  }
  EXPECT_FALSE(Run({"--gno=Basic"}));
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: No match type of Agent: Basic"));
}

// A slice is ordered as the first position and the size along each axis, N, H, W and C.
TEST_F(GNOPassTest, CanComputeOnlyASliceOfALayer) {
  AddConvolutionAndReLU();
  const auto whole = test::GraphRunner::Run(graph)[0];
  const SliceOrder::Slice slice{2, {Range{0, 1}, Range{10, 5}, Range{0, 32}, Range{8, 4}}};
  ASSERT_TRUE(Run({"--gno=Slice"}, {.slice = SliceOrder{{slice}}}));
  const auto part = test::GraphRunner::Run(graph)[0];
  ASSERT_EQ(part.size(), 5u * 32 * 4);
  // The slice has rows 10 to 14 and channels 8 to 11. The whole result has 32 columns of 16
  // channels.
  for (size_t i = 0; i < part.size(); ++i) {
    EXPECT_EQ(part[i], whole[(10 * 32 + i / 4) * 16 + 8 + i % 4]);
  }
}

TEST_F(GNOPassTest, PrintsWhichAxesOfALayerCanBeCut) {
  BeginLayer(5);
  Tensor* x = Add<qir::EluLayer>({AddInput({2, 4, 4, 3})}, 1.0f);
  builder.origin = nullptr;
  x = Add<qir::SoftMaxLayer>({x}, 1.0f, 3u);
  x = Add<qir::ReshapeLayer>({x->shape.type, {4, 2, 4, 3}}, {x});
  AddOutput(Add<qir::TransposeLayer>({x->shape.type, {2, 4, 4, 3}}, {x, MakeInts({1, 0, 2, 3})}));
  testing::internal::CaptureStdout();
  ASSERT_TRUE(Run({"--gno=Caps"}));
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "Dump tile capability of each layer...\n"
            "QIR[0]: EluLayer<5>                 : N:1, H:0, W:0, C:0\n"
            "QIR[1]: SoftMaxLayer<Unknown>       : N:0, H:0, W:0, C:0\n"
            "QIR[2]: ReshapeLayer<Unknown>       : N:0, H:0, W:0, C:0\n"
            "QIR[3]: TransposeLayer<Unknown>     : N:0, H:0, W:0, C:0\n"
            "QIR[4]: OutputLayer<Unknown>        : N:0, H:0, W:0, C:0\n"
            "Dump tile capability done\n");
}

TEST(GNOPassOptionsTest, ChooseTheAgents) {
  const auto getNames = [](std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "test");
    return GetAgentNames(CompilerOptions(*GlobalOptions().Parse(arguments)));
  };
  EXPECT_THAT(getNames({"--gno=BMP,Caps", "--opt-bw"}), ElementsAre("BMP", "Caps"));
  EXPECT_THAT(getNames({"--gno=SMP,BMP", "--gno=SMP"}), ElementsAre("SMP", "BMP"));
  EXPECT_THAT(getNames({"--opt-bw"}), ElementsAre("NDF"));
  EXPECT_THAT(getNames({"--opt=3", "--num-zuna=2"}), ElementsAre("SMP"));
  EXPECT_THAT(getNames({"--opt=3"}), testing::IsEmpty());
  EXPECT_THAT(getNames({"--num-zuna=2"}), testing::IsEmpty());
}

// Results take multiples of 256 bytes, and the last byte of a region stays free.
TEST(MemoryPlannerTest, ReusesMemoryOnceItsLastReaderIsDone) {
  MemoryPlanner planner(/*l1Size=*/1024, /*l2Size=*/2048 + 1023);
  const auto first = planner.Allocate(257, 2), second = planner.Allocate(200, 1);
  ASSERT_TRUE(first && second);
  EXPECT_EQ(first->region, 0);
  EXPECT_EQ(planner.Allocate(256, 1)->region, 1) << "L1 is full";
  planner.FreeOnce(*first);
  EXPECT_EQ(planner.Allocate(600, 1)->region, 1) << "somebody still reads it";
  planner.FreeOnce(*first);
  const auto grown = planner.Allocate(600, 1);
  EXPECT_EQ(std::pair(grown->region, grown->index), std::pair(first->region, first->index));
  EXPECT_FALSE(planner.Allocate(1200, 1));
  planner.Reset();
  EXPECT_FALSE(planner.Allocate(2048, 1));
}

// The second tile begins at row 23 of the result, which lies exactly on row 13 of the operand. The
// accelerator, which counts in fixed point, finds it just behind row 13, so it doesn't need row 12.
TEST(TilerTest, FindsTheOperandsRowsAsTheAcceleratorDoes) {
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  const auto type = [](uint32_t rows) {
    return qir::Shape(qir::DataType::Float32, {1, rows, 4, 4});
  };
  const Layer& resize = *qir::GraphBuilder(graph).Create<qir::ResizeLayer>(
      type(46), graph.AddInput(type(26), {}), qir::ResizeMode::kBilinear, false, false);
  const Tiler tiler(context);
  const Reading reading =
      tiler.GetReading(resize, *resize.GetInput(0), qir::Dimensions::H, {23, 23});
  EXPECT_EQ(reading, (Range{13, 13}));
}

}  // namespace
}  // namespace quiren::compiler::graphite
