#include "proprietary/platforms/devices/kolvex/KolvexEngineDevice.h"

#include <llvm/Support/MathExtras.h>

#include <limits>
#include <map>

#include "common/Log.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/GraphSerializer.h"

namespace quiren::platforms {
namespace {

// Batch, rows, columns and channels in the current inference. Where the first extent is open it is
// the batch, whatever comes behind.
std::optional<qir::Dimensions> GetPictures(const dla::MemoryObject& object) {
  qir::Dimensions dims = object.objRuntimeDimensions;
  if (dims.empty() || dims.IsDynamic()) return std::nullopt;
  const uint32_t batch = dims[0];
  if (object.objGraphDimensions[0] != qir::kDynamic) return TryNormalizeTo4D(dims);
  dims[0] = qir::kDynamic;
  std::optional<qir::Dimensions> pictures = TryNormalizeTo4DDynamicBatch(dims);
  if (pictures) (*pictures)[0] = batch;
  return pictures;
}

}  // namespace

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
  std::map<uint64_t, uint64_t> sizes;  // by buffer
  for (dla::MemoryObject& object : result.mMemoryMap.mObjectMap) {
    const dla::BufferRecord& buffer = result.mMemoryMap.mBufferMap[object.bufferIdx];
    if (buffer.HoldsStaticData() || !object.objGraphDimensions.IsDynamic()) continue;
    const qir::Tensor* tensor = result.mTargetData->mGraph->FindTensor(object.objId);
    const std::optional<qir::Dimensions> dims = GetPictures(object);
    uint64_t size = qir::GetDataTypeSize(tensor ? tensor->shape.type : object.objDataType);
    const uint64_t extents[] = {dims ? (*dims)[0] : 0, dims ? (*dims)[1] + uint64_t{extraRows} : 0,
                                dims ? llvm::alignTo((*dims)[2], kBlock) : 0,
                                dims ? llvm::alignTo((*dims)[3], kBlock) : 0};
    for (const uint64_t extent : extents) size = llvm::SaturatingMultiply(size, extent);
    if (!dims || size > std::numeric_limits<uint32_t>::max()) {
      LogError("There can't be an object of shape {}", object.objRuntimeDimensions);
      return false;
    }
    object.objSize = size;
    uint64_t& needed = sizes[object.bufferIdx];
    needed = std::max(needed, object.offsetInBuffer + size);
  }
  for (const auto& [index, size] : sizes) {
    dla::BufferRecord& buffer = result.mMemoryMap.mBufferMap[index];
    if (size <= buffer.targetSize) continue;
    if (!GetEngine().ReallocateBuffer(buffer.handle, size)) return false;
    buffer.targetSize = size;
  }
  return true;
}

}  // namespace quiren::platforms
