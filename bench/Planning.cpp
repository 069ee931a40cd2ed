// Measures how long the planner takes to distribute a network to three targets, and to cut it into
// steps. The time per layer should hardly depend on the size of the network.

#include <benchmark/benchmark.h>

#include <random>

#include "compiler/planner/ExecutionPlanner.h"
#include "qir/GraphBuilder.h"
#include "tests/support/TestTarget.h"

namespace quiren::compiler {
namespace {

using qir::Tensor;

constexpr int64_t kLayers = 20000;
const qir::Shape kShape(qir::DataType::Float32, {1, 56, 56, 64});

// Builds a network of blocks with four or five layers. Each block has a convolution, a branch
// beside it that only another target can run, and the sum of both.
void BuildResidualNetwork(qir::Graph& graph, int64_t layers) {
  qir::GraphBuilder builder(graph);
  Tensor* value = graph.AddInput(kShape, {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
  Tensor* filter = graph.GetContext().CreateFilledConstant({qir::DataType::Float32, {64}}, 1);
  for (int64_t i = 0; i < layers; i += 5) {
    Tensor* main =
        builder
            .Create<qir::Conv2DLayer>(kShape, {value, filter, filter}, /*stride=*/NNSize{1, 1},
                                      /*padding=*/NNPadding{}, /*dilation=*/NNSize{1, 1})
            ->GetOutput();
    main = builder.Create<qir::ReLULayer>(kShape, {main})->GetOutput();
    Tensor* side = builder.Create<qir::TanhLayer>(kShape, {value})->GetOutput();
    if (i % 3 == 0) side = builder.Create<qir::NegLayer>(kShape, {side})->GetOutput();
    value = builder.Create<qir::ElementWiseAddLayer>(kShape, {main, side})->GetOutput();
  }
  graph.AddOutput(value, {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
}

// Builds a network of random layers, which need three different targets. Each layer reads some of
// the last eight results.
void BuildRandomNetwork(qir::Graph& graph, int64_t layers) {
  qir::GraphBuilder builder(graph);
  std::vector<Tensor*> tensors = {
      graph.AddInput(kShape, {/*index=*/0, /*linkId=*/0, /*frontend=*/true})};
  std::mt19937 random(1);
  const auto pick = [&] {
    return tensors[tensors.size() - 1 - random() % std::min<size_t>(8, tensors.size())];
  };
  for (int64_t i = 0; i < layers; ++i) {
    qir::Layer* layer;
    switch (random() % 3) {
      case 0:
        layer = builder.Create<qir::ElementWiseAddLayer>(kShape, {pick(), pick()});
        break;
      case 1:
        layer = builder.Create<qir::TanhLayer>(kShape, {pick()});
        break;
      default:
        layer = builder.Create<qir::NegLayer>(kShape, {pick()});
    }
    tensors.push_back(layer->GetOutput());
  }
  graph.AddOutput(tensors.back(), {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
}

// Measures how long it takes to decide which of three targets runs which layers, for a network that
// `build` makes. The benchmark's argument is the number of layers.
void BM_Plan(benchmark::State& state, void (*build)(qir::Graph&, int64_t)) {
  const CompilerOptions options;
  TargetList targets;
  const auto add = [&](TargetId::Kind kind, test::TestTarget::Predicate supports) {
    targets.push_back(std::make_unique<test::TestTarget>(kind, options, std::move(supports)));
  };
  add(TargetId::QVM, [](const qir::Layer& layer) { return layer.Is<qir::NegLayer>(); });
  add(TargetId::NEON, [](const qir::Layer& layer) { return layer.Is<qir::TanhLayer>(); });
  add(TargetId::GPU,
      [](const qir::Layer& layer) { return !layer.Is<qir::TanhLayer, qir::NegLayer>(); });

  // Plan as many small networks one after another as have together the layers of the large one. So
  // the CPU's caches are equally useful for both.
  const int64_t layers = state.range(0);
  std::vector<std::unique_ptr<qir::Context>> contexts(kLayers / layers);
  size_t steps = 0;
  for (auto _ : state) {
    state.PauseTiming();
    for (auto& context : contexts) {
      context = std::make_unique<qir::Context>();
      build(*context->GetModule().AddGraph(), layers);
    }
    state.ResumeTiming();
    for (auto& context : contexts) {
      steps = FindExecutionPlan(context->GetModule(), targets, {}).steps.at(0).size();
    }
  }
  state.counters["steps"] = static_cast<double>(steps);
  state.counters["time/layer"] = benchmark::Counter(
      kLayers, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK_CAPTURE(BM_Plan, Residual, BuildResidualNetwork)->Arg(200)->Arg(kLayers);
BENCHMARK_CAPTURE(BM_Plan, Random, BuildRandomNetwork)->Arg(200)->Arg(kLayers);

}  // namespace
}  // namespace quiren::compiler

BENCHMARK_MAIN();
