#include "qir/passes/LayerOrder.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "common/Log.h"
#include "qir/Graph.h"

namespace quiren::qir {
namespace {

uint32_t CountComputedOperands(const Layer& layer) {
  return llvm::count_if(layer.GetInputs(), [](const InputLink& input) {
    return input.Get() && input.Get()->IsOpResult();
  });
}

class LayerSorter {
 public:
  LayerSorter(Graph& graph, const LayerPreference& precedes) : precedes_(precedes) {
    nodes_.reserve(graph.size());
    order_.reserve(graph.size());
    uint32_t lastSerial = 0;
    for (Layer& layer : graph) {
      nodes_.push_back({&layer, CountComputedOperands(layer)});
      lastSerial = std::max(lastSerial, layer.GetSerial());
    }
    positions_.resize(size_t{lastSerial} + 1);
    for (size_t i = 0; i != nodes_.size(); ++i) positions_[nodes_[i].layer->GetSerial()] = i;
  }

  // Nothing when there is no valid order.
  std::vector<Layer*> Sort() {
    for (size_t begin = 0; begin != nodes_.size();) {
      size_t end = begin;
      while (end != nodes_.size() && !IsBarrier(nodes_[end])) ++end;
      SortSegment(begin, end);
      if (order_.size() != end) return {};
      if (end != nodes_.size()) order_.push_back(nodes_[end++].layer);
      begin = end;
    }
    return std::move(order_);
  }

 private:
  struct Node {
    Layer* layer;
    uint32_t operandsToCome;  // results of layers that have no place yet
  };

  static bool IsBarrier(const Node& node) { return node.layer->Is<WaitLayer, WakeLayer>(); }

  void SortSegment(size_t begin, size_t end) {
    for (size_t i = begin; i != end; ++i) {
      if (nodes_[i].operandsToCome == 0) AddReady(nodes_[i].layer);
    }
    while (!ready_.empty()) {
      Layer* layer = ready_.back();
      ready_.pop_back();
      order_.push_back(layer);
      for (const OpResult& result : layer->GetOutputs()) {
        for (const InputLink& use : result.uses) {
          Node* user = FindNode(*use.user);
          if (!user || --user->operandsToCome != 0) continue;
          if (user < &nodes_[0] + end) AddReady(use.user);
        }
      }
    }
  }

  // Null for a layer of another list.
  Node* FindNode(const Layer& layer) {
    if (layer.GetSerial() >= positions_.size()) return nullptr;
    Node& node = nodes_[positions_[layer.GetSerial()]];
    return node.layer == &layer ? &node : nullptr;
  }

  // Behind the last one that the layer doesn't have to precede. A sort would want an order of all.
  void AddReady(Layer* layer) {
    auto position = ready_.end();
    while (precedes_ && position != ready_.begin() && precedes_(*layer, **(position - 1))) {
      --position;
    }
    ready_.insert(position, layer);
  }

  const LayerPreference& precedes_;
  std::vector<Node> nodes_;          // in the order of the graph
  std::vector<uint32_t> positions_;  // of the nodes, by the serials of their layers
  std::vector<Layer*> ready_, order_;
};

bool ReportInvalidOrder() {
  LogError("The QIR layer order in the graph is not a valid order.");
  return false;
}

}  // namespace

bool CheckLayerOrder(const Graph& graph) {
  std::unordered_set<const Layer*> seen;
  for (const Layer& layer : graph) {
    for (const Tensor* input : layer.GetInputTensors()) {
      const Layer* producer = input ? input->GetProducer() : nullptr;
      if (producer && !seen.contains(producer)) return ReportInvalidOrder();
    }
    seen.insert(&layer);
  }
  return true;
}

bool ReorderLayers(Graph& graph, const LayerPreference& precedes) {
  const std::vector<Layer*> order = LayerSorter(graph, precedes).Sort();
  if (order.size() != graph.size()) {
    return ReportInvalidOrder();
  }
  auto position = graph.begin();
  for (Layer* layer : order) {
    if (&*position == layer) {
      ++position;
    } else {
      graph.MoveBefore(position, graph, layer);
    }
  }
  return true;
}

}  // namespace quiren::qir
