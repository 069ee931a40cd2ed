#pragma once

#include <string_view>

namespace quiren::dla {
struct CompiledGraph;
}

namespace quiren {

// Replaces compiled results, the parts of a graph that run on one device each, by others. For
// instance, it can replace several of them by one that a driver runs as a whole. Passes run when
// all compiled results are loaded onto their devices and the transits between them (see Transit.h)
// are known.
//
// For each input and output, the graph has the position of the compiled result that reads or writes
// it. A pass must update these positions, but mustn't change anything else about the graph's inputs
// and outputs.
class GraphPass {
 public:
  virtual ~GraphPass() = default;
  virtual std::string_view GetName() const = 0;
  // Returns false, and logs the reason, if the graph can't run.
  virtual bool Run(dla::CompiledGraph& graph) = 0;
};

}  // namespace quiren
