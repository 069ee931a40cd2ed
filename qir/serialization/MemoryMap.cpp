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

// Returns the value, shifted to the right by `bits`, or to the left if `bits` is negative.
uint64_t ShiftRight(uint64_t value, int bits) { return bits > 0 ? value >> bits : value << -bits; }

// Returns the record of a buffer whose address may change between inferences.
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

// Bindings write the addresses of buffers into the code. Sorts the pending ones by buffer, and
// lists these buffers with their current addresses in `bindings.mTargets`, which must be empty.
// MapMovedBuffers can then skip the bindings of all buffers that haven't moved.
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
    const bool isFirstOfBuffer = i == 0 || bindings.mTargets.back().buffer != buffer;
    if (isFirstOfBuffer) {
      const BufferRecord& record = map.mBufferMap[buffer];
      std::optional<uint64_t> address;
      if (record.mapped) address = deviceAddress(record.handle);
      bindings.mTargets.push_back({.buffer = buffer, .begin = i, .end = i, .address = address});
    }
    bindings.mTargets.back().end = i + 1;  // the buffer has this binding, too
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

std::optional<qir::Dimensions> MemoryObject::ToNHWC(const qir::Dimensions& dims) const {
  return HasDynamicBatch() ? TryNormalizeTo4DDynamicBatch(dims) : TryNormalizeTo4D(dims);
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
  // This binding writes an address into a whole word of the code. The stored form then has the
  // width of the word, in bits, as SourceWidth() and TargetWidth(). Apply and Clear don't use them.
  const uint64_t bits = 8u << sizeCode & 0xFF;
  mAttrs.mValue = sizeCode | bits << 24 | bits << 40;
}

// Writes the address of an object into the code. The address is either a whole word of the code, or
// some of its bits replace some bits of a word.
void Binding::Apply(uint8_t* code, uint64_t address) const {
  uint64_t value = address + static_cast<int64_t>(mOffsetInObject);
  const size_t size = size_t{1} << mAttrs.SizeCode();
  if (mAttrs.IsBitField()) {
    // Take the source bits of the address.
    value &= FieldMask(mAttrs.SourceLowBit(), mAttrs.SourceWidth());
    // Convert them to the unit that the code expects: a shift by 4, say, makes units of 16 bytes.
    // ShiftRight shifts to the left if the number of bits is negative.
    const int shift = mAttrs.Shift();
    value = ShiftRight(value, mAttrs.ShiftsLeft() ? -shift : shift);
    // Move them to the target bits: from bit 4 to bit 8, say, by 4 - 8 = -4, which is to the left.
    value = ShiftRight(value, static_cast<int>(mAttrs.SourceLowBit() - mAttrs.TargetLowBit()));

    // Keep the other bits of the word.
    Clear(code);
    uint64_t otherBits = 0;
    std::memcpy(&otherBits, code + mOffset, size);
    value |= otherBits;
  }
  std::memcpy(code + mOffset, &value, size);
}

// Sets the bits of the code to 0 into which Apply writes an address.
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

// Builds the memory map of a compiled result from what an allocator has decided: the buffers, and
// the place of each object in one of them.
MemoryMap MemoryMap::Build(const std::map<uint64_t, ObjectEntry>& objects,
                           std::vector<BufferRecord> buffers) {
  MemoryMap map;
  map.mBufferMap = std::move(buffers);
  std::ranges::stable_sort(map.mBufferMap, {}, &BufferRecord::id);
  constexpr size_t kCommandBuffers = 1;  // AddCodeObject usually adds one later
  map.mObjectMap.reserve(objects.size() + kCommandBuffers);
  for (const auto& [id, entry] : objects) {
    // Objects refer to buffers by position, and the allocator by id.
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

// Adds a command buffer: an object with a buffer of its own.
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

// Applies the pending bindings whose buffers have memory by now. A binding is a place in the code
// that needs the address of an object, and applying it writes the address there. It then stays
// pending only if the address may change between inferences.
void MemoryMap::MapBuffers(BindingList& bindings, uint8_t* code,
                           DeviceAddressFunction deviceAddress) const {
  // Forget the ranges of bindings that MapMovedBuffers uses, since the order changes below.
  bindings.mTargets.clear();
  size_t stillPending = 0;
  for (size_t i = 0; i < bindings.mPending; ++i) {
    Binding& binding = bindings.mBindings[i];
    const MemoryObject& object = GetObject(binding.mObjId);
    const BufferRecord& buffer = mBufferMap[object.bufferIdx];
    if (buffer.mapped) binding.Apply(code, deviceAddress(buffer.handle) + object.offsetInBuffer);
    // The first `stillPending` bindings are those that stay pending, as far as the loop has got. If
    // this one stays pending as well, move it behind them.
    if (!buffer.mapped || buffer.alwaysRebind)
      std::swap(binding, bindings.mBindings[stillPending++]);
  }
  bindings.mPending = stillPending;
}

// Does the same as MapBuffers, but changes only the addresses of buffers that have moved since the
// last call. This makes inferences faster if most buffers stay where they are.
void MemoryMap::MapMovedBuffers(BindingList& bindings, uint8_t* code,
                                DeviceAddressFunction deviceAddress) const {
  // In the first call, and after the bindings or the code have changed, write all addresses.
  if (bindings.mTargets.empty() || bindings.mCode != code) {
    MapBuffers(bindings, code, deviceAddress);
    GroupPendingBindings(*this, bindings, deviceAddress);
    bindings.mCode = code;
    return;
  }

  // Otherwise, write only the addresses that have changed. A target is a buffer, with the range of
  // the pending bindings that need its address.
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
