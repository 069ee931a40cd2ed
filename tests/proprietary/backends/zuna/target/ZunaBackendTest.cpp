#include "api/Registrations.h"
#include "compiler/Compiler.h"
#include "compiler/TargetRegistry.h"
#include "runtime/Runtime.h"
#include "tests/api/Surroundings.h"
#include "tests/support/ZunaLayers.h"
#include "tests/support/ZunaNetworks.h"

// Whole networks, compiled for the accelerator and run on its engine.

namespace quiren::zuna::V1_X {
namespace {

using compiler::CompileStatus;
using compiler::TargetId;
using test::GraphRunner;
using Values = GraphRunner::Values;

std::string MakeMachine(uint32_t version) {
  return fmt::format(R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}},
                          "devices": {{"ZUNA": {{"version": {}}}}}}})",
                     version);
}

// How far the results of the engine are from those of the plain kernels: for quantised ones in
// steps, for others in parts of 512, or of themselves above 1. Nothing when the network doesn't
// run.
std::optional<float> RunAndCompare(test::ZunaGraph& network) {
  const qir::Graph& graph = network.graph;
  const auto inputs = GraphRunner::MakeInputs(graph);
  const auto expected = GraphRunner::Run(graph, -1, 1, GraphRunner::Functions::kInLines);
  std::vector<const qir::Constant*> operands;
  for (const qir::Input* input : graph.inputs) {
    const Values& values = inputs[operands.size()];
    operands.push_back(network.MakeConstant(input->shape, [&](size_t i) { return values[i]; }));
  }
  std::vector<qir::Shape> shapes;
  for (const qir::OutputLayer* output : graph.outputs) shapes.push_back(output->GetInput(0)->shape);

  CompilerOptions options;
  options.targets = {network.target};
  const auto runtime = Runtime::CreateDefault();
  std::ostringstream report;
  const auto status = compiler::Compile(compiler::BuildQirPipeline(options),
                                        network.context.GetModule(), options, *runtime, report);
  if (status != CompileStatus::kSuccess || !runtime->Prepare()) return std::nullopt;
  std::vector<std::vector<uint8_t>> outputs;
  for (size_t i = 0; i < operands.size(); ++i) {
    if (!runtime->SetInferenceInput(i, operands[i]->data, operands[i]->size)) return std::nullopt;
  }
  for (const qir::Shape& shape : shapes) {
    auto& output = outputs.emplace_back(shape.GetByteSize());
    if (!runtime->SetInferenceOutput(outputs.size() - 1, output.data(), output.size())) {
      return std::nullopt;
    }
  }
  if (!runtime->Inference()) return std::nullopt;
  float difference = 0;
  for (size_t i = 0; i < outputs.size(); ++i) {
    const Values values =
        GraphRunner::Read(*network.context.CreateConstant(shapes[i], outputs[i].data()));
    for (size_t j = 0; j < values.size(); ++j) {
      const float wanted = expected[i][j];
      const float unit = shapes[i].IsQuantized() ? shapes[i].GetScale()
                                                 : 0x1p-9f * std::max(1.0f, std::abs(wanted));
      difference = std::max(difference, std::abs(values[j] - wanted) / unit);
    }
  }
  return difference;
}

class ZunaBackendTest : public testing::TestWithParam<std::pair<TargetId::Kind, uint32_t>> {};

TEST_P(ZunaBackendTest, RunsMobileNet) {
  const auto [target, version] = GetParam();
  const test::Machine machine(MakeMachine(version));
  RegisterAll();
  test::ZunaGraph halves(qir::DataType::Float16, target);
  AddMobileNetV1(halves, 64, 16);
  EXPECT_LT(RunAndCompare(halves).value_or(INFINITY), 4);
  // With random weights, a step more or less grows from block to block.
  test::ZunaGraph bytes(qir::DataType::UInt8Asymmetric, target);
  AddMobileNetV1(bytes, 64, 16, 2);
  EXPECT_LT(RunAndCompare(bytes).value_or(INFINITY), 1.01f);
}

// What the compiler gives to the accelerator must run there.
TEST_P(ZunaBackendTest, RunsEveryLayerThatItTakes) {
  const auto [target, version] = GetParam();
  const test::Machine machine(MakeMachine(version));
  RegisterAll();
  uint32_t count = 0;
  for (const test::ZunaLayer& layer : test::kLayers) {
    for (const auto type : {qir::DataType::Float16, qir::DataType::UInt8Asymmetric,
                            qir::DataType::Int8Asymmetric, qir::DataType::Int16Symmetric}) {
      SCOPED_TRACE(fmt::format("{}, {}", layer.name, qir::GetBaseTypeName(type)));
      test::ZunaGraph graph(type, target);
      qir::Tensor* result = layer.add(graph);
      if (!result) continue;
      graph.AddOutput(result);
      const auto backend = TargetRegistry::Get().CreateTarget(graph.options, target);
      const std::vector<bool> isTaken = backend->GetSupportedOperations(graph.graph);
      if (!llvm::all_of(isTaken, [](bool taken) { return taken; })) continue;
      ++count;
      // Some functions of 16-bit numbers go through halves.
      const float unit = type == qir::DataType::Int16Symmetric ? 64 : 1.01f;
      EXPECT_LE(RunAndCompare(graph).value_or(INFINITY), layer.steps * unit);
    }
  }
  EXPECT_GT(count, 150u);
}

