// MobileNet-shaped networks (224 x 224 pixels, width 1), and the same straight on XNNPACK: what a
// benchmark compares Quiren with.
#pragma once

#include <pthreadpool.h>
#include <xnnpack.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <random>
#include <type_traits>
#include <vector>

namespace quiren::bench {

struct Layer {
  enum Kind { kConvolution, kDepthwise, kAdd, kAveragePool, kFullyConnected, kSoftmax } kind;
  int32_t size;      // of the image that comes out, in each direction
  int32_t channels;  // that come out
  int32_t window = 1;
  int32_t stride = 1;
  bool relu6 = false;
  int other = 0;  // kAdd: how many layers ago the second operand came out
};

inline constexpr int32_t kImageSize = 224;
inline constexpr int32_t kClasses = 1001;

inline void Finish(std::vector<Layer>& layers, int32_t channels) {
  layers.push_back({Layer::kAveragePool, 1, channels, 7});
  layers.push_back({Layer::kFullyConnected, 1, kClasses});
  layers.push_back({Layer::kSoftmax, 1, kClasses});
}

inline std::vector<Layer> MobileNetV1() {
  std::vector<Layer> layers = {{Layer::kConvolution, 112, 32, 3, 2, true}};
  int32_t size = 112, channels = 32;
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
      const int32_t stride = i == 0 ? block.stride : 1, inner = channels * block.expansion;
      if (inner != channels) layers.push_back({Layer::kConvolution, size, inner, 1, 1, true});
      size /= stride;
      layers.push_back({Layer::kDepthwise, size, inner, 3, stride, true});
      layers.push_back({Layer::kConvolution, size, block.channels, 1, 1});
      if (i > 0) layers.push_back({Layer::kAdd, size, block.channels, 1, 1, false, 4});
      channels = block.channels;
    }
  }
  layers.push_back({Layer::kConvolution, size, 1280, 1, 1, true});
  Finish(layers, 1280);
  return layers;
}

// Every tensor of a quantised network has these, but for the softmax's result.
inline constexpr float kScale = 6.0f / 255, kFilterScale = 0.01f, kSoftmaxScale = 1.0f / 256;
inline constexpr int32_t kFilterZeroPoint = 128;

// Filter and bias of every layer that has them, from a fixed seed; T is float or uint8_t.
template <class T>
struct Weights {
  using Bias = std::conditional_t<std::is_same_v<T, float>, float, int32_t>;
  std::vector<T> filter;
  std::vector<Bias> bias;
};

template <class T>
std::vector<Weights<T>> MakeWeights(const std::vector<Layer>& layers) {
  std::mt19937 random(1);
  std::vector<Weights<T>> all;
  int32_t channels = 3;
  for (const Layer& layer : layers) {
    Weights<T> weights;
    const bool dense = layer.kind == Layer::kConvolution || layer.kind == Layer::kFullyConnected;
    if (dense || layer.kind == Layer::kDepthwise) {
      const int32_t inputs = dense ? channels : 1;
      const int32_t taps = layer.window * layer.window * inputs;
      weights.filter.resize(static_cast<size_t>(taps) * layer.channels);
      weights.bias.resize(layer.channels);
      for (T& value : weights.filter) {
        const float unit = static_cast<float>(random() % 2001) / 1000 - 1;
        if constexpr (std::is_same_v<T, float>) {
          value = unit * 2 / std::sqrt(static_cast<float>(taps));
        } else {
          value = static_cast<T>(kFilterZeroPoint + 100 * unit);
        }
      }
    }
    all.push_back(std::move(weights));
    channels = layer.channels;
  }
  return all;
}

// The padding that TensorFlow calls SAME; what is odd goes behind.
struct Same {
  uint32_t before, after;
};
inline Same SamePadding(int32_t in, const Layer& layer) {
  const int32_t all = std::max((layer.size - 1) * layer.stride + layer.window - in, 0);
  return {static_cast<uint32_t>(all / 2), static_cast<uint32_t>(all - all / 2)};
}

// One XNNPACK operator a layer, activations as output bounds, set up once.
template <class T>
class StraightNetwork {
 public:
  StraightNetwork(const std::vector<Layer>& layers, const std::vector<Weights<T>>& weights,
                  const T* input, size_t threads)
      : threads_(threads > 1 ? pthreadpool_create(threads) : nullptr) {
    xnn_initialize(nullptr);
    // As many buffers as layers may look back, used in turn.
    size_t largest = 0;
    for (const Layer& layer : layers) {
      largest = std::max<size_t>(largest, layer.size * layer.size * layer.channels);
    }
    for (auto& buffer : buffers_) buffer.resize(largest + XNN_EXTRA_BYTES);
    int32_t size = kImageSize, channels = 3;
    const T* in = input;
    for (size_t i = 0; i < layers.size(); ++i) {
      T* out = buffers_[i % buffers_.size()].data();
      const T* other = buffers_[(i + buffers_.size() - layers[i].other) % buffers_.size()].data();
      Add(layers[i], weights[i], size, channels, in, other, out);
      size = layers[i].size;
      channels = layers[i].channels;
      in = out;
    }
    output_ = in;
  }
  ~StraightNetwork() {
    for (xnn_operator_t op : operators_) xnn_delete_operator(op);
    pthreadpool_destroy(threads_);
  }

