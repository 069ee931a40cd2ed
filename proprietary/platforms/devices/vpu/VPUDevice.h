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

// Runs compiled results on the VPU, the chip's vision DSP. For each result, the VPU's driver
// library prepares a command once, which can then run any number of times. Versions 2 and 3 of the
// VPU use the library in different ways, so there is a derived class for each of them.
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
  // Returns whether the driver library still has the command of this result, and logs an error if
  // not. Another result that was loaded later can have the same command number, and so have
  // replaced it.
  bool IsPrepared(const dla::CompiledResult& result) const;
  // Returns what Kolvex's kernel driver needs to run the result's command: a request for each core
  // that it runs on. Returns an empty list if the VPU's driver library can't provide them. Only
  // call this if IsPrepared returns true.
  virtual std::vector<std::span<const uint8_t>> GetPreparedRequests(
      const dla::CompiledResult& result) = 0;
  // Tells the profiler about the last run, which took `nanoseconds`. ReportOperations divides that
  // time among the operations if it can.
  void ReportTimes(const dla::CompiledResult& result, uint64_t nanoseconds) const;

 protected:
  // Texts in log messages and reports that differ between the versions of the VPU.
  struct Texts {
    std::string_view skippedInput;
    std::string_view skippedOutput;
    std::string_view outputLabel;
  };

  VPUDeviceBase(const RuntimeSettings* settings, std::unique_ptr<VPUMemoryManagerBase> manager,
                const Texts& texts, LayerPatcher patcher)
      : Device(settings, std::move(manager)), texts_(texts), patcher_(std::move(patcher)) {}

  // Returns whether the DSP can run a compiled result that was made with `options` and uses
  // `operations`. See CheckVpuLibrary.
  virtual bool CheckLibrary(const quiren::vpu::VPUCompiledOptions* options,
                            const quiren::vpu::VPUOpInfo* operations) = 0;
  // Makes the driver library prepare a command for the result, whose buffers all have memory.
  virtual bool PrepareCommand(const dla::CompiledResult& result) = 0;
  // Runs the prepared command. `run` says how fast it should be, and gets the time that it took.
  virtual bool RunCommand(const dla::CompiledResult& result, quiren::vpu::xrp::RunInfo& run) = 0;
  // Returns what the DSP has written into the output buffer of the result's command in the last
  // run, or nothing if the driver library doesn't let the CPU read that buffer.
  virtual std::span<const uint8_t> GetStatus(const dla::CompiledResult&) const { return {}; }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
  std::span<quiren::vpu::CommandRecord> GetCommands(const dla::CompiledResult& result) const;
  // Prepares the result's inputs and outputs for a run.
  bool SyncOperands(const dla::CompiledResult& result) const;
  // Runs the result's command, and makes its outputs visible to the CPU. `run` says how fast
  // the command should be, and gets the time that it took.
  bool RunAndSyncOutputs(const dla::CompiledResult& result, quiren::vpu::xrp::RunInfo& run);

  const Texts texts_;
  const LayerPatcher patcher_;
  // By command number: the handle of the code buffer that the command was prepared for.
  std::map<uint64_t, uint64_t> preparedCode_;
};

}  // namespace quiren::platforms::vpu
