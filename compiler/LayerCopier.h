#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include <unordered_map>

#include "qir/Graph.h"

namespace quiren::compiler {

// Copies layers into another module, together with the graphs that If and While layers refer to. A
// copied constant shares the bytes of the original, which must outlive it.
class LayerCopier {
 public:
  explicit LayerCopier(qir::Module& module) : module_(module) {}

  // Appends a copy of `layer`, without its annotations, to `graph` and returns it. `mapOperand`
  // gets an operand of `layer` and returns the tensor that the copy reads instead. It isn't called
  // for constants, nor for optional operands that are left out.
  //
  // Returns nullptr when `mapOperand` does, and for layers that can't be copied, such as a
  // CompositeLayer, an UnknownLayer, an OutputLayer, or an If or While layer whose graphs can't be
  // copied.
  qir::Layer* Copy(const qir::Layer& layer, qir::Graph& graph,
                   llvm::function_ref<qir::Tensor*(const qir::Tensor&)> mapOperand);

 private:
  qir::Graph* CopyGraph(const qir::Graph& graph);

  qir::Module& module_;
  std::unordered_map<const qir::Graph*, qir::Graph*> graphs_;  // the copy of each original
};

}  // namespace quiren::compiler
