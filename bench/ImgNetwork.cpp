// An inference on the GPU's network library: with the network that a device keeps, and as if it
// opened the library and loaded the network each time.

#include <benchmark/benchmark.h>

#include "bench/MobileNet.h"
#include "proprietary/backends/img/IMGDnn.h"
#include "proprietary/platforms/devices/img/LoadedNetwork.h"
#include "qir/GraphBuilder.h"

namespace quiren::bench {
namespace {

using img::IoRecord;
using platforms::img::LoadedNetwork;
using qir::DataType;
using qir::Dimensions;

// MobileNet V1, compiled, with memory for its input and output.
class Network {
 public:
  Network() {
    int32_t size = kImageSize, channels = 3;
    qir::Tensor* x =
        graph_.AddInput({DataType::Float32, {1, kImageSize, kImageSize, 3}}, {0, 0, true});
    for (size_t i = 0; i < layers_.size(); ++i) {
      x = Add(layers_[i], weights_[i], x, size, channels);
      size = layers_[i].size;
      channels = layers_[i].channels;
    }
    graph_.AddOutput(x, {0, 0, true});
    if (!compiled_.Build(graph_)) std::exit(1);
  }

  img::Blob GetBlob() const { return {{records_, 1}, {records_ + 1, 1}, compiled_.GetBinary()}; }

 private:
  qir::Tensor* Add(const Layer& layer, const Weights<float>& weights, qir::Tensor* x, int32_t size,
                   int32_t channels) {
    const auto constant = [&](const Dimensions& dims, const std::vector<float>& values) {
      return context_.CreateConstant({DataType::Float32, dims}, values.data());
    };
    const uint32_t inputs = channels, outputs = layer.channels, window = layer.window;
    const uint32_t extent = layer.size, stride = layer.stride;
    const qir::Shape image(DataType::Float32, {1, extent, extent, outputs});
    const qir::Shape row(DataType::Float32, {1, outputs});
    const auto [before, after] = SamePadding(size, layer);
    const NNPadding padding{before, after, after, before};
    switch (layer.kind) {
      case Layer::kConvolution:
        x = builder_
                .Create<qir::Conv2DLayer>(
                    image,
                    {x, constant({outputs, window, window, inputs}, weights.filter),
                     constant({outputs}, weights.bias)},
                    NNSize{stride, stride}, padding, NNSize{1, 1})
                ->GetOutput();
        break;
      case Layer::kDepthwise:
        x = builder_
                .Create<qir::DepthwiseConv2DLayer>(
                    image,
                    {x, constant({1, window, window, outputs}, weights.filter),
                     constant({outputs}, weights.bias)},
                    NNSize{stride, stride}, padding, NNSize{1, 1})
                ->GetOutput();
        break;
      case Layer::kAveragePool:
        return builder_
            .Create<qir::AvgPool2DLayer>(image, {x}, NNSize{window, window}, NNSize{1, 1},
                                         NNPadding{})
            ->GetOutput();
      case Layer::kFullyConnected:
        return builder_
            .Create<qir::FullyConnectedLayer>(row, {x, constant({outputs, inputs}, weights.filter),
                                                    constant({outputs}, weights.bias)})
            ->GetOutput();
      case Layer::kSoftmax:
        return builder_.Create<qir::SoftMaxLayer>(row, {x}, 1.0f, 1u)->GetOutput();
      case Layer::kAdd:
        break;  // this network has none
    }
    return layer.relu6 ? builder_.Create<qir::ReLU6Layer>(image, {x})->GetOutput() : x;
  }

  const std::vector<Layer> layers_ = MobileNetV1();
  const std::vector<Weights<float>> weights_ = MakeWeights<float>(layers_);
  qir::Context context_;
  qir::Graph& graph_ = *context_.GetModule().AddGraph();
  qir::GraphBuilder builder_{graph_};
  img::IMGDnn compiled_{/*relaxFp32ToFp16=*/false};

  std::vector<float> input_ = std::vector<float>(kImageSize * kImageSize * 3, 0.5f);
  std::vector<float> output_ = std::vector<float>(kClasses);
  const IoRecord records_[2] = {Describe(output_), Describe(input_)};

  static IoRecord Describe(const std::vector<float>& memory) {
    return {static_cast<uint32_t>(memory.size() * sizeof(float)), 0,
            reinterpret_cast<uint64_t>(memory.data())};
  }
};

void Inference(benchmark::State& state, bool keeps) {
  static const Network network;
  const img::Blob blob = network.GetBlob();
  auto loaded = LoadedNetwork::Load(blob);
  for (auto _ : state) {
    if (!keeps) loaded = LoadedNetwork::Load(blob);
    if (!loaded || !loaded->Run(blob)) return state.SkipWithError("the inference failed");
  }
}

BENCHMARK_CAPTURE(Inference, kept, true)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(Inference, loaded_each_time, false)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
