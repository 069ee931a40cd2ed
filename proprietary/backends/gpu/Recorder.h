#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <optional>
#include <vector>

#include "compiler/CompilerOptions.h"
#include "qir/Graph.h"

namespace quiren::gpu {

// What enters and leaves a graph, each tensor once, in the order in which the layers mention them.
struct GraphPorts {
  static GraphPorts Collect(const qir::Graph& graph);

  std::vector<const qir::Tensor*> inputs;
  std::vector<const qir::Tensor*> outputs;
};

struct FreeMemory {
  void operator()(void* memory) const { std::free(memory); }
};
struct RecordedStream {
  std::unique_ptr<void, FreeMemory> data;
  uint32_t size = 0;
};

// Runs the graph once in the ArmNN wrapper, before that as often as the tuner needs when the
// options ask for one, and returns all that the GPU was told to do. Nothing, and the reason in the
// log, when a step fails.
std::optional<RecordedStream> Record(const qir::Graph& graph, const GraphPorts& ports,
                                     const CompilerOptions& options);

}  // namespace quiren::gpu
