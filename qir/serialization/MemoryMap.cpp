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

// A binding takes some bits of an address, the source bits, and writes them into some bits of a
// word of the code, the target bits. Returns the source bits of `address`, converted to the unit in
// which the code counts addresses, such as 16 bytes, and moved to the place of the target bits.
uint64_t GetTargetBits(BindingAttrs attrs, uint64_t address) {
  uint64_t bits = address & FieldMask(attrs.SourceLowBit(), attrs.SourceWidth());

  // The code can count addresses in other units than bytes. For units of 16 bytes, for example,
  // shift the address to the right by 4.
  bits = attrs.ShiftsLeft() ? bits << attrs.Shift() : bits >> attrs.Shift();

  // Move the bits. If the source begins at bit 4 and the target at bit 8, that is 4 to the left.
  const uint32_t source = attrs.SourceLowBit(), target = attrs.TargetLowBit();
  return target >= source ? bits << (target - source) : bits >> (source - target);
}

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

// A binding writes the address of an object into the code. Returns the position, in `mBufferMap`,
// of the buffer in which this object lies.
size_t GetBufferOfBinding(const MemoryMap& map, const Binding& binding) {
  return map.GetObject(binding.mObjId).bufferIdx;
}

// A pending binding is a place in the commands where the address of an object is still missing.
// Sorts these bindings by the buffers in which their objects lie.
void SortPendingByBuffer(const MemoryMap& map, BindingList& bindings) {
  const auto begin = bindings.mBindings.begin();
  std::stable_sort(begin, begin + bindings.mNumPending, [&](const Binding& a, const Binding& b) {
    return GetBufferOfBinding(map, a) < GetBufferOfBinding(map, b);
  });
}

// Returns the buffers in which the objects of the pending bindings lie. Each has its current
// address, and the positions in `mBindings` where its bindings begin and end. Call
// SortPendingByBuffer before, so that the bindings of each buffer follow each other.
std::vector<BindingList::BoundBuffer> ListBoundBuffers(const MemoryMap& map,
                                                       const BindingList& bindings,
                                                       DeviceAddressFunction deviceAddress) {
  std::vector<BindingList::BoundBuffer> buffers;
  for (size_t i = 0; i < bindings.mNumPending; ++i) {
    const size_t buffer = GetBufferOfBinding(map, bindings.mBindings[i]);
    const bool isFirstOfBuffer = buffers.empty() || buffers.back().buffer != buffer;
    if (isFirstOfBuffer) {
      const BufferRecord& record = map.mBufferMap[buffer];
      std::optional<uint64_t> address;  // std::nullopt if the buffer has no memory yet
      if (record.mapped) address = deviceAddress(record.handle);
      buffers.push_back({.buffer = buffer, .begin = i, .end = i, .address = address});
    }
    buffers.back().end = i + 1;
  }
  return buffers;
}

// Returns a MemoryObject with this id at the place that an allocator has chosen for it. `buffer` is
// the position of its buffer in `mBufferMap`.
MemoryObject MakeObject(uint64_t id, const ObjectEntry& place, uint64_t buffer) {
  MemoryObject object(id, place.objSize, buffer, place.offsetInBuffer, place.dims, place.dataType,
                      place.rawDataType);
  object.pitch.mStrides = place.pitch;
  return object;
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
  // This binding writes an address into a whole word of the code. SourceWidth() and TargetWidth()
  // are then the width of the word in bits. Apply and Clear don't need these two numbers, but they
  // are stored with the network.
  const uint64_t bits = 8u << sizeCode & 0xFF;
  mAttrs.mValue = sizeCode | bits << 24 | bits << 40;
}

// Writes the address of an object into a word of the code. The address becomes either the whole
// word, or only some bits of it.
void Binding::Apply(uint8_t* code, uint64_t address) const {
  const size_t wordSize = size_t{1} << mAttrs.SizeCode();  // in bytes
  uint64_t word = address + static_cast<int64_t>(mOffsetInObject);
  if (mAttrs.IsBitField()) {
    // Clear the bits for the address, and keep the other bits of the word.
    Clear(code);
    uint64_t otherBits = 0;
    std::memcpy(&otherBits, code + mOffset, wordSize);
    word = otherBits | GetTargetBits(mAttrs, word);
  }
  std::memcpy(code + mOffset, &word, wordSize);
}

