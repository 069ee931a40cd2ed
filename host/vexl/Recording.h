#pragma once

#include <memory>
#include <vector>

#include "host/kernels/Network.h"

namespace quiren::gpu {

// A recording of the work that a VexlProgram does when it runs. On a phone, the command-list
// library records the commands that another library gives to the GPU. This stand-in for the
// command-list library uses no GPU. Its recordings hold the operations of a neural network instead,
// which the CPU computes.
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

// The name and the type of the function by which the ArmNN wrapper gives a recording to the
// command-list library. It returns kNotRecording unless the library was told to record.
inline constexpr char kRecordEntryPoint[] = "VexlRecord";
using RecordFunction = RecordResult(std::shared_ptr<const Recording> recording);

}  // namespace quiren::gpu
