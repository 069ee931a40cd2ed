#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <list>
#include <string>
#include <vector>

#include "api/Registrations.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/support/LayerText.h"

// Runs operations on images on the simulated vision DSP, described through the C interface, as
// callers do. RunCv runs a single operation:
//
//   const CvExample& example = FindCvExample("qcv_MedianBlur");
//   const std::vector<uint8_t> image(480 * 640);
//   RunCv(example.name, example.tensors, example.parameters, {image})[0].As<uint8_t>();

namespace quiren::test {

// A machine whose vision DSP has operations on images. It lasts until the end of the scope.
class CvMachine {
 public:
  CvMachine() { RegisterAll(); }

 private:
  Machine machine_{R"({"devices": {"NEON": {},
                       "VPU": {"version": 2000000, "attributes": {"cv-support": true}}}})"};
};

// The elements of a tensor, as they lie in memory.
class Elements {
 public:
  Elements() = default;
  explicit Elements(size_t size) : bytes(size) {}
  template <typename T>
  Elements(const std::vector<T>& values) : bytes(values.size() * sizeof(T)) {
    std::memcpy(bytes.data(), values.data(), bytes.size());
  }
  template <typename T>
  std::vector<T> As() const {
    std::vector<T> values(bytes.size() / sizeof(T));
    std::memcpy(values.data(), bytes.data(), bytes.size());
    return values;
  }

  std::vector<uint8_t> bytes;
};

// A network of operations on images and other operations. Tests add the tensors and operations, and
// then call Compile and Run.
class CvNetwork {
 public:
  CvNetwork() {
    QuirenModel* model = nullptr;
    QuirenModel_create(&model);
    model_.reset(model);
  }

  // Adds tensors, which are written as for MakeLayer, and returns their operands. Tensors with
  // values are constants.
  std::vector<uint32_t> AddTensors(const std::string& text) {
    std::vector<uint32_t> operands;
    for (const qir::Tensor* tensor : ParseTensors(context_, text)) {
      const qir::Shape& shape = tensor->shape;
      const bool hasScale = shape.IsQuantized() || shape.GetScale() != 1;
      const QuirenOperandType type = {GetCode(shape), shape.GetRank(), shape.begin(),
                                      hasScale ? shape.GetScale() : 0, shape.GetZeroPoint()};
      EXPECT_EQ(QuirenModel_addOperand(model_.get(), &type), QUIREN_NO_ERROR);
      operands.push_back(operands_++);
      sizes_.push_back(shape.GetByteSize());
      if (const qir::Constant* constant = AsConstant(tensor)) {
        QuirenModel_setOperandValue(model_.get(), operands.back(), constant->data, constant->size);
      }
    }
    return operands;
  }
  // Adds a constant with these values. `tensor` has its type and extents, as for AddTensors.
  uint32_t AddConstant(const std::string& tensor, const Elements& values) {
    const uint32_t operand = AddTensors(tensor)[0];
    const std::vector<uint8_t>& bytes = constants_.emplace_back(values).bytes;
    QuirenModel_setOperandValue(model_.get(), operand, bytes.data(), bytes.size());
    return operand;
  }
  // Adds an operation of the C interface, such as QUIREN_ADD.
  void Add(int32_t type, const std::vector<uint32_t>& inputs, uint32_t output) {
    EXPECT_EQ(
        QuirenModel_addOperation(model_.get(), type, inputs.size(), inputs.data(), 1, &output),
        QUIREN_NO_ERROR);
  }
  // Adds an operation on images, such as "qcv_MedianBlur". `parameters` is a JSON object, which the
  // operation gets as its last input: a constant with the text and a 0 at its end.
  void Add(const char* name, const std::string& parameters, std::vector<uint32_t> inputs,
           const std::vector<uint32_t>& outputs) {
    std::vector<uint8_t> text(parameters.begin(), parameters.end());
    text.push_back(0);
    inputs.push_back(AddConstant(fmt::format("u8a[{}]", text.size()), text));
    EXPECT_EQ(QuirenModel_addOperationExtension(model_.get(), name, "vyk", nullptr, inputs.size(),
                                                inputs.data(), outputs.size(), outputs.data()),
              QUIREN_NO_ERROR);
  }

