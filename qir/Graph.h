#pragma once

#include <memory>
#include <ostream>
#include <vector>

#include "qir/Context.h"

namespace quiren::qir {

// An ordered list of layers with the tensors that enter and the layers that mark what leaves.
class Graph : public LayerList {
 public:
  explicit Graph(Module& graphModule) : module(graphModule) {}
  Graph(const Graph&) = delete;

  Context& GetContext() const;
  bool IsMain() const;

  // Null, with an ERROR line, when the main graph's inputs or outputs don't come in order: there,
  // link `index` must be the next position and the link id 0.
  Input* AddInput(const Shape& shape, IOLink link);
  OutputLayer* AddOutput(Tensor* tensor, IOLink link) { return AddOutput(tensor, link, end()); }
  // The layer that marks the output goes before `position`.
  OutputLayer* AddOutput(Tensor* tensor, IOLink link, iterator position);

  llvm::ArrayRef<Input*> GetInputs() const { return inputs; }

  // Checks the inputs, the outputs and every layer; logs all that is wrong.
  bool Verify() const;
  void PrintSummary(std::ostream& os) const;

  // Null when no layer has this serial.
  Layer* FindLayer(uint32_t serial);

  Module& module;
  llvm::SmallVector<Input*, 4> inputs;
  llvm::SmallVector<OutputLayer*, 4> outputs;
  UseList<Graph> uses;  // by If and While layers
  AnnotationList annotations;
};

// The graphs of one network: the main one first, then those that If and While layers refer to.
class Module {
 public:
  explicit Module(Context& moduleContext) : context(moduleContext) {}
  Module(const Module&) = delete;
  ~Module();

  Graph* AddGraph();
  Graph* GetMainGraph() const { return graphs.empty() ? nullptr : graphs.front().get(); }

  Context& context;
  std::vector<std::unique_ptr<Graph>> graphs;
};

inline Context& Graph::GetContext() const { return module.context; }
inline bool Graph::IsMain() const { return module.GetMainGraph() == this; }

}  // namespace quiren::qir
