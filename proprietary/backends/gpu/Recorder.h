#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <optional>
#include <vector>

#include "compiler/CompilerOptions.h"
#include "qir/Graph.h"

namespace quiren::gpu {

// The inputs that the layers of a graph read, in the order in which they are first read, and the
// graph's outputs, in the order of their OutputLayers. Each tensor is listed once.
struct GraphPorts {
  static GraphPorts Collect(const qir::Graph& graph);

  std::vector<const qir::Tensor*> inputs;
  std::vector<const qir::Tensor*> outputs;
};

struct FreeMemory {
  void operator()(void* memory) const { std::free(memory); }
};
// The recorded GPU commands of a network, as the command-list library stores them.
struct RecordedStream {
  std::unique_ptr<void, FreeMemory> data;
  uint32_t size = 0;
};

// Runs the graph once in the ArmNN wrapper and returns the commands that the GPU received. If the
// options ask for the wrapper's tuner, a run with the tuner comes first and isn't recorded. After a
// failure, logs a warning and returns std::nullopt.
std::optional<RecordedStream> Record(const qir::Graph& graph, const GraphPorts& ports,
                                     const CompilerOptions& options);

}  // namespace quiren::gpu
