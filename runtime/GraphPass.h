#pragma once

#include <string_view>

namespace quiren::dla {
struct CompiledGraph;
}

namespace quiren {

// Changes which results a graph has, once all of them are on their devices and know how objects
// pass between them. The lists of the graph's inputs and outputs stay, but for the positions of the
// results in them.
class GraphPass {
 public:
  virtual ~GraphPass() = default;
  virtual std::string_view GetName() const = 0;
  // False, and the reason in the log, when the graph can't run.
  virtual bool Run(dla::CompiledGraph& graph) = 0;
};

}  // namespace quiren
