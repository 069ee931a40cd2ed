#include <llvm/ADT/DenseSet.h>

#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Something outside the graph sees what these do.
bool HasEffect(const Layer& layer) {
  const auto* load = layer.As<LoadLayer>();
  return layer.Is<OutputLayer, UpdateInputLayer>() || (load && load->volatility);
}

class LiveLayers {
 public:
  explicit LiveLayers(const Graph& graph) {
    for (const Layer& layer : graph) {
      if (HasEffect(layer)) Add(layer);
    }
    while (!toVisit_.empty()) {
      const Layer& layer = *toVisit_.pop_back_val();
      for (const InputLink& input : layer.GetInputs()) {
        if (input.Get() && input.Get()->IsOpResult()) Add(*input.Get()->GetProducer());
      }
    }
  }

  bool Contains(const Layer& layer) const { return live_.contains(&layer); }

 private:
  void Add(const Layer& layer) {
    if (!live_.insert(&layer).second) return;
    toVisit_.push_back(&layer);
    if (const auto* composite = layer.As<CompositeLayer>()) {
      for (const Layer& part : composite->layers) Add(part);
    }
  }

  llvm::DenseSet<const Layer*> live_;
  llvm::SmallVector<const Layer*, 64> toVisit_;
};

}  // namespace

bool DeadCodeEliminationPass::Run(Graph& graph) {
  const LiveLayers live(graph);
  for (auto position = graph.end(); position != graph.begin();) {
    Layer& layer = *--position;
    // Users before what they use.
    if (!live.Contains(layer) && !layer.Is<WaitLayer, WakeLayer>()) position = graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::qir
