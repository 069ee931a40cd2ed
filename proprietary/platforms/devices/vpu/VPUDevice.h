#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexEngineDevice.h"
#include "proprietary/platforms/devices/vpu/DynamicShapes.h"
#include "proprietary/platforms/devices/vpu/LibraryCheck.h"
#include "proprietary/platforms/devices/vpu/VPUMemoryManager.h"

namespace quiren::platforms::vpu {

struct VPULoadedSections : CoupledSections {
  std::optional<quiren::vpu::VPUCompiledOptions> mOptions;
};

// The chip's vision DSP: checks that it can run a result, prepares the result's command once, and
// runs that. How the command gets there is up to the generation of the driver.
class VPUDeviceBase : public Device, public kolvex::SubCommandSource {
 public:
  // Of the library's command that runs the result.
  static uint64_t GetCommandId(const dla::CompiledResult& result) {
    return result.GetCodeObjectId(0);
  }

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) override;
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  void MapDeviceMemory(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  bool CopyToDevice(const DeviceBufferRef& buffer, const void* source, uint64_t length) override;
  bool CopyFromDevice(void* destination, uint64_t length, const DeviceBufferRef& buffer) override;
  bool FitDynamicShape(dla::CompiledResult& result) override;
  std::unique_ptr<LoadedSections> DeserializeTargetData(
      std::span<const SectionRecord> sections) override;
  std::optional<kolvex::SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     kolvex::KolvexSession& session) override;
  // What the kernel driver needs to run the command, for each core.
  virtual std::vector<std::span<const uint8_t>> GetPreparedRequests(
      const dla::CompiledResult& result) = 0;
  // Tells the profiler how long each operation of the last run took, when all took this.
  void ReportTimes(const dla::CompiledResult& result, uint64_t nanoseconds) const;

 protected:
  // Where the generations say the same in different words.
  struct Texts {
    std::string_view skippedInput;
    std::string_view skippedOutput;
    std::string_view outputLabel;
  };

  VPUDeviceBase(const RuntimeSettings* settings, std::unique_ptr<VPUMemoryManagerBase> manager,
                const Texts& texts, LayerPatcher patcher)
      : Device(settings, std::move(manager)), texts_(texts), patcher_(std::move(patcher)) {}

  virtual bool CheckLibrary(const quiren::vpu::VPUCompiledOptions* options,
                            const quiren::vpu::VPUOpInfo* operations) = 0;
  // All buffers of the result have their memory.
  virtual bool PrepareCommand(const dla::CompiledResult& result) = 0;
  virtual bool RunCommand(const dla::CompiledResult& result, quiren::vpu::xrp::RunInfo& run) = 0;
  // What the last run has left in the command's output buffer, where the host can read that.
  virtual std::span<const uint8_t> GetStatus(const dla::CompiledResult&) const { return {}; }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
  std::span<quiren::vpu::CommandRecord> GetCommands(const dla::CompiledResult& result) const;
  bool IsPrepared(const dla::CompiledResult& result) const;

  const Texts texts_;
  const LayerPatcher patcher_;
  std::map<uint64_t, uint64_t> prepared_;  // the code buffer of each command
};

}  // namespace quiren::platforms::vpu
