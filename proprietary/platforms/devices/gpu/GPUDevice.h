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

// Allocates buffers in ordinary memory. They can't grow, since a recording is made for buffers of a
// certain size.
class GPUMemoryManager : public HostBufferMemoryManager {
 public:
  explicit GPUMemoryManager(const RuntimeSettings* settings)
      : HostBufferMemoryManager(settings, util::GetTypeName<GPUMemoryManager>()) {}
  bool ReallocateBuffer(uint64_t, uint64_t) override { return false; }
};

// Runs compiled results on the GPU. Its commands were recorded by the command-list library when the
// network was compiled, and that library replays them for each inference.
class GPUDevice : public Device {
 public:
  GPUDevice(const RuntimeSettings* settings, const ParsedOptions& options);

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) override;
  // Loads the recording. A result that is prepared again keeps its first program.
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<GPUDevice>(); }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
  // Returns whether every address in the commands is written by a relocation, and leads to a buffer
  // that is large enough. Commands and relocations come from a file.
  bool CheckAddresses(const dla::CompiledResult& result, const quiren::gpu::CommandBuffer& commands,
                      VexlProgram* program) const;
  bool Run(const quiren::gpu::CommandBuffer& commands, VexlProgram* program) const;

  std::map<uint64_t, CommandListProgram> programs_;  // by the handle of the code's buffer
  std::optional<std::string> dumpDirectory_;
  bool clProfile_;  // the options "clprofile" and "clfinish", which the library gets
  bool clFinish_;
};

}  // namespace quiren::platforms::gpu
