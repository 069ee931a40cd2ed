// Measures how much longer networks take on the CPU's driver than with direct calls of XNNPACK,
// with one thread and with four.

#include "quiren/proprietary/neon/NeonDriver.h"

#include <deque>

#include "bench/SideBySide.h"

namespace quiren::bench {
namespace {

using neon::NeonDataType;
using neon::NeonLifetime;
using Code = neon::NeonOperationCode;

// The records that describe a network to the driver, as in a command buffer. Activations are
// operations of their own.
template <class T>
class Records {
 public:
  // `size` and `channels` describe the input of the current layer, and `in` is the ID of the
  // tensor that it reads. Operations are appended in the order of the layers, so each reads
  // tensors that earlier ones have written, or the input or constants.
  Records(const std::vector<Layer>& layers, const std::vector<Weights<T>>& weights) {
    int32_t size = kImageSize, channels = 3;
    std::vector<uint64_t> results;
    // The first tensor gets ID 0, which is the value that `input` has from its initialiser.
    uint64_t in = Add(NeonLifetime::INPUT, {1, kImageSize, kImageSize, 3}, kScale);
    for (size_t i = 0; i < layers.size(); ++i) {
      const Layer& layer = layers[i];
      // This relies on the order of Layer::Kind, where only the softmax follows kFullyConnected.
      // Their results have two dimensions instead of four.
      const bool last = i + 1 == layers.size(), flat = layer.kind >= Layer::kFullyConnected;
      const std::vector<int32_t> shape =
          flat ? std::vector<int32_t>{1, layer.channels}
               : std::vector<int32_t>{1, layer.size, layer.size, layer.channels};
      std::vector<uint64_t> inputs = {in};
      // Layers without weights have empty vectors and get neither of the two constants. The filter
      // has to come before the bias, as the order of the inputs tells them apart.
      if (!weights[i].filter.empty()) {
        std::vector<int32_t> filter = {layer.channels, layer.window, layer.window, channels};
        if (layer.kind == Layer::kDepthwise) filter = {1, layer.window, layer.window, channels};
        if (flat) filter = {layer.channels, channels};
        inputs.push_back(Add(NeonLifetime::CONSTANT, filter, kFilterScale, kFilterZeroPoint,
                             weights[i].filter.data()));
        inputs.push_back(Add(NeonLifetime::CONSTANT, {layer.channels}, kScale * kFilterScale, 0,
                             weights[i].bias.data(), kBias));
      }
      // `results` has one entry for each earlier layer and none for the image, so a distance of 4
      // at layer i gives the result of layer i - 4.
      if (layer.kind == Layer::kAdd) inputs.push_back(results[results.size() - layer.other]);
      const uint64_t out = Add(last ? NeonLifetime::OUTPUT : NeonLifetime::TEMP, shape,
                               layer.kind == Layer::kSoftmax ? kSoftmaxScale : kScale);
      Operate(layer, size, inputs, out);
      in = out;
      // The layer writes to `out`, and the activation to a new tensor that replaces it as `in`.
      // The next layer and later additions therefore read activated values. The new tensor is a
      // TEMP, so the last layer of a list can't have `relu6`: its OUTPUT tensor would no longer be
      // the one that `output` names.
      if (layer.relu6) {
        in = Add(NeonLifetime::TEMP, shape, kScale);
        Operate(Code::RELU6, 0, {out}, in);
      }
      results.push_back(in);
      size = layer.size;
      channels = layer.channels;
    }
    output = in;
  }

  std::deque<neon::NeonTensorDesc> tensors;
  std::vector<neon::NeonOperation> operations;
  uint64_t input = 0, output = 0;

 private:
  static constexpr bool kFloat = std::is_same_v<T, float>;
  static constexpr NeonDataType kData =
      kFloat ? NeonDataType::TENSOR_FLOAT32 : NeonDataType::TENSOR_QUANT8_ASYMM;
  static constexpr NeonDataType kBias =
      kFloat ? NeonDataType::TENSOR_FLOAT32 : NeonDataType::TENSOR_INT32;

  // The ID of a tensor is its position in `tensors`. Constants pass the address of their data as
  // `memoryId`, and other tensors have 0 there. The data isn't copied, so the weights have to
  // outlive the records.
  uint64_t Add(NeonLifetime lifetime, const std::vector<int32_t>& shape, float scale,
               int32_t zeroPoint = 0, const void* data = nullptr, NeonDataType type = kData) {
    neon::NeonTensorDesc tensor;
    tensor.id = tensors.size();
    tensor.memoryId = reinterpret_cast<uintptr_t>(data);
    tensor.lifetime = lifetime;
    tensor.dataType = type;
    tensor.scale = scale;
    tensor.zeroPoint = zeroPoint;
    tensor.rank = static_cast<uint32_t>(shape.size());
    std::copy(shape.begin(), shape.end(), tensor.dims.begin());
    tensors.push_back(tensor);
    return tensor.id;
  }

