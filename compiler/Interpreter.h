#pragma once

#include <cstdint>
#include <ostream>
#include <unordered_map>
#include <vector>

#include "compiler/CompileStatus.h"
#include "compiler/CompilerOptions.h"
#include "qir/Graph.h"

namespace quiren::compiler {

// Runs layers one by one, each as a network of its own, and keeps what they compute:
// to fold constants while compiling, and to look at every result of a network.
class Interpreter {
 public:
  // The bytes of a tensor, packed.
  struct Value {
    qir::Dimensions dims;
    std::vector<uint8_t> bytes;
  };

  explicit Interpreter(CompilerOptions compilerOptions);

  // Compiles and runs the layer on the values of its operands. Nothing happens for an OutputLayer.
  // The report takes what the options ask to be shown.
  CompileStatus Exec(const qir::Layer& layer, std::ostream& report);

  // Replaces the value that the tensor has.
  void BindValue(const qir::Tensor& tensor, Value value) {
    values_[tensor.GetId()] = std::move(value);
  }
  // Null when the tensor has none.
  const Value* GetValue(const qir::Tensor& tensor) const;

  // May change between two layers.
  CompilerOptions options;
  uint32_t loopTimeoutMs = 0;  // of each loop; 0 is no limit

  // What went wrong when the last layer ran, as bits of ExecutionStatus.
  uint32_t executionStatus = 0;

 private:
  CompileStatus Run(const qir::Layer& layer, std::ostream& report);

  std::unordered_map<uint64_t, Value> values_;  // by the ids of tensors
};

}  // namespace quiren::compiler
