#include "proprietary/platforms/devices/zuna/ZUNADevice.h"

#include "qir/serialization/BinaryReader.h"
#include "quiren/proprietary/kolvex/Metadata.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::platforms::zuna_linux {

using quiren::kolvex::DeviceType;
using quiren::kolvex::Direction;

std::unique_ptr<LoadedSections> ZUNADeviceBase::DeserializeTargetData(
    std::span<const SectionRecord> sections) {
  auto loaded = std::make_unique<ZUNALoadedSections>();
  for (const SectionRecord& section : sections) {
    switch (section.GetTag()) {
      case zuna::kBandwidthSection:
        loaded->mBandwidth = FromBytes<zuna::BandwidthHint>(section.mData);
        break;
      case zuna::kMultiCoreScheduleSection:
        loaded->mSchedule = FromBytes<zuna::MultiCoreSchedule>(section.mData);
        break;
      case zuna::kTargetParametersSection:
        loaded->mTargetParameters = FromBytes<zuna::DirectCoupleInfo>(section.mData);
        break;
      default:
        LoadSection(*loaded, section);
    }
  }
  return loaded;
}

std::optional<kolvex::SubCommands> V1_X::ZUNADevice::MakeSubCommands(
    dla::CompiledResult& result, kolvex::KolvexSession& session) {
  return DescribeCode(result, session, DeviceType::kZuna, Direction::kNone, [](size_t size) {
    return quiren::kolvex::Zuna1Metadata{
        .codeSize = static_cast<uint32_t>(size),
        .commandCount = static_cast<uint32_t>(size / sizeof(zuna1::CommandRecord))};
  });
}

}  // namespace quiren::platforms::zuna_linux
