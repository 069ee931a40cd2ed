#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "host/kernels/Storage.h"
#include "host/vexl/Recording.h"
#include "quiren/proprietary/gpu/Vexl.h"

namespace quiren::gpu {

// A program is a recording, or a root whose children are the programs of the phases kInit, kExecute
// and kEnd.
struct VexlProgram {
  struct Tensor {
    const void* hostPointer = nullptr;       // where it lay while the program was recorded
    size_t value = kernels::Graph::kAbsent;  // its index in the recording's graph
  };

  // Returns the child for a phase, or nullptr.
  VexlProgram* Find(VexlPhase wanted) const;
  const std::vector<Tensor>& GetTensors(VexlDirection direction) const {
    return direction == VexlDirection::kInput ? inputs : outputs;
  }

  VexlPhase phase = VexlPhase::kRoot;
  std::vector<std::shared_ptr<VexlProgram>> children;
  std::vector<Tensor> inputs, outputs;  // by the index that callers know
  std::shared_ptr<const Recording> recording;

  std::unique_ptr<kernels::Network> network;  // computes the recording; made by the INIT run
  std::vector<double> times;  // milliseconds of each operation in the last run, if it was profiled

  // Callers have plain pointers to programs. This one keeps the program alive until they release
  // it. Its parents, streams and handles have shared pointers of their own.
  std::shared_ptr<VexlProgram> handle;
};

using ProgramList = std::vector<std::shared_ptr<VexlProgram>>;

// Write programs to the bytes of a stream, and read them again. `ReadStream` returns std::nullopt,
// with the reason in `problem`, if the bytes are damaged.
kernels::StoredBytes WriteStream(const ProgramList& programs);
std::optional<ProgramList> ReadStream(std::span<const std::byte> bytes, std::string& problem);

}  // namespace quiren::gpu
