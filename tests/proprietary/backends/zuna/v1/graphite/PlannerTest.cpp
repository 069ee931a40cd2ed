#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/v1/graphite/GNOPass.h"
#include "proprietary/backends/zuna/v1/graphite/NodeGraph.h"
#include "proprietary/backends/zuna/v1/graphite/TilerV1.h"
#include "proprietary/backends/zuna/v1/passes/Pipeline.h"
#include "qir/serialization/CompiledNetworkLoader.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"
#include "tests/support/ZunaNetworks.h"
#include "tests/support/ZunaRun.h"

// The planner that cuts networks for ZUNA 1.5 to 2.0 into tiles.

namespace quiren::zuna::V1_X {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using qir::Dimensions;
using testing::ElementsAre;

class PlannerTest : public ZunaPhoneTest {
 protected:
  // Returns the options of a compilation with these arguments. `--gno` names the planner's agent,
  // that is, its strategy.
  static CompilerOptions MakeOptions(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "test");
    return CompilerOptions(*GlobalOptions().Parse(arguments));
  }
};

// The resize only adds columns. So a tile reads exactly the rows that it computes.
TEST_P(PlannerTest, ReadsNoExtraRowsWhenAResizeKeepsTheHeight) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
  const qir::Tensor* x = network.Add<qir::ResizeLayer>(network.Type({1, 128, 128, 16}),
                                                       {network.AddInput({1, 128, 64, 16})},
                                                       qir::ResizeMode::kBilinear,
                                                       /*alignCorners=*/false,
                                                       /*halfPixelCenters=*/false);
  const Tiler tiler(network.context);
  const qir::Layer& resize = *x->GetProducer();
  // Returns which rows of its input the resize reads for these rows of its result.
  const auto getReadRows = [&](graphite::Range rows) {
    return tiler.GetReading(resize, *resize.GetInput(0), Dimensions::H,
                            tiler.GetComputed(resize, Dimensions::H, rows));
  };
  // A range has its first row and its number of rows: these are the upper and the lower half.
  EXPECT_EQ(getReadRows({0, 64}), (graphite::Range{0, 64}));
  EXPECT_EQ(getReadRows({64, 64}), (graphite::Range{64, 64}));
}

// The graph forks where two layers read the same result, and its branches meet in the last sum. All
// layers in between become one element of `topLevel`. x + x is no fork, although it reads x twice.
//
//   node 0: input ─► 1: x + x ─┬─► 2: Abs ─► 3: ReLU ─┬─► 4: sum ─► 5: output
//                              └──────────────────────┘
TEST_P(PlannerTest, FoldsBranchesIntoOneElement) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
  qir::Tensor* x = network.AddInput({1, 32, 32, 16});
  x = network.Add<qir::ElementWiseAddLayer>({x, x});
  qir::Tensor* y = network.Add<qir::ReLULayer>({network.Add<qir::AbsLayer>({x})});
  network.AddOutput(network.Add<qir::ElementWiseAddLayer>({x, y}));
  const NodeGraph nodes(network.graph);

  std::vector<std::pair<uint32_t, uint32_t>> ends;  // the first and the last node of each element
  for (const TLayer& layer : nodes.topLevel) ends.emplace_back(layer.first, layer.last);
  EXPECT_THAT(ends, ElementsAre(std::pair(0, 0), std::pair(1, 1), std::pair(2, 3), std::pair(4, 4),
                                std::pair(5, 5)));

  // A supernode has layers that can be computed together. They read the result of the node `head`.
  EXPECT_TRUE(nodes.MakeSuperNode(/*head=*/1, /*first=*/2, /*last=*/3));
  // Only the ReLU reads the result of the Abs layer, so this result isn't needed outside.
  EXPECT_FALSE(nodes.MakeSuperNode(/*head=*/1, /*first=*/2, /*last=*/4)->members[0].isOutput);
  EXPECT_FALSE(nodes.MakeSuperNode(/*head=*/0, /*first=*/2, /*last=*/3))
      << "the layers read another result than that of node 0";
  EXPECT_FALSE(nodes.MakeSuperNode(/*head=*/0, /*first=*/1, /*last=*/0)) << "there are no layers";
}

