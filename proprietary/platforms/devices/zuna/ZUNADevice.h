#pragma once

#include "proprietary/platforms/devices/kolvex/KolvexEngineDevice.h"

namespace quiren::platforms::zuna_linux {

struct ZUNALoadedSections : CoupledSections {
  std::optional<zuna::BandwidthHint> mBandwidth;
  std::optional<zuna::MultiCoreSchedule> mSchedule;
  std::optional<zuna::DirectCoupleInfo> mTargetParameters;
};

class ZUNADeviceBase : public KolvexEngineDevice {
 public:
  using KolvexEngineDevice::KolvexEngineDevice;

  std::unique_ptr<LoadedSections> DeserializeTargetData(
      std::span<const SectionRecord> sections) override;
};

// ZUNA 1.5, 1.7, 2.0 and 2.1.
namespace V1_X {

class ZUNADevice : public ZUNADeviceBase {
 public:
  using ZUNADeviceBase::ZUNADeviceBase;

  std::optional<kolvex::SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     kolvex::KolvexSession& session) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<ZUNADevice>(); }
};

}  // namespace V1_X
}  // namespace quiren::platforms::zuna_linux
