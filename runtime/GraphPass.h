#pragma once

#include <string_view>

namespace quiren::dla {
struct CompiledGraph;
}

namespace quiren {

// Replaces compiled results, the parts of a graph that run on one device each, by others. For
// instance, it can replace several of them by one that a driver runs as a whole. Passes run when
// all compiled results are loaded onto their devices and the transits between them (see Transit.h)
// are known. In the graph's lists of inputs and outputs, a pass may change only which compiled
// result an entry refers to.
class GraphPass {
 public:
  virtual ~GraphPass() = default;
  virtual std::string_view GetName() const = 0;
  // Returns false, and logs the reason, if the graph can't run.
  virtual bool Run(dla::CompiledGraph& graph) = 0;
};

}  // namespace quiren
