#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "proprietary/backends/gpu/VexlLibManager.h"

namespace quiren::platforms::gpu {

using quiren::gpu::VexlHandle;
using quiren::gpu::VexlProgram;

// A program that the command-list library has loaded: the GPU commands that were recorded when a
// network was compiled. The library keeps all programs of a process in one tree. The destructor
// runs the program's END phase and removes it from there.
class CommandListProgram {
 public:
  // `stream` is the recording. If the library can't load it, the reason is logged and Get() of the
  // returned object is null.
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

// Returns the reason why the library can't run a recording, or nullptr if it can.
const char* FindIncompatibility(std::span<const uint8_t> stream);

}  // namespace quiren::platforms::gpu
