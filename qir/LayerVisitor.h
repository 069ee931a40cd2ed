#pragma once

#include "qir/Graph.h"

namespace quiren::qir {

// Has a visit function for each kind and each family of layers, such as VisitConv2DLayer and
// VisitConvolutionBase. If the function of a kind isn't overridden, it calls the function of the
// family. If that isn't overridden either, VisitLayer is called in the end. So overriding
// VisitConvolutionBase is enough to handle all convolutions and FullyConnectedLayers.
class LayerVisitor {
 public:
  virtual ~LayerVisitor() = default;

  // Calls the visit function for the layer's kind, such as VisitConv2DLayer.
  virtual void Visit(const Layer& layer);

  virtual void VisitLayer(const Layer& layer) = 0;

#define FAMILY(name, visited, base, params) \
  virtual void Visit##name(const name& layer) { Visit##visited(layer); }
#define LAYER(id, name, family, inputs, results, params) \
  virtual void Visit##name(const name& layer) { Visit##family(layer); }
#include "qir/LayerKinds.def"
};

// Visits the layers of a graph.
class GraphVisitor : public LayerVisitor {
 public:
  explicit GraphVisitor(const Graph& visitedGraph) : graph(visitedGraph) {}

  // Calls OnGraphBegin, visits every layer in order, and calls OnGraphEnd.
  void VisitGraph();

  virtual void OnGraphBegin() {}
  virtual void OnGraphEnd() {}

  const Graph& graph;
};

}  // namespace quiren::qir
