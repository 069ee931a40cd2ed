// Measures how long it takes to compile one layer for a batch of 100 and of 60,000 images, for
// several accelerators, as the first network of a process. The goal is 10 ms, however large the
// batch is.

#include <fmt/format.h>

#include "bench/AcceleratorNetworks.h"

namespace quiren::bench {
namespace {

using compiler::TargetId;
using qir::DataType;

qir::Shape QuantizedShape(const qir::Dimensions& dims) {
  return {DataType::UInt8Asymmetric, dims, 0.5f};
}

// Measures how long it takes to compile a network with a single layer for a batch of images.
// `Layer` is a convolution that halves width and height, or a transposed one that doubles them.
template <typename Layer>
void Compile(benchmark::State& state, const std::string& machine, TargetId::Kind target) {
  CompilerOptions options;
  options.targets = {target};
  const auto images = static_cast<uint32_t>(state.range(0));
  MeasureFirstTime(state, [&] {
    const test::Machine present(machine);
    RegisterAll();
    qir::Context context;
    qir::Graph& graph = *context.GetModule().AddGraph();
    qir::GraphBuilder builder(graph);
    qir::Tensor* x = graph.AddInput(QuantizedShape({images, 8, 8, 16}),
                                    {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
    qir::Tensor* filter = context.CreateFilledConstant(QuantizedShape({16, 2, 2, 16}), 1);
    qir::Tensor* bias = context.CreateFilledConstant({DataType::Int32Symmetric, {16}, 0.25f}, 0);
    const uint32_t extent = std::is_same_v<Layer, qir::Conv2DLayer> ? 4 : 16;
    graph.AddOutput(builder
                        .Create<Layer>(QuantizedShape({images, extent, extent, 16}),
                                       {x, filter, bias}, /*stride=*/NNSize{2, 2},
                                       /*padding=*/NNPadding{}, /*dilation=*/NNSize{1, 1})
                        ->GetOutput(),
                    {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
    return MeasureCompilation(context, options);
  });
}

// Registers the benchmarks for one accelerator. `device` describes it in a machine's device
// configuration.
void Register(const char* device, TargetId::Kind target) {
  const std::string machine = fmt::format(
      R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}}, "devices": {{{}}}}})",
      device);
  const auto add = [&](const char* layer, auto function) {
    benchmark::RegisterBenchmark(
        fmt::format("{}/{}/pictures", TargetId::KindName(target), layer).c_str(), function, machine,
        target)
        ->Arg(100)
        ->Arg(60'000)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond);
  };
  add("Convolution", Compile<qir::Conv2DLayer>);
  if (target != TargetId::ZUNA_2_1) {  // it runs transposed convolutions for up to 255 images
    add("Transposed convolution", Compile<qir::TransposeConv2DLayer>);
  }
}

}  // namespace
}  // namespace quiren::bench

int main(int argc, char** argv) {
  using namespace quiren::bench;  // NOLINT: this is what runs here
  using enum quiren::compiler::TargetId::Kind;
  Register(R"("ZUNA": {"version": 2001000})", ZUNA_2_1);
  Register(R"("ZUNA": {"version": 3000000})", ZUNA_3_0);
  Register(R"("VPU": {"version": 2000000})", VPU);
  Register(R"("KIPU": {})", KIPU);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
