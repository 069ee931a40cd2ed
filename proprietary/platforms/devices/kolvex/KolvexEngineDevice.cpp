#include "proprietary/platforms/devices/kolvex/KolvexEngineDevice.h"

#include "common/Log.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/GraphSerializer.h"

namespace quiren::platforms {

bool KolvexEngineDevice::Execute(dla::CompiledResult& result, const ExecutionOptions&,
                                 SubgraphQoSInfo*) {
  LogError("Currently {} HW device can only be drived by uP.",
           compiler::TargetId::KindName(result.GetTargetKind()));
  return false;
}

void KolvexEngineDevice::LoadSection(CoupledSections& loaded, const SectionRecord& section) {
  if (section.GetTag() == zuna::kDirectCoupleSection) {
    loaded.mDirectCouple = FromBytes<zuna::DirectCoupleInfo>(section.mData);
  } else {
    qir::DeserializeGraph(loaded, section);
  }
}

std::unique_ptr<LoadedSections> KolvexEngineDevice::DeserializeTargetData(
    std::span<const SectionRecord> sections) {
  auto loaded = std::make_unique<CoupledSections>();
  for (const SectionRecord& section : sections) LoadSection(*loaded, section);
  return loaded;
}

}  // namespace quiren::platforms
