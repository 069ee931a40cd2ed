#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <functional>

namespace quiren::qir {

class Graph;
class Layer;

// Whether these layers may give way to others. Passes ask before they put layers of another kind or
// type into a network; the compiler binds it to its targets. That some target takes the new layers
// isn't enough: the processor takes nearly all, and what an accelerator computed would move there.
//
// A question leaves a trace: it makes tensors, so that those made later have higher ids, which are
// part of the stored network.
using SupportQuery =
    std::function<bool(llvm::ArrayRef<const Layer*> replaced, const Graph& replacement)>;

}  // namespace quiren::qir