  // Compiles the network. Returns whether the accelerator `target` supports all operations.
  bool Compile(const std::vector<uint32_t>& inputs, const std::vector<uint32_t>& outputs,
               const char* target = "VPU") {
    outputs_ = outputs;
    QuirenModel_identifyInputsAndOutputs(model_.get(), inputs.size(), inputs.data(), outputs.size(),
                                         outputs.data());
    if (QuirenModel_finish(model_.get()) != QUIREN_NO_ERROR) return false;
    const Variable variable("VYKNN_ADAPTER_CONFIG_TARGET", target);
    compilation_ = Create(model_);
    return QuirenCompilation_finish(compilation_.get()) == QUIREN_NO_ERROR;
  }

  // Runs the compiled network, and returns its outputs. `inputs` and outputs are in the order in
  // which Compile got them.
  std::vector<Elements> Run(const std::vector<Elements>& inputs) const {
    Buffers inputBytes, results;
    for (const Elements& input : inputs) inputBytes.push_back(input.bytes);
    for (const uint32_t output : outputs_) results.emplace_back(sizes_[output]);
    results = Infer(Start(compilation_), inputBytes, std::move(results));
    return {results.begin(), results.end()};
  }

 private:
  // Returns the type of an operand in the C interface.
  static int32_t GetCode(const qir::Shape& shape) {
    using enum qir::DataType;
    if (shape.GetRank() == 0) return shape.type == Int32 ? QUIREN_INT32 : QUIREN_FLOAT32;
    static const std::map<qir::DataType, int32_t> kCodes = {
        {UInt8Asymmetric, QUIREN_TENSOR_QUANT8_ASYMM},
        {Int8Asymmetric, QUIREN_TENSOR_QUANT8_ASYMM_SIGNED},
        {Int16Symmetric, QUIREN_TENSOR_QUANT16_SYMM},
        {UInt16Asymmetric, QUIREN_TENSOR_QUANT16_ASYMM},
        {Int32, QUIREN_TENSOR_INT32},
        {Float32, QUIREN_TENSOR_FLOAT32}};
    return kCodes.at(shape.type);
  }

  qir::Context context_;
  std::list<Elements> constants_;
  ModelPtr model_;
  CompilationPtr compilation_;
  uint32_t operands_ = 0;
  std::vector<uint32_t> sizes_;  // of each operand, in bytes
  std::vector<uint32_t> outputs_;
};

// Runs an operation that is alone in its network, and returns its results, or nothing if the vision
// DSP doesn't support it. `tensors` are written as for MakeLayer, and `parameters` are the members
// of a JSON object. `images` are the elements of those inputs that aren't constants.
inline std::vector<Elements> RunCv(const char* name, const std::string& tensors,
                                   const std::string& parameters,
                                   const std::vector<Elements>& images) {
  const CvMachine machine;
  CvNetwork network;
  const size_t arrow = tensors.find("->");
  const auto inputs = network.AddTensors(tensors.substr(0, arrow));
  const auto outputs = network.AddTensors(tensors.substr(arrow + 2));
  network.Add(name, "{" + parameters + "}", inputs, outputs);
  // Inputs without values in braces come from the caller.
  std::vector<uint32_t> callerInputs;
  std::istringstream tokens(tensors.substr(0, arrow));
  std::string token;
  for (const uint32_t input : inputs) {
    tokens >> token;
    if (token.find('{') == token.npos) callerInputs.push_back(input);
  }
  return network.Compile(callerInputs, outputs) ? network.Run(images) : std::vector<Elements>();
}

}  // namespace quiren::test
