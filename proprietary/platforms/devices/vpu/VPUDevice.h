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

// Runs compiled results on the VPU, the chip's vision DSP. For each result the VPU's driver library
// prepares a command once, which can then run any number of times. Derived classes do what differs
// between the generations of the library.
class VPUDeviceBase : public Device, public kolvex::SubCommandSource {
 public:
  // Returns the number by which the driver library knows the result's command.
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
  // Returns what the accelerator system's kernel driver needs to run the result's command: a
  // request for each core of the VPU.
  virtual std::vector<std::span<const uint8_t>> GetPreparedRequests(
      const dla::CompiledResult& result) = 0;
  // Tells the profiler how long each operation of the last run took. `nanoseconds` is the time of
  // the whole run.
  void ReportTimes(const dla::CompiledResult& result, uint64_t nanoseconds) const;

 protected:
  // Texts of log messages and reports that differ between the generations.
  struct Texts {
    std::string_view skippedInput;
    std::string_view skippedOutput;
    std::string_view outputLabel;
  };

  VPUDeviceBase(const RuntimeSettings* settings, std::unique_ptr<VPUMemoryManagerBase> manager,
                const Texts& texts, LayerPatcher patcher)
      : Device(settings, std::move(manager)), texts_(texts), patcher_(std::move(patcher)) {}

  // Returns whether the DSP has what a result with these sections needs, see CheckVpuLibrary.
  virtual bool CheckLibrary(const quiren::vpu::VPUCompiledOptions* options,
                            const quiren::vpu::VPUOpInfo* operations) = 0;
  // Makes the driver library prepare the result's command. All buffers have memory by then.
  virtual bool PrepareCommand(const dla::CompiledResult& result) = 0;
  // Runs the prepared command. `run` says how fast it should be, and gets the time that it took.
  virtual bool RunCommand(const dla::CompiledResult& result, quiren::vpu::xrp::RunInfo& run) = 0;
  // Returns what the DSP has written into the command's output buffer in the last run. It is empty
  // if the driver doesn't let the CPU read that buffer.
  virtual std::span<const uint8_t> GetStatus(const dla::CompiledResult&) const { return {}; }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
  std::span<quiren::vpu::CommandRecord> GetCommands(const dla::CompiledResult& result) const;
  // Returns false and logs an error if the library's command with the result's number isn't that of
  // this result. A result that was loaded later can have the same number.
  bool IsPrepared(const dla::CompiledResult& result) const;

  const Texts texts_;
  const LayerPatcher patcher_;
  // The handle of the code buffer for which each command was prepared, by the command's number.
  std::map<uint64_t, uint64_t> preparedCode_;
};

}  // namespace quiren::platforms::vpu
