#pragma once

#include "proprietary/platforms/devices/kolvex/KolvexDevice.h"
#include "proprietary/platforms/devices/microp/MicroPResult.h"

namespace quiren::platforms::kolvex::V1_0 {

// Runs folded results (MicroPResult) on machines with the first generation of Kolvex. There the
// MicroP, a small processor on the chip, controls the accelerators. It gets each result as one
// image.
class MicroPDevice : public V2_0::KolvexDevice {
 public:
  // Creates the device, and registers a KolvexEngine, a KolvexTransitHandler and a
  // KolvexRewritePass in `runtime`. With their help, compiled results that follow each other are
  // folded into one, which this device runs. Returns nullptr if the driver can't be used.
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
  // Lets the MicroP run the commands in the result's image, a block of memory. Returns false if
  // that fails.
  bool Run(const MicroPResult& result);
  // Runs all commands in the image at once, and tells the profiler how long that took.
  bool RunWhole(const MicroPResult& result);
  // Runs the commands piece by piece, and tells the profiler how long each piece took.
  bool RunInPieces(const MicroPResult& result);
  // Returns false and logs an error if something has written over the start of the result's image.
  // `hasRun` is true if this is checked after a run; it only changes the log text.
  bool IsImageIntact(const MicroPResult& result, bool hasRun) const;
  // Writes into the result's image how fast and how urgent the caller wants the next run to be.
  void WriteParameters(const MicroPResult& result, const SubgraphQoSInfo& qos) const;

  const MicroPInstance instance_;
};

}  // namespace quiren::platforms::kolvex::V1_0
