#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "proprietary/backends/gpu/VexlLibManager.h"

namespace quiren::platforms::gpu {

using quiren::gpu::VexlHandle;
using quiren::gpu::VexlProgram;

// A recording in the process-wide tree of the command-list library. Its END run follows when it
// goes.
class CommandListProgram {
 public:
  // Null inside, and the reason in the log, when the library doesn't take the stream.
  static CommandListProgram Load(std::span<const uint8_t> stream);

  CommandListProgram(CommandListProgram&& other)
      : handle_(std::move(other.handle_)), program_(std::exchange(other.program_, nullptr)) {}
  CommandListProgram& operator=(CommandListProgram&&) = delete;
  ~CommandListProgram();

  VexlProgram* Get() const { return program_; }

 private:
  CommandListProgram(std::shared_ptr<VexlHandle> handle, VexlProgram* program)
      : handle_(std::move(handle)), program_(program) {}

  std::shared_ptr<VexlHandle> handle_;
  VexlProgram* program_;
};

// What keeps the library from running the stream, or null.
const char* FindIncompatibility(std::span<const uint8_t> stream);

}  // namespace quiren::platforms::gpu
