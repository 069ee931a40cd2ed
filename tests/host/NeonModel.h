// Builds models for the driver library of the NEON device, which computes on the CPU, and runs
// them.
#pragma once

#include <cstring>
#include <deque>
#include <random>
#include <string>
#include <vector>

#include "host/neon/Operations.h"
#include "quiren/proprietary/neon/NeonDriver.h"

namespace quiren::neon {

// An operand of an operation. The elements of quantised types are the stored integers.
struct Operand {
  NeonDataType type = NeonDataType::TENSOR_FLOAT32;
  std::vector<uint32_t> dims = {};
  std::vector<double> elements = {};
  float scale = 0;
  int32_t zeroPoint = 0;
  // Only for TENSOR_QUANT8_SYMM_PER_CHANNEL: the scale of each channel, and the dimension along
  // which the channels lie.
  std::vector<float> scales = {};
  uint32_t channelDim = 0;
};

// Returns the size of an element in bytes.
size_t ElementSize(NeonDataType type);
// Convert numbers to the bytes of elements of this type, and back.
std::vector<std::byte> Pack(NeonDataType type, const std::vector<double>& elements);
std::vector<double> Unpack(NeonDataType type, const std::vector<std::byte>& bytes);

// A model as the driver library gets it from the NEON device: records of operations and tensors.
class NeonModel {
 public:
  NeonModel();
  ~NeonModel();
  NeonModel(const NeonModel&) = delete;
  NeonModel& operator=(const NeonModel&) = delete;

  // Add a tensor and return its id. Run reads the elements of an input.
  uint64_t Input(const Operand& operand) { return Add(operand, NeonLifetime::INPUT); }
  uint64_t Constant(const Operand& operand) { return Add(operand, NeonLifetime::CONSTANT); }
  uint64_t Temporary(const Operand& operand) { return Add(operand, NeonLifetime::TEMP); }
  uint64_t Output(const Operand& operand) { return Add(operand, NeonLifetime::OUTPUT); }

  // Add an operation. `words` are its attributes.
  template <class Words>
  void Operation(NeonOperationCode code, const Words& words, std::vector<uint64_t> inputs,
                 std::vector<uint64_t> outputs) {
    NeonOperation operation;
    operation.code = code;
    operation.Set(words);
    AddOperation(operation, std::move(inputs), std::move(outputs));
  }
  void Operation(NeonOperationCode code, std::vector<uint64_t> inputs,
                 std::vector<uint64_t> outputs) {
    Operation(code, 0, std::move(inputs), std::move(outputs));
  }

  // Hands the model to the driver library. Returns false if that refuses it.
  bool Prepare();
  // Binds the memory of all inputs and outputs, and runs the model. Prepares it first if that
  // wasn't done yet. Returns false if the driver library refuses a step.
  bool Run();
  // Returns the elements of a tensor after the last run.
  std::vector<double> Result(uint64_t id) const;

  // Changes a record at random, as a damaged file might. Only the memory of constants stays valid,
  // since the NEON device has checked it before the driver library gets a model.
  void Damage(std::mt19937& random);

  // Computes the model with the plain kernels instead of the driver library. Result then returns
  // their results.
  void RunPlainly();

  NeonTensorDesc& tensor(uint64_t id) { return tensors_[id - kFirstId]; }
  std::vector<NeonOperation>& operations() { return operations_; }
  NeonDriver* driver() const { return driver_; }
  uint32_t id() const { return modelId_; }

 private:
  // A driver library that took ids for indices would fail with such a number.
  static constexpr uint64_t kFirstId = 0x1000000000;

  uint64_t Add(const Operand& operand, NeonLifetime lifetime);
  void AddOperation(NeonOperation operation, std::vector<uint64_t> inputs,
                    std::vector<uint64_t> outputs);

  NeonDriver* driver_;
  uint32_t modelId_ = 0;
  std::vector<NeonTensorDesc> tensors_;
  std::vector<NeonOperation> operations_;
  // The records point to the contents of these.
  std::deque<std::vector<std::byte>> data_;  // by tensor
  std::deque<std::vector<float>> scales_;
  std::deque<std::vector<uint64_t>> ids_;
};

}  // namespace quiren::neon
