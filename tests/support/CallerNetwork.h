#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"

namespace quiren::test {

// A small convolutional network of floats, described through the C interface: a convolution with a
// ReLU, a pool, a fully connected layer and a softmax. Tests compare what several targets compute
// from the same image:
//
//   const CallerNetwork network;
//   EXPECT_THAT(network.Run("GPU"), Pointwise(FloatNear(1e-5f), network.Run("NEON")));
class CallerNetwork {
 public:
  // `isRelaxed`: accelerators may compute the network in half precision.
  explicit CallerNetwork(bool isRelaxed = false) {
    QuirenModel_create(&model_);
    QuirenModel_relaxComputationFloat32toFloat16(model_, isRelaxed);
    const uint32_t image = AddTensor({1, 8, 8, 2});
    const uint32_t one = AddInt(1), two = AddInt(2), relu = AddInt(QUIREN_FUSED_RELU);
    const uint32_t samePadding = AddInt(QUIREN_PADDING_SAME);
    const uint32_t noActivation = AddInt(QUIREN_FUSED_NONE);
    const uint32_t features = AddTensor({1, 8, 8, 5}), pooled = AddTensor({1, 4, 4, 5});
    const uint32_t logits = AddTensor({1, 10}), classes = AddTensor({1, 10});

    // The filter has 5 output channels, 3 x 3 pixels and 2 input channels. The stride is 1 x 1.
    Add(QUIREN_CONV_2D,
        {image, AddWeights({5, 3, 3, 2}), AddWeights({5}), samePadding, one, one, relu}, features);
    // The stride is 2 x 2, and so is the window.
    Add(QUIREN_MAX_POOL_2D, {features, samePadding, two, two, two, two, noActivation}, pooled);
    Add(QUIREN_FULLY_CONNECTED,
        {pooled, AddWeights({10, 4 * 4 * 5}), AddWeights({10}), noActivation}, logits);
    const uint32_t beta = AddOperand(QUIREN_FLOAT32, {});
    const float value = 1;
    QuirenModel_setOperandValue(model_, beta, &value, sizeof(value));
    Add(QUIREN_SOFTMAX, {logits, beta}, classes);

    QuirenModel_identifyInputsAndOutputs(model_, 1, &image, 1, &classes);
    EXPECT_EQ(QuirenModel_finish(model_), QUIREN_NO_ERROR);
  }
  ~CallerNetwork() { QuirenModel_free(model_); }

  QuirenModel* GetModel() const { return model_; }

  // Compiles and runs the network, and returns the probabilities from Compute. `target` is the only
  // target that may run it, named as in VYKNN_ADAPTER_CONFIG_TARGET. If it is empty, the compiler
  // may choose. `stored` gets the compiled network.
  std::vector<float> Run(const char* target, std::vector<uint8_t>* stored = nullptr) const {
    CompilationPtr compilation;
    {
      const Variable chosen("VYKNN_ADAPTER_CONFIG_TARGET", target);
      compilation = Create(model_);
      EXPECT_EQ(QuirenCompilation_finish(compilation.get()), QUIREN_NO_ERROR);
    }
    if (stored) *stored = Store(compilation);
    return Compute(compilation.get());
  }

  // Runs a network that Run has stored, and returns the probabilities from Compute.
  static std::vector<float> RunStored(const std::vector<uint8_t>& stored) {
    return Compute(Restored(stored).compilation.get());
  }

  // Returns the probabilities of ten classes for an image that is always the same.
  static std::vector<float> Compute(QuirenCompilation* compilation) {
    std::vector<float> classes;
    EXPECT_EQ(TryToCompute(compilation, classes), QUIREN_NO_ERROR);
    return classes;
  }

  // Computes the same as Compute and writes the probabilities to `classes`. Returns the interface's
  // result code, for tests that expect an error.
  static int TryToCompute(QuirenCompilation* compilation, std::vector<float>& classes) {
    QuirenExecution* execution = nullptr;
    std::vector<float> image(8 * 8 * 2);
    classes.resize(10);
    for (size_t i = 0; i < image.size(); ++i) image[i] = std::cos(i * 0.9f);
    if (const int result = QuirenExecution_create(compilation, &execution)) return result;
    QuirenExecution_setInput(execution, 0, nullptr, image.data(), image.size() * sizeof(float));
    QuirenExecution_setOutput(execution, 0, nullptr, classes.data(),
                              classes.size() * sizeof(float));
    const int result = QuirenExecution_compute(execution);
    QuirenExecution_free(execution);
    return result;
  }

 private:
  using Dims = std::vector<uint32_t>;

  // The functions below add an operand to the model, and return its index.

  uint32_t AddOperand(int32_t type, const Dims& dims) {
    const QuirenOperandType operand = {type, static_cast<uint32_t>(dims.size()), dims.data(), 0, 0};
    QuirenModel_addOperand(model_, &operand);
    return operands_++;
  }
  uint32_t AddTensor(const Dims& dims) { return AddOperand(QUIREN_TENSOR_FLOAT32, dims); }
  uint32_t AddInt(int32_t value) {
    const uint32_t operand = AddOperand(QUIREN_INT32, {});
    QuirenModel_setOperandValue(model_, operand, &value, sizeof(value));
    return operand;
  }
  // Adds a constant tensor. Its values are arbitrary, but the same in each network.
  uint32_t AddWeights(const Dims& dims) {
    size_t count = 1;
    for (uint32_t extent : dims) count *= extent;
    std::vector<float>& values = weights_.emplace_back(count);
    for (size_t i = 0; i < count; ++i) values[i] = 0.3f * std::sin(i * 1.7f + dims[0]);
    const uint32_t operand = AddTensor(dims);
    QuirenModel_setOperandValue(model_, operand, values.data(), count * sizeof(float));
    return operand;
  }

  // Adds an operation to the model. `inputs` and `output` are indexes of operands.
  void Add(int32_t type, const std::vector<uint32_t>& inputs, uint32_t output) {
    EXPECT_EQ(QuirenModel_addOperation(model_, type, inputs.size(), inputs.data(), 1, &output),
              QUIREN_NO_ERROR);
  }

  QuirenModel* model_ = nullptr;
  uint32_t operands_ = 0;  // how many operands the model has
  std::vector<std::vector<float>> weights_;
};

}  // namespace quiren::test
