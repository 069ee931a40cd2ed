#pragma once

#include <llvm/ADT/STLExtras.h>

#include <functional>
#include <vector>

namespace quiren::qir {

class Graph;

// For each layer of a graph, in order: whether some target of the compilation can run it. Passes
// ask before they put layers of another kind into a network; the compiler binds it to its targets.
using SupportQuery = std::function<std::vector<bool>(const Graph&)>;

inline bool IsSupported(const SupportQuery& query, const Graph& layers) {
  return llvm::all_of(query(layers), [](bool isSupported) { return isSupported; });
}

}  // namespace quiren::qir
