/*
 * Builds a list of layers as a graph of `qir` layers, with the same weights and padding that
 * StraightNetwork uses. The constructor picks the element type at run time and calls Build, which
 * makes the weights, adds the input, and then chains the layers, each reading the result of the
 * one before. Activations become layers of their own. The graph belongs to the context in the same
 * object, so it can be used only as long as the object exists.
 */
#pragma once

#include <any>

#include "bench/MobileNet.h"
#include "qir/GraphBuilder.h"

namespace quiren::bench {

// A MobileNet as a graph, in the form that backends get. `type` is Float32 or UInt8Asymmetric.
class MobileNetGraph {
 public:
  explicit MobileNetGraph(const std::vector<Layer>& layers = MobileNetV1(),
                          qir::DataType type = qir::DataType::Float32) {
    if (type == qir::DataType::Float32) {
      Build<float>(layers);
    } else {
      Build<uint8_t>(layers);
    }
  }

  qir::Context context;
  // This is initialised from `context`, and `builder_` from this, so the three have to be declared
  // in this order.
  qir::Graph& graph = *context.GetModule().AddGraph();

 private:
  using DataType = qir::DataType;
  using Dimensions = qir::Dimensions;

  template <typename T>
  void Build(const std::vector<Layer>& layers) {
    // The member keeps the weights as long as the graph, so the pointers passed to CreateConstant
    // stay valid.
    weights_ = MakeWeights<T>(layers);
    const auto& weights = std::any_cast<const std::vector<Weights<T>>&>(weights_);
    int32_t size = kImageSize, channels = 3;
    qir::Tensor* x = graph.AddInput(Type<T>({1, kImageSize, kImageSize, 3}),
                                    {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
    std::vector<qir::Tensor*> results;
    for (size_t i = 0; i < layers.size(); ++i) {
      // Unlike in StraightNetwork, the image isn't among the results, so the index is i - other
      // without an offset.
      qir::Tensor* other = layers[i].kind == Layer::kAdd ? results[i - layers[i].other] : nullptr;
      x = Add(layers[i], weights[i], x, other, size, channels);
      results.push_back(x);
      size = layers[i].size;
      channels = layers[i].channels;
    }
    graph.AddOutput(x, {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
  }

  // Float32 shapes carry neither scale nor zero point, so both arguments have no effect for them.
  template <typename T>
  static qir::Shape Type(const Dimensions& dims, float scale = kScale, int32_t zeroPoint = 0) {
    if (std::is_same_v<T, float>) return {DataType::Float32, dims};
    return {DataType::UInt8Asymmetric, dims, scale, zeroPoint};
  }

  template <typename T>
  qir::Tensor* Add(const Layer& layer, const Weights<T>& weights, qir::Tensor* x,
                   qir::Tensor* other, int32_t size, int32_t channels) {
    const auto filter = [&](const Dimensions& dims) {
      return context.CreateConstant(Type<T>(dims, kFilterScale, kFilterZeroPoint),
                                    weights.filter.data());
    };
    const uint32_t inputs = channels, outputs = layer.channels, window = layer.window;
    const uint32_t extent = layer.size, stride = layer.stride;
    const qir::Shape bias = std::is_same_v<T, float> ? Type<T>({outputs})
                                                     : qir::Shape(DataType::Int32Symmetric,
                                                                  {outputs}, kScale * kFilterScale);
    const auto makeBias = [&] { return context.CreateConstant(bias, weights.bias.data()); };
    const qir::Shape image = Type<T>({1, extent, extent, outputs}), row = Type<T>({1, outputs});
    const auto [before, after] = SamePadding(size, layer);
    const NNPadding padding{before, after, after, before};
    // L can't be deduced from the arguments, which is why the calls below have to spell out
    // `template operator()`.
    const auto add = [&]<typename L>(const qir::Shape& result,
                                     llvm::ArrayRef<qir::Tensor*> operands, auto... parameters) {
      return builder_.Create<L>(result, operands, parameters...)->GetOutput();
    };
    switch (layer.kind) {
      case Layer::kConvolution:
        x = add.template operator()<qir::Conv2DLayer>(
            image, {x, filter({outputs, window, window, inputs}), makeBias()},
            NNSize{stride, stride}, padding, NNSize{1, 1});
        break;
      case Layer::kDepthwise:
        x = add.template operator()<qir::DepthwiseConv2DLayer>(
            image, {x, filter({1, window, window, outputs}), makeBias()}, NNSize{stride, stride},
            padding, NNSize{1, 1});
        break;
      case Layer::kAdd:
        x = add.template operator()<qir::ElementWiseAddLayer>(image, {x, other});
        break;
      // The pooling and the layers after it return at once, and so never get an activation.
      case Layer::kAveragePool:
        return add.template operator()<qir::AvgPool2DLayer>(image, x, NNSize{window, window},
                                                            NNSize{1, 1}, NNPadding{});
      case Layer::kFullyConnected:
        return add.template operator()<qir::FullyConnectedLayer>(
            row, {x, filter({outputs, inputs}), makeBias()});
      case Layer::kSoftmax:
        return add.template operator()<qir::SoftMaxLayer>(Type<T>({1, outputs}, kSoftmaxScale), x,
                                                          1.0f, 1u);
    }
    // The activation has the shape and scale of the layer before it. Its result is what the next
    // layer reads and what Build records, so an addition refers to values after the activation.
    return layer.relu6 ? add.template operator()<qir::ReLU6Layer>(image, {x}) : x;
  }

  // The element type is known only in the constructor, so the type of the vector is erased here.
  std::any weights_;
  qir::GraphBuilder builder_{graph};
};

}  // namespace quiren::bench
