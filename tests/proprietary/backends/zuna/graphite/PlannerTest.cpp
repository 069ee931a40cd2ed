/*
 * Checks the planner that cuts networks into tiles, from its single steps up to whole compiled
 * networks. Small graphs are built by hand, and the tests look at the rows that a tile reads, at
 * how layers are grouped into nodes, and at the layers that GNOPass leaves in the graph. Others
 * compile a network and count the commands of each core, or look for the pass in the pipeline of a
 * target. The last part goes through the C interface: it runs one model without hints and then
 * with several, and expects the same bytes.
 */
#include <gmock/gmock.h>

#include <deque>
#include <set>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/graphite/GNOPass.h"
#include "proprietary/backends/zuna/graphite/NodeGraph.h"
#include "proprietary/backends/zuna/graphite/TilerV1.h"
#include "proprietary/backends/zuna/passes/Pipeline.h"
#include "qir/serialization/CompiledNetworkLoader.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"
#include "tests/api/SmallModels.h"
#include "tests/support/ZunaNetworks.h"
#include "tests/support/ZunaRun.h"

// Plans for ZUNA 1.5 to 2.0.

namespace quiren::zuna::V1_X {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using qir::Dimensions;
using testing::ElementsAre;

class PlannerTest : public ZunaPhoneTest {
 protected:
  static CompilerOptions MakeOptions(std::vector<std::string> arguments) {
    // The word "test" stands where a command line has the name of the program, so callers pass
    // only the flags.
    arguments.insert(arguments.begin(), "test");
    return CompilerOptions(*GlobalOptions().Parse(arguments));
  }
};

// Only the columns change, so that rows are read as they are.
TEST_P(PlannerTest, ReadsOneAxisOfAResize) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
  const qir::Tensor* x = network.Add<qir::ResizeLayer>(network.Type({1, 128, 128, 16}),
                                                       {network.AddInput({1, 128, 64, 16})},
                                                       qir::ResizeMode::kBilinear, false, false);
  const Tiler tiler(network.context);
  const qir::Layer& resize = *x->GetProducer();
  // GetComputed turns the rows of a tile into the range that GetReading needs. Columns double from
  // 64 to 128, but there are 128 rows on both sides. So each half of the rows needs the same half
  // of the input, without neighbours from the other one.
  const auto read = [&](graphite::Range rows) {
    return tiler.GetReading(resize, *resize.GetInput(0), Dimensions::H,
                            tiler.GetComputed(resize, Dimensions::H, rows));
  };
  EXPECT_EQ(read({0, 64}), (graphite::Range{0, 64}));
  EXPECT_EQ(read({64, 64}), (graphite::Range{64, 64}));
}

// x + x has no branches; a sum of x and what is made of it has one.
TEST_P(PlannerTest, FoldsBranches) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
  qir::Tensor* x = network.AddInput({1, 32, 32, 16});
  x = network.Add<qir::ElementWiseAddLayer>({x, x});
  qir::Tensor* y = network.Add<qir::ReLULayer>({network.Add<qir::AbsLayer>({x})});
  network.AddOutput(network.Add<qir::ElementWiseAddLayer>({x, y}));
  const NodeGraph nodes(network.graph);
  std::vector<std::pair<uint32_t, uint32_t>> ends;
  for (const TLayer& layer : nodes.topLevel) ends.emplace_back(layer.first, layer.last);
  // Layer 0 is the input, 1 is x + x, 2 and 3 are Abs and ReLU, 4 is the second sum and 5 the
  // output. Both operands of layer 1 come straight from layer 0, so it stays by itself. Layers 2
  // and 3 lie on a detour between layers 1 and 4, and become one entry.
  EXPECT_THAT(ends, ElementsAre(std::pair(0, 0), std::pair(1, 1), std::pair(2, 3), std::pair(4, 4),
                                std::pair(5, 5)));
  // The arguments are the layer that the region reads from, then its first and its last layer.
  EXPECT_TRUE(nodes.MakeSuperNode(1, 2, 3));
  // The result of Abs is read only by ReLU, which is in the region as well, so it doesn't leave
  // the region.
  EXPECT_FALSE(nodes.MakeSuperNode(1, 2, 4)->members[0].isOutput);
  // Abs reads layer 1, so a region that claims to read from layer 0 is refused with an empty
  // result.
  EXPECT_FALSE(nodes.MakeSuperNode(0, 2, 3)) << "reads something else";
}

// Each sum is that of what lies between it and its fork, and of the fork: there is no end to what a
// caller can put inside of one another.
TEST_P(PlannerTest, StandsBranchesInBranches) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
  // The forks are the input and 49,999 Abs layers. The sums take them from the last to the first,
  // so the innermost sum has the last fork and the outermost has the input: 50,000 branches stand
  // in one another. Code that called itself for each level would need as many stack frames.
  std::vector<qir::Tensor*> forks = {network.AddInput({1, 32, 32, 16})};
  while (forks.size() < 50'000) forks.push_back(network.Add<qir::AbsLayer>({forks.back()}));
  qir::Tensor* x = network.Add<qir::ReLULayer>({forks.back()});
  for (qir::Tensor* fork : llvm::reverse(forks)) {
    x = network.Add<qir::ElementWiseAddLayer>({x, fork});
  }
  network.AddOutput(x);
  // The pass works on the graph in place, so LS gets what NDF has left.
  for (const char* agent : {"--gno=NDF", "--gno=LS"}) {
    EXPECT_TRUE(GNOPass(target, MakeOptions({agent})).Run(network.graph));
  }
}

