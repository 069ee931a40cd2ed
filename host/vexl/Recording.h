#pragma once

#include <memory>
#include <vector>

#include "host/kernels/Network.h"

namespace quiren::gpu {

// What a program tells the GPU to do. On a phone, the command-list library intercepts GPU commands.
// Here there are none, and a recording is a list of operations instead.
struct Recording {
  // An input or output of the graph, and its memory while the operations were recorded.
  struct Port {
    size_t value;  // its index in the graph
    const void* hostPointer;
  };

  kernels::Graph graph;
  std::vector<Port> ports;
  std::vector<std::shared_ptr<const void>> constants;  // own the data of the graph's constants
};

enum class RecordResult { kNotRecording, kRecorded, kFailed };

// The function of the command-list library that the ArmNN wrapper hands its recordings to. It
// returns kNotRecording unless the library was told to record.
inline constexpr char kRecordEntryPoint[] = "VexlRecord";
using RecordFunction = RecordResult(std::shared_ptr<const Recording> recording);

}  // namespace quiren::gpu
