#pragma once

#include "qir/Graph.h"

namespace quiren::qir {

// One visit for each kind and family of layers. A visit that isn't overridden asks that of the
// family, and in the end VisitLayer: overriding VisitConvolutionBase alone handles all
// convolutions.
class LayerVisitor {
 public:
  virtual ~LayerVisitor() = default;

  virtual void Visit(const Layer& layer);

  virtual void VisitLayer(const Layer& layer) = 0;

#define FAMILY(name, visited, base, params) \
  virtual void Visit##name(const name& layer) { Visit##visited(layer); }
#define LAYER(id, name, family, inputs, results, params) \
  virtual void Visit##name(const name& layer) { Visit##family(layer); }
#include "qir/LayerKinds.def"
};

class GraphVisitor : public LayerVisitor {
 public:
  explicit GraphVisitor(const Graph& visitedGraph) : graph(visitedGraph) {}

  // Every layer in order, between the two hooks.
  void VisitGraph();

  virtual void OnGraphBegin() {}
  virtual void OnGraphEnd() {}

  const Graph& graph;
};

}  // namespace quiren::qir
