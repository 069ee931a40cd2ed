#pragma once

#include <vector>

#include "api/ModelBuilder.h"
#include "qir/GraphBuilder.h"

namespace quiren {

// The state of converting a model's operations, one after the other, into the layers of a graph.
struct OperationMapper {
  // The graphs of the models that operands refer to, by their subgraphIndex. nullptr for one that
  // hasn't been converted yet.
  const std::vector<qir::Graph*>& subgraphs;
  const ModelBuilder& model;  // the model that the operations belong to
  const std::vector<OperandRecord>& operands;
  // The tensor of each operand, or nullptr as long as no operation has computed it. Constant
  // scalars and operands of extensions have none.
  std::vector<qir::Tensor*> tensors;
  qir::GraphBuilder builder;
  // Inputs of vendors' operations that had no tensor yet. The layers of these operations go without
  // them, so neither these nor later operations may compute them.
  std::vector<uint32_t> leftOut = {};

  // Sets `tensors[operand]`, where `operand` is a result of an operation. Returns false, and logs
  // an error, if the operand has a tensor already, or if it is in `leftOut`.
  bool SetResult(uint32_t operand, qir::Tensor* tensor);
};

enum class MapResult {
  kMapped = 0,    // the graph has the layers of the operation
  kNotTaken = 1,  // the operation is valid, but not supported in this form
  kFailed = 2     // the operation is wrong, or not supported at all
};

// Adds the layers of an operation to the graph, and sets the tensors of its results. If we have no
// layer for this kind of operation, returns kFailed, or calls MapUnknown if `allowUnknown` is true.
MapResult MapOperation(OperationMapper& mapper, const OperationRecord& operation,
                       bool allowUnknown);

// Adds an UnknownLayer for each output of an operation that can't be converted. So the operations
// that use its results can still be converted and checked.
MapResult MapUnknown(OperationMapper& mapper, const std::vector<uint32_t>& inputs,
                     const std::vector<uint32_t>& outputs);

}  // namespace quiren
