#pragma once

#include <functional>

namespace quiren::qir {

class Graph;
class Layer;

// Returns true if the first of two layers should run after the second when both could run next. For
// two layers without a preference it returns false either way.
using LayerPreference = std::function<bool(const Layer&, const Layer&)>;

// Puts every layer behind the producers of its operands. No layer moves across a WaitLayer or
// WakeLayer.
//
// A layer is ready when its producers have their place in the new order. If several layers are
// ready, `runsLater` normally chooses the next one. Without a preference, it is the layer that
// became ready last, so that a branch is followed to its end before another begins.
//
// Returns false, and leaves the graph as it was, if there is no valid order.
bool ReorderLayers(Graph& graph, const LayerPreference& runsLater = {});

// Returns true if every layer stands behind the producers of its operands. Logs an error if one
// doesn't.
bool CheckLayerOrder(const Graph& graph);

}  // namespace quiren::qir