// A chain whose first layer takes one tensor twice, behind a layer that can't be cut.
TEST_P(PlannerTest, CutsWhatFollowsATranspose) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
  qir::Tensor* x = network.AddInput({1, 128, 128, 16});
  x = network.Convolve<qir::Conv2DLayer>(x, 16, {3, 3, {1, 1}, {1, 1, 1, 1}});
  x = network.Add<qir::TransposeLayer>({x, network.MakeInts({0, 2, 1, 3})});
  x = network.Add<qir::ElementWiseAddLayer>({x, x});
  network.AddOutput(network.Add<qir::AbsLayer>({network.Add<qir::ReLULayer>({x})}));
  // Each tensor of the chain has 128 * 128 * 16 bytes = 256 KB, twice the memory that is given
  // here, so none fits as a whole.
  const CompilerOptions options = MakeOptions({"--gno=LS", "--l1-size-kb=128"});
  // The results to compare with have to be computed first, because the pass rewrites this very
  // graph.
  const auto before = test::GraphRunner::Run(network.graph);
  ASSERT_TRUE(GNOPass(target, options).Run(network.graph));
  EXPECT_EQ(test::GraphRunner::Run(network.graph), before);
  std::vector<uint32_t> heights;
  for (const qir::Layer& layer : network.graph) {
    if (layer.Is<qir::AbsLayer>()) heights.push_back(layer.GetOutput()->shape[size_t{1}]);
  }
  // Five tiles of 24 rows and one of 8 make up the 5 * 24 + 8 = 128 rows. A single height of 128
  // would mean that the chain wasn't cut.
  EXPECT_THAT(heights, ElementsAre(24, 24, 24, 24, 24, 8));
}

