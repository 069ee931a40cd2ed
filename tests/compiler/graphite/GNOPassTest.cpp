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

// Tests of the pass that cuts layers into tiles. It has several agents, and the option --gno
// chooses among them. An agent plans which layers to compute together, and in which tiles. Some
// agents find plans by themselves, others need orders: instructions of the caller, here of the
// test.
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
  // Runs the pass over `graph`, and returns whether it has succeeded. The log then only has the
  // messages of this run.
  bool Run(std::vector<std::string> arguments, Orders orders = {}) {
    const CompilerOptions options = MakeOptions(std::move(arguments));
    host::TakeLogRecords();
    return GNOPass(options, {}, std::move(orders)).Run(graph);
  }

  // Gives the layers that follow this id, by which orders name them.
  void BeginLayer(uint32_t id) { builder.origin = context.CreateOrigin(id, ""); }

  // Adds a 3 x 3 convolution and a ReLU, which orders name 1 and 2. Both results have 64 rows, 32
  // columns and 16 channels.
  void AddConvolutionAndReLU() {
    const qir::Shape result(qir::DataType::Float32, {1, 64, 32, 16});
    BeginLayer(1);
    Tensor* x = Add<qir::Conv2DLayer>(
        result, {AddInput(result), MakeFloats({16, 3, 3, 16}), MakeFloats({16})},
        /*stride=*/NNSize{1, 1}, NNPadding{1, 1, 1, 1}, /*dilation=*/NNSize{1, 1});
    BeginLayer(2);
    AddOutput(Add<qir::ReLULayer>({x}));
  }
  // Returns the order to compute layers 1 and 2 together, in this many rows and columns of tiles.
  // Each tile has all channels.
  static Orders CutInto(uint32_t rows, uint32_t columns) {
    const OutputTiling tiling{2, {{{1}, SplitEvenly(64, rows), SplitEvenly(32, columns), {16}}}};
    return {.config = ConfigOrder{{{1, 2, {tiling}}}}};
  }

  bool takesLayers = true;  // whether ZUNA supports the layers
  test::TestTargets targets;
};

// Each of two cores computes 32 of the 64 rows. It reads one row more than that, since the filter
// has three rows: the first core reads the rows 0 to 32, and the second core the rows 31 to 63.
TEST_F(GNOPassTest, GivesEachCoreHalfOfTheRows) {
  AddConvolutionAndReLU();
  ASSERT_TRUE(Run({"--gno=SMP", "--num-zuna=2"}));
  EXPECT_EQ(Kinds(),
            "SliceLayer Conv2DLayer ReLULayer SliceLayer Conv2DLayer ReLULayer ConcatLayer");

  // Each SliceLayer cuts out what a core reads.
  constexpr uint32_t kBegins = 1;  // the operand that has the first position along each axis
  std::vector<int32_t> firstRows;
  std::vector<uint32_t> heights;
  std::vector<NNPadding> paddings;
  for (const Layer& layer : graph) {
    if (layer.Is<qir::SliceLayer>()) {
      const auto begins = qir::GetConstantValues<int32_t>(layer.GetInput(kBegins));
      firstRows.push_back(begins[qir::Dimensions::H]);
      heights.push_back(layer.GetOutput()->shape[qir::Dimensions::H]);
    }
    if (const auto* conv = layer.As<qir::Conv2DLayer>()) paddings.push_back(conv->padding);
  }
  EXPECT_THAT(firstRows, ElementsAre(0, 31));
  EXPECT_THAT(heights, ElementsAre(33, 33));
  // There is no padding where the image goes on: below the upper half, and above the lower half.
  EXPECT_THAT(paddings, ElementsAre(NNPadding{1, 1, 0, 1}, NNPadding{0, 1, 1, 1}));
  EXPECT_EQ(graph.outputs[0]->GetInput(0)->GetProducer()->As<qir::ConcatLayer>()->axis,
            qir::Dimensions::H);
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

    // The layer behind has 64 rows. It adds the single row to each of them, or enlarges the image
    // with eight rows.
    const qir::Shape type(qir::DataType::Float32, {1, 64, 8, 4});
    Tensor* large = rows == 1 ? Add<qir::ElementWiseAddLayer>(type, {AddInput(type), small})
                              : Add<qir::ResizeLayer>(type, {small}, qir::ResizeMode::kNearest,
                                                      /*alignCorners=*/false,
                                                      /*halfPixelCenters=*/false);
    AddOutput(large);

    // There is a copy of this layer for each tile, and at least one tile for each core.
    const qir::LayerKind kind = large->GetProducer()->GetKind();
    ASSERT_TRUE(Run({"--gno=NDF", "--num-zuna=11"}));
    const auto isTile = [&](const Layer& layer) { return layer.GetKind() == kind; };
    EXPECT_GE(llvm::count_if(graph, isTile), 11) << rows;
    graph.Clear();
    graph.inputs.clear();
    graph.outputs.clear();
  }
}