// The last row of what the first convolution gives lies outside of the second one's windows.
TEST_P(ZunaBackendTest, RunsPairsThatLeaveOutRows) {
  const auto [target, version] = GetParam();
  const test::Machine machine(MakeMachine(version));
  RegisterAll();
  test::ZunaGraph graph(qir::DataType::UInt8Asymmetric, target);
  qir::Tensor* x = graph.AddInput({1, 4, 7, 32});
  x = graph.Convolve<qir::Conv2DLayer>(x, 16, {3, 3, {1, 1}, {1, 1, 1, 1}});
  graph.AddOutput(graph.Convolve<qir::Conv2DLayer>(x, 8, {3, 3, {2, 2}}));
  EXPECT_LE(RunAndCompare(graph).value_or(INFINITY), 1.01f);
}

// Layers behind and beside one another, in every combination.
class RandomNetwork {
 public:
  RandomNetwork(uint32_t seed, TargetId::Kind target) : graph(qir::DataType::Float16, target) {
    pick_.random.seed(seed);
    tensors_ = {graph.AddInput({1, pick_(4, 9), pick_(4, 9), pick_(0, 1) ? 3u : 16u})};
    for (uint32_t i = pick_(2, 7); i > 0; --i) {
      qir::Tensor* x = tensors_[pick_(0, tensors_.size() - 1)];
      if (x->shape[1] < 4 || x->shape[2] < 4) continue;
      tensors_.push_back(AddLayer(x));
    }
    for (qir::Tensor* tensor : tensors_) {
      if (tensor->GetProducer() && (tensor->uses.empty() || pick_(0, 5) == 0)) {
        graph.AddOutput(tensor);
      }
    }
  }

  test::ZunaGraph graph;

 private:
  qir::Tensor* AddLayer(qir::Tensor* x) {
    using namespace qir;  // NOLINT: a list of its layers
    const uint32_t height = x->shape[1], width = x->shape[2], channels = x->shape[3];
    const Shape turned = graph.Type({1, width, height, channels});
    const auto isBeside = [&](const Tensor* other) {
      return other != x && other->shape[1] == height && other->shape[2] == width;
    };
    const auto neighbour = llvm::find_if(tensors_, isBeside);
    Tensor* other = neighbour == tensors_.end() ? x : *neighbour;
    const bool isAlike = other->shape.dims() == x->shape.dims();
    switch (pick_(0, 12)) {
      case 0:
        return graph.Add<ReLULayer>({x});
      case 1:
        return graph.Add<SigmoidLayer>({x});
      case 2:
        return graph.Add<AbsLayer>({x});
      case 3:
        return graph.Add<ElementWiseMulLayer>({x, graph.MakeConstant({channels})});
      case 4:
        return graph.Add<ElementWiseSubLayer>({x, isAlike ? other : x});
      case 5:
        return graph.Add<ElementWiseAddLayer>({isAlike ? other : x, x});
      case 6:
        return graph.Convolve<DepthwiseConv2DLayer>(x, channels, {3, 3, {1, 1}, {1, 1, 1, 1}});
      case 7:
        return graph.Pool<MaxPool2DLayer>(x, {2, 2});
      case 8:
        return graph.Pool<AvgPool2DLayer>(x, {2, 2, {2, 2}});
      case 9:
        return graph.Add<ReshapeLayer>(turned, {x});
      case 10:
        return graph.Add<TransposeLayer>(turned, {x, graph.MakeInts({0, 2, 1, 3})});
      case 11:
        return graph.Add<ConcatLayer>(graph.Type({1, height, width, channels + other->shape[3]}),
                                      {x, other}, 3u);
      default:
        return graph.Convolve<Conv2DLayer>(x, pick_(1, 33), {1, 1});
    }
  }

  test::Picker pick_;
  std::vector<qir::Tensor*> tensors_;
};

TEST_P(ZunaBackendTest, RunsRandomNetworks) {
  const auto [target, version] = GetParam();
  const test::Machine machine(MakeMachine(version));
  RegisterAll();
  const char* wanted = std::getenv("QUIREN_RANDOM_NETWORKS");
  const int count = wanted ? std::atoi(wanted) : 50;
  int taken = 0;
  for (int seed = 1; seed <= count; ++seed) {
    SCOPED_TRACE(fmt::format("seed {}", seed));
    RandomNetwork network(seed, target);
    const auto backend = TargetRegistry::Get().CreateTarget(network.graph.options, target);
    const std::vector<bool> isTaken = backend->GetSupportedOperations(network.graph.graph);
    if (!llvm::all_of(isTaken, [](bool taken) { return taken; })) continue;
    ++taken;
    const std::string kinds = network.graph.Kinds();
    EXPECT_LE(RunAndCompare(network.graph).value_or(INFINITY), 8) << kinds;
  }
  EXPECT_GT(taken, count / 3);
}

INSTANTIATE_TEST_SUITE_P(Generations, ZunaBackendTest,
                         testing::Values(std::pair(TargetId::ZUNA_1_5, 1005000),
                                         std::pair(TargetId::ZUNA_1_7, 1007000),
                                         std::pair(TargetId::ZUNA_2_0, 2000000),
                                         std::pair(TargetId::ZUNA_2_1, 2001000)));

}  // namespace
}  // namespace quiren::zuna::V1_X