TEST_P(PlannerTest, LetsTwoCoresShareAMobileNet) {
  // Returns the number of commands for each core, or an empty list when compiling or storing
  // fails, which matches none of the lists expected below. The network is stored and loaded again
  // to get at the code of each core, whose bytes are divided by the size of one command.
  const auto countCommands = [&](std::vector<std::string> arguments) {
    arguments.push_back("--num-zuna=2");
    CompilerOptions options = MakeOptions(arguments);
    options.targets = {target};
    test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
    AddMobileNetV1(network);
    const auto runtime = compiler::Compile(network.context.GetModule(), options).runtime;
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
  // Drops the texts logged so far, so that the check below is about the next compilation.
  host::TakeLogTexts();
  EXPECT_THAT(countCommands({}), ElementsAre(29));
  EXPECT_THAT(
      host::TakeLogTexts(),
      testing::IsSupersetOf(
          {"ERROR: Code splitting failed",
           "INFO: This part of the network can't be split: one core of ZUNA computes all of it"}));
  // Two entries mean that both cores have code. Together they have 56 commands rather than 29, so
  // the cores don't just divide the list of commands between them.
  EXPECT_THAT(countCommands({"--gno=SMP"}), ElementsAre(27, 29));
}

INSTANTIATE_TEST_SUITE_P(Zuna20, PlannerTest,
                         testing::Values(std::pair(TargetId::ZUNA_2_0, 2000000)));

TEST(PlannerPipelineTest, Zuna21HasNone) {
  const auto hasPlanner = [](TargetId::Kind target) {
    const std::vector<std::string> arguments = {"test", "--gno=NDF"};
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    // Both targets are in the options each time, and only the kind passed to MakeQirPipeline
    // differs. So the planner has to be left out for 2.1 even when 2.0 is compiled for as well.
    options.targets = {TargetId::ZUNA_2_0, TargetId::ZUNA_2_1};
    const qir::PassPipeline pipeline = MakeQirPipeline(target, options);
    return llvm::any_of(pipeline.passes,
                        [](const auto& pass) { return pass->GetName() == std::string("GNOPass"); });
  };
  EXPECT_TRUE(hasPlanner(TargetId::ZUNA_2_0));
  EXPECT_FALSE(hasPlanner(TargetId::ZUNA_2_1));
}

// Three pictures through two convolutions, as a caller describes them.
class CallersBatch {
 public:
  // Operands are numbered as they are added: 0 is the input, 1 the first result, 2 its filter, 3
  // its bias, and 4 to 7 the integers. The second round starts at 8. Braces evaluate their
  // elements from left to right, and AddBias relies on this order.
  CallersBatch() {
    QuirenModel* model = nullptr;
    QuirenModel_create(&model);
    model_.reset(model);
    uint32_t x = AddTensor({3, 80, 80, 8}, 0.01f);
    const uint32_t input = x;
    for (int i = 0; i < 2; ++i) {
      const uint32_t result = AddTensor({3, 80, 80, 8}, 0.02f);
      const uint32_t operands[] = {x,
                                   AddFilter(),
                                   AddBias(),
                                   AddInt(QUIREN_PADDING_SAME),
                                   AddInt(1),
                                   AddInt(1),
                                   AddInt(QUIREN_FUSED_RELU)};
      EXPECT_EQ(QuirenModel_addOperation(model, QUIREN_CONV_2D, 7, operands, 1, &result), 0);
      x = result;
    }
    QuirenModel_identifyInputsAndOutputs(model, 1, &input, 1, &x);
    EXPECT_EQ(QuirenModel_finish(model), 0);
  }

  std::vector<uint8_t> Run(uint32_t hint) const {
    const test::CompilationPtr compilation = test::Create(model_);
    EXPECT_EQ(QuirenCompilation_setOptimizationHint(compilation.get(), hint), 0);
    EXPECT_EQ(QuirenCompilation_finish(compilation.get()), 0);
    std::vector<uint8_t> pictures(3 * 80 * 80 * 8);
    // The remainder is taken of the product. A picture has 51,200 bytes, which isn't a multiple of
    // 251, so the pattern doesn't start anew with each picture: the first one begins with 0, the
    // second with 223 and the third with 195. Pictures that were mixed up would therefore show.
    for (size_t i = 0; i < pictures.size(); ++i) pictures[i] = i * 7 % 251;
    return test::Infer(test::Start(compilation), {pictures}, {pictures})[0];
  }

 private:
  uint32_t Add(const QuirenOperandType& type) {
    QuirenModel_addOperand(model_.get(), &type);
    // The index is counted here, so each operand has to be added by this method. Otherwise later
    // indices would name the wrong operands.
    return operands_++;
  }
  uint32_t AddTensor(const std::vector<uint32_t>& dims, float scale) {
    return Add({QUIREN_TENSOR_QUANT8_ASYMM, uint32_t(dims.size()), dims.data(), scale, 128});
  }
  template <typename T>
  uint32_t SetValue(uint32_t operand, const std::vector<T>& values) {
    QuirenModel_setOperandValue(model_.get(), operand, values.data(), values.size() * sizeof(T));
    return operand;
  }
  uint32_t AddFilter() { return SetValue(AddTensor({8, 3, 3, 8}, 0.01f), filter_); }
  uint32_t AddBias() {
    const uint32_t eight = 8;
    // The scale of a bias has to be that of the input times that of the filter. operands_ is 3 at
    // the first bias and 10 at the second, which tells them apart: the first convolution reads the
    // input with scale 0.01, the second a result with 0.02. Adding operands before a bias shifts
    // these numbers.
    const float inputScale = operands_ < 5 ? 0.01f : 0.02f;
    return SetValue(Add({QUIREN_TENSOR_INT32, 1, &eight, inputScale * 0.01f, 0}), bias_);
  }
  uint32_t AddInt(int32_t value) {
    return SetValue(Add({QUIREN_INT32, 0, nullptr, 0, 0}), ints_.emplace_back(1, value));
  }

  test::ModelPtr model_;
  uint32_t operands_ = 0;
  std::vector<uint8_t> filter_ = [] {
    std::vector<uint8_t> weights(8 * 3 * 3 * 8);
    // Gives 100 to 156, which is -28 to 28 around the zero point of 128, so there are weights of
    // both signs.
    for (size_t i = 0; i < weights.size(); ++i) weights[i] = 100 + i * 5 % 57;
    return weights;
  }();
  std::vector<int32_t> bias_ = {100, 200, 300, 400, -100, -200, -300, -400};
  // A deque leaves its elements in place when it grows at the end, so the addresses given to the
  // model stay valid as long as the batch lives.
  std::deque<std::vector<int32_t>> ints_;
};

// A suite of its own, since hints are tried on more targets than the tests of the planner above.
class HintsTest : public ZunaPhoneTest {};

TEST_P(HintsTest, DontChangeResults) {
  const CallersBatch batch;
  const std::vector<uint8_t> expected = batch.Run(0);
  // If nearly all bytes were the same, for example cut off at one end of the range, they would
  // agree whatever a hint did.
  EXPECT_GT(std::set(expected.begin(), expected.end()).size(), 50u);
  constexpr uint32_t kAll =
      QUIREN_OPTIMIZE_BATCH | QUIREN_OPTIMIZE_DEPTH_FIRST | QUIREN_OPTIMIZE_MULTI_CORE;
  for (const uint32_t hint :
       {uint32_t{QUIREN_OPTIMIZE_BATCH}, uint32_t{QUIREN_OPTIMIZE_DEPTH_FIRST},
        uint32_t{QUIREN_OPTIMIZE_MULTI_CORE}, kAll}) {
    EXPECT_TRUE(batch.Run(hint) == expected) << "hint " << hint;
  }
}

INSTANTIATE_TEST_SUITE_P(Generations, HintsTest, kPhones);
INSTANTIATE_TEST_SUITE_P(Zuna30, HintsTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, 3000000)));

}  // namespace
}  // namespace quiren::zuna::V1_X
