#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/MapVector.h>
#include <llvm/ADT/SmallVector.h>

#include <span>
#include <unordered_map>
#include <vector>

#include "proprietary/backends/neon/CommandFormat.h"
#include "qir/serialization/MemoryMap.h"

namespace quiren::neon {

// Collects the operations of a network and writes them as a command buffer. CommandFormat.h
// describes the buffer's layout.
class CommandContent {
 public:
  // `relaxFp32` allows the driver library to compute 32-bit floats in half precision.
  explicit CommandContent(bool relaxFp32) : relaxFp32_(relaxFp32) {}

  // Appends an operation. Logs an error if it has the wrong number of operands, or if one of its
  // tensors has too many dimensions or was described differently by an earlier operation. Generate
  // fails after such an error, but more operations can be added, so that one compilation reports
  // all errors. The scales that the operands point to must outlive this object.
  void AddOperation(const NeonParameterBlock& parameters, llvm::ArrayRef<NeonTensorDesc> inputs,
                    llvm::ArrayRef<NeonTensorDesc> outputs);
  size_t GetNumOperations() const { return operations_.size(); }

  // Returns the size of the command buffer in bytes.
  uint32_t ComputeSize() const;

  // Writes the command buffer to `destination`, which has ComputeSize() bytes. The addresses of
  // graph inputs, graph outputs and constants are only known at run time, so `bindings` receives
  // the places in the buffer where they belong. Returns false if AddOperation has logged an error.
  bool Generate(std::span<uint8_t> destination, dla::BindingList& bindings) const;

 private:
  struct Operation {
    OperationHeader header;
    llvm::SmallVector<uint64_t, 5> tensorIds;  // of the inputs, then of the outputs
  };
  struct ChannelScales {
    uint32_t channelDim;
    llvm::ArrayRef<float> scales;
  };

  void AddTensor(const NeonTensorDesc& tensor);
  bool CheckSameScales(const NeonTensorDesc& tensor) const;
  uint32_t GetOperationsSize() const;
  uint32_t GetScalesSize() const;

  bool relaxFp32_;
  bool hasError_ = false;
  std::vector<Operation> operations_;
  std::unordered_map<uint64_t, NeonTensor> tensors_;  // by tensor id
  // The scales of the tensors of type TENSOR_QUANT8_SYMM_PER_CHANNEL, by tensor id.
  llvm::MapVector<uint64_t, ChannelScales> scales_;
};

}  // namespace quiren::neon
