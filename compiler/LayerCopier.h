#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include <unordered_map>

#include "qir/Graph.h"

namespace quiren::compiler {

// Copies layers into another module, together with the graphs that If and While layers refer to.
// The bytes of constants stay shared.
class LayerCopier {
 public:
  explicit LayerCopier(qir::Module& module) : module_(module) {}

  // Appends a copy of the layer to the graph. `mapOperand` answers what it reads in place of a
  // value that is neither constant nor left out. Null for a kind that can't be copied.
  qir::Layer* Copy(const qir::Layer& layer, qir::Graph& graph,
                   llvm::function_ref<qir::Tensor*(const qir::Tensor&)> mapOperand);

 private:
  qir::Graph* CopyGraph(const qir::Graph& graph);

  qir::Module& module_;
  std::unordered_map<const qir::Graph*, qir::Graph*> graphs_;
};

}  // namespace quiren::compiler