// A caller can nest branches as deeply as he likes. The planner must cope with 50,000 levels, too,
// although its agents walk through nested branches recursively.
TEST_P(PlannerTest, PlansDeeplyNestedBranches) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
  // The chain forks at each of these tensors: a sum reads it, too. The sums follow in the reverse
  // order, so that the branches of each fork enclose those of all later forks.
  std::vector<qir::Tensor*> forks = {network.AddInput({1, 32, 32, 16})};
  while (forks.size() < 50'000) forks.push_back(network.Add<qir::AbsLayer>({forks.back()}));
  qir::Tensor* x = network.Add<qir::ReLULayer>({forks.back()});
  for (qir::Tensor* fork : llvm::reverse(forks)) {
    x = network.Add<qir::ElementWiseAddLayer>({x, fork});
  }
  network.AddOutput(x);
  for (const char* agent : {"--gno=NDF", "--gno=LS"}) {
    EXPECT_TRUE(GNOPass(target, MakeOptions({agent})).Run(network.graph));
  }
}

// A transpose can't be cut into tiles. The chain of layers behind it can, although its first layer
// reads a tensor twice.
TEST_P(PlannerTest, CutsTheLayersBehindATranspose) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
  qir::Tensor* x = network.AddInput({1, 128, 128, 16});
  x = network.Convolve<qir::Conv2DLayer>(x, 16, {3, 3, {1, 1}, {1, 1, 1, 1}});
  x = network.Add<qir::TransposeLayer>({x, network.MakeInts({0, 2, 1, 3})});
  x = network.Add<qir::ElementWiseAddLayer>({x, x});
  network.AddOutput(network.Add<qir::AbsLayer>({network.Add<qir::ReLULayer>({x})}));
  const CompilerOptions options = MakeOptions({"--gno=LS", "--l1-size-kb=128"});

  // The network must compute the same numbers in tiles.
  const auto before = test::GraphRunner::Run(network.graph);
  ASSERT_TRUE(GNOPass(target, options).Run(network.graph));
  EXPECT_EQ(test::GraphRunner::Run(network.graph), before);

  // Each tile of the chain has an Abs layer of its own. The planner tries heights in steps of 8
  // rows, which have 2 KB each. Two results must lie on the chip at the same time. With 32 rows,
  // they would need all of its 128 KB, and the planner always leaves some memory free.
  std::vector<uint32_t> heights;
  for (const qir::Layer& layer : network.graph) {
    if (layer.Is<qir::AbsLayer>()) heights.push_back(layer.GetOutput()->shape[Dimensions::H]);
  }
  EXPECT_THAT(heights, ElementsAre(24, 24, 24, 24, 24, 8));
}

// A resize that doubles the height and the width of an image is cut into tiles for two cores. That
// mustn't change its results, although a tile can need a row of its neighbour to interpolate.
TEST_P(PlannerTest, CutsEnlargedImages) {
  for (const bool isAligned : {false, true}) {
    test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
    // With aligned corners, the distance from the first to the last pixel doubles: from 63 to 126.
    const uint32_t side = isAligned ? 127 : 128;
    qir::Tensor* x = network.Add<qir::ReLULayer>({network.AddInput({1, 64, 64, 16})});
    x = network.Add<qir::ResizeLayer>(network.Type({1, side, side, 16}), {x},
                                      qir::ResizeMode::kBilinear, isAligned,
                                      /*halfPixelCenters=*/false);
    network.AddOutput(network.Add<qir::AbsLayer>({x}));
    const auto before = test::GraphRunner::Run(network.graph);
    const CompilerOptions options = MakeOptions({"--gno=SMP", "--num-zuna=2"});
    ASSERT_TRUE(GNOPass(target, options).Run(network.graph));
    EXPECT_EQ(test::GraphRunner::Run(network.graph), before);
    const auto isResize = [](const qir::Layer& layer) { return layer.Is<qir::ResizeLayer>(); };
    EXPECT_GT(llvm::count_if(network.graph, isResize), 1);
  }
}

