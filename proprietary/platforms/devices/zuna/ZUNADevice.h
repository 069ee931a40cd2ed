#pragma once

#include "proprietary/platforms/devices/kolvex/KolvexEngineDevice.h"

namespace quiren::platforms::zuna_linux {

// The data that a device for ZUNA keeps for each compiled result that it has loaded: what the
// backend has stored with the result for the device, and the memory of the performance counters.
struct ZUNALoadedSections : CoupledSections {
  std::optional<zuna::BandwidthHint> mBandwidth;
  std::optional<zuna::MultiCoreSchedule> mSchedule;
  std::optional<zuna::DirectCoupleInfo> mTargetParameters;

  // The memory where ZUNA writes the performance counters of a sub-command. PMURecords describes
  // what is there after a run.
  struct Counters {
    kolvex::DriverMemory header;
    kolvex::DriverMemory output;
    size_t outputSize;  // bytes
  };
  std::vector<Counters> mCounters;  // one per sub-command if ZUNA 3.0 profiles operations
};

// The base of the devices for all versions of ZUNA.
class ZUNADeviceBase : public KolvexEngineDevice {
 public:
  using KolvexEngineDevice::KolvexEngineDevice;

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) override;
  std::unique_ptr<LoadedSections> DeserializeTargetData(
      std::span<const SectionRecord> sections) override;
};

// The device for ZUNA 1.5, 1.7, 2.0 and 2.1.
namespace V1_X {

class ZUNADevice : public ZUNADeviceBase {
 public:
  using ZUNADeviceBase::ZUNADeviceBase;

  std::optional<kolvex::SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     kolvex::KolvexSession& session) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<ZUNADevice>(); }
  // Adapts the code and the buffers to the batch of the inputs, which is the only dimension that
  // can be dynamic.
  bool FitDynamicShape(dla::CompiledResult& result) override;

 private:
  std::string_view GetHardwareName() const override { return "ZUNA 1.5"; }
};

}  // namespace V1_X

// The device for ZUNA 3.0.
namespace V3_0 {

class ZUNADevice : public ZUNADeviceBase {
 public:
  using ZUNADeviceBase::ZUNADeviceBase;

  std::optional<kolvex::SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     kolvex::KolvexSession& session) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<ZUNADevice>(); }
  void GeneratePerformanceReport(dla::CompiledResult& result, std::string_view name) override;

 private:
  std::string_view GetHardwareName() const override { return "ZUNA 3.0"; }
};

}  // namespace V3_0
}  // namespace quiren::platforms::zuna_linux
