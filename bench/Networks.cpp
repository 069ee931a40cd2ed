// Measures whole networks through the C interface: how much longer an inference takes than with
// direct calls of XNNPACK, how long compiling takes, and how much memory the process needs for
// both.

#include <malloc.h>

#include <fstream>

#include "bench/SideBySide.h"
#include "quiren/quiren.h"

namespace quiren::bench {
namespace {

// Returns a number of /proc/self/status, in bytes: "VmRSS" is the memory that the process uses now,
// and "VmHWM" is the most that it has used since ForgetPeak.
size_t ReadMemory(const std::string& line) {
  std::ifstream status("/proc/self/status");
  std::string word;
  while (status >> word && word != line + ":") {
  }
  size_t kilobytes = 0;
  status >> kilobytes;
  return kilobytes * 1024;
}
void ForgetPeak() {
  // Returns free memory to the system. Otherwise it could be used again without being counted.
  malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << 5;  // 5 resets "VmHWM"
}

// Describes a network through the C interface.
template <class T>
class Model {
 public:
  Model(const std::vector<Layer>& layers, const std::vector<Weights<T>>& weights) {
    Require(QuirenModel_create(&model) == 0);
    int32_t size = kImageSize, channels = 3;
    const uint32_t input = AddTensor(kData, {1, kImageSize, kImageSize, 3}, kScale);
    std::vector<uint32_t> results;
    uint32_t in = input;
    for (size_t i = 0; i < layers.size(); ++i) {
      in = AddLayer(layers[i], weights[i], size, channels, in, results);
      results.push_back(in);
      size = layers[i].size;
      channels = layers[i].channels;
    }
    Require(QuirenModel_identifyInputsAndOutputs(model, 1, &input, 1, &in) == 0);
    Require(QuirenModel_finish(model) == 0);
  }
  ~Model() { QuirenModel_free(model); }

  QuirenModel* model = nullptr;

 private:
  static constexpr bool kFloat = std::is_same_v<T, float>;
  static constexpr int32_t kData = kFloat ? QUIREN_TENSOR_FLOAT32 : QUIREN_TENSOR_QUANT8_ASYMM;
  static constexpr int32_t kBias = kFloat ? QUIREN_TENSOR_FLOAT32 : QUIREN_TENSOR_INT32;

  uint32_t AddOperand(int32_t code, const std::vector<uint32_t>& dims, float scale,
                      int32_t zeroPoint) {
    const QuirenOperandType type = {code, static_cast<uint32_t>(dims.size()), dims.data(), scale,
                                    zeroPoint};
    Require(QuirenModel_addOperand(model, &type) == 0);
    return operands_++;
  }
  uint32_t AddTensor(int32_t code, const std::vector<uint32_t>& dims, float scale,
                     int32_t zeroPoint = 0) {
    return AddOperand(code, dims, kFloat ? 0 : scale, kFloat ? 0 : zeroPoint);
  }
  template <class V>
  uint32_t AddConstant(int32_t code, const std::vector<uint32_t>& dims, const std::vector<V>& data,
                       float scale, int32_t zeroPoint = 0) {
    const uint32_t operand = AddTensor(code, dims, scale, zeroPoint);
    Require(QuirenModel_setOperandValue(model, operand, data.data(), data.size() * sizeof(V)) == 0);
    return operand;
  }
  template <class V>
  uint32_t AddNumber(int32_t code, V value) {
    const uint32_t operand = AddOperand(code, {}, 0, 0);
    Require(QuirenModel_setOperandValue(model, operand, &value, sizeof(value)) == 0);
    return operand;
  }

  uint32_t AddLayer(const Layer& layer, const Weights<T>& weights, uint32_t size, uint32_t channels,
                    uint32_t in, const std::vector<uint32_t>& results) {
    const uint32_t window = layer.window, outputs = layer.channels, side = layer.size;
    const bool isFlat = layer.kind >= Layer::kFullyConnected;
    std::vector<uint32_t> inputs = {in};
    const auto addNumber = [&](int32_t value) { inputs.push_back(AddNumber(QUIREN_INT32, value)); };
    const auto addWeights = [&](const std::vector<uint32_t>& dims) {
      inputs.push_back(AddConstant(kData, dims, weights.filter, kFilterScale, kFilterZeroPoint));
      inputs.push_back(AddConstant(kBias, {outputs}, weights.bias, kScale * kFilterScale));
    };
    const int32_t fuse = layer.relu6 ? QUIREN_FUSED_RELU6 : QUIREN_FUSED_NONE;
    const auto [before, after] = SamePadding(size, layer);
    const auto addPaddingAndStride = [&] {
      for (const uint32_t padding : {before, after, before, after}) addNumber(padding);
      for (int i = 0; i < 2; ++i) addNumber(layer.stride);
    };
    int32_t type = 0;
    switch (layer.kind) {
      case Layer::kConvolution:
        type = QUIREN_CONV_2D;
        addWeights({outputs, window, window, channels});
        addPaddingAndStride();
        addNumber(fuse);
        break;
      case Layer::kDepthwise:
        type = QUIREN_DEPTHWISE_CONV_2D;
        addWeights({1, window, window, outputs});
        addPaddingAndStride();
        addNumber(1);  // result channels for each channel of the image
        addNumber(fuse);
        break;
      case Layer::kAdd:
        type = QUIREN_ADD;
        inputs.push_back(results[results.size() - layer.other]);
        addNumber(fuse);
        break;
      case Layer::kAveragePool:
        type = QUIREN_AVERAGE_POOL_2D;
        for (const int32_t value : {QUIREN_PADDING_VALID + 0, 1, 1, layer.window, layer.window}) {
          addNumber(value);
        }
        addNumber(fuse);
        break;
      case Layer::kFullyConnected:
        type = QUIREN_FULLY_CONNECTED;
        addWeights({outputs, channels});
        addNumber(fuse);
        break;
      case Layer::kSoftmax:
        type = QUIREN_SOFTMAX;
        inputs.push_back(AddNumber(QUIREN_FLOAT32, 1.0f));
        break;
    }
    const uint32_t out =
        AddTensor(kData, isFlat ? std::vector{1u, outputs} : std::vector{1u, side, side, outputs},
                  layer.kind == Layer::kSoftmax ? kSoftmaxScale : kScale);
    Require(QuirenModel_addOperation(model, type, inputs.size(), inputs.data(), 1, &out) == 0);
    return out;
  }

