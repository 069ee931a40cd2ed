// Networks with the layers of MobileNets (224 x 224 pixels, width 1) and random weights. Benchmarks
// compare Quiren with StraightNetwork, which runs the same layers directly on XNNPACK.
#pragma once

#include <pthreadpool.h>
#include <xnnpack.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <random>
#include <type_traits>
#include <vector>

namespace quiren::bench {

// Networks list layers as positional initialisers, so the order of the fields matters. The size
// and channels of a layer's input aren't stored: code that walks the list carries them over from
// the layer before, starting with 224 and 3. kFullyConnected and kSoftmax have to stay the last
// kinds, because the records for the CPU's driver recognise flat results by `kind >=
// kFullyConnected`.
struct Layer {
  enum Kind { kConvolution, kDepthwise, kAdd, kAveragePool, kFullyConnected, kSoftmax } kind;
  int32_t size;      // width and height of the result
  int32_t channels;  // of the result
  int32_t window = 1;
  int32_t stride = 1;
  bool relu6 = false;
  int other = 0;  // kAdd: how many layers before this one the second operand was computed
};

inline constexpr int32_t kImageSize = 224;
inline constexpr int32_t kClasses = 1001;

// Adds the layers at the end of every MobileNet.
inline void Finish(std::vector<Layer>& layers, int32_t channels) {
  // The window of 7 covers the whole image, because both networks have halved it five times by
  // then: 224 / 32 = 7.
  layers.push_back({Layer::kAveragePool, 1, channels, 7});
  layers.push_back({Layer::kFullyConnected, 1, kClasses});
  layers.push_back({Layer::kSoftmax, 1, kClasses});
}

inline std::vector<Layer> MobileNetV1() {
  std::vector<Layer> layers = {{Layer::kConvolution, 112, 32, 3, 2, true}};
  int32_t size = 112, channels = 32;
  // Only the first entry names its type. The braces after it become pairs of that same type.
  for (const auto& [out, stride] : {std::pair(64, 1),
                                    {128, 2},
                                    {128, 1},
                                    {256, 2},
                                    {256, 1},
                                    {512, 2},
                                    {512, 1},
                                    {512, 1},
                                    {512, 1},
                                    {512, 1},
                                    {512, 1},
                                    {1024, 2},
                                    {1024, 1}}) {
    // A layer stores the size of its result, so the division comes before the depthwise layer is
    // added. It leaves no remainder: 112, 56, 28, 14, 7.
    size /= stride;
    layers.push_back({Layer::kDepthwise, size, channels, 3, stride, true});
    layers.push_back({Layer::kConvolution, size, out, 1, 1, true});
    channels = out;
  }
  Finish(layers, channels);
  return layers;
}

inline std::vector<Layer> MobileNetV2() {
  std::vector<Layer> layers = {{Layer::kConvolution, 112, 32, 3, 2, true}};
  struct Block {
    int32_t expansion, channels, count, stride;
  };
  int32_t size = 112, channels = 32;
  for (const Block& block : {Block{1, 16, 1, 1},
                             {6, 24, 2, 2},
                             {6, 32, 3, 2},
                             {6, 64, 4, 2},
                             {6, 96, 3, 1},
                             {6, 160, 3, 2},
                             {6, 320, 1, 1}}) {
    for (int32_t i = 0; i < block.count; ++i) {
      // Only the first repetition of a block applies the stride and changes the number of
      // channels. The others keep the shape, so their result can be added to their input. For {6,
      // 24, 2, 2}, the first goes from 16 channels through 96 to 24, and the second from 24
      // through 144 to 24.
      const int32_t stride = i == 0 ? block.stride : 1, inner = channels * block.expansion;
      if (inner != channels) layers.push_back({Layer::kConvolution, size, inner, 1, 1, true});
      size /= stride;
      layers.push_back({Layer::kDepthwise, size, inner, 3, stride, true});
      layers.push_back({Layer::kConvolution, size, block.channels, 1, 1});
      // Counted back from the addition, 1 is the projection, 2 the depthwise layer, 3 the
      // expansion and 4 the result of the repetition before. A repeated block with an expansion of
      // 1 would lack one of these layers, and the distance would be 3.
      if (i > 0) layers.push_back({Layer::kAdd, size, block.channels, 1, 1, false, 4});
      channels = block.channels;
    }
  }
  layers.push_back({Layer::kConvolution, size, 1280, 1, 1, true});
  Finish(layers, 1280);
  return layers;
}

// The quantisation of all tensors of a quantised network. Only the result of the softmax has
// another scale.
inline constexpr float kScale = 6.0f / 255, kFilterScale = 0.01f, kSoftmaxScale = 1.0f / 256;
// A stored filter value v stands for (v - 128) * 0.01, which allows negative weights: 28 is -1,
// and 228 is 1.
inline constexpr int32_t kFilterZeroPoint = 128;

// The filter and the bias of a layer. T is float or uint8_t.
template <class T>
struct Weights {
  using Bias = std::conditional_t<std::is_same_v<T, float>, float, int32_t>;
  std::vector<T> filter;
  std::vector<Bias> bias;
};

// Makes the weights of every layer, which are the same in every run. They are empty for layers
// without weights.
template <class T>
std::vector<Weights<T>> MakeWeights(const std::vector<Layer>& layers) {
  // The seed is fixed, and the numbers are taken from the generator without a distribution,
  // because the standard prescribes the output of mt19937 but not that of distributions.
  std::mt19937 random(1);
  std::vector<Weights<T>> all;
  int32_t channels = 3;
  for (const Layer& layer : layers) {
    Weights<T> weights;
    const bool dense = layer.kind == Layer::kConvolution || layer.kind == Layer::kFullyConnected;
    if (dense || layer.kind == Layer::kDepthwise) {
      // A depthwise filter reads one channel for each channel of the result, the others read all
      // of them. The first layer has 3 * 3 * 3 = 27 taps and 27 * 32 = 864 filter values; the
      // depthwise layer after it has 9 taps. Fully connected layers fit in because their window is
      // 1.
      const int32_t inputs = dense ? channels : 1;
      const int32_t taps = layer.window * layer.window * inputs;
      weights.filter.resize(static_cast<size_t>(taps) * layer.channels);
      weights.bias.resize(layer.channels);
      for (T& value : weights.filter) {
        const float unit = static_cast<float>(random() % 2001) / 1000 - 1;
        if constexpr (std::is_same_v<T, float>) {
          // More taps get smaller weights, so that sums over many inputs don't grow with their
          // number: up to 0.38 for 27 taps, and up to 0.0625 for 1024.
          value = unit * 2 / std::sqrt(static_cast<float>(taps));
        } else {
          // `unit` is between -1 and 1, so the result is between 28 and 228 and fits into 8 bits.
          value = static_cast<T>(kFilterZeroPoint + 100 * unit);
        }
      }
    }
    // Layers without weights get an entry too, because users look up weights[i] for layers[i].
    all.push_back(std::move(weights));
    channels = layer.channels;
  }
  return all;
}

// The padding that TensorFlow calls SAME. If it is odd, there is one pixel more after the image
// than before it.
struct Same {
  uint32_t before, after;
};
inline Same SamePadding(int32_t in, const Layer& layer) {
  // For 224 pixels, a window of 3 and stride 2, this is 111 * 2 + 3 - 224 = 1: none before, one
  // after. With stride 1 at 112 pixels it is 2, one on each side. The lower bound matters if the
  // stride exceeds the window, where the sum can be negative.
  const int32_t total = std::max((layer.size - 1) * layer.stride + layer.window - in, 0);
  return {static_cast<uint32_t>(total / 2), static_cast<uint32_t>(total - total / 2)};
}

// Runs the layers directly on XNNPACK, for comparison with Quiren. In XNNPACK's graph, an
// activation is given by bounds for a layer's result. Some of the functions that are used here are
// deprecated since 2024, but older versions don't have the new ones.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
template <class T>
class StraightNetwork {
 public:
  // `weights` and `input` must outlive the network.
  StraightNetwork(const std::vector<Layer>& layers, const std::vector<Weights<T>>& weights,
                  const T* input, size_t threads)
      : threads_(threads > 1 ? pthreadpool_create(threads) : nullptr),
        output_(layers.back().channels + XNN_EXTRA_BYTES) {
    Require(xnn_initialize(nullptr));
    // The two external values are the input with ID 0 and the output with ID 1. AddImage gets the
    // same numbers as ports, and so does the setup of the runtime.
    Require(xnn_create_subgraph(2, 0, &graph_));
    int32_t size = kImageSize, channels = 3;
    results_ = {AddImage(size, channels, kScale, 0, XNN_VALUE_FLAG_EXTERNAL_INPUT)};
    for (size_t i = 0; i < layers.size(); ++i) {
      Add(layers[i], weights[i], size, channels, i + 1 == layers.size());
      size = layers[i].size;
      channels = layers[i].channels;
    }
    Require(xnn_create_runtime_v2(graph_, threads_, 0, &runtime_));
    // The cast is needed because XNNPACK has one pointer type for inputs and outputs. The buffers
    // are bound once here, so Run() reads whatever `input` contains at that time.
    const xnn_external_value ports[] = {{0, const_cast<T*>(input)}, {1, output_.data()}};
    Require(xnn_setup_runtime(runtime_, 2, ports));
  }
  ~StraightNetwork() {
    // The runtime goes before the thread pool that it was created with. The pool is null for a
    // single thread, which pthreadpool_destroy accepts.
    xnn_delete_runtime(runtime_);
    xnn_delete_subgraph(graph_);
    pthreadpool_destroy(threads_);
  }

