#pragma once

#include <map>
#include <string>

#include "common/Options.h"
#include "proprietary/platforms/devices/gpu/CommandListProgram.h"
#include "runtime/Device.h"
#include "runtime/HostDeviceMemoryManager.h"

namespace quiren::gpu {
struct CommandBuffer;
}

namespace quiren::platforms::gpu {

// Allocates buffers for the GPU in ordinary memory. They can't grow, because the GPU's commands
// were recorded for buffers of a certain size.
class GPUMemoryManager : public HostBufferMemoryManager {
 public:
  explicit GPUMemoryManager(const RuntimeSettings* settings)
      : HostBufferMemoryManager(settings, util::GetTypeName<GPUMemoryManager>()) {}
  bool ReallocateBuffer(uint64_t, uint64_t) override { return false; }
};

// Runs compiled results on the GPU. When the network was compiled, the command-list library
// recorded the GPU's commands, and it replays them in each inference.
class GPUDevice : public Device {
 public:
  GPUDevice(const RuntimeSettings* settings, const ParsedOptions& options);

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) override;
  // Loads the recorded commands of `result` into the command-list library, as a program. If
  // `result` already has a program from an earlier call, it keeps that program.
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<GPUDevice>(); }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
  // Returns true if the runtime will write every address that the GPU's commands contain, and if
  // the buffer at each address is large enough, as far as the library can tell. With commands from
  // a damaged file, either can fail.
  bool CheckAddresses(const dla::CompiledResult& result, const quiren::gpu::CommandBuffer& commands,
                      VexlProgram* program) const;
  bool Run(const quiren::gpu::CommandBuffer& commands, VexlProgram* program) const;
  // Returns the program that replays the commands of a result, or nullptr if they can't be loaded.
  VexlProgram* LoadProgram(const dla::CompiledResult& result,
                           const quiren::gpu::CommandBuffer& commands);
  // Applies the options for developers, such as those to dump the program or to profile it.
  void ApplyDebugOptions(VexlProgram* program) const;

  std::map<uint64_t, CommandListProgram> programs_;  // by the handle of a result's code buffer
  std::optional<std::string> dumpDirectory_;
  bool clProfile_;  // the options "clprofile" and "clfinish", which the library gets
  bool clFinish_;
};

}  // namespace quiren::platforms::gpu
