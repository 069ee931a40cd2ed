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

// A command list works in host memory; what it was told about a buffer must stay true.
class GPUMemoryManager : public HostBufferMemoryManager {
 public:
  explicit GPUMemoryManager(const RuntimeSettings* settings)
      : HostBufferMemoryManager(settings, util::GetTypeName<GPUMemoryManager>()) {}
  bool ReallocateBuffer(uint64_t, uint64_t) override { return false; }
};

// Replays what the command-list library recorded when the network was compiled.
class GPUDevice : public Device {
 public:
  GPUDevice(const RuntimeSettings* settings, const ParsedOptions& options);

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) override;
  // Loads the recording. A result that comes again keeps the program it has.
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<GPUDevice>(); }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
  // Whether relocations fill every address of the commands, with buffers that are large enough.
  bool CheckAddresses(const dla::CompiledResult& result, const quiren::gpu::CommandBuffer& commands,
                      VexlProgram* program) const;
  bool Run(const quiren::gpu::CommandBuffer& commands, VexlProgram* program) const;

  std::map<uint64_t, CommandListProgram> programs_;  // by the handle of the code's buffer
  std::optional<std::string> dumpDirectory_;
  bool clProfile_;
  bool clFinish_;
};

}  // namespace quiren::platforms::gpu
