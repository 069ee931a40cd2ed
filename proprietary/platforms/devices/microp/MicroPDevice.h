#pragma once

#include "proprietary/platforms/devices/kolvex/KolvexDevice.h"
#include "proprietary/platforms/devices/microp/MicroPResult.h"

namespace quiren::platforms::kolvex::V1_0 {

// Runs what neighbours in the first accelerator system do together: hands the MicroP their image.
class MicroPDevice : public V2_0::KolvexDevice {
 public:
  // Null without the driver. Brings along what folds the segments of a network.
  static std::unique_ptr<Device> Create(Runtime& runtime);

  MicroPDevice(const RuntimeSettings* settings, V2_0::KolvexEngine& engine, MicroPInstance instance)
      : KolvexDevice(settings, engine), instance_(std::move(instance)) {}

  const MicroPInstance& GetInstance() const { return instance_; }

  void MapDeviceMemory(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  // The runtime waits for fences itself.
  bool SupportsFencedExecution() const override { return false; }
  util::StaticString GetTypeName() const override { return util::GetTypeName<MicroPDevice>(); }

 private:
  bool Run(const MicroPResult& result);
  bool IsIntact(const MicroPResult& result, bool hasRun) const;
  void SendParameters(const MicroPResult& result, const SubgraphQoSInfo& qos) const;

  const MicroPInstance instance_;
};

}  // namespace quiren::platforms::kolvex::V1_0
