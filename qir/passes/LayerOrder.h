#pragma once

#include <functional>

namespace quiren::qir {

class Graph;
class Layer;

// Whether the first layer has to stand before the second among those that could come next. Need not
// order all layers: those that it says nothing about keep the order in which they became ready.
using LayerPreference = std::function<bool(const Layer&, const Layer&)>;

// Puts every layer behind the producers of its operands; no layer crosses a WaitLayer or WakeLayer.
// Of the layers that could come next, the last goes first, so that a branch is followed to its end.
// False, and the graph as it was, when there is no such order.
bool ReorderLayers(Graph& graph, const LayerPreference& precedes = {});

// Whether every layer stands behind the producers of its operands. Logs it when not.
bool CheckLayerOrder(const Graph& graph);

}  // namespace quiren::qir
