/*
 * Checks the latencies that the cost models of two ZUNA generations predict for small networks,
 * and what the planner and the grouping of layers make of them. Most tests build a graph, parse
 * compiler options and create a model from them. GetLatency then describes the whole graph as one
 * node, cut into a grid of tiles, and asks the model for nanoseconds.
 */
#include <gmock/gmock.h>

#include "compiler/graphite/GNOPass.h"
#include "proprietary/backends/zuna/graphite/CostModelV1.h"
#include "proprietary/backends/zuna/graphite/CostModelV3.h"
#include "tests/support/TestTarget.h"
#include "tests/support/ZunaNetworks.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using graphite::Grid;

// For a whole graph in tiles of equal size.
uint64_t GetLatency(test::ZunaGraph& network, graphite::CostModel& model, const Grid& grid) {
  const graphite::Tiler tiler(network.context);
  const graphite::SuperNode node(
      graphite::GetLayersBetween(network.graph.front(), network.graph.back()));
  // The survey calls this function to cut an extent into `count` ranges. For example, 48 rows in 3
  // tiles give 16 rows each.
  graphite::CostSurvey survey(tiler, model, node, [](uint32_t extent, uint32_t count) {
    return graphite::MakeRanges(graphite::SplitLargerFirst(extent, count));
  });
  // Describe may have no result for a grid. The latency is then kInfeasible, so a test that
  // expects a real number fails instead of reading an empty value.
  const auto works = survey.Describe(grid);
  return works ? model.GetLatency(*works) : graphite::kInfeasible;
}

// Gives the planner the same kind of cost model, built in the same way, as the one that the test
// below asks directly. So the planner's choice can be compared with those latencies.
struct Zuna20 : test::TestTarget {
  using TestTarget::TestTarget;
  std::unique_ptr<graphite::CostModel> MakeCostModel() const override {
    return std::make_unique<V1_X::CostModel>(GetKind(), options, options.l1Bandwidth);
  }
};

TEST(CostModelV1Test, TilesKeepResultsOnTheChip) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  AddSevenConvolutions(network);
  const std::vector<std::string> arguments = {"test", "--gno=NDF", "--l1-size-kb=2048"};
  CompilerOptions options(*GlobalOptions().Parse(arguments));
  options.targets = {TargetId::ZUNA_2_0};
  V1_X::CostModel model(TargetId::ZUNA_2_0, options, options.l1Bandwidth);
  // The factor 1e-6 turns nanoseconds into milliseconds. A grid counts the tiles along each
  // dimension, so {1, 2, 4, 1} cuts the height in two and the width in four.
  EXPECT_NEAR(GetLatency(network, model, {1, 1, 1, 1}) * 1e-6, 22.66, 0.005);
  EXPECT_NEAR(GetLatency(network, model, {1, 2, 4, 1}) * 1e-6, 18.93, 0.005);

  // That is what the planner chooses: two rows of four.
  test::TestTargets targets;
  targets.Add<Zuna20>(TargetId::ZUNA_2_0);
  ASSERT_TRUE(graphite::GNOPass(options).Run(network.graph));
  std::vector<std::pair<uint32_t, uint32_t>> joined;
  // The concatenations show which grid was chosen: four tiles are joined along the width (axis 2)
  // for each of the two rows, then both rows along the height (axis 1).
  for (const qir::Layer& layer : network.graph) {
    const auto* concat = layer.As<qir::ConcatLayer>();
    if (concat) joined.emplace_back(concat->axis, layer.GetNumInputs());
  }
  EXPECT_THAT(joined, testing::ElementsAre(std::pair(2, 4), std::pair(2, 4), std::pair(1, 2)));
}

using qir::DataType;
using test::ZunaGraph;

void AddConvolution(ZunaGraph& g) {
  g.AddOutput(
      g.Convolve<qir::Conv2DLayer>(g.AddInput({1, 48, 32, 64}), 64, {3, 3, {1, 1}, {1, 1, 1, 1}}));
}
// Of a pixel.
void AddDepthwise(ZunaGraph& g) {
  g.AddOutput(g.Convolve<qir::DepthwiseConv2DLayer>(g.AddInput({1, 3, 3, 4096}), 4096, {}));
}
void AddPool(ZunaGraph& g) {
  g.AddOutput(g.Pool<qir::MaxPool2DLayer>(g.AddInput({1, 64, 64, 16}), {8, 2}));
}
// The first result waits for the last layer, while two others are made.
void AddSkippedLayers(ZunaGraph& g) {
  // Each result has 32 * 32 * 16 = 16,384 elements, or 16 KiB with 8-bit integers. An L1 of 32 KiB
  // holds two of them, but `x` must stay while the next two are made.
  qir::Tensor* x = g.Add<qir::AbsLayer>({g.AddInput({1, 32, 32, 16})});
  qir::Tensor* y = g.Add<qir::NegLayer>({g.Add<qir::AbsLayer>({x})});
  g.AddOutput(g.Add<qir::ElementWiseAddLayer>({y, x}));
}