  const T* Run() {
    Require(xnn_invoke_runtime(runtime_));
    return output_.data();
  }

 private:
  static constexpr bool kFloat = std::is_same_v<T, float>;

  static void Require(xnn_status status) {
    if (status == xnn_status_success) return;
    std::fprintf(stderr, "XNNPACK fails with %d\n", status);
    std::exit(1);
  }

  // For float networks, `quantised`, `scale` and `zeroPoint` are ignored and every value is fp32,
  // including biases. XNNPACK keeps the pointer to constant data instead of copying it, which is
  // why the weights have to outlive the network.
  uint32_t AddValue(xnn_datatype quantised, const std::vector<size_t>& shape, float scale,
                    int32_t zeroPoint, const void* data, uint32_t port = XNN_INVALID_VALUE_ID,
                    uint32_t flags = 0) {
    uint32_t id = 0;
    Require(kFloat ? xnn_define_tensor_value(graph_, xnn_datatype_fp32, shape.size(), shape.data(),
                                             data, port, flags, &id)
                   : xnn_define_quantized_tensor_value(graph_, quantised, zeroPoint, scale,
                                                       shape.size(), shape.data(), data, port,
                                                       flags, &id));
    return id;
  }
  uint32_t AddImage(size_t size, size_t channels, float scale, uint32_t port = XNN_INVALID_VALUE_ID,
                    uint32_t flags = 0) {
    return AddValue(xnn_datatype_quint8, {1, size, size, channels}, scale, 0, nullptr, port, flags);
  }

