#pragma once

#include "proprietary/platforms/devices/kolvex/KolvexDevice.h"
#include "proprietary/platforms/devices/microp/MicroPResult.h"

namespace quiren::platforms::kolvex::V1_0 {

// Runs the folded results (MicroPResult) of the first accelerator system: hands their images to the
// MicroP, the small processor that controls the accelerators.
class MicroPDevice : public V2_0::KolvexDevice {
 public:
  // Returns nullptr without the driver. Also gives the runtime what this device needs to get folded
  // results: an engine, a transit handler and a KolvexRewritePass.
  static std::unique_ptr<Device> Create(Runtime& runtime);

  MicroPDevice(const RuntimeSettings* settings, V2_0::KolvexEngine& engine, MicroPInstance instance)
      : KolvexDevice(settings, engine), instance_(std::move(instance)) {}

  const MicroPInstance& GetInstance() const { return instance_; }

  void MapDeviceMemory(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  // The MicroP knows no fences. The runtime waits for them before it calls Execute.
  bool SupportsFencedExecution() const override { return false; }
  util::StaticString GetTypeName() const override { return util::GetTypeName<MicroPDevice>(); }

 private:
  // Runs the image once. Returns false if that fails.
  bool Run(const MicroPResult& result);
  // Returns false and logs an error if something has written over the start of the image. `hasRun`
  // says whether that was found before or after a run.
  bool IsIntact(const MicroPResult& result, bool hasRun) const;
  // Writes into the image how fast and how urgent the caller wants the next run to be.
  void SendParameters(const MicroPResult& result, const SubgraphQoSInfo& qos) const;

  const MicroPInstance instance_;
};

}  // namespace quiren::platforms::kolvex::V1_0
