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

// What is to stand in a command buffer.
class CommandContent {
 public:
  explicit CommandContent(bool relaxFp32) : relaxFp32_(relaxFp32) {}

  // Logs operands that don't suit the operation, or are described otherwise than before; Generate
  // fails then. So one compilation reports all that is wrong. The scales that the operands refer to
  // must outlive the content.
  void AddOperation(const NeonParameterBlock& parameters, llvm::ArrayRef<NeonTensorDesc> inputs,
                    llvm::ArrayRef<NeonTensorDesc> outputs);
  size_t GetNumOperations() const { return operations_.size(); }

  // Of the command buffer, in bytes.
  uint32_t ComputeSize() const;

  // Writes that many bytes. The bindings are for the addresses that they lack, in the order in
  // which they stand: those of inputs and constants where these are read, those of outputs where
  // they are written.
  bool Generate(std::span<uint8_t> destination, dla::BindingList& bindings) const;

 private:
  struct Operation {
    OperationHeader header;
    llvm::SmallVector<uint64_t, 5> tensors;  // inputs, then outputs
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
  std::unordered_map<uint64_t, NeonTensor> tensors_;
  llvm::MapVector<uint64_t, ChannelScales> scales_;  // of per-channel tensors
};

}  // namespace quiren::neon
