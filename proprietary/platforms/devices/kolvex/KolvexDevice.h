#pragma once

#include <vector>

#include "common/FileDescriptor.h"
#include "proprietary/platforms/devices/kolvex/KolvexCompiledResult.h"
#include "runtime/Device.h"
#include "runtime/Frame.h"

namespace quiren::platforms::kolvex::V2_0 {

// Runs the folded results (KolvexCompiledResult) of the second generation of Kolvex, each with one
// command of the kernel driver.
class KolvexDevice : public Device {
 public:
  // Creates the device, and registers a KolvexEngine, a KolvexTransitHandler and a
  // KolvexRewritePass in `runtime`. With their help, compiled results that follow each other are
  // folded into one, which this device runs. Returns nullptr if the driver can't be used.
  static std::unique_ptr<Device> Create(Runtime& runtime);

  KolvexDevice(const RuntimeSettings* settings, KolvexEngine& engine) : Device(settings, engine) {}

  KolvexEngine& GetEngine() const { return static_cast<KolvexEngine&>(GetMemoryManager()); }

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) override;
  void MapDeviceMemory(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;

  bool CopyToDevice(const DeviceBufferRef& buffer, const void* source, uint64_t length) override;
  bool CopyFromDevice(void* destination, uint64_t length, const DeviceBufferRef& buffer) override;
  bool FillConstantData(dla::CompiledResult& result, const TransitRecord& transit,
                        bool after) override;

  bool FitDynamicShape(dla::CompiledResult& result) override;
  bool SetObjectRuntimeDims(dla::CompiledResult& result, uint64_t objId,
                            const qir::Dimensions& dims) override;
  const qir::Dimensions& GetObjectRuntimeDims(const dla::CompiledResult& result,
                                              uint64_t objId) const override;

  bool SupportsFencedExecution() const override { return true; }
  void ExecuteFenced(std::vector<IOBinding> outputs) override;

  // Returns the target kind of each member of a folded result.
  std::optional<std::vector<uint8_t>> GetSubCommandKinds(
      const dla::CompiledResult& result) const override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<KolvexDevice>(); }
  void GeneratePerformanceReport(dla::CompiledResult& result, std::string_view name) override;

 protected:
  // Returns false if the result has dynamic shapes, and none of its inputs has any elements in this
  // inference. There is nothing to run then.
  bool HasWork(const KolvexCompiledResult& result) const;
  // Makes the inputs that the CPU wrote visible to the accelerators. Returns false and logs a
  // warning, which begins with `logName`, if that fails.
  bool SyncInputs(const KolvexCompiledResult& result, std::string_view logName = "KolvexDevice");
  // Makes the outputs that accelerators wrote visible to the CPU. Returns false and logs a warning
  // if that fails.
  bool InvalidateOutputs(const KolvexCompiledResult& result,
                         std::string_view logName = "KolvexDevice");

 private:
  // Tells the driver how fast and how urgent the caller wants the next run to be. Does nothing
  // unless `qos` has a record for each member of `result`, that is, for each compiled result that
  // was folded into it.
  void SendParameters(KolvexCompiledResult& result, const SubgraphQoSInfo& qos);
  // Runs the result's command, and returns when the CPU can read the outputs. Returns false if that
  // fails, and tells the caller why through `options.status`.
  bool RunToEnd(KolvexCompiledResult& result, const ExecutionOptions& options,
                SubgraphQoSInfo* qos);
  // Writes into `qos` the time and the bandwidth of each member of `result` in the last run. Does
  // nothing unless `qos` has a record for each member.
  void ReadTimes(const KolvexCompiledResult& result, SubgraphQoSInfo& qos);
  // Starts a run and fills in `options.fence`, by which the caller waits for its end.
  bool StartFenced(KolvexCompiledResult& result, const ExecutionOptions& options);
  // Waits for the end of a run that StartFenced has started, fetches its outputs, and sets the
  // status in `record`.
  void FinishFenced(KolvexCompiledResult& result, FenceRecord& record);

  // StartFenced sets `runFence_`, and ExecuteFenced sets `fencedOutputs_`. FinishFenced uses both.
  // The next inference only starts after FinishFenced; see Runtime::GetFencedInference.
  util::FileDescriptor runFence_;                           // signals when the run is done
  std::vector<IOBinding> fencedOutputs_;                    // outputs that FinishFenced fetches
  std::vector<uint64_t> commandValues_, subCommandValues_;  // kept to save allocations in each run
};

}  // namespace quiren::platforms::kolvex::V2_0
