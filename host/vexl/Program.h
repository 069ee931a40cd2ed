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

// A program for the GPU. It is a recording of what the GPU does, or a root whose children are the
// programs for the phases kInit, kExecute and kEnd.
struct VexlProgram {
  // An input or output.
  struct Tensor {
    const void* hostPointer = nullptr;       // its memory while the program was recorded
    size_t value = kernels::Graph::kAbsent;  // its index in the recording's graph
  };

  // Returns the child for a phase, or nullptr if there is none.
  VexlProgram* Find(VexlPhase wanted) const;
  const std::vector<Tensor>& GetTensors(VexlDirection direction) const {
    return direction == VexlDirection::kInput ? inputs : outputs;
  }

  VexlPhase phase = VexlPhase::kRoot;
  std::vector<std::shared_ptr<VexlProgram>> children;
  std::vector<Tensor> inputs, outputs;  // by the index that callers know
  std::shared_ptr<const Recording> recording;

  // The network that executes `recording`. It is created when the caller runs the phase kInit. From
  // then on, the data of the constants in `recording` may be freed.
  std::unique_ptr<kernels::Network> network;
  std::vector<double> times;  // milliseconds of each operation in the last run, if it was profiled

  // Callers only have plain pointers to programs. So `handle` points to this program itself, which
  // keeps the program alive for them. `handle` becomes nullptr when a caller releases the program,
  // or when a caller releases a VexlHandle whose list `tree` contains the program. Other owners,
  // such as the program's parent or a VexlStream, have shared pointers of their own.
  std::shared_ptr<VexlProgram> handle;
};

using ProgramList = std::vector<std::shared_ptr<VexlProgram>>;

// Write programs to the bytes of a stream, which callers can store, and read them again. If that
// fails, for example because the bytes are damaged, ReadStream returns std::nullopt, with the
// reason in `problem`, which must be empty before.
kernels::StoredBytes WriteStream(const ProgramList& programs);
std::optional<ProgramList> ReadStream(std::span<const std::byte> bytes, std::string& problem);

}  // namespace quiren::gpu
