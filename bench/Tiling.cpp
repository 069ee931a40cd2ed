// Measures how long it takes to find tiles for all commands of a network on ZUNA 2.0, for each
// command alone and together with the command before it. First it prints the tiles of the
// MobileNets.
//
// For ZUNA 3.0, it measures how long it takes to join flows to groups. Flows are added to a group
// one by one, as long as there are tiles for all of them together.

#include "proprietary/backends/zuna/v1/tiling/Tiling.h"

#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "bench/MobileNet.h"
#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "qir/GraphBuilder.h"
#include "tests/support/MobileNetFlows.h"

namespace quiren::bench {
namespace {

using compiler::TargetId;
using namespace zuna::V1_X::tile;  // NOLINT: seven of its names

// The commands of a network. Each command has a layer, and the activation after it.
class Commands {
 public:
  explicit Commands(qir::DataType type) : type_(type) {}

  qir::Tensor* MakeTensor(const qir::Dimensions& dims) {
    return context_.CreateTensor({type_, dims});
  }

  template <typename T, typename... Parameters>
  qir::Tensor* Add(const qir::Shape& result, llvm::ArrayRef<qir::Tensor*> inputs, bool activates,
                   Parameters... parameters) {
    qir::Layer* layer = builder_.Create<T>(result, inputs, parameters...);
    if (activates) {
      auto* composite = builder_.Create<qir::CompositeLayer>({}, {});
      qir::Layer* activation = builder_.Create<qir::ReLU6Layer>(result, {layer->GetOutput()});
      for (qir::Layer* member : {layer, activation}) {
        composite->layers.MoveBefore(composite->layers.end(), *member->GetOwner(), member);
      }
      layer = composite;
    }
    zuna::V1_X::ci::CommandInfoList list(TargetId::ZUNA_2_0);
    LowerLayer(*layer, list);
    for (const auto& command : list) infos.push_back(MakeTileLayerInfo(command).value());
    return layer->GetOutput();
  }

  template <typename T>
  qir::Tensor* Convolve(qir::Tensor* x, const Layer& layer) {
    const uint32_t inputs = x->shape[3], size = layer.size, channels = layer.channels;
    const auto [before, after] = SamePadding(x->shape[1], layer);
    const uint32_t window = layer.window, stride = layer.stride;
    const bool isDepthwise = std::is_same_v<T, qir::DepthwiseConv2DLayer>;
    const qir::Dimensions filter = isDepthwise ? qir::Dimensions{1, window, window, channels}
                                               : qir::Dimensions{channels, window, window, inputs};
    return Add<T>({type_, {1, size, size, channels}},
                  {x, MakeTensor(filter), MakeTensor({channels})}, layer.relu6,
                  /*stride=*/NNSize{stride, stride},
                  /*padding=*/NNPadding{before, after, after, before}, /*dilation=*/NNSize{1, 1});
  }

  std::vector<TileLayerInfo> infos;