const struct {
  const char* name;
  TargetId::Kind target;
  DataType type;
  void (*add)(ZunaGraph&);
  Grid tiles;
  // One more command line option, or an empty string for none.
  const char* argument;
  uint64_t nanoseconds;
} kCosts[] = {
    {"bytes", TargetId::ZUNA_2_0, DataType::UInt8Asymmetric, AddConvolution, {1, 1, 1, 1}, "", 0},
    {"halves", TargetId::ZUNA_2_0, DataType::Float16, AddConvolution, {1, 1, 1, 1}, "", 0},
    {"halves", TargetId::ZUNA_3_0, DataType::Float16, AddConvolution, {1, 1, 1, 1}, "", 0},
    {"three tiles", TargetId::ZUNA_2_0, DataType::Float16, AddConvolution, {1, 3, 1, 1}, "", 0},
    {"three tiles on two cores",
     TargetId::ZUNA_2_0,
     DataType::Float16,
     AddConvolution,
     {1, 3, 1, 1},
     "--num-zuna=2",
     0},
    {"a filter for each channel",
     TargetId::ZUNA_2_0,
     DataType::UInt8Asymmetric,
     AddDepthwise,
     {1, 1, 1, 1},
     "",
     0},
    {"windows of 2 x 8",
     TargetId::ZUNA_3_0,
     DataType::UInt8Asymmetric,
     AddPool,
     {1, 1, 1, 1},
     "",
     0},
    {"room for two results of three",
     TargetId::ZUNA_2_0,
     DataType::UInt8Asymmetric,
     AddSkippedLayers,
     {1, 1, 1, 1},
     "--l1-size-kb=32",
     0},
};

TEST(CostModelTest, TellsNanoseconds) {
  for (const auto& [name, target, type, add, tiles, argument, nanoseconds] : kCosts) {
    SCOPED_TRACE(fmt::format("{}, {}", name, argument));
    ZunaGraph network(type, target);
    add(network);
    std::vector<std::string> arguments = {"test"};
    if (*argument) arguments.push_back(argument);
    const CompilerOptions options(*GlobalOptions().Parse(arguments));
    V1_X::CostModel older(target, options, options.l1Bandwidth);
    V3_0::CostModel newer(options);
    // Both models exist, but only the one for the target is asked. The cast gives both branches
    // the common base class, without which the conditional expression wouldn't compile.
    graphite::CostModel& model =
        target == TargetId::ZUNA_3_0 ? static_cast<graphite::CostModel&>(newer) : older;
    EXPECT_EQ(GetLatency(network, model, tiles), nanoseconds);
  }
}

// A convolution hands its result on to the ReLU, unless the compiler doesn't try.
TEST(CostModelV3Test, GroupsNeedNoMemoryInBetween) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_3_0);
  qir::Tensor* x = network.Convolve<qir::Conv2DLayer>(network.AddInput({1, 8, 8, 16}), 16, {1, 1});
  network.AddOutput(network.Add<qir::ReLULayer>({x}));
  const auto getLatency = [&](uint8_t level) {
    // The level must be set before the model is created from these options.
    network.options.optimizationLevel = level;
    V3_0::CostModel model(network.options);
    return GetLatency(network, model, {1, 1, 1, 1});
  };
  // 10 GiB/s for 1024 bytes of each tensor, 256 of the filter and 64 of the bias.
  EXPECT_EQ(getLatency(2), 125u + 95u);
  // At level 0, each layer reads and writes memory by itself. The convolution moves 1,344 bytes in
  // and 1,024 out, which takes 220 ns, and the ReLU 2 * 1,024 bytes, which takes 190 ns. At level
  // 2, the tensor between them costs nothing: 125 ns to read the operands and 95 ns to write the
  // last result remain.
  EXPECT_EQ(getLatency(0), 220u + 190u);
}

TEST(CostModelV3Test, GroupsGetLongerWithTheLevel) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_3_0);
  qir::Tensor* first = network.Convolve<qir::Conv2DLayer>(network.AddInput({1, 8, 8, 16}), 16, {});
  qir::Tensor* x = network.Add<qir::ReLULayer>({first});
  x = network.Convolve<qir::Conv2DLayer>(x, 16, {1, 1});
  qir::Tensor* skipped = network.Add<qir::ReLULayer>({x});
  x = network.Convolve<qir::Conv2DLayer>(skipped, 16, {1, 1});
  x = network.Add<qir::ElementWiseAddLayer>({skipped, x});
  network.AddOutput(network.Add<qir::ReLULayer>({x}));
  // The lengths count layers from the first convolution on. Level 1 adds its ReLU, and level 2 the
  // next convolution and ReLU, up to the result that is read twice. Level 3 goes on to the
  // addition that reads it again, but leaves out the last of the seven layers.
  const uint32_t kLengths[] = {1, 2, 4, 6};
  for (uint8_t level = 0; level < 4; ++level) {
    network.options.optimizationLevel = level;
    const V3_0::CostModel model(network.options);
    EXPECT_EQ(model.GetFusionLength(*first->GetProducer()), kLengths[level]);
  }
}

}  // namespace
}  // namespace quiren::zuna
