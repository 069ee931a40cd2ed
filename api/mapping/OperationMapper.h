#pragma once

#include <vector>

#include "api/ModelBuilder.h"
#include "qir/GraphBuilder.h"

namespace quiren {

// A graph in the making: what the operations of a model share on their way into layers.
struct OperationMapper {
  const std::vector<qir::Graph*>& subgraphs;  // by subgraphIndex; null where not converted yet
  const ModelBuilder& model;                  // that the operations were added to
  const std::vector<OperandRecord>& operands;
  std::vector<qir::Tensor*> tensors;  // by operand; null until something computes it
  qir::GraphBuilder builder;

  // Enters what an operation computes. False, with a line in the log, when the operand has a value
  // already.
  bool SetResult(uint32_t operand, qir::Tensor* tensor);
};

enum class MapResult { kMapped = 0, kNotTaken = 1, kFailed = 2 };

// Adds the operation's layers to the graph and enters its results in `tensors`. An operation that
// no mapping takes becomes placeholders when `allowUnknown` is set, and fails otherwise; one that
// its mapping doesn't take in this form answers kNotTaken.
MapResult MapOperation(OperationMapper& mapper, const OperationRecord& operation,
                       bool allowUnknown);

// An UnknownLayer for each result, so that the rest of the graph can be judged.
MapResult MapUnknown(OperationMapper& mapper, const std::vector<uint32_t>& inputs,
                     const std::vector<uint32_t>& outputs);

}  // namespace quiren