 private:
  const qir::DataType type_;
  qir::Context context_;
  qir::GraphBuilder builder_{*context_.GetModule().AddGraph()};
};

// Returns what the search for tiles needs to know about each command of a MobileNet. The softmax at
// the end, which needs several commands, is left out.
std::vector<TileLayerInfo> MakeMobileNet(const std::vector<Layer>& layers, qir::DataType type) {
  Commands commands(type);
  std::vector<qir::Tensor*> results = {commands.MakeTensor({1, kImageSize, kImageSize, 3})};
  for (const Layer& layer : layers) {
    qir::Tensor* x = results.back();
    const uint32_t channels = layer.channels;
    switch (layer.kind) {
      case Layer::kConvolution:
        x = commands.Convolve<qir::Conv2DLayer>(x, layer);
        break;
      case Layer::kDepthwise:
        x = commands.Convolve<qir::DepthwiseConv2DLayer>(x, layer);
        break;
      case Layer::kAdd:
        x = commands.Add<qir::ElementWiseAddLayer>(x->shape, {x, results.end()[-1 - layer.other]},
                                                   false);
        break;
      case Layer::kAveragePool:
        x = commands.Add<qir::AvgPool2DLayer>({type, {1, 1, 1, channels}}, {x}, false, NNSize{7, 7},
                                              NNSize{1, 1}, NNPadding{});
        break;
      case Layer::kFullyConnected:
        x = commands.Add<qir::FullyConnectedLayer>(
            {type, {1, channels}},
            {x, commands.MakeTensor({channels, x->shape[3]}), commands.MakeTensor({channels})},
            false);
        break;
      case Layer::kSoftmax:
        break;
    }
    results.push_back(x);
  }
  return std::move(commands.infos);
}

// Returns what the search for tiles needs to know about each command of a U-Net for images of 512 x
// 512 pixels. The first half of the network halves width and height four times, and goes from 64 to
// 1,024 channels. The second half doubles them again, and joins each feature map with the one of
// the same size from the first half.
std::vector<TileLayerInfo> MakeUNet(qir::DataType type) {
  Commands commands(type);
  const auto convolveTwice = [&](qir::Tensor* x, int32_t channels) {
    const Layer layer{.kind = Layer::kConvolution,
                      .size = static_cast<int32_t>(x->shape[1]),
                      .channels = channels,
                      .window = 3,
                      .relu6 = true};
    return commands.Convolve<qir::Conv2DLayer>(commands.Convolve<qir::Conv2DLayer>(x, layer),
                                               layer);
  };
  std::vector<qir::Tensor*> firstHalf;  // the feature maps to join
  qir::Tensor* x = commands.MakeTensor({1, 512, 512, 3});
  for (uint32_t size = 512, channels = 64; size > 32; size /= 2, channels *= 2) {
    firstHalf.push_back(convolveTwice(x, channels));
    x = commands.Add<qir::MaxPool2DLayer>({type, {1, size / 2, size / 2, channels}},
                                          {firstHalf.back()}, /*activates=*/false, NNSize{2, 2},
                                          NNSize{2, 2}, NNPadding{});
  }
  x = convolveTwice(x, 1024);
  for (; !firstHalf.empty(); firstHalf.pop_back()) {
    const uint32_t size = 2 * x->shape[1], channels = x->shape[3] / 2;
    // A transposed convolution, with a column and a row of zeros between the pixels and around
    // them.
    qir::Tensor* up = commands.Add<qir::TransposeConv2DVariant>(
        {type, {1, size, size, channels}},
        {x, commands.MakeTensor({channels, 2, 2, 2 * channels}), commands.MakeTensor({channels})},
        /*activates=*/false, /*stride=*/NNSize{1, 1}, /*padding=*/NNPadding{1, 1, 1, 1},
        /*dilation=*/NNSize{1, 1}, NNSize{1, 1});
    x = commands.Add<qir::ConcatLayer>({type, {1, size, size, 2 * channels}},
                                       {firstHalf.back(), up}, /*activates=*/false, /*axis=*/3u);
    x = convolveTwice(x, channels);
  }
  return std::move(commands.infos);
}

TilingSettings GetSettings() { return GetTilingSettings(TargetId::ZUNA_2_0, CompilerOptions()); }

// Prints the tiles that the backend chooses for each command of a network.
void Print(const char* name, const std::vector<TileLayerInfo>& commands) {
  const auto getText = [](const zuna::TileSize& size) {
    return fmt::format("{}x{}x{}", size.w, size.h, size.c);
  };
  fmt::print(
      "{}: width x height x channels of each command's tiles, their numbers, blocks, modes\n",
      name);
  for (const TileLayerInfo& info : commands) {
    const auto results = FindTiles(GetSettings(), {info});
    fmt::print("  {:22} ", qir::GetLayerKindName(info.first().kind));
    if (results.empty()) {
      fmt::print("none fit\n");
      continue;
    }
    const auto& tiles = results[0].current();
    const auto& block = tiles.blocks[0];
    fmt::print("{:14} {:9} {:9} {}{}\n", getText(tiles.oTile), getText(tiles.tileCount),
               getText({block.w, block.h, block.c}), tiles.actWorkMode, tiles.wgtWorkMode);
  }
}

// Measures how long it takes to find tiles for each command of a network, and for each pair of
// commands that follow each other, which could be computed together. Reports how many have tiles.
void TileAll(benchmark::State& state, const std::vector<TileLayerInfo>& commands) {
  static uint32_t run = 0;
  TilingSettings settings = GetSettings();
  size_t tiled = 0, fused = 0;
  for (auto _ : state) {
    // The search remembers its results, but not for another frequency of ZUNA. So each run has a
    // frequency of its own.
    settings.rates.frequency = 1 + ++run % 0xFFFF;
    tiled = fused = 0;
    for (size_t i = 0; i < commands.size(); ++i) {
      const CommandGroup single = {commands[i]};
      CanTile(settings, single, {});
      tiled += !FindTiles(settings, single).empty();
      if (i == 0) continue;
      const CommandGroup pair = {commands[i - 1], commands[i]};
      if (CanTile(settings, pair)) fused += !FindTiles(settings, pair).empty();
    }
  }
  state.counters["commands"] = commands.size();
  state.counters["tiled"] = tiled;
  state.counters["fused"] = fused;
}

void BM_MobileNet(benchmark::State& state, std::vector<Layer> (*layers)(), qir::DataType type) {
  TileAll(state, MakeMobileNet(layers(), type));
}
void BM_UNet(benchmark::State& state) { TileAll(state, MakeUNet(qir::DataType::Float16)); }

BENCHMARK_CAPTURE(BM_MobileNet, v1_uint8, MobileNetV1, qir::DataType::UInt8Asymmetric)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_MobileNet, v1_half, MobileNetV1, qir::DataType::Float16)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_MobileNet, v2_uint8, MobileNetV2, qir::DataType::UInt8Asymmetric)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_MobileNet, v2_half, MobileNetV2, qir::DataType::Float16)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(BM_UNet)->Unit(benchmark::kMillisecond);

