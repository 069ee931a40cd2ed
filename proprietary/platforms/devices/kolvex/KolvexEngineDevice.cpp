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

kolvex::SubCommands KolvexEngineDevice::MakeEmptySubCommands(const dla::CompiledResult& result,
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

// Returns how many bytes to reserve for a tensor in this inference. Rounds columns and channels up
// to multiples of 16, and adds `paddingRows` rows to each image. Returns std::nullopt if the tensor
// is too large for 32-bit addresses, or if its dimensions aren't known or can't be converted to N,
// H, W and C.
static std::optional<uint64_t> GetMemorySize(const dla::MemoryObject& object, qir::DataType type,
                                             uint32_t paddingRows) {
  constexpr uint64_t kBlock = 16;
  const qir::Dimensions& current = object.objRuntimeDimensions;
  if (current.empty() || current.IsDynamic()) return std::nullopt;
  const std::optional<qir::Dimensions> dims = object.ToNHWC(current);
  if (!dims) return std::nullopt;

  // Round the columns and the channels up to whole blocks.
  const uint64_t batch = (*dims)[0], rows = (*dims)[1];
  const uint64_t columns = AlignTo((*dims)[2], kBlock), channels = AlignTo((*dims)[3], kBlock);
  uint64_t size = qir::GetDataTypeSize(type);
  for (const uint64_t extent : {batch, rows + paddingRows, columns, channels}) {
    size = llvm::SaturatingMultiply(size, extent);
  }
  return std::in_range<uint32_t>(size) ? std::optional(size) : std::nullopt;
}

// Adapts a compiled result to the dimensions that its inputs have in this inference. Computes the
// dimensions of all other tensors from them, and enlarges buffers that are too small for their
// tensors. Returns false if that fails.
bool KolvexEngineDevice::ResizeTensors(dla::CompiledResult& result, uint32_t paddingRows) {
  if (!result.mTargetData || !result.mTargetData->mGraph) {
    LogError("Missing required section for dynamic shape model.");
    return false;
  }
  if (!result.FitIOShapes()) return false;
  return EnlargeDynamicBuffers(result, GetEngine(), [&](const dla::MemoryObject& object) {
    const qir::Tensor* tensor = result.mTargetData->mGraph->FindTensor(object.objId);
    return GetMemorySize(object, tensor ? tensor->shape.type : object.objDataType, paddingRows);
  });
}

bool HasKolvexFor(compiler::TargetId::Kind kind) {
  using compiler::TargetId;
  // ZUNA 3.0 and version 3 of the VPU only work with the second generation of Kolvex. VPU and
  // VPU_FPU are the target kinds of version 3, and also those of version 2. But this function isn't
  // called for version 2, which works without Kolvex.
  const bool needsKolvexV2 =
      kind == TargetId::ZUNA_3_0 || kind == TargetId::VPU || kind == TargetId::VPU_FPU;
  if (HwConfig::IsKolvexV2() || (HwConfig::IsKolvexV1() && !needsKolvexV2)) return true;
  LogWarning("{} is not used: this machine lacks the driver system for it",
             TargetId::KindName(kind));
  return false;
}

}  // namespace quiren::platforms