  uint32_t AddFloats(size_t channels) {
    const size_t shape[] = {1, 1, 1, channels};
    uint32_t id = 0;
    Require(xnn_define_tensor_value(graph_, xnn_datatype_fp32, 4, shape, nullptr,
                                    XNN_INVALID_VALUE_ID, 0, &id));
    return id;
  }

  // `size` and `channels` describe the input. It is the newest entry of `results_`, so layers have
  // to be added in their order.
  void Add(const Layer& layer, const Weights<T>& weights, size_t size, size_t channels,
           bool isLast) {
    const Same padding = SamePadding(size, layer);
    const uint32_t window = layer.window, stride = layer.stride;
    const size_t outputs = layer.channels;
    const float low = layer.relu6 ? 0 : -INFINITY, high = layer.relu6 ? 6 : INFINITY;
    const uint32_t in = results_.back();
    // The last layer gets the softmax's scale by its position, not by its kind, so a list has to
    // end with a softmax.
    const uint32_t out =
        isLast ? AddImage(layer.size, outputs, kSoftmaxScale, 1, XNN_VALUE_FLAG_EXTERNAL_OUTPUT)
               : AddImage(layer.size, outputs, kScale);
    const auto filter = [&](const std::vector<size_t>& shape) {
      return AddValue(xnn_datatype_quint8, shape, kFilterScale, kFilterZeroPoint,
                      weights.filter.data());
    };
    // Products of inputs and weights have the product of both scales, and a bias is added to their
    // sum. Like `filter`, this defines a new value when called, so only layers with weights call
    // it.
    const auto bias = [&] {
      return AddValue(xnn_datatype_qint32, {outputs}, kScale * kFilterScale, 0,
                      weights.bias.data());
    };
    switch (layer.kind) {
      case Layer::kConvolution:
        Require(xnn_define_convolution_2d(
            graph_, padding.before, padding.after, padding.after, padding.before, window, window,
            stride, stride, 1, 1, 1, channels, outputs, low, high, in,
            filter({outputs, window, window, channels}), bias(), out, 0));
        break;
      case Layer::kDepthwise:
        Require(xnn_define_depthwise_convolution_2d(
            graph_, padding.before, padding.after, padding.after, padding.before, window, window,
            stride, stride, 1, 1, 1, channels, low, high, in, filter({1, window, window, channels}),
            bias(), out, 0));
        break;
      case Layer::kAdd:
        // `results_` begins with the image, so layer i finds i + 1 entries here. A distance of 4
        // gives index i - 3, which is the result of layer i - 4.
        Require(xnn_define_add2(graph_, low, high, in, results_[results_.size() - layer.other], out,
                                0));
        break;
      case Layer::kAveragePool:
        Require(xnn_define_global_average_pooling_2d(graph_, low, high, in, out, 0));
        break;
      case Layer::kFullyConnected:
        Require(xnn_define_fully_connected(graph_, low, high, in, filter({outputs, channels}),
                                           bias(), out, 0));
        break;
      case Layer::kSoftmax:
        if (kFloat) {
          Require(xnn_define_softmax(graph_, in, out, 0));
        } else {  // there is none in 8 bits
          // The 8-bit path converts the input to floats, applies the softmax to these, and
          // converts the classes back to 8 bits.
          const uint32_t logits = AddFloats(outputs), classes = AddFloats(outputs);
          Require(xnn_define_convert(graph_, in, logits, 0));
          Require(xnn_define_softmax(graph_, logits, classes, 0));
          Require(xnn_define_convert(graph_, classes, out, 0));
        }
        break;
    }
    results_.push_back(out);
  }

  pthreadpool_t threads_;
  std::vector<T> output_;
  xnn_subgraph_t graph_ = nullptr;
  std::vector<uint32_t> results_;  // the image, and then the results of the layers so far
  xnn_runtime_t runtime_ = nullptr;
};
#pragma GCC diagnostic pop

}  // namespace quiren::bench