void BM_Relu(benchmark::State& state) {
  Commands commands(qir::DataType::Float16);
  const qir::Dimensions dims{1, 945, 944, 1};
  commands.Add<qir::ReLULayer>({qir::DataType::Float16, dims}, {commands.MakeTensor(dims)}, false);
  TileAll(state, commands.infos);
}
BENCHMARK(BM_Relu)->Unit(benchmark::kMillisecond);

// The argument is the level of optimisation.
void BM_Zuna3(benchmark::State& state, std::vector<Layer> (*layers)(), qir::DataType type) {
  const auto flows = zuna::V3_0::MakeMobileNetFlows(layers());
  size_t groups = 0;
  for (auto _ : state) {
    groups = 0;
    zuna::V3_0::TileInGroups(flows, type, state.range(0), [&](auto&&...) { ++groups; });
  }
  state.counters["flows"] = flows.size();
  state.counters["groups"] = groups;
}
BENCHMARK_CAPTURE(BM_Zuna3, v1_uint8, MobileNetV1, qir::DataType::UInt8Asymmetric)
    ->DenseRange(0, 3)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_Zuna3, v1_half, MobileNetV1, qir::DataType::Float16)
    ->DenseRange(0, 3)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_Zuna3, v2_uint8, MobileNetV2, qir::DataType::UInt8Asymmetric)
    ->DenseRange(0, 3)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_Zuna3, v2_half, MobileNetV2, qir::DataType::Float16)
    ->DenseRange(0, 3)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quiren::bench

int main(int argc, char** argv) {
  using namespace quiren::bench;
  const auto type = quiren::qir::DataType::UInt8Asymmetric;
  Print("MobileNet v1", MakeMobileNet(MobileNetV1(), type));
  Print("MobileNet v2", MakeMobileNet(MobileNetV2(), type));
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
