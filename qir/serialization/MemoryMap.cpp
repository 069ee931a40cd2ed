#include "qir/serialization/MemoryMap.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"

namespace quiren::dla {
namespace {

// Returns a word in which `width` bits from `lowBit` on are set.
uint64_t FieldMask(uint32_t lowBit, uint32_t width) {
  return width == 0 ? 0 : ~uint64_t{0} >> (64 - width) << lowBit;
}

// Shifts left if `bits` is negative.
uint64_t ShiftRight(uint64_t value, int bits) { return bits > 0 ? value >> bits : value << -bits; }

BufferRecord MakeBuffer(uint32_t id, uint64_t size, BufferType type, MemoryAffinity affinity,
                        uint8_t addressGroup, uint64_t handle) {
  BufferRecord buffer;
  buffer.targetSize = size;
  buffer.handle = handle;
  buffer.id = id;
  buffer.bufferType = type;
  buffer.memoryAffinity = affinity;
  buffer.addrGroupId.mGroupId = addressGroup;
  buffer.alwaysRebind = true;
  buffer.mapped = handle != kNoHandle;
  return buffer;
}

uint32_t LargestBufferId(const std::vector<BufferRecord>& buffers) {
  uint32_t largest = 0;
  for (const BufferRecord& buffer : buffers) largest = std::max(largest, buffer.id);
  return largest;
}

// Sorts the pending bindings by the buffer that they lead to, and fills `bindings.mTargets`.
void GroupPendingBindings(const MemoryMap& map, BindingList& bindings,
                          DeviceAddressFunction deviceAddress) {
  const auto bufferOf = [&map](const Binding& binding) {
    return map.GetObject(binding.mObjId).bufferIdx;
  };
  const auto begin = bindings.mBindings.begin();
  std::stable_sort(begin, begin + bindings.mPending,
                   [&](const Binding& a, const Binding& b) { return bufferOf(a) < bufferOf(b); });

  for (size_t i = 0; i < bindings.mPending; ++i) {
    const size_t buffer = bufferOf(bindings.mBindings[i]);
    if (i == 0 || bindings.mTargets.back().buffer != buffer) {
      const BufferRecord& record = map.mBufferMap[buffer];
      bindings.mTargets.push_back({buffer, i, i, std::nullopt});
      if (record.mapped) bindings.mTargets.back().address = deviceAddress(record.handle);
    }
    bindings.mTargets.back().end = i + 1;
  }
}

}  // namespace

MemoryObject::MemoryObject(uint64_t id, uint64_t size, uint64_t buffer, uint64_t offset,
                           qir::Dimensions dims, qir::DataType dataType, qir::DataType rawDataType)
    : objId(id),
      objSize(size),
      bufferIdx(buffer),
      offsetInBuffer(offset),
      pitch{{0, 0, 0}},
      objGraphDimensions(dims),
      objRuntimeDimensions(std::move(dims)),
      objDataType(dataType),
      objRawDataType(rawDataType) {}

MemoryObject MemoryObject::MakeRaw(uint64_t id, uint32_t size, uint64_t buffer) {
  return MemoryObject(id, size, buffer, 0, {size}, qir::DataType::Invalid, qir::DataType::Invalid);
}

std::optional<qir::Dimensions> MemoryObject::GetPicture(const qir::Dimensions& dims) const {
  const bool hasOpenBatch = !objGraphDimensions.empty() && objGraphDimensions[0] == qir::kDynamic;
  return hasOpenBatch ? TryNormalizeTo4DDynamicBatch(dims) : TryNormalizeTo4D(dims);
}

PaddedWHC MemoryObject::GetPaddedWHC() const {
  const qir::Dimensions& strides = pitch.mStrides;
  if (strides.size() >= 3 && strides[0] != 0 && strides[1] != 0 && strides[2] != 0) {
    return {strides[1] / strides[0], strides[2] / strides[1], strides[0]};
  }
  const qir::Dimensions& dims = objRuntimeDimensions;
  return dims.size() == 4 ? PaddedWHC{dims[2], dims[1], dims[3]} : PaddedWHC{};
}

qir::Dimensions MemoryObject::GetPaddedDimensions() const {
  const std::optional<qir::Dimensions> dims = qir::TryNormalizeTo4D(objRuntimeDimensions);
  if (!dims) return {0, 0, 0, 0};
  const PaddedWHC padded = GetPaddedWHC();
  if (padded == PaddedWHC()) return *dims;
  return {(*dims)[0], padded.height, padded.width, padded.channels};
}

uint64_t MemoryObject::GetPaddedSize() const {
  return qir::BasicShape(objRawDataType, GetPaddedDimensions()).GetByteSize64().value_or(0);
}

Binding::Binding(uint32_t offset, uint64_t objId, uint32_t sizeCode, int32_t offsetInObject)
    : mOffset(offset), mOffsetInObject(offsetInObject), mObjId(objId) {
  // As source and target width, see BindingAttrs. Neither is used for a whole word.
  const uint64_t bits = 8u << sizeCode & 0xFF;
  mAttrs.mValue = sizeCode | bits << 24 | bits << 40;
}

void Binding::Apply(uint8_t* code, uint64_t address) const {
  uint64_t value = address + static_cast<int64_t>(mOffsetInObject);
  const size_t size = size_t{1} << mAttrs.SizeCode();
  if (mAttrs.IsBitField()) {
    // Move the source bits of the address to the target bits of the word.
    const int shift = mAttrs.Shift();
    value &= FieldMask(mAttrs.SourceLowBit(), mAttrs.SourceWidth());
    value = ShiftRight(value, mAttrs.ShiftsLeft() ? -shift : shift);
    value = ShiftRight(value, static_cast<int>(mAttrs.SourceLowBit() - mAttrs.TargetLowBit()));

    // Keep the other bits of the word.
    Clear(code);
    uint64_t otherBits = 0;
    std::memcpy(&otherBits, code + mOffset, size);
    value |= otherBits;
  }
  std::memcpy(code + mOffset, &value, size);
}

void Binding::Clear(uint8_t* code) const {
  const size_t size = size_t{1} << mAttrs.SizeCode();
  uint64_t word = 0;
  if (mAttrs.IsBitField()) {
    std::memcpy(&word, code + mOffset, size);
    word &= ~FieldMask(mAttrs.TargetLowBit(), mAttrs.TargetWidth());
  }
  std::memcpy(code + mOffset, &word, size);
}

void BindingList::Add(uint32_t offset, uint64_t objId, uint32_t sizeCode, int32_t offsetInObject) {
  mBindings.emplace_back(offset, objId, sizeCode, offsetInObject);
  std::swap(mBindings[mPending++], mBindings.back());  // pending ones come first
  mTargets.clear();
}

MemoryMap MemoryMap::Build(const std::map<uint64_t, ObjectEntry>& objects,
                           std::vector<BufferRecord> buffers) {
  MemoryMap map;
  map.mBufferMap = std::move(buffers);
  std::ranges::stable_sort(map.mBufferMap, {}, &BufferRecord::id);
  map.mObjectMap.reserve(objects.size() +
                         1);  // with room for the command buffer, see AddCodeObject
  for (const auto& [id, entry] : objects) {
    const auto buffer =
        std::ranges::lower_bound(map.mBufferMap, entry.bufferId, {}, &BufferRecord::id);
    QUIREN_CHECK(buffer != map.mBufferMap.end() && buffer->id == entry.bufferId)
        << "no buffer " << entry.bufferId;
    MemoryObject& object = map.mObjectMap.emplace_back(
        id, entry.objSize, buffer - map.mBufferMap.begin(), entry.offsetInBuffer, entry.dims,
        entry.dataType, entry.rawDataType);
    object.pitch.mStrides = entry.pitch;
  }
  map.mReady = true;
  return map;
}

uint32_t MemoryMap::AddBuffer(uint64_t size, BufferType type, MemoryAffinity affinity,
                              uint8_t addressGroup, uint64_t handle) {
  const uint32_t id = LargestBufferId(mBufferMap) + 1;
  mBufferMap.push_back(MakeBuffer(id, size, type, affinity, addressGroup, handle));
  return id;
}

void MemoryMap::AddCodeObject(uint64_t id, uint32_t size, uint64_t handle) {
  // The buffer's id is its position, unless another buffer has that id already.
  const size_t index = mBufferMap.size();
  const uint32_t bufferId = FindBufferIndexById(index) ? LargestBufferId(mBufferMap) + 1 : index;
  mBufferMap.push_back(MakeBuffer(bufferId, size, BufferType::kCode, MemoryAffinity::kDram,
                                  AddressGroup::kNone, handle));
  mObjectMap.insert(std::ranges::upper_bound(mObjectMap, id, {}, &MemoryObject::objId),
                    MemoryObject::MakeRaw(id, size, index));
}

const MemoryObject* MemoryMap::FindObject(uint64_t id) const {
  const auto object = std::ranges::lower_bound(mObjectMap, id, {}, &MemoryObject::objId);
  return object != mObjectMap.end() && object->objId == id ? &*object : nullptr;
}

MemoryObject* MemoryMap::FindObject(uint64_t id) {
  return const_cast<MemoryObject*>(std::as_const(*this).FindObject(id));
}

std::optional<size_t> MemoryMap::FindBufferIndexById(uint32_t id) const {
  const auto buffer = std::ranges::find(mBufferMap, id, &BufferRecord::id);
  if (buffer == mBufferMap.end()) return std::nullopt;
  return buffer - mBufferMap.begin();
}

const MemoryObject& MemoryMap::GetObject(uint64_t id) const {
  const MemoryObject* object = FindObject(id);
  QUIREN_CHECK(object != nullptr) << "no object " << id;
  return *object;
}

MemoryObject& MemoryMap::GetObject(uint64_t id) {
  return const_cast<MemoryObject&>(std::as_const(*this).GetObject(id));
}

const BufferRecord& MemoryMap::GetBufferOfObject(uint64_t id) const {
  return mBufferMap.at(GetObject(id).bufferIdx);
}

BufferRecord& MemoryMap::GetBufferOfObject(uint64_t id) {
  return mBufferMap.at(GetObject(id).bufferIdx);
}

bool MemoryMap::HasRoom(const MemoryObject& object, uint64_t size) const {
  const uint64_t bufferSize = mBufferMap[object.bufferIdx].targetSize;
  return object.offsetInBuffer <= bufferSize && size <= bufferSize - object.offsetInBuffer;
}

const MemoryObject* MemoryMap::FindOperand(uint64_t id, uint64_t size, bool isWritten) const {
  const MemoryObject* object = FindObject(id);
  if (!object || !HasRoom(*object, size)) return nullptr;
  const BufferType type = mBufferMap[object->bufferIdx].bufferType;
  return type == BufferType::kCode || (isWritten && type == BufferType::kInput) ? nullptr : object;
}

void MemoryMap::MapBuffers(BindingList& bindings, uint8_t* code,
                           DeviceAddressFunction deviceAddress) const {
  bindings.mTargets.clear();
  size_t pending = 0;
  for (size_t i = 0; i < bindings.mPending; ++i) {
    Binding& binding = bindings.mBindings[i];
    const MemoryObject& object = GetObject(binding.mObjId);
    const BufferRecord& buffer = mBufferMap[object.bufferIdx];
    if (buffer.mapped) binding.Apply(code, deviceAddress(buffer.handle) + object.offsetInBuffer);
    // Bindings that stay pending move to the front.
    if (!buffer.mapped || buffer.alwaysRebind) std::swap(binding, bindings.mBindings[pending++]);
  }
  bindings.mPending = pending;
}

void MemoryMap::MapMovedBuffers(BindingList& bindings, uint8_t* code,
                                DeviceAddressFunction deviceAddress) const {
  // The first call, or one after the bindings or the code have changed.
  if (bindings.mTargets.empty() || bindings.mCode != code) {
    MapBuffers(bindings, code, deviceAddress);
    GroupPendingBindings(*this, bindings, deviceAddress);
    bindings.mCode = code;
    return;
  }
  for (BindingList::Target& target : bindings.mTargets) {
    const BufferRecord& buffer = mBufferMap[target.buffer];
    if (!buffer.mapped) continue;
    const uint64_t address = deviceAddress(buffer.handle);
    if (std::exchange(target.address, address) == address) continue;  // hasn't moved
    for (size_t i = target.begin; i < target.end; ++i) {
      const Binding& binding = bindings.mBindings[i];
      binding.Apply(code, address + GetObject(binding.mObjId).offsetInBuffer);
    }
  }
}

}  // namespace quiren::dla
