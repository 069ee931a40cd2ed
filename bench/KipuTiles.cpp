// The KIPU's compiler cuts networks into tiles, and asks for their memory.
#include <benchmark/benchmark.h>

#include "bench/MobileNetGraph.h"
#include "proprietary/backends/kipu/MemoryPlan.h"
#include "proprietary/backends/kipu/tiles/TileJobs.h"

namespace quiren::kipu {
namespace {

// A window over pictures, or a layer that is never cut.
class BenchOperation final : public Operation {
 public:
  explicit BenchOperation(const qir::Layer& layer) : result_(MakeShape(layer.GetOutput()->shape)) {
    if (const auto* convolution = layer.As<qir::Conv2DLayer>()) {
      SetWindow(layer, convolution->stride, convolution->padding);
    } else if (const auto* depthwise = layer.As<qir::DepthwiseConv2DLayer>()) {
      SetWindow(layer, depthwise->stride, depthwise->padding);
    }
  }

  void Release() override {}
  void Prepare() override {}
  const OpInfo* GetOpInfo() override { return nullptr; }
  const OpTilingInfo* GetTileInfo() override { return &tiling; }
  std::vector<Shape> GetInputPitches(const std::vector<Shape>& shapes) override { return shapes; }
  std::vector<Shape> GetOutputPitches(const std::vector<Shape>& shapes) override { return shapes; }
  void SetInputShapes(const std::vector<Shape>&) override {}
  bool EmitCommands(const RuntimeContext&, const std::vector<BatchEvent>&, std::vector<BatchEvent>&,
                    const KernelTiles&) override {
    return false;
  }

  std::vector<TileRegion> GetOutputShapeOffset(const std::vector<TileRegion>& inputs) override {
    TileRegion region = {result_, Shape(result_.size())};
    if (tiling.tileType == 0) return {region};
    const int32_t strides[] = {0, int32_t(tiling.strideH), int32_t(tiling.strideW)};
    const int32_t kernels[] = {0, int32_t(tiling.kernelH), int32_t(tiling.kernelW)};
    for (size_t d = 1; d <= 2; ++d) {
      const int32_t begin = inputs[0].offset[d], end = begin + inputs[0].shape[d],
                    border = tiling.pads[d].first;
      const int32_t first = begin == 0 ? 0 : (begin + border + strides[d] - 1) / strides[d];
      int32_t last = result_[d];
      if (end != input_[d]) {
        last = end + border < kernels[d] ? 0 : (end + border - kernels[d]) / strides[d] + 1;
      }
      region.offset[d] = std::min(first, result_[d]);
      region.shape[d] = std::clamp(last, region.offset[d], result_[d]) - region.offset[d];
    }
    return {region};
  }

  OpTilingInfo tiling;

 private:
  void SetWindow(const qir::Layer& layer, const NNSize& stride, const NNPadding& padding) {
    input_ = MakeShape(layer.GetInput(0)->shape);
    const Shape filter = MakeShape(layer.GetInput(1)->shape);
    tiling.tileType = 2;
    tiling.kernelH = filter[1];
    tiling.kernelW = filter[2];
    tiling.strideH = stride.height;
    tiling.strideW = stride.width;
    tiling.padEnable = true;
    tiling.pads = {{0, 0},
                   {int32_t(padding.top), int32_t(padding.bottom)},
                   {int32_t(padding.left), int32_t(padding.right)},
                   {0, 0}};
    Shape tile = input_;
    tile[1] = std::min(std::max(filter[1], int32_t(tiling.strideH)), input_[1]);
    tile[2] = std::min(std::max(filter[2], int32_t(tiling.strideW)), input_[2]);
    tiling.basicTileShapes = {tile, filter, MakeShape(layer.GetInput(2)->shape)};
  }

  Shape input_;
  const Shape result_;
};

// From groups of one layer each to the place of each buffer. `constants`: how many bytes each
// operation keeps for itself.
void BuildPlan(benchmark::State& state, const qir::Graph& graph, uint32_t constants) {
  KIPURuntimeConfig config;
  config.l1Alignment = config.l2Alignment = 64;
  config.l1Size = 393216;
  config.l1Capacity = config.l1Size * 3 / 4;
  config.l2Capacity = config.l2Size = 1048576;
  NetworkInfo network(graph);
  std::vector<std::unique_ptr<BenchOperation>> made;
  std::vector<KipuOp> operations(network.GetLayerCount());
  std::vector<std::vector<uint32_t>> groups;
  for (uint32_t i = 0; i < operations.size(); ++i) {
    made.push_back(std::make_unique<BenchOperation>(*network.GetLayer(i)));
    operations[i].operation.reset(made[i].get());
    operations[i].tiling = made[i]->tiling;
    groups.push_back({i});
    if (constants != 0) network.AddProprietaryConst(i, qir::TakeTensorId(), constants);
  }
  size_t records = 0;
  for (auto _ : state) {
    MemCtrl memory(network, config);
    const auto plan = BuildTileJobs(memory, operations, groups);
    if (!plan) return state.SkipWithError("no plan");
    benchmark::DoNotOptimize(RunMemoryPlan(memory, config.l1Capacity, config.l2Capacity));
    records = plan->copyOps.size();
  }
  state.counters["records"] = static_cast<double>(records);
}

void BM_MobileNetV1(benchmark::State& state) {
  BuildPlan(state, bench::MobileNetGraph(bench::MobileNetV1(), qir::DataType::UInt8).graph,
            state.range(0));
}
void BM_Convolutions(benchmark::State& state) {
  const std::vector<bench::Layer> layers(1000, {bench::Layer::kConvolution, 224, 3, 3});
  BuildPlan(state, bench::MobileNetGraph(layers, qir::DataType::UInt8).graph, state.range(0));
}
BENCHMARK(BM_MobileNetV1)->ArgName("constants")->Arg(0)->Arg(4096)->Unit(benchmark::kMillisecond);
BENCHMARK(BM_Convolutions)->ArgName("constants")->Arg(0)->Arg(4096)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quiren::kipu

BENCHMARK_MAIN();
