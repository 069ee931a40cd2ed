#pragma once

#include <memory>
#include <vector>

#include "host/kernels/Network.h"

namespace quiren::gpu {

// What the GPU is told to do, on a machine without one: a list of operations.
struct Recording {
  // Where an input or output of the graph lay at the time.
  struct Port {
    size_t value;
    const void* hostPointer;
  };

  kernels::Graph graph;
  std::vector<Port> ports;
  std::vector<std::shared_ptr<const void>> constants;  // to which the graph's values point
};

enum class RecordResult { kNotRecording, kRecorded, kFailed };

// By this name the wrapper finds the recorder, in the command-list library that the process has
// loaded. There are no GPU commands to intercept, so it says itself what it does.
inline constexpr char kRecordEntryPoint[] = "VexlRecord";
using RecordFunction = RecordResult(std::shared_ptr<const Recording> recording);

}  // namespace quiren::gpu
