#pragma once

#include <algorithm>
#include <cstring>
#include <vector>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "qir/Context.h"
#include "qir/serialization/MemoryMap.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::vpu {

// Binds tensors to the slots of one command, that is, decides which tensor the command reads or
// writes through which slot. In the record, a slot holds the number of a buffer. This number is
// known only when the network is loaded, so the bindings tell where in the record to write it.
class Operands {
 public:
  // The record of the command begins `position` bytes after the start of the command buffer.
  Operands(qir::Context& context, uint32_t position, dla::ObjectDeclTable& objects,
           dla::BindingList& bindings)
      : context_(context), position_(position), objects_(objects), bindings_(bindings) {}

  // Binds a tensor of the layer: the result of another command, an input of the graph or a
  // constant. Does nothing if `tensor` is nullptr or stands for an optional operand that was left
  // out.
  void BindInput(uint32_t slot, const qir::Tensor* tensor);
  // Binds a new constant of `size` bytes that only this command reads. `fill` is called later, when
  // all commands are made, and writes the data of the constant. It can still read the graph then.
  // But it must have its own copy of any number that it needs from the command's record.
  void BindInput(uint32_t slot, uint64_t size, dla::ObjectFiller fill);
  // Binds a new constant with the numbers of `table`, an array or a vector. Keeps a copy of them.
  template <typename Table>
  void BindTable(uint32_t slot, const Table& table) {
    const uint64_t tableSize = table.size() * sizeof(table[0]);
    BindInput(slot, tableSize, [table, tableSize](uint8_t* memory, uint64_t size) {
      std::memcpy(memory, table.data(), std::min(size, tableSize));
    });
  }

  void BindOutput(uint32_t slot, const qir::Tensor& tensor);
  // Binds memory for intermediate results of this command to a slot of the outputs. The compiler
  // fills it with zeros once, not for each inference.
  void BindScratch(uint32_t slot, uint64_t size);

  // Returns the ids of the tensors that this command reads and other commands write.
  const std::vector<uint64_t>& GetDependencies() const { return dependencies_; }

 private:
  qir::Context& context_;
  uint32_t position_;
  dla::ObjectDeclTable& objects_;
  dla::BindingList& bindings_;
  std::vector<uint64_t> dependencies_;
};

// The `bind` functions of Engines.def.

template <uint32_t count>
void BindInputs(const Job& job, const CommandRecord&, Operands& operands) {
  for (uint32_t i = 0; i < count; ++i) operands.BindInput(i, job.layer.GetInput(i));
}
void BindAllInputs(const Job& job, const CommandRecord& record, Operands& operands);
// Binds the operands of an element-wise layer or a comparison in the order in which it computes
// with them. This can differ from their order in the graph.
void BindTwoOperands(const Job& job, const CommandRecord& record, Operands& operands);
// Binds the condition of a SelectLayer first, then the two operands to select from.
void BindSelect(const Job& job, const CommandRecord& record, Operands& operands);
// Binds the operands of an operation on images, and the tables and the memory that it needs.
// Constant scalars take no slot.
void BindCvOperation(const Job& job, const CommandRecord& record, Operands& operands);
// Binds all operands of a QLSTMV2Layer, and memory for intermediate results.
void BindFullLstm(const Job& job, const CommandRecord& record, Operands& operands);
// Binds the operands of a convolution. Most commands need the weights of the filter in another
// order than the graph has them, and some need a changed bias. Binds new constants for these.
void BindConvolution(const Job& job, const CommandRecord& record, Operands& operands);

}  // namespace quiren::vpu