// ZUNA and the QVM support no layer here. NEON supports the convolution and the ReLU, but not the
// slices with which tiles begin.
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
    ASSERT_TRUE(Run({"--gno=Config"}, CutInto(/*rows=*/3, /*columns=*/1)));
    std::vector<int64_t> branches;  // the number of each tile
    for (const Layer& layer : graph) {
      if (layer.Is<qir::ReLULayer>())
        branches.push_back(layer.annotations.Find("BranchId")->integer);
    }
    EXPECT_THAT(branches, ElementsAre(0, 1, 2));

    // Build the same graph again.
    graph.Clear();
    graph.inputs.clear();
    graph.outputs.clear();
    AddConvolutionAndReLU();
  }
}

// With direct couple, a network exchanges tiles with the camera's image processor while it runs.
// ISPPass prepares the graph for that, after GNOPass has cut it into tiles. Here it must accept
// what GNOPass has made, and give each tile an output of its own.
TEST_F(GNOPassTest, PreparesDirectCouple) {
  // Cut the layers 1 and 2 into four rows and two columns of tiles.
  AddConvolutionAndReLU();
  const DirectCoupleOrder::Tiling tiling{/*layerId=*/2, SplitEvenly(64, 4), SplitEvenly(32, 2)};
  const std::vector<std::string> arguments = {"--gno=DC", "--direct-couple=isp:smp:2"};
  ASSERT_TRUE(Run(arguments, {.directCouple = DirectCoupleOrder{{{1, 2, {tiling}}}}}));

  // Let EDMA, the copy engine, take part as well.
  targets.Add(TargetId::EDMA_3_0, test::Only<qir::OutputLayer, qir::WaitLayer, qir::WakeLayer>());
  CompilerOptions options = MakeOptions(arguments);
  options.targets.push_back(TargetId::EDMA_3_0);
  EXPECT_TRUE(ISPPass(options).Run(graph));
  EXPECT_EQ(graph.outputs.size(), 4u * 2);
}

// A compilation goes on if an order is wrong or an agent finds nothing to do.
TEST_F(GNOPassTest, LogsAWrongOrderAndLeavesTheGraphAsItIs) {
  AddConvolutionAndReLU();
  const std::string before = Print();
  // Returns the order to compute layers 1 and 2 together, and to cut the result of `layer` into
  // tiles with these numbers of rows. It has 64 rows.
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
      // There is no order, or it doesn't say how to cut the result.
      {"Config", {}, "ERROR: GNO ConfigAgent Abort: Invalid USI."},
      {"Config", {.config = ConfigOrder{{{1, 2}}}}, kIllegal},
      // There is no layer 7.
      {"Config",
       {.config = ConfigOrder{{{7, 2, CutInto(2, 1).config->supernodes[0].outputs}}}},
       "ERROR: GNO ConfigAgent Abort: Cannot find front id 7"},
      // An order can only cut results that are read outside of the supernode. Only layer 2 reads
      // the result of layer 1. The log gives the layer's number in a message of its own.
      {"Config", withSizes(1, {32, 32}), "ERROR: 1"},
      // A row is missing, a tile is empty, or a tile begins behind the last row.
      {"Config", withSizes(2, {32, 31}), kIllegal},
      {"Config", withSizes(2, {64, 0}), kIllegal},
      {"Config", withSizes(2, {32, 32, ~0u}), kIllegal},
      // No tiles along H.
      {"Split",
       {.split = SplitOrder{Grid{1, 0, 1, 1}, {}}},
       "ERROR: GNO SplitAgent Abort: Illegal config to construct Supernode"},
      // No slice for the output.
      {"Slice",
       {.slice = SliceOrder{}},
       "ERROR: GNO SliceAgent Abort: Illegal config to construct Supernode"},
      // The text must have four numbers, one for each axis.
      {"NDF", {.ndf = NDFConfig{"1:8"}}, "ERROR: GNO NDFAgent Abort: Invalid USI."},
      // There is no order, or layer 1 is in two runs of layers.
      {"DC", {}, "ERROR: DCAgent Abort: No found USO."},
      {"DC",
       {.directCouple = DirectCoupleOrder{{{1, 1}, {1, 2}}}},
       "ERROR: DCAent abort: Given DirectCouple configuration has overlaped."},
      // BMP computes each image of a batch by itself, but there is only one.
      {"BMP", {}, "WARNING: BMP aborted: Input shape in batch dimension should be greater than 1."},
  };
  for (const auto& [agent, orders, message] : kCases) {
    EXPECT_TRUE(Run({std::string("--gno=") + agent, "--direct-couple=isp:smp:2"}, orders));
    EXPECT_THAT(host::TakeLogTexts(), Contains(message));
    EXPECT_EQ(Print(), before) << message;
  }

  // If there is no agent of this name, the pass fails.
  EXPECT_FALSE(Run({"--gno=Basic"}));
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: No match type of Agent: Basic"));
}

