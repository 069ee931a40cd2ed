// Measures how long the KIPU's compiler takes to cut a network into tiles, and to place their
// buffers.

#include <benchmark/benchmark.h>

#include "bench/MobileNetGraph.h"
#include "proprietary/backends/kipu/MemoryPlan.h"
#include "proprietary/backends/kipu/tiles/TileJobs.h"

namespace quiren::kipu {
namespace {

// Stands in for the operation libraries, which tell the compiler how a layer can be cut.
// Convolutions move a window over an image, and can be cut along its height and width. Other
// layers can't be cut.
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

  // Returns the part of the result that can be computed from these parts of the inputs.
  std::vector<TileRegion> GetOutputShapeOffset(const std::vector<TileRegion>& inputs) override {
    TileRegion region = {result_, Shape(result_.size())};
    if (tiling.tileType == kUncut) return {region};
    const int32_t strides[] = {0, int32_t(tiling.strideH), int32_t(tiling.strideW)};
    const int32_t kernels[] = {0, int32_t(tiling.kernelH), int32_t(tiling.kernelW)};
    // Along the height and the width, find the results whose windows lie in the part of the image
    // from `begin` to `end`. At the borders of the image, windows also cover the padding.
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
    tiling.tileType = kSlidingWindow;
    tiling.kernelH = filter[1];
    tiling.kernelW = filter[2];
    tiling.strideH = stride.height;
    tiling.strideW = stride.width;
    tiling.padEnable = true;
    tiling.pads = {{0, 0},
                   {int32_t(padding.top), int32_t(padding.bottom)},
                   {int32_t(padding.left), int32_t(padding.right)},
                   {0, 0}};
    // The smallest tile is a window, or a stride if that is larger.
    Shape tile = input_;
    tile[1] = std::min(std::max(filter[1], int32_t(tiling.strideH)), input_[1]);
    tile[2] = std::min(std::max(filter[2], int32_t(tiling.strideW)), input_[2]);
    tiling.basicTileShapes = {tile, filter, MakeShape(layer.GetInput(2)->shape)};
  }

  enum TileType { kUncut = 0, kSlidingWindow = 2 };

  Shape input_;
  const Shape result_;
};

// Measures how long it takes to cut the layers of a graph into tiles, and to place the buffers of
// these. No layers are computed together: each is a group of its own. `constants` is the size of
// the data that each operation keeps for itself, in bytes.
void BuildPlan(benchmark::State& state, const qir::Graph& graph, uint32_t constants) {
  KIPURuntimeConfig config;
  config.l1Alignment = config.l2Alignment = 64;
  config.l1Size = 384 << 10;
  config.l1Capacity = config.l1Size * 3 / 4;
  config.l2Capacity = config.l2Size = 1 << 20;
  NetworkInfo network(graph);
  std::vector<std::unique_ptr<BenchOperation>> owners;
  std::vector<KipuOp> operations(network.GetLayerCount());
  std::vector<std::vector<uint32_t>> groups;
  for (uint32_t i = 0; i < operations.size(); ++i) {
    owners.push_back(std::make_unique<BenchOperation>(*network.GetLayer(i)));
    operations[i].operation.reset(owners[i].get());
    operations[i].tiling = owners[i]->tiling;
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
