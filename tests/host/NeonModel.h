// Builds operation records the short way and runs them through the driver library.
#pragma once

#include <cstring>
#include <deque>
#include <random>
#include <string>
#include <vector>

#include "host/neon/Operations.h"
#include "quiren/proprietary/neon/NeonDriver.h"

namespace quiren::neon {

// An operand and its elements as they are stored: for quantised types not yet scaled.
struct Operand {
  NeonDataType type = NeonDataType::TENSOR_FLOAT32;
  std::vector<uint32_t> dims = {};
  std::vector<double> elements = {};
  float scale = 0;
  int32_t zeroPoint = 0;
  std::vector<float> scales = {};
  uint32_t channelDim = 0;
};

size_t ElementSize(NeonDataType type);
std::vector<std::byte> Pack(NeonDataType type, const std::vector<double>& elements);
std::vector<double> Unpack(NeonDataType type, const std::vector<std::byte>& bytes);

// Operations and tensors as the NEON device decodes them from a command buffer.
class NeonModel {
 public:
  NeonModel();
  ~NeonModel();
  NeonModel(const NeonModel&) = delete;
  NeonModel& operator=(const NeonModel&) = delete;

  // Each returns the tensor's id. Inputs keep their elements for Run.
  uint64_t Input(const Operand& operand) { return Add(operand, NeonLifetime::INPUT); }
  uint64_t Constant(const Operand& operand) { return Add(operand, NeonLifetime::CONSTANT); }
  uint64_t Temporary(const Operand& operand) { return Add(operand, NeonLifetime::TEMP); }
  uint64_t Output(const Operand& operand) { return Add(operand, NeonLifetime::OUTPUT); }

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

  bool Prepare();
  // Binds everything and runs; false when the driver refuses. Prepares first where needed.
  bool Run();
  // What the last run wrote.
  std::vector<double> Result(uint64_t id) const;

  // Changes the records at random, as damage to a file would, but for what the NEON device makes
  // sure of: constants lie in memory that is there.
  void Damage(std::mt19937& random);

  // What plain kernels make of the same records, operation by operation; Result then tells it.
  void RunPlainly();

  NeonTensorDesc& tensor(uint64_t id) { return tensors_[id - kFirstId]; }
  std::vector<NeonOperation>& operations() { return operations_; }
  NeonDriver* driver() const { return driver_; }
  uint32_t id() const { return modelId_; }

 private:
  // Ids are no indexes.
  static constexpr uint64_t kFirstId = 0x1000000000;

  uint64_t Add(const Operand& operand, NeonLifetime lifetime);
  void AddOperation(NeonOperation operation, std::vector<uint64_t> inputs,
                    std::vector<uint64_t> outputs);

  NeonDriver* driver_;
  uint32_t modelId_ = 0;
  std::vector<NeonTensorDesc> tensors_;
  std::vector<NeonOperation> operations_;
  std::deque<std::vector<std::byte>> data_;  // Of each tensor.
  std::deque<std::vector<float>> scales_;
  std::deque<std::vector<uint64_t>> ids_;
};

}  // namespace quiren::neon