// A slice is ordered as the first position and the size along each axis, N, H, W and C.
TEST_F(GNOPassTest, CanComputeOnlyASliceOfALayer) {
  AddConvolutionAndReLU();
  const auto whole = test::GraphRunner::Run(graph)[0];
  const SliceOrder::Slice slice{/*layerId=*/2,
                                {Range{0, 1}, Range{10, 5}, Range{0, 32}, Range{8, 4}}};
  ASSERT_TRUE(Run({"--gno=Slice"}, {.slice = SliceOrder{{slice}}}));
  const auto part = test::GraphRunner::Run(graph)[0];
  ASSERT_EQ(part.size(), 5u * 32 * 4);
  // The slice has rows 10 to 14 and channels 8 to 11. The whole result has 32 columns of 16
  // channels.
  for (size_t i = 0; i < part.size(); ++i) {
    EXPECT_EQ(part[i], whole[(10 * 32 + i / 4) * 16 + 8 + i % 4]);
  }
}

// The agent Caps prints 1 for an axis that can be cut. An EluLayer can only be cut along N, the
// batch. So can some ReshapeLayers and TransposeLayers, but these two change the batch. Only the
// EluLayer comes from a known operation of the caller's model, number 5.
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

// The option --gno lists the agents. Without it, other options choose one agent or none.
TEST(GNOPassOptionsTest, ChooseTheAgents) {
  const auto getNames = [](std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "test");
    return GetAgentNames(CompilerOptions(*GlobalOptions().Parse(arguments)));
  };
  EXPECT_THAT(getNames({"--gno=BMP,Caps", "--opt-bw"}), ElementsAre("BMP", "Caps"));
  EXPECT_THAT(getNames({"--gno=SMP,BMP", "--gno=SMP"}), ElementsAre("SMP", "BMP"))
      << "an agent that is listed twice works once";

  EXPECT_THAT(getNames({"--opt-bw"}), ElementsAre("NDF"));
  // SMP shares layers among cores. It is only chosen for several cores at optimisation level 3.
  EXPECT_THAT(getNames({"--opt=3", "--num-zuna=2"}), ElementsAre("SMP"));
  EXPECT_THAT(getNames({"--opt=3"}), testing::IsEmpty());
  EXPECT_THAT(getNames({"--num-zuna=2"}), testing::IsEmpty());
}

// MemoryPlanner estimates which results can stay in L1, region 0, or else in L2, region 1. Results
// take multiples of 256 bytes. Only a result that reuses memory can take the last free byte of a
// region.
TEST(MemoryPlannerTest, ReusesMemoryOnceItsLastReaderIsDone) {
  // Sizes are rounded down to multiples of 1024 bytes, so L2 has 2048.
  MemoryPlanner planner(/*l1Size=*/1024, /*l2Size=*/2048 + 1023);

  // These take 512 and 256 bytes of L1, which leaves 256.
  const auto first = planner.Allocate(257, /*readers=*/2);
  const auto second = planner.Allocate(200, /*readers=*/1);
  ASSERT_TRUE(first && second);
  EXPECT_EQ(first->region, 0);
  EXPECT_EQ(planner.Allocate(256, /*readers=*/1)->region, 1)
      << "it would take the last free byte of L1";

  // Only when both readers are done, the memory of `first` is free. Its 512 bytes can grow by the
  // 256 that are left, and this is enough for 600.
  planner.FreeOnce(*first);
  EXPECT_EQ(planner.Allocate(600, /*readers=*/1)->region, 1) << "somebody still reads it";
  planner.FreeOnce(*first);
  const auto grown = planner.Allocate(600, /*readers=*/1);
  EXPECT_EQ(std::pair(grown->region, grown->index), std::pair(first->region, first->index));

  // L2 has 2048 - 256 - 768 = 1024 free bytes. Even when it is empty, a result can't fill it.
  EXPECT_FALSE(planner.Allocate(1200, /*readers=*/1));
  planner.Reset();
  EXPECT_FALSE(planner.Allocate(2048, /*readers=*/1));
}

// A resize from 26 to 46 rows is cut into two tiles of 23 rows. The second tile begins at row 23 of
// the result, which lies exactly on row 13 of the operand, since 23 * 26 / 46 = 13. The
// accelerator, which counts in fixed point, finds it just behind row 13, so it doesn't need row 12.
TEST(TilerTest, FindsTheOperandsRowsAsTheAcceleratorDoes) {
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  const auto type = [](uint32_t rows) {
    return qir::Shape(qir::DataType::Float32, {1, rows, 4, 4});
  };
  const Layer& resize = *qir::GraphBuilder(graph).Create<qir::ResizeLayer>(
      type(46), graph.AddInput(type(26), {}), qir::ResizeMode::kBilinear,
      /*alignCorners=*/false, /*halfPixelCenters=*/false);
  const Tiler tiler(context);
  const Reading reading = tiler.GetReading(resize, *resize.GetInput(0), qir::Dimensions::H,
                                           /*result=*/{.begin = 23, .size = 23});
  EXPECT_EQ(reading, (Range{.begin = 13, .size = 13}));
}

}  // namespace
}  // namespace quiren::compiler::graphite
