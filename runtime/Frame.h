#pragma once

#include <cstdint>
#include <vector>

#include "qir/Shape.h"
#include "runtime/Device.h"
#include "runtime/ExecutionOptions.h"
#include "runtime/QoSInfo.h"

namespace quiren {

struct PreparedGraph;

// Caller memory that an object of a compiled result comes from or goes to.
struct IOBinding {
  // Nothing is known of its size before the run.
  bool IsDynamic() const { return buffer.size == DeviceBufferRef::kDynamicSize; }

  // Whether the caller gave as much as the object needs. Leaves a line in the log otherwise.
  bool HasWholeInput(const RuntimeSettings& settings) const;
  bool PrepareInput(const RuntimeSettings& settings) const;

  // As HasWholeInput.
  bool HasRoomForOutput() const;
  bool FetchOutput(const RuntimeSettings& settings) const;

  // Bytes of the object in the caller's layout and in the device's, as the shapes of this inference
  // have it.
  uint64_t GetSize() const;
  uint64_t GetPaddedSize() const;

  uint32_t index;  // of the graph's inputs or outputs
  qir::BasicShape graphType;
  void* callerAddress;
  uint64_t callerLength;
  DeviceBufferRef buffer;
  Device* device;

 private:
  bool IsRaw() const;
  uint64_t GetInputSize(const RuntimeSettings& settings) const;
};

// One run of a graph. Frames are used again, so that a run needn't allocate.
struct Frame {
  PreparedGraph* graph = nullptr;
  std::vector<std::vector<IOBinding>> inputs;  // for each result
  std::vector<IOBinding> outputs;
  std::vector<std::vector<uint8_t>> updates;  // what inputs are from the next run on; mostly empty
  ExecutionOptions options;
  SubgraphQoSInfo qos;  // for the results of graphs that have no entries of their own
};

}  // namespace quiren
