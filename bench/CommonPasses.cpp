// Measures passes that compilations run by default, on networks like those for phones. The time per
// layer must not depend on the number of layers.

#include <benchmark/benchmark.h>

#include <chrono>
#include <deque>

#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// A network of blocks with ten layers: a padding, a depthwise and a pointwise convolution, a swish
// that is made of other layers, a reshape and its inverse, and the sum with the block's input.
class Network {
 public:
  explicit Network(size_t layers) : graph(*context.GetModule().AddGraph()), builder_(graph) {
    const Shape image(DataType::Float32, {1, 14, 14, 16});
    Tensor* x = graph.AddInput(image, {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
    while (graph.size() < layers) x = AddBlock(x);
    graph.AddOutput(x, {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
  }

  Context context;
  Graph& graph;

 private:
  Tensor* AddBlock(Tensor* x) {
    const Shape& image = x->shape;
    const Shape padded(DataType::Float32, {1, 16, 16, 16}), flat(DataType::Float32, {196, 16});
    Tensor* pad = Add<PadLayer>(padded, {x, MakeInts({0, 0, 1, 1, 1, 1, 0, 0})});
    Tensor* y = Convolve<DepthwiseConv2DLayer>(image, pad, {1, 3, 3, 16});
    y = Convolve<Conv2DLayer>(image, Add<ReLU6Layer>(image, {y}), {16, 1, 1, 16});
    Tensor* gate = Add<SigmoidLayer>(image, {Add<ElementWiseMulLayer>(image, {y, Fill(2)})});
    y = Add<ElementWiseMulLayer>(image, {y, gate});
    y = Add<ReshapeLayer>(image, {Add<ReshapeLayer>(flat, {y})});
    return Add<ElementWiseAddLayer>(image, {x, y});
  }
  template <typename T>
  Tensor* Convolve(const Shape& result, Tensor* x, const Dimensions& filter) {
    return Add<T>(result, {x, context.CreateConstant({DataType::Float32, filter}, data_), Fill(0)},
                  /*stride=*/NNSize{1, 1}, /*padding=*/NNPadding{}, /*dilation=*/NNSize{1, 1});
  }
  Tensor* Fill(int32_t value) {
    return context.CreateFilledConstant({DataType::Float32, {16}}, value);
  }
  Tensor* MakeInts(llvm::ArrayRef<int32_t> values) {
    const Dimensions dims{static_cast<uint32_t>(values.size())};
    return context.CreateConstant<int32_t>({DataType::Int32, dims}, values);
  }
  template <typename T, typename... Parameters>
  Tensor* Add(const Shape& result, llvm::ArrayRef<Tensor*> inputs, Parameters&&... parameters) {
    return builder_.Create<T>(result, inputs, std::forward<Parameters>(parameters)...)->GetOutput();
  }

  float data_[256] = {};
  GraphBuilder builder_;
};

// Returns most of the passes that a compilation runs first by default, in the same order.
PassPipeline MakePipeline() {
  const auto supportsAll = [](auto&&...) { return true; };
  PassPipeline pipeline;
  pipeline.Add<ModuleInfoPass>();
  pipeline.Add<LinearizeGraphPass>();
  pipeline.Add<RelaxBiasScalePass>();
  pipeline.Add<SimplifyGraphPass>();
  pipeline.Add<DeadCodeEliminationPass>();
  pipeline.Add<MergePadIntoUsersPass>();
  pipeline.Add<ConstantReductionPass>();
  pipeline.Add<RewritePatternPass>(supportsAll);
  pipeline.Add<SinkMemoryOpPass>();
  pipeline.Add<SimplifyGraphPass>();
  pipeline.Add<DeadCodeEliminationPass>();
  pipeline.Add<LegalizeGraphPass<IdentityLayer>>();
  pipeline.Add<ExtractPlanInfoPass>();
  return pipeline;
}

// Measures how long the passes take for networks of as many layers as the benchmark's argument
// says. Each iteration has 20,000 layers, in one network or in many, so that the CPU's caches are
// equally useful for all sizes.
void RunCommonPasses(benchmark::State& state) {
  constexpr size_t kTotal = 20000;
  for (auto _ : state) {
    std::deque<Network> networks;
    for (size_t i = 0; i < kTotal; i += state.range(0)) networks.emplace_back(state.range(0));
    const auto start = std::chrono::steady_clock::now();
    for (Network& network : networks) {
      PassPipeline pipeline = MakePipeline();
      if (!PassManager::Run(pipeline, network.context.GetModule()).ok) abort();
    }
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    state.SetIterationTime(time.count());
  }
  state.counters["time/layer"] = benchmark::Counter(
      kTotal, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(RunCommonPasses)->Arg(200)->Arg(2000)->Arg(20000)->UseManualTime();

}  // namespace
}  // namespace quiren::qir

BENCHMARK_MAIN();
