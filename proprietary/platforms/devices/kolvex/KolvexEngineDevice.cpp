#include "proprietary/platforms/devices/kolvex/KolvexEngineDevice.h"

#include <llvm/Support/MathExtras.h>

#include <utility>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/GraphSerializer.h"
#include "runtime/BufferAllocation.h"

namespace quiren::platforms {

bool KolvexEngineDevice::Execute(dla::CompiledResult&, const ExecutionOptions&, SubgraphQoSInfo*) {
  LogError("Currently {} HW device can only be drived by uP.", GetHardwareName());
  return false;
}

kolvex::SubCommands KolvexEngineDevice::StartSubCommands(const dla::CompiledResult& result,
                                                         quiren::kolvex::DeviceType type) {
  const auto& sections = static_cast<const CoupledSections&>(*result.mTargetData);
  return {type, {}, sections.mDirectCouple.value_or(zuna::DirectCoupleInfo())};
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

bool KolvexEngineDevice::FitObjects(dla::CompiledResult& result, uint32_t extraRows) {
  constexpr uint64_t kBlock = 16;
  if (!result.mTargetData || !result.mTargetData->mGraph) {
    LogError("Missing required section for dynamic shape model.");
    return false;
  }
  if (!result.FitIOShapes()) return false;

  // The bytes that an object needs, or std::nullopt for one that no accelerator can address.
  const auto getSize = [&](const dla::MemoryObject& object) -> std::optional<uint64_t> {
    const qir::Dimensions& current = object.objRuntimeDimensions;
    if (current.empty() || current.IsDynamic()) return std::nullopt;
    const std::optional<qir::Dimensions> dims = object.GetPicture(current);
    if (!dims) return std::nullopt;
    const uint64_t batch = (*dims)[0], rows = (*dims)[1];
    const uint64_t columns = AlignTo((*dims)[2], kBlock), channels = AlignTo((*dims)[3], kBlock);
    const qir::Tensor* tensor = result.mTargetData->mGraph->FindTensor(object.objId);
    uint64_t size = qir::GetDataTypeSize(tensor ? tensor->shape.type : object.objDataType);
    for (const uint64_t extent : {batch, rows + extraRows, columns, channels}) {
      size = llvm::SaturatingMultiply(size, extent);
    }
    return std::in_range<uint32_t>(size) ? std::optional(size) : std::nullopt;
  };
  return FitOpenObjects(result, GetEngine(), getSize);
}

bool HasDriverSystem(compiler::TargetId::Kind kind) {
  using compiler::TargetId;
  // ZUNA 3.0 and the third generation of the VPU only work with the second accelerator system.
  const bool needsKolvexV2 =
      kind == TargetId::ZUNA_3_0 || kind == TargetId::VPU || kind == TargetId::VPU_FPU;
  if (HwConfig::IsKolvexV2() || (HwConfig::IsKolvexV1() && !needsKolvexV2)) return true;
  LogWarning("{} is not used: this machine lacks the driver system for it",
             TargetId::KindName(kind));
  return false;
}

}  // namespace quiren::platforms
