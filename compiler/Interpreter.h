#pragma once

#include <cstdint>
#include <memory>
#include <ostream>
#include <unordered_map>
#include <vector>

#include "compiler/CompileStatus.h"
#include "compiler/CompilerOptions.h"
#include "compiler/TargetReport.h"
#include "qir/Context.h"
#include "qir/Graph.h"

namespace quiren::compiler {

// Runs layers one by one, each as a network of its own, and keeps the values that they compute.
// ConstantFoldingPass computes constants with it, and DebugExecutor normally every tensor of a
// network.
class Interpreter {
 public:
  // The elements of a tensor, without padding.
  struct Value {
    qir::Dimensions dims;
    std::vector<uint8_t> bytes;
    bool isConstant = false;  // whether it was computed from constants alone
  };

  explicit Interpreter(CompilerOptions compilerOptions);

  // Compiles the layer, runs it on the values of its operands, and keeps the values of its results.
  // Results that nothing reads can remain without a value. Does nothing for an OutputLayer. What
  // the options ask to be shown, such as the execution plan, goes to `report`.
  //
  // Some layers can only run together with others. For instance, the GPU can't reshape 8-bit
  // numbers, but if the next layer converts them to floats, the compiler lets the GPU reshape the
  // floats. So if a layer can't be compiled, Exec can still succeed for those that read its
  // results: it runs a layer together with earlier ones if its operands have no values, or if the
  // layer can't be compiled by itself. If that fails, too, it runs the whole network for a layer
  // that computes an output. All outputs that are computed on the way get their values, too.
  CompileStatus Exec(const qir::Layer& layer, std::ostream& report);

  // Sets the value of a tensor, whether it had one or not.
  void BindValue(const qir::Tensor& tensor, Value value) {
    values_[tensor.GetId()] = std::move(value);
  }
  // Returns nullptr for a tensor that has got no value from BindValue or Exec.
  const Value* GetValue(const qir::Tensor& tensor) const;

  // Returns which layers no target can run, and why, if the last call of Exec has met any. Exec can
  // try several ways to compile a layer, and this is the shortest report on them.
  TargetReport ReportUnsupportedLayers() const;

  CompilerOptions options;     // can be changed between two calls of Exec
  uint32_t loopTimeoutMs = 0;  // how long each While layer may run; 0 means without limit

  // What went wrong in the last call of Exec while the layer ran: bits of ExecutionStatus. Can be 0
  // even if the layer failed, since some reasons have no bit.
  uint32_t executionStatus = 0;

 private:
  // An attempt to compile layers as a network, of which no target can run some.
  struct Refusal {
    std::unique_ptr<qir::Context> context;  // owns the network
    CompilerOptions options;
  };

  std::vector<const qir::Layer*> ListNeededLayers(const qir::Layer& layer, bool usesValues) const;
  CompileStatus Run(llvm::ArrayRef<const qir::Layer*> layers, const qir::Layer& wanted,
                    bool onlyReadResults, std::ostream& report);
  CompileStatus RunOnce(llvm::ArrayRef<const qir::Layer*> layers, const qir::Layer& wanted,
                        bool onlyReadResults, std::ostream& report);

  std::unordered_map<uint64_t, Value> values_;  // by the id of their tensor
  std::vector<Refusal> refusals_;               // in the last call of Exec
};

}  // namespace quiren::compiler
