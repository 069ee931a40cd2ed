#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <functional>

namespace quiren::qir {

class Graph;
class Layer;

// Returns true if a pass may replace the layers `replaced` by those of `replacement`. Many passes
// ask before they put layers of another kind or type into a network. The compiler and the backends
// implement the query, since only they know what the targets support.
//
// The compiler's query normally returns false if work would move to a worse target, such as from an
// accelerator to the CPU. It isn't enough that some target supports the new layers, because the CPU
// supports nearly all layers.
//
// Each question has a small effect on the stored network: it creates tensors, so that those which
// are created later have higher ids, and these ids are stored.
using SupportQuery =
    std::function<bool(llvm::ArrayRef<const Layer*> replaced, const Graph& replacement)>;

}  // namespace quiren::qir