  const T* Run() {
    for (xnn_operator_t op : operators_) Require(xnn_run_operator(op, threads_));
    return output_;
  }

 private:
  static constexpr bool kFloat = std::is_same_v<T, float>;

  static void Require(xnn_status status) {
    if (status == xnn_status_success) return;
    std::fprintf(stderr, "XNNPACK fails with %d\n", status);
    std::exit(1);
  }

  void Add(const Layer& layer, const Weights<T>& weights, int32_t size, int32_t channels,
           const T* in, const T* other, T* out) {
    xnn_operator_t op = nullptr;
    const Same padding = SamePadding(size, layer);
    const uint32_t window = layer.window, stride = layer.stride;
    const size_t outputs = layer.channels;
    // Unquantised and quantised bounds; everything quantised has zero point 0.
    const float low = layer.relu6 ? 0 : -INFINITY, high = layer.relu6 ? 6 : INFINITY;
    switch (layer.kind) {
      case Layer::kConvolution:
      case Layer::kDepthwise: {
        const bool depthwise = layer.kind == Layer::kDepthwise;
        const uint32_t groups = depthwise ? channels : 1;
        const uint32_t flags = depthwise ? XNN_FLAG_DEPTHWISE_CONVOLUTION : 0;
        if constexpr (kFloat) {
          Require(xnn_create_convolution2d_nhwc_f32(
              padding.before, padding.after, padding.after, padding.before, window, window, stride,
              stride, 1, 1, groups, channels / groups, outputs / groups, channels, outputs,
              weights.filter.data(), weights.bias.data(), low, high, flags, &op));
          Require(xnn_setup_convolution2d_nhwc_f32(op, 1, size, size, in, out, threads_));
        } else {
          Require(xnn_create_convolution2d_nhwc_qu8(
              padding.before, padding.after, padding.after, padding.before, window, window, stride,
              stride, 1, 1, groups, channels / groups, outputs / groups, channels, outputs, 0,
              kScale, kFilterZeroPoint, kFilterScale, weights.filter.data(), weights.bias.data(), 0,
              kScale, 0, 255, flags, &op));
          Require(xnn_setup_convolution2d_nhwc_qu8(op, 1, size, size, in, out, threads_));
        }
        break;
      }
      case Layer::kAdd: {
        const size_t shape[] = {1, static_cast<size_t>(size), static_cast<size_t>(size), outputs};
        if constexpr (kFloat) {
          Require(xnn_create_add_nd_f32(low, high, 0, &op));
          Require(xnn_setup_add_nd_f32(op, 4, shape, 4, shape, in, other, out, threads_));
        } else {
          Require(xnn_create_add_nd_qu8(0, kScale, 0, kScale, 0, kScale, 0, 255, 0, &op));
          Require(xnn_setup_add_nd_qu8(op, 4, shape, 4, shape, in, other, out, threads_));
        }
        break;
      }
      case Layer::kAveragePool:
        if constexpr (kFloat) {
          Require(xnn_create_global_average_pooling_nwc_f32(outputs, outputs, outputs, low, high, 0,
                                                            &op));
          Require(xnn_setup_global_average_pooling_nwc_f32(op, 1, size * size, in, out, threads_));
        } else {
          Require(xnn_create_global_average_pooling_nwc_qu8(outputs, outputs, outputs, 0, kScale, 0,
                                                            kScale, 0, 255, 0, &op));
          Require(xnn_setup_global_average_pooling_nwc_qu8(op, 1, size * size, in, out, threads_));
        }
        break;
      case Layer::kFullyConnected:
        if constexpr (kFloat) {
          Require(xnn_create_fully_connected_nc_f32(channels, outputs, channels, outputs,
                                                    weights.filter.data(), weights.bias.data(), low,
                                                    high, 0, &op));
          Require(xnn_setup_fully_connected_nc_f32(op, 1, in, out, threads_));
        } else {
          Require(xnn_create_fully_connected_nc_qu8(
              channels, outputs, channels, outputs, 0, kScale, kFilterZeroPoint, kFilterScale,
              weights.filter.data(), weights.bias.data(), 0, kScale, 0, 255, 0, &op));
          Require(xnn_setup_fully_connected_nc_qu8(op, 1, in, out, threads_));
        }
        break;
      case Layer::kSoftmax:
        if constexpr (kFloat) {
          Require(xnn_create_softmax_nc_f32(outputs, outputs, outputs, 0, &op));
          Require(xnn_setup_softmax_nc_f32(op, 1, in, out, threads_));
        } else {
          Require(xnn_create_softmax_nc_qu8(outputs, outputs, outputs, kScale, 0, kSoftmaxScale, 0,
                                            &op));
          Require(xnn_setup_softmax_nc_qu8(op, 1, in, out, threads_));
        }
        break;
    }
    operators_.push_back(op);
  }

  pthreadpool_t threads_;
  std::array<std::vector<T>, 5> buffers_;
  std::vector<xnn_operator_t> operators_;
  const T* output_ = nullptr;
};

}  // namespace quiren::bench
