#pragma once

#include "bench/MobileNet.h"
#include "qir/GraphBuilder.h"

namespace quiren::bench {

// MobileNet V1 in float, as backends are given it.
class MobileNetGraph {
 public:
  MobileNetGraph() {
    int32_t size = kImageSize, channels = 3;
    qir::Tensor* x =
        graph.AddInput({qir::DataType::Float32, {1, kImageSize, kImageSize, 3}}, {0, 0, true});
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

  qir::Tensor* Add(const Layer& layer, const Weights<float>& weights, qir::Tensor* x, int32_t size,
                   int32_t channels) {
    const auto constant = [&](const Dimensions& dims, const std::vector<float>& values) {
      return context.CreateConstant({DataType::Float32, dims}, values.data());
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
  qir::GraphBuilder builder_{graph};
};

}  // namespace quiren::bench
