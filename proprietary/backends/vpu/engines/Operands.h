#pragma once

#include <vector>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "qir/Context.h"
#include "qir/serialization/MemoryMap.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::vpu {

// What lies in the slots of one command. The record holds the numbers of buffers, which are known
// when the network is loaded: until then, bindings keep the places.
class Operands {
 public:
  // The record lies `position` bytes behind the start of the command buffer.
  Operands(qir::Context& context, uint32_t position, dla::ObjectDeclTable& objects,
           dla::BindingList& bindings)
      : context_(context), position_(position), objects_(objects), bindings_(bindings) {}

  // An operand of the layer as it is: what another command writes, an input of the graph or a
  // constant. Nothing happens when it is left out.
  void BindInput(uint32_t slot, const qir::Tensor* tensor);
  // A constant that belongs to this command alone. `fill` writes it later, when the graph is still
  // there, but may not look at the record.
  void BindInput(uint32_t slot, uint64_t size, dla::ObjectFiller fill);

  void BindOutput(uint32_t slot, const qir::Tensor& tensor);
  // Memory that this command alone works in, in a slot of the outputs. Zeros at first.
  void BindScratch(uint32_t slot, uint64_t size);

  // The ids of what other commands write and this one reads.
  const std::vector<uint64_t>& GetDependencies() const { return dependencies_; }

 private:
  qir::Context& context_;
  uint32_t position_;
  dla::ObjectDeclTable& objects_;
  dla::BindingList& bindings_;
  std::vector<uint64_t> dependencies_;
};

// For Engines.def.

template <uint32_t count>
void BindInputs(const Job& job, const CommandRecord&, Operands& operands) {
  for (uint32_t i = 0; i < count; ++i) operands.BindInput(i, job.layer.GetInput(i));
}
void BindAllInputs(const Job& job, const CommandRecord& record, Operands& operands);
// Those of element-wise layers and comparisons, which may have changed places.
void BindTwoOperands(const Job& job, const CommandRecord& record, Operands& operands);
// The condition comes first.
void BindSelect(const Job& job, const CommandRecord& record, Operands& operands);
// Those of an operation on pictures, and the tables and memory that it needs besides.
void BindCvOperation(const Job& job, const CommandRecord& record, Operands& operands);
// All operands, and memory to compute in.
void BindFullLstm(const Job& job, const CommandRecord& record, Operands& operands);
// Filters in a layout that suits the planned command.
void BindConvolution(const Job& job, const CommandRecord& record, Operands& operands);

}  // namespace quiren::vpu