  uint32_t operands_ = 0;
};

struct Figures : Times {
  double compiling;  // milliseconds
  size_t peak;       // the most memory during compiling and the first inference, in bytes
};

// Compiles a network through the C interface, and runs it in turns with the same layers on XNNPACK.
// Returns the times of both, the time for compiling, and how much memory Quiren needs.
template <class T>
Figures Measure(const std::vector<Layer>& layers, const std::vector<Weights<T>>& weights,
                size_t threads) {
  const std::vector<T> image = MakeImage<T>();
  std::vector<T> classes(kClasses);

  // Compile the network and run it once.
  ForgetPeak();
  const size_t before = ReadMemory("VmRSS");
  const Model<T> model(layers, weights);
  QuirenCompilation* compilation = nullptr;
  QuirenExecution* execution = nullptr;
  const double compiling = Milliseconds([&] {
    Require(QuirenCompilation_create(model.model, &compilation) == 0 &&
            QuirenCompilation_finish(compilation) == 0);
  });
  Require(QuirenExecution_create(compilation, &execution) == 0);
  const auto run = [&] {
    Require(QuirenExecution_setInput(execution, 0, nullptr, image.data(),
                                     (image.size() - XNN_EXTRA_BYTES) * sizeof(T)) == 0 &&
            QuirenExecution_setOutput(execution, 0, nullptr, classes.data(),
                                      classes.size() * sizeof(T)) == 0 &&
            QuirenExecution_compute(execution) == 0);
  };
  run();
  const size_t used = ReadMemory("VmHWM") - before;

  StraightNetwork<T> straight(layers, weights, image.data(), threads);
  const Times times = RunSideBySide<T>(straight, run, classes);
  QuirenExecution_free(execution);
  QuirenCompilation_free(compilation);
  return {times, compiling, used};
}

// Prints how much longer a network takes in Quiren than directly on XNNPACK, and how much memory
// Quiren needs. Every inference needs memory for the two largest activations, that is, results of
// layers. The rest is printed as a multiple of the size of the weights.
template <class T>
void Compare(const char* name, const std::vector<Layer>& layers, size_t threads) {
  const std::vector<Weights<T>> weights = MakeWeights<T>(layers);
  size_t weightBytes = 0;
  std::vector<size_t> activations;
  for (size_t i = 0; i < layers.size(); ++i) {
    weightBytes += weights[i].filter.size() * sizeof(T) + weights[i].bias.size() * 4;
    activations.push_back(size_t{sizeof(T)} * layers[i].size * layers[i].size * layers[i].channels);
  }
  std::partial_sort(activations.begin(), activations.begin() + 2, activations.end(),
                    std::greater<>());
  std::vector<double> theirs, ours, compiling;
  size_t used = 0;
  for (int instance = 0; instance < 3; ++instance) {
    const Figures figures = Measure<T>(layers, weights, threads);
    theirs.push_back(figures.straight);
    ours.push_back(figures.ours);
    compiling.push_back(figures.compiling);
    used = std::max(used, figures.peak);
  }
  const double rest = static_cast<double>(used) - activations[0] - activations[1];
  std::printf(
      "%-9s %zu threads: XNNPACK %6.2f ms, Quiren %6.2f ms, ratio %.2f; compiled in %.0f ms; "
      "peak %.1f MB: two activations and %.2f times the weights\n",
      name, threads, Median(theirs), Median(ours), Median(ours) / Median(theirs), Median(compiling),
      used / 1e6, rest / weightBytes);
}

}  // namespace
}  // namespace quiren::bench

int main() {
  using namespace quiren::bench;
  CompareAll([]<class T>(const char* name, const std::vector<Layer>& layers, size_t threads, T) {
    Compare<T>(name, layers, threads);
  });
}
