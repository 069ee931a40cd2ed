#include "qir/passes/LayerOrder.h"

#include <llvm/ADT/DenseMap.h>
#include <llvm/ADT/DenseSet.h>

#include <vector>

#include "common/Log.h"
#include "qir/Graph.h"

namespace quiren::qir {
namespace {

class LayerSorter {
 public:
  LayerSorter(Graph& graph, const LayerPreference& precedes) : precedes_(precedes) {
    nodes_.reserve(graph.size());
    order_.reserve(graph.size());
    for (Layer& layer : graph) nodes_[&layer];
    for (Layer& layer : graph) {
      ForEachUser(layer, [](Node& user, Layer&) { ++user.operandsToCome; });
    }
  }

  // Appends the layers between two barriers to the order.
  bool Sort(llvm::ArrayRef<Layer*> segment) {
    const size_t end = order_.size() + segment.size();
    for (Layer* layer : segment) nodes_[layer].isInSegment = true;
    for (Layer* layer : segment) {
      if (nodes_[layer].operandsToCome == 0) AddReady(layer);
    }
    while (!ready_.empty()) {
      Layer* layer = ready_.back();
      ready_.pop_back();
      order_.push_back(layer);
      ForEachUser(*layer, [&](Node& user, Layer& userLayer) {
        if (--user.operandsToCome == 0 && user.isInSegment) AddReady(&userLayer);
      });
    }
    return order_.size() == end;
  }

  void AddBarrier(Layer* layer) { order_.push_back(layer); }

  const std::vector<Layer*>& GetOrder() const { return order_; }

 private:
  struct Node {
    uint32_t operandsToCome = 0;
    bool isInSegment = false;
  };

  template <typename F>
  void ForEachUser(Layer& layer, F&& function) {
    for (const OpResult& result : layer.GetOutputs()) {
      for (const InputLink& use : result.uses) {
        const auto user = nodes_.find(use.user);
        if (user != nodes_.end()) function(user->second, *use.user);
      }
    }
  }

  void AddReady(Layer* layer) {
    auto position = ready_.end();
    while (precedes_ && position != ready_.begin() && precedes_(*layer, **(position - 1))) {
      --position;
    }
    ready_.insert(position, layer);
  }

  const LayerPreference& precedes_;
  llvm::DenseMap<const Layer*, Node> nodes_;
  std::vector<Layer*> ready_, order_;
};

bool ReadsOnlyWhatStandsBefore(llvm::ArrayRef<Layer*> order) {
  llvm::DenseSet<const Tensor*> computed;
  for (Layer* layer : order) {
    for (const InputLink& input : layer->GetInputs()) {
      const Tensor* tensor = input.Get();
      if (tensor && tensor->IsOpResult() && !computed.contains(tensor)) return false;
    }
    for (const OpResult& result : layer->GetOutputs()) computed.insert(&result);
  }
  return true;
}

}  // namespace

bool ReorderLayers(Graph& graph, const LayerPreference& precedes) {
  LayerSorter sorter(graph, precedes);
  std::vector<Layer*> segment;
  bool isSorted = true;
  for (Layer& layer : graph) {
    if (layer.Is<WaitLayer, WakeLayer>()) {
      isSorted = isSorted && sorter.Sort(segment);
      segment.clear();
      sorter.AddBarrier(&layer);
    } else {
      segment.push_back(&layer);
    }
  }
  if (!isSorted || !sorter.Sort(segment)) {
    LogError("The QIR layer order in the graph is not a valid order.");
    return false;
  }
  if (!ReadsOnlyWhatStandsBefore(sorter.GetOrder())) return false;
  for (Layer* layer : sorter.GetOrder()) graph.MoveBefore(graph.end(), graph, layer);
  return true;
}

}  // namespace quiren::qir
