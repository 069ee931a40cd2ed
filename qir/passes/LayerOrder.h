#pragma once

#include <functional>

namespace quiren::qir {

class Graph;
class Layer;

// ReorderLayers keeps a list of ready layers: those whose producers have a place in the new order
// already. It always continues with the last layer of this list.
//
// A preference returns true if the first layer must stand before the second in the list of ready
// layers. The first then runs after the second. It may return false for both orders of two layers,
// which then stay in the order in which they became ready.
using LayerPreference = std::function<bool(const Layer&, const Layer&)>;

// Puts every layer behind the producers of its operands. No layer moves across a WaitLayer or
// WakeLayer. Without a preference, the layer that became ready last comes next, so that a branch is
// followed to its end before another begins.
//
// Returns false, and leaves the graph as it was, if there is no valid order.
bool ReorderLayers(Graph& graph, const LayerPreference& precedes = {});

// Returns whether every layer stands behind the producers of its operands, and logs an error if
// not.
bool CheckLayerOrder(const Graph& graph);

}  // namespace quiren::qir
