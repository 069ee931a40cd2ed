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

struct VexlProgram {
  struct Tensor {
    const void* hostPointer = nullptr;  // as recorded
    size_t value = kernels::Graph::kAbsent;
  };

  // The program of that phase among the children, or null.
  VexlProgram* Find(VexlPhase wanted) const;
  const std::vector<Tensor>& GetTensors(VexlDirection direction) const {
    return direction == VexlDirection::kInput ? inputs : outputs;
  }

  VexlPhase phase = VexlPhase::kRoot;
  std::vector<std::shared_ptr<VexlProgram>> children;
  std::vector<Tensor> inputs, outputs;  // by index
  std::shared_ptr<const Recording> recording;

  std::unique_ptr<kernels::Network> network;  // made by the INIT run
  std::vector<double> times;                  // of the last run, where it was profiled

  // A program belongs to whoever has its handle, and to its parents.
  std::shared_ptr<VexlProgram> handle;
};

using ProgramList = std::vector<std::shared_ptr<VexlProgram>>;

// A stored stream and back. Nothing comes back from bytes that are damaged, with a word about it.
kernels::StoredBytes WriteStream(const ProgramList& programs);
std::optional<ProgramList> ReadStream(std::span<const std::byte> bytes, std::string& problem);

}  // namespace quiren::gpu
