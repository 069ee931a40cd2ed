#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "proprietary/backends/gpu/VexlLibManager.h"

namespace quiren::platforms::gpu {

using quiren::gpu::VexlHandle;
using quiren::gpu::VexlProgram;

// A program for the GPU: the commands that were recorded when a network was compiled. The
// command-list library replays them. It keeps all programs of a process in one tree. The destructor
// runs the program's END phase, and removes it from the tree.
class CommandListProgram {
 public:
  // Loads recorded commands. If the library can't load them, the reason is logged, and Get() of the
  // returned object returns nullptr.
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

// Returns the reason why these recorded commands can't be used, for example that the GPU's driver
// can't run them, or nullptr if they can.
const char* FindIncompatibility(std::span<const uint8_t> stream);

}  // namespace quiren::platforms::gpu