// An image has 512 rows of 1 KB, and each layer needs its input and its output in the 400 KB on the
// chip. Two tiles are too large for that, three fit.
TEST_P(PlannerTest, CutsTilesAsLargeAsFit) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
  qir::Tensor* x = network.AddInput({1, 512, 64, 16});
  for (int i = 0; i < 3; ++i) x = network.Add<qir::AbsLayer>({x});
  network.AddOutput(x);
  ASSERT_TRUE(GNOPass(target, MakeOptions({"--gno=LS", "--l1-size-kb=400"})).Run(network.graph));
  uint32_t highest = 0;
  for (const qir::Layer& layer : network.graph) {
    if (layer.Is<qir::AbsLayer>()) {
      highest = std::max(highest, layer.GetOutput()->shape[Dimensions::H]);
    }
  }
  // The planner tries heights in steps of 8 rows. This is the smallest one with only three tiles.
  EXPECT_EQ(highest, 176);
}

// Without a plan, a MobileNet is a single chain of commands, which can't be split over two cores.
// The agent SMP cuts each command into a tile for each core, where that is possible.
TEST_P(PlannerTest, LetsTwoCoresShareAMobileNet) {
  // Compiles a MobileNet for two cores, and returns how many commands each core runs.
  const auto countCommands = [&](std::vector<std::string> arguments) {
    arguments.push_back("--num-zuna=2");
    CompilerOptions options = MakeOptions(arguments);
    options.targets = {target};
    test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
    AddMobileNetV1(network);
    const auto runtime = compiler::Compile(network.context.GetModule(), options).runtime;

    // Store the compiled network and load it again, since its commands can be read then.
    std::vector<uint8_t> stored;
    std::vector<size_t> counts;
    if (!runtime || !runtime->WriteCompiledNetwork(stored)) return counts;
    const auto loaded = CompiledNetworkLoader::Load(stored);
    const dla::CompiledResult& result = *loaded->GetFirstGraph().mCompiledResults.back();
    for (size_t core = 0; core < result.mCodeInfoTable.size(); ++core) {
      const dla::StaticDataRef code = result.mStaticData.at(result.GetCodeObjectId(core));
      counts.push_back(code.size() / sizeof(zuna1::CommandRecord));
    }
    return counts;
  };

  // Without a plan, one core runs all commands, and the log says so.
  host::TakeLogTexts();  // forgets earlier texts
  EXPECT_THAT(countCommands({}), ElementsAre(29));
  EXPECT_THAT(
      host::TakeLogTexts(),
      testing::IsSupersetOf(
          {"ERROR: Code splitting failed",
           "INFO: This part of the network can't be split: one core of ZUNA computes all of it"}));

  // With a plan, there are nearly twice as many commands, and each core runs about half of them.
  EXPECT_THAT(countCommands({"--gno=SMP"}), ElementsAre(27, 29));
}

INSTANTIATE_TEST_SUITE_P(Zuna20, PlannerTest,
                         testing::Values(std::pair(TargetId::ZUNA_2_0, 2000000)));

// GNOPass is the planner. ZUNA 2.1 has none, even if the options ask for a plan.
TEST(PlannerPipelineTest, Zuna21HasNoPlanner) {
  const auto hasPlanner = [](TargetId::Kind target) {
    const std::vector<std::string> arguments = {"test", "--gno=NDF"};
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    options.targets = {TargetId::ZUNA_2_0, TargetId::ZUNA_2_1};
    const qir::PassPipeline pipeline = MakeQirPipeline(target, options);
    return llvm::any_of(pipeline.passes, [](const auto& pass) { return pass->name == "GNOPass"; });
  };
  EXPECT_TRUE(hasPlanner(TargetId::ZUNA_2_0));
  EXPECT_FALSE(hasPlanner(TargetId::ZUNA_2_1));
}

}  // namespace
}  // namespace quiren::zuna::V1_X
