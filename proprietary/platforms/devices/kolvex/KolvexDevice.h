#pragma once

#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexCompiledResult.h"
#include "runtime/Device.h"
#include "runtime/Frame.h"

namespace quiren::platforms::kolvex::V2_0 {

// Runs what the neighbours behind the kernel driver do together: one command for a segment.
class KolvexDevice : public Device {
 public:
  // Null without the driver. Brings along what folds the segments of a network.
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

  // One for each member.
  std::optional<std::vector<uint8_t>> GetSubCommandKinds(
      const dla::CompiledResult& result) const override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<KolvexDevice>(); }
  void GeneratePerformanceReport(dla::CompiledResult& result, std::string_view name) override;

 protected:
  bool HasWork(const KolvexCompiledResult& result) const;
  // Makes what the host wrote visible to the accelerators, or the other way round. False when it
  // can't. The name is that of who complains.
  bool SyncInputs(const KolvexCompiledResult& result, std::string_view name = "KolvexDevice");
  bool InvalidateOutputs(const KolvexCompiledResult& result,
                         std::string_view name = "KolvexDevice");

 private:
  void SendParameters(KolvexCompiledResult& result, const SubgraphQoSInfo& qos);
  void ReadTimes(const KolvexCompiledResult& result, SubgraphQoSInfo& qos);
  bool StartFenced(KolvexCompiledResult& result, const ExecutionOptions& options);
  void FinishFenced(KolvexCompiledResult& result, int fence, FenceRecord& record);

  std::vector<IOBinding> fencedOutputs_;
  std::vector<uint64_t> commandValues_, subCommandValues_;  // used again by each run
};

}  // namespace quiren::platforms::kolvex::V2_0
