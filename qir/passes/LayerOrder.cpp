#include "qir/passes/LayerOrder.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "common/Log.h"
#include "qir/Graph.h"

namespace quiren::qir {
namespace {

// Counts the operands that are results of other layers.
uint32_t CountComputedOperands(const Layer& layer) {
  return llvm::count_if(layer.GetInputs(), [](const InputLink& input) {
    return input.Get() && input.Get()->IsOpResult();
  });
}

// Finds a valid order for the layers of a graph, without changing the graph.
class LayerSorter {
 public:
  // Makes a node for each layer, and a table that finds the node by the layer's serial number.
  LayerSorter(Graph& graph, const LayerPreference& runsLater) : runsLater_(runsLater) {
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

  // Returns the layers in their new order, or an empty list if there is no valid order. Sorts each
  // segment between two barriers (see IsBarrier) by itself, so that no layer leaves its segment.
  std::vector<Layer*> Sort() {
    for (size_t begin = 0; begin != nodes_.size();) {
      size_t end = begin;
      while (end != nodes_.size() && !IsBarrier(nodes_[end])) ++end;
      SortSegment(begin, end);
      if (order_.size() != end) return {};  // some layers never got ready
      if (end != nodes_.size()) order_.push_back(nodes_[end++].layer);  // the barrier
      begin = end;
    }
    return std::move(order_);
  }

 private:
  struct Node {
    Layer* layer;
    uint32_t pendingOperands;  // operands whose producers aren't in `order_` yet
  };

  static bool IsBarrier(const Node& node) { return node.layer->Is<WaitLayer, WakeLayer>(); }

  // Appends the layers of the nodes from `begin` up to but not including `end` to `order_`, each
  // after the layers whose results it reads. Leaves out layers for which that isn't possible.
  void SortSegment(size_t begin, size_t end) {
    for (size_t i = begin; i != end; ++i) {
      if (nodes_[i].pendingOperands == 0) AddReady(nodes_[i].layer);
    }
    while (!ready_.empty()) {
      Layer* layer = ready_.back();
      ready_.pop_back();
      order_.push_back(layer);
      for (const OpResult& result : layer->GetOutputs()) {
        for (const InputLink& use : result.uses) {
          Node* user = FindNode(*use.user);
          if (!user || --user->pendingOperands != 0) continue;
          // All layers whose results `user` reads are in `order_` now, so `user` can run. If it is
          // behind the present segment, Sort() adds it later.
          const bool isInSegment = user < nodes_.data() + end;
          if (isInSegment) AddReady(use.user);
        }
      }
    }
  }

  // Returns nullptr for a layer of another graph.
  Node* FindNode(const Layer& layer) {
    if (layer.GetSerial() >= positions_.size()) return nullptr;
    Node& node = nodes_[positions_[layer.GetSerial()]];
    return node.layer == &layer ? &node : nullptr;
  }

  // Inserts `layer` into `ready_`, a stack: the layer at its end runs first. Normally, `layer` is
  // added at the end. But if `runsLater_` wants it to run after the layers at the end, it is
  // inserted in front of these. For example, {a, b} becomes {a, c, b} if c should run after b.
  // Sorting all of `ready_` wouldn't work, because `runsLater_` may have no preference between two
  // layers.
  void AddReady(Layer* layer) {
    auto position = ready_.end();
    while (runsLater_ && position != ready_.begin() && runsLater_(*layer, **(position - 1))) {
      --position;
    }
    ready_.insert(position, layer);
  }

  const LayerPreference& runsLater_;
  std::vector<Node> nodes_;          // one for each layer, in the order of the graph
  std::vector<uint32_t> positions_;  // positions in `nodes_`, by the serials of the layers
  std::vector<Layer*> ready_;        // layers without pending operands; the last comes next
  std::vector<Layer*> order_;        // the new order, as far as it is known
};

bool ReportInvalidOrder() {
  LogError("The QIR layer order in the graph is not a valid order.");
  return false;
}

}  // namespace

// Returns true if each layer comes after those whose results it reads.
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

// Puts the layers into an order in which each one comes after those whose results it reads. Passes
// that insert layers anywhere rely on that. If two layers could both run next, `runsLater` returns
// true if the first of them should wait for the second; it can be empty. Returns false, and leaves
// the graph as it was, if there is no valid order.
bool ReorderLayers(Graph& graph, const LayerPreference& runsLater) {
  const std::vector<Layer*> order = LayerSorter(graph, runsLater).Sort();
  if (order.size() != graph.size()) return ReportInvalidOrder();

  // Move the layers that aren't in their place already.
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
