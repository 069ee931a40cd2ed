#pragma once

#include "proprietary/platforms/devices/kolvex/KolvexDevice.h"
#include "proprietary/platforms/devices/microp/MicroPResult.h"

namespace quiren::platforms::kolvex::V1_0 {

// Runs folded results (MicroPResult) on machines with the first generation of Kolvex. There the
// MicroP, a small processor on the chip, controls the accelerators. It gets each result as one
// image.
class MicroPDevice : public V2_0::KolvexDevice {
 public:
  // Creates the device, and registers in `runtime` the objects that fold results for it: a
  // KolvexEngine, a KolvexTransitHandler and a KolvexRewritePass. Returns nullptr if the driver
  // can't be used.
  static std::unique_ptr<Device> Create(Runtime& runtime);

  MicroPDevice(const RuntimeSettings* settings, V2_0::KolvexEngine& engine, MicroPInstance instance)
      : KolvexDevice(settings, engine), instance_(std::move(instance)) {}

  const MicroPInstance& GetInstance() const { return instance_; }

  void MapDeviceMemory(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  // The MicroP can't wait for fences. The caller's fences are awaited before Execute is called.
  bool SupportsFencedExecution() const override { return false; }
  util::StaticString GetTypeName() const override { return util::GetTypeName<MicroPDevice>(); }

 private:
  // Lets the MicroP work through the result's image once. Returns false if that fails.
  bool Run(const MicroPResult& result);
  // Calls Run, and tells the profiler how long it took.
  bool RunTimed(const MicroPResult& result);
  // Returns false and logs an error if something has written over the start of the result's image.
  // `hasRun` is true if this is checked after a run; it only changes the log text.
  bool IsImageIntact(const MicroPResult& result, bool hasRun) const;
  // Writes into the result's image how fast and how urgent the caller wants the next run to be.
  void WriteParameters(const MicroPResult& result, const SubgraphQoSInfo& qos) const;

  const MicroPInstance instance_;
};

}  // namespace quiren::platforms::kolvex::V1_0