// Apply writes an address into some or all bits of a word of the code. Clear sets these bits to 0.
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
  std::swap(mBindings[mNumPending++], mBindings.back());  // pending ones come first
  mBoundBuffers.clear();
}

// Builds the memory map of a compiled result from what an allocator has decided: the buffers, and
// the place of each object in one of them.
MemoryMap MemoryMap::Build(const std::map<uint64_t, ObjectEntry>& objects,
                           std::vector<BufferRecord> buffers) {
  std::ranges::stable_sort(buffers, {}, &BufferRecord::id);

  MemoryMap map;
  map.mObjectMap.reserve(objects.size() + 1);  // one more, since a command buffer usually follows
  for (const auto& [id, place] : objects) {
    // The allocator names an object's buffer by the buffer's id. A MemoryObject needs the buffer's
    // position in `mBufferMap` instead.
    const auto buffer = std::ranges::lower_bound(buffers, place.bufferId, {}, &BufferRecord::id);
    QUIREN_CHECK(buffer != buffers.end() && buffer->id == place.bufferId)
        << "no buffer " << place.bufferId;
    map.mObjectMap.push_back(MakeObject(id, place, /*buffer=*/buffer - buffers.begin()));
  }
  map.mBufferMap = std::move(buffers);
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

// Writes the addresses of objects into the code. Each pending binding is a place in the code that
// needs such an address. It stays pending if the object's buffer has no memory yet, or if the
// buffer may move between inferences.
void MemoryMap::MapBuffers(BindingList& bindings, uint8_t* code,
                           DeviceAddressFunction deviceAddress) const {
  size_t numStillPending = 0;
  for (size_t i = 0; i < bindings.mNumPending; ++i) {
    Binding& binding = bindings.mBindings[i];
    const MemoryObject& object = GetObject(binding.mObjId);
    const BufferRecord& buffer = mBufferMap[object.bufferIdx];
    if (buffer.mapped) binding.Apply(code, deviceAddress(buffer.handle) + object.offsetInBuffer);

    // Move the bindings that stay pending to the beginning of the list.
    const bool staysPending = !buffer.mapped || buffer.alwaysRebind;
    if (staysPending) std::swap(binding, bindings.mBindings[numStillPending++]);
  }
  bindings.mNumPending = numStillPending;

  // The bindings have a new order, so what MapMovedBuffers remembers of them is wrong.
  bindings.mBoundBuffers.clear();
}

// Writes the addresses of objects into the code, like MapBuffers, and remembers them. The next call
// for this code writes only the addresses that have changed since, which makes inferences faster.
void MemoryMap::MapMovedBuffers(BindingList& bindings, uint8_t* code,
                                DeviceAddressFunction deviceAddress) const {
  // `mBoundBuffers` has the addresses that the last call has written into `mCode`. It is empty in
  // the first call. Functions that change the bindings empty it, too.
  const bool hasAddresses = !bindings.mBoundBuffers.empty() && bindings.mCode == code;
  if (!hasAddresses) {
    MapBuffers(bindings, code, deviceAddress);

    // The bindings that are still pending belong to buffers that have no memory yet, or whose
    // address may change between inferences. Remember the current address of each of these buffers,
    // or std::nullopt if it has no memory. The next call compares the new address with it.
    SortPendingByBuffer(*this, bindings);
    bindings.mBoundBuffers = ListBoundBuffers(*this, bindings, deviceAddress);
    bindings.mCode = code;
    return;
  }

  for (BindingList::BoundBuffer& bound : bindings.mBoundBuffers) {
    const BufferRecord& buffer = mBufferMap[bound.buffer];
    if (!buffer.mapped) continue;
    const uint64_t address = deviceAddress(buffer.handle);
    if (bound.address == address) continue;  // the buffer hasn't moved

    // Write the new address to all places that need it.
    bound.address = address;
    for (size_t i = bound.begin; i < bound.end; ++i) {
      const Binding& binding = bindings.mBindings[i];
      binding.Apply(code, address + GetObject(binding.mObjId).offsetInBuffer);
    }
  }
}

}  // namespace quiren::dla
