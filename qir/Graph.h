#pragma once

#include <memory>
#include <ostream>
#include <vector>

#include "qir/Context.h"

namespace quiren::qir {

// A list of layers with inputs and outputs. Each layer comes after those whose results it reads. An
// output is an OutputLayer, whose operand is the tensor that leaves the graph.
class Graph : public LayerList {
 public:
  explicit Graph(Module& graphModule) : module(graphModule) {}
  Graph(const Graph&) = delete;

  Context& GetContext() const;
  // Returns true if this is the main graph of its module, not, say, a graph that an IfLayer runs.
  bool IsMain() const;

  // AddInput adds an input to the graph. AddOutput makes `tensor` an output, and inserts an
  // OutputLayer for it before `position`, or at the end. `link` identifies the input or output.
  //
  // In the main graph, `link.index` must number the inputs from 0 on, and the outputs likewise.
  // `link.linkId` must be 0 there. Otherwise both functions log an ERROR and return nullptr.
  Input* AddInput(const Shape& shape, IOLink link);
  OutputLayer* AddOutput(Tensor* tensor, IOLink link) { return AddOutput(tensor, link, end()); }
  OutputLayer* AddOutput(Tensor* tensor, IOLink link, iterator position);

  llvm::ArrayRef<Input*> GetInputs() const { return inputs; }

  // Checks the inputs, the outputs and the layers. If anything is wrong, logs it and returns false.
  bool Verify() const;
  void PrintSummary(std::ostream& os) const;

  // Returns the layer with this serial number, or nullptr if there is none. Doesn't find layers in
  // composites.
  Layer* FindLayer(uint32_t serial);

  Module& module;
  llvm::SmallVector<Input*, 4> inputs;
  llvm::SmallVector<OutputLayer*, 4> outputs;
  UseList<Graph> uses;  // the If and While layers that run this graph
  AnnotationList annotations;
};

// The graphs of a network: first the main graph, then others, such as those that If and While
// layers run.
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
