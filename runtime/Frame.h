#pragma once

#include <cstdint>
#include <vector>

#include "qir/Shape.h"
#include "runtime/Device.h"
#include "runtime/ExecutionOptions.h"
#include "runtime/QoSInfo.h"

namespace quiren {

struct PreparedGraph;

// Binds an input or output of a graph for one run: connects the memory that the caller provides for
// it with the object that holds it on the device. If several compiled results read an input, each
// of them has a binding.
struct IOBinding {
  // Whether the object has a dynamic shape, so that its size may be unknown before the run.
  bool IsDynamic() const { return buffer.size == DeviceBufferRef::kDynamicSize; }

  // Whether the caller's memory is large enough for the input. Logs an error if it isn't. An input
  // without a shape (see IsRaw) may have any size.
  bool HasWholeInput(const RuntimeSettings& settings) const;
  // Copies the input from the caller's memory to the device.
  bool CopyInputToDevice(const RuntimeSettings& settings) const;

  // Whether the caller's memory is large enough for the output without padding. Logs an error if it
  // isn't.
  bool HasRoomForOutput() const;
  // Copies the output from the device to the caller's memory. Call this only if HasRoomForOutput()
  // returns true. If `settings.suppressOutputConversion` is set, the device's padding is copied,
  // too, as far as the caller's memory has room for it.
  bool FetchOutput(const RuntimeSettings& settings) const;

  // Return how many bytes the object takes in this inference: in the caller's layout, and in the
  // device's, which may have padding.
  uint64_t GetSize() const;
  uint64_t GetPaddedSize() const;

  uint32_t index;  // the position among the graph's inputs or outputs
  qir::BasicShape graphType;
  void* callerAddress;
  uint64_t callerLength;  // bytes
  DeviceBufferRef buffer;
  Device* device;

 private:
  bool IsRaw() const;  // whether the object is a piece of memory without a shape
  // Returns how many bytes of an input are copied from the caller's memory.
  uint64_t GetInputSize(const RuntimeSettings& settings) const;
};

// One run of a graph, with the memory that is bound to its inputs and outputs. An If or While layer
// of the graph runs another graph, which gets a frame of its own. The runtime uses frames again, so
// that later runs needn't allocate memory.
struct Frame {
  PreparedGraph* graph = nullptr;
  std::vector<std::vector<IOBinding>> inputs;  // by compiled result, the inputs bound for this run
  std::vector<IOBinding> outputs;
  // For each input of the graph, its value from the next run on; see Runtime::UpdateInput. Empty
  // for an input that isn't updated.
  std::vector<std::vector<uint8_t>> updates;
  ExecutionOptions options;
  // Tells a device how fast to run a compiled result of `graph`. Only used if `graph` belongs to an
  // If or While layer: the compiled results of the network's own graph have records in QoSInfo.
  SubgraphQoSInfo qos;
};

}  // namespace quiren
