#include "qir/Graph.h"

#include "common/Log.h"
#include "qir/Dump.h"

namespace quiren::qir {

Input* Graph::AddInput(const Shape& shape, IOLink link) {
  if (IsMain() && (link.index != inputs.size() || link.linkId != 0)) {
    LogError("Frontend inputs should be created in order");
    return nullptr;
  }
  inputs.push_back(GetContext().CreateInput(shape, link));
  return inputs.back();
}

// Makes `tensor` an output of the graph, and inserts an OutputLayer for it before `position`. In
// the main graph, `link.index` must number the outputs from 0 on, and `link.linkId` must be 0.
// Otherwise logs an ERROR and returns nullptr.
OutputLayer* Graph::AddOutput(Tensor* tensor, IOLink link, iterator position) {
  if (IsMain() && (link.index != outputs.size() || link.linkId != 0)) {
    LogError("Frontend outputs should be created in order");
    return nullptr;
  }
  outputs.push_back(
      InsertBefore(position, GetContext().CreateLayer<OutputLayer>({}, tensor, link)));
  return outputs.back();
}

void Graph::PrintSummary(std::ostream& os) const {
  os << "# of Inputs in this graph: " << inputs.size() << "\n"
     << "# of Outputs in this graph: " << outputs.size() << "\n";
  for (const Input* input : inputs) PrintTensor(os << "  Input: ", *input) << "\n";
  os << "\n";
  PrintGraphLayers(*this, os);
}

Layer* Graph::FindLayer(uint32_t serial) {
  for (Layer& layer : *this) {
    if (layer.GetSerial() == serial) return &layer;
  }
  return nullptr;
}

Module::~Module() {
  // If and While layers refer to other graphs. So destroy the layers of all graphs first, and then
  // the graphs.
  for (auto& graph : graphs) graph->Clear();
}

Graph* Module::AddGraph() {
  graphs.push_back(std::make_unique<Graph>(*this));
  return graphs.back().get();
}

}  // namespace quiren::qir