  template <class Words>
  void Operate(Code code, const Words& words, const std::vector<uint64_t>& inputs,
               uint64_t output) {
    neon::NeonOperation operation;
    operation.code = code;
    operation.Set(words);
    operation.inputCount = static_cast<uint32_t>(inputs.size());
    // The operation keeps a plain pointer to the IDs. A deque doesn't move its elements when it
    // grows at the end, so the pointers of earlier operations stay valid; they do so only as long
    // as these records exist.
    operation.inputs = ids_.emplace_back(inputs).data();
    operation.outputCount = 1;
    operation.outputs = ids_.emplace_back(1, output).data();
    operations.push_back(operation);
  }

  void Operate(const Layer& layer, int32_t size, const std::vector<uint64_t>& inputs,
               uint64_t output) {
    const auto [before, after] = SamePadding(size, layer);
    const uint32_t stride = layer.stride, window = layer.window;
    // Here the padding is before and after for one axis and then for the other, whereas XNNPACK's
    // functions go around the image. Both axes have equal values because images and windows are
    // square. The first layer has 0, 1, 0, 1.
    const neon::NeonConvolutionWords words{before, after, before, after, stride, stride, 1, 1};
    switch (layer.kind) {
      case Layer::kConvolution:
        return Operate(Code::CONV_2D, words, inputs, output);
      case Layer::kDepthwise:
        return Operate(Code::DEPTHWISE_CONV_2D, words, inputs, output);
      case Layer::kAdd:
        return Operate(Code::ADD, 0, inputs, output);
      case Layer::kAveragePool:
        return Operate(Code::AVERAGE_POOL_2D, neon::NeonPoolWords{0, 0, 0, 0, 1, 1, window, window},
                       inputs, output);
      case Layer::kFullyConnected:
        return Operate(Code::FULLY_CONNECTED, 0, inputs, output);
      case Layer::kSoftmax:
        return Operate(Code::SOFTMAX, neon::NeonSoftmaxWords{1, 1}, inputs, output);
    }
  }

  std::deque<std::vector<uint64_t>> ids_;
};

// The base class has the times of both sides, so `return {times, preparing}` fills it first and
// then this field.
struct Figures : Times {
  double preparing;  // milliseconds that the driver takes to prepare the network
};

// Runs a network on the CPU's driver and directly on XNNPACK, in turns, and returns the times of
// both.
template <class T>
Figures Measure(const std::vector<Layer>& layers, const std::vector<Weights<T>>& weights,
                size_t threads) {
  // `straight` and the driver read the same image. It is declared before them because
  // StraightNetwork keeps a pointer to it.
  std::vector<T> image = MakeImage<T>(), classes(kClasses);
  StraightNetwork<T> straight(layers, weights, image.data(), threads);
  const Records<T> records(layers, weights);
  // The driver takes a pointer and a count, for which the elements have to be contiguous. Those of
  // a deque aren't.
  const std::vector<neon::NeonTensorDesc> tensors(records.tensors.begin(), records.tensors.end());
  neon::NeonDriver* driver = NeonDriverCreate();
  uint32_t model = 0;
  // Only the call that prepares the model is timed here; making the records and creating the
  // driver are left out.
  const double preparing = Milliseconds([&] {
    Require(NeonPrepareModel(driver, static_cast<uint32_t>(records.operations.size()),
                             records.operations.data(), static_cast<uint32_t>(tensors.size()),
                             tensors.data(), false, &model));
  });
  // The buffers are set again before each execution, so this is part of the driver's share.
  // StraightNetwork has bound its buffers once in its constructor.
  const auto run = [&] {
    Require(NeonSetModelIOBuffer(driver, model, records.input, image.data(), 0) &&
            NeonSetModelIOBuffer(driver, model, records.output, classes.data(), 0) &&
            NeonExecuteUidPrepareModel(driver, model));
  };

  const Times times = RunSideBySide<T>(straight, run, classes);
  NeonDriverDelete(driver);
  return {times, preparing};
}

// Prints how much longer a network takes on the CPU's driver than directly on XNNPACK.
//
// With several threads, the time depends on how the system has distributed them to the cores. So an
// instance of a network may be faster or slower than another one as long as it exists. So this
// compares the medians of several instances.
template <class T>
void Compare(const char* name, const std::vector<Layer>& layers, size_t threads) {
  // All instances share these weights, so they differ in their threads and memory but not in their
  // work.
  const std::vector<Weights<T>> weights = MakeWeights<T>(layers);
  std::vector<double> theirs, ours, preparing;
  for (int instance = 0; instance < 5; ++instance) {
    const Figures figures = Measure<T>(layers, weights, threads);
    theirs.push_back(figures.straight);
    ours.push_back(figures.ours);
    preparing.push_back(figures.preparing);
  }
  // The ratio is that of the two medians, not the median of the ratios: 12 ms against 10 ms gives
  // 1.20.
  std::printf(
      "%-9s %zu threads: XNNPACK %6.2f ms, driver %6.2f ms, ratio %.2f; prepared in %.0f ms\n",
      name, threads, Median(theirs), Median(ours), Median(ours) / Median(theirs),
      Median(preparing));
}

}  // namespace
}  // namespace quiren::bench

int main() {
  using namespace quiren::bench;
  // The last parameter has no name because only its type matters: it tells the lambda whether to
  // compare networks of floats or of 8-bit values.
  CompareAll([]<class T>(const char* name, const std::vector<Layer>& layers, size_t threads, T) {
    Compare<T>(name, layers, threads);
  });
}
