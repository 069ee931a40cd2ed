#pragma once

#include "bench/MobileNet.h"
#include "qir/GraphBuilder.h"

namespace quiren::bench {

// MobileNet V1 as backends are given it; T is float or uint8_t.
template <class T>
class MobileNetGraphOf {
 public:
  MobileNetGraphOf() {
    int32_t size = kImageSize, channels = 3;
    qir::Tensor* x = graph.AddInput(Data({1, kImageSize, kImageSize, 3}), {0, 0, true});
    for (size_t i = 0; i < layers_.size(); ++i) {
      x = Add(layers_[i], weights_[i], x, size, channels);
      size = layers_[i].size;
      channels = layers_[i].channels;
    }
    graph.AddOutput(x, {0, 0, true});
  }

  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();

 private:
  using DataType = qir::DataType;
  using Dimensions = qir::Dimensions;

  static constexpr bool kFloat = std::is_same_v<T, float>;

  static qir::Shape Data(const Dimensions& dims, float scale = kScale, int32_t zeroPoint = 0) {
    if constexpr (kFloat) return {DataType::Float32, dims};
    return {DataType::UInt8Asymmetric, dims, scale, zeroPoint};
  }

  qir::Tensor* Add(const Layer& layer, const Weights<T>& weights, qir::Tensor* x, int32_t size,
                   int32_t channels) {
    const auto filter = [&](const Dimensions& dims) {
      return context.CreateConstant(Data(dims, kFilterScale, kFilterZeroPoint),
                                    weights.filter.data());
    };
    const auto bias = [&](uint32_t count) {
      const DataType type = kFloat ? DataType::Float32 : DataType::Int32Symmetric;
      return context.CreateConstant({type, {count}, kScale * kFilterScale}, weights.bias.data());
    };
    const uint32_t inputs = channels, outputs = layer.channels, window = layer.window;
    const uint32_t extent = layer.size, stride = layer.stride;
    const qir::Shape image = Data({1, extent, extent, outputs});
    const qir::Shape row = Data({1, outputs});
    const auto [before, after] = SamePadding(size, layer);
    const NNPadding padding{before, after, after, before};
    switch (layer.kind) {
      case Layer::kConvolution:
        x = builder_
                .Create<qir::Conv2DLayer>(
                    image, {x, filter({outputs, window, window, inputs}), bias(outputs)},
                    NNSize{stride, stride}, padding, NNSize{1, 1})
                ->GetOutput();
        break;
      case Layer::kDepthwise:
        x = builder_
                .Create<qir::DepthwiseConv2DLayer>(
                    image, {x, filter({1, window, window, outputs}), bias(outputs)},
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
            .Create<qir::FullyConnectedLayer>(row, {x, filter({outputs, inputs}), bias(outputs)})
            ->GetOutput();
      case Layer::kSoftmax:
        return builder_.Create<qir::SoftMaxLayer>(Data({1, outputs}, kSoftmaxScale), {x}, 1.0f, 1u)
            ->GetOutput();
      case Layer::kAdd:
        break;  // this network has none
    }
    return layer.relu6 ? builder_.Create<qir::ReLU6Layer>(image, {x})->GetOutput() : x;
  }

  const std::vector<Layer> layers_ = MobileNetV1();
  const std::vector<Weights<T>> weights_ = MakeWeights<T>(layers_);
  qir::GraphBuilder builder_{graph};
};
using MobileNetGraph = MobileNetGraphOf<float>;

}  // namespace quiren::bench
