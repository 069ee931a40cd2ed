#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "qir/Shape.h"
#include "qir/serialization/StoredTypes.h"

namespace quiren::dla {

inline constexpr uint64_t kNoHandle = ~uint64_t{0};

// Functions of a memory manager, which knows a buffer by its handle. The first one returns where
// the host finds the buffer, or nullptr if the host can't reach it. The second one returns the
// address or number by which the device knows the buffer.
using HostAddressFunction = llvm::function_ref<uint8_t*(uint64_t handle)>;
using DeviceAddressFunction = llvm::function_ref<uint64_t(uint64_t handle)>;

enum class BufferType : uint8_t { kUnknown, kInput, kOutput, kTemporary, kStatic, kCode };

// The kind of memory in which a buffer should lie. L1 and L2 are on the chip.
enum class MemoryAffinity : uint8_t { kUnknown, kL1, kL2, kDram };

// Tells in which L1 memory a buffer lies, if it is in L1 at all. Buffers of one compiled result
// that have the same group lie in the same L1 memory. Buffers without a group lie in the L1 memory
// that all compiled results of a network share.
struct AddressGroup {
  static constexpr uint8_t kNone = 255;

  uint8_t mGroupId = kNone;
  QUIREN_STORED(mGroupId)
};

struct BufferRecord {
  bool HoldsStaticData() const {
    return bufferType == BufferType::kStatic || bufferType == BufferType::kCode;
  }
  // Returns true if the buffer lies in the L1 memory that all compiled results of a network share.
  bool IsSharedOnChip() const {
    return memoryAffinity == MemoryAffinity::kL1 && addrGroupId.mGroupId == AddressGroup::kNone;
  }

  uint64_t targetSize = 0;  // in bytes
  uint64_t handle = kNoHandle;
  uint32_t id = 0;  // unique in its MemoryMap, where objects refer to buffers by position instead
  BufferType bufferType = BufferType::kUnknown;
  MemoryAffinity memoryAffinity = MemoryAffinity::kUnknown;
  AddressGroup addrGroupId;
  bool alwaysRebind = false;  // the address may change between inferences
  bool mapped = false;        // the buffer is allocated, and `handle` is valid
  QUIREN_STORED(id, targetSize, bufferType, memoryAffinity, addrGroupId, alwaysRebind)
};

// The strides of a tensor: the distances, in elements, from the start of one pixel, row and image
// to the start of the next. All three are 0 if the backend hasn't set them.
struct ObjectPitch {
  qir::Dimensions mStrides;
  QUIREN_STORED(mStrides)
};

// Width, height and channels of an image as it lies in memory, with padding.
struct PaddedWHC {
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t channels = 0;
  bool operator==(const PaddedWHC&) const = default;
};

// An object is a tensor, a table or a command buffer that has a place in a buffer. The object of a
// tensor normally has the tensor's id.
struct MemoryObject {
  MemoryObject() = default;
  MemoryObject(uint64_t id, uint64_t size, uint64_t buffer, uint64_t offset, qir::Dimensions dims,
               qir::DataType dataType, qir::DataType rawDataType);
  // An object of `size` bytes without a type, at the beginning of the buffer.
  static MemoryObject MakeRaw(uint64_t id, uint32_t size, uint64_t buffer);

  qir::BasicShape GetGraphType() const { return {objDataType, objGraphDimensions}; }
  qir::BasicShape GetRuntimeType() const { return {objDataType, objRuntimeDimensions}; }
  // Returns whether the first extent was dynamic when the network was compiled.
  bool HasDynamicBatch() const {
    return !objGraphDimensions.empty() && objGraphDimensions[0] == qir::kDynamic;
  }
  // Converts `dims`, the object's extents in an inference, to N, H, W and C. Normally, <7 x 8>
  // becomes <1 x 1 x 7 x 8>. But if HasDynamicBatch(), the first extent is the batch, and <7 x 8>
  // becomes <7 x 1 x 1 x 8>. Returns std::nullopt if `dims` can't be converted.
  std::optional<qir::Dimensions> ToNHWC(const qir::Dimensions& dims) const;
  // Returns the object's width, height and channels, with padding if `pitch` is set. Otherwise they
  // come from `objRuntimeDimensions`, and are zeros if that doesn't have four extents.
  PaddedWHC GetPaddedWHC() const;
  // Returns N, H, W and C in the current inference, with padding, or zeros if the extents can't be
  // converted to these four.
  qir::Dimensions GetPaddedDimensions() const;
  // Returns how many bytes GetPaddedDimensions() take in memory, or 0 if they or the size of an
  // element are unknown.
  uint64_t GetPaddedSize() const;

  uint64_t objId = 0;
  uint64_t objSize = 0;         // in bytes
  uint64_t bufferIdx = 0;       // position in MemoryMap::mBufferMap
  uint64_t offsetInBuffer = 0;  // in bytes
  ObjectPitch pitch;
  qir::Dimensions objGraphDimensions;    // those that the network was compiled with
  qir::Dimensions objRuntimeDimensions;  // in the current inference
  // At first, normally the element type in the graph. InsertConversions in the compiler then sets
  // it to `objRawDataType`.
  qir::DataType objDataType = qir::DataType::Invalid;
  qir::DataType objRawDataType = qir::DataType::Invalid;  // in memory
  QUIREN_STORED(objId, objSize, bufferIdx, offsetInBuffer, pitch, objGraphDimensions,
                objRuntimeDimensions, objDataType, objRawDataType)
};

// Describes how a binding writes an address into a word of the code.
struct BindingAttrs {
  enum Class : uint32_t {
    kWholeWord,  // the address is the whole word
    kBitField,   // some bits of the address, the source, replace some bits of the word, the target
    kWaits,      // like kBitField, with the number of a hardware semaphore that the code waits for
    kSignals,    // like kBitField, with the number of a hardware semaphore that the code signals
  };

  uint64_t mValue = 0;  // the fields that the functions below read
  QUIREN_STORED(mValue)

  uint32_t SizeCode() const { return Bits(0, 4); }  // the word has 1 << SizeCode() bytes
  uint32_t GetClass() const { return Bits(4, 4); }
  bool IsBitField() const { return GetClass() != kWholeWord; }
  uint32_t Shift() const { return Bits(8, 7); }
  bool ShiftsLeft() const { return Bits(15, 1) != 0; }
  uint32_t SourceLowBit() const { return Bits(16, 8); }
  uint32_t SourceWidth() const { return Bits(24, 8); }
  uint32_t TargetLowBit() const { return Bits(32, 8); }
  uint32_t TargetWidth() const { return Bits(40, 8); }

 private:
  uint32_t Bits(int low, int width) const { return mValue >> low & ((1u << width) - 1); }
};

// A relocation: a word of the code that must contain the address of an object. The address is known
// only once the object's buffer has memory.
struct Binding {
  // Size codes, see BindingAttrs. Words of 16 bits take the number of a buffer in place of an
  // address.
  static constexpr uint32_t k16Bits = 1, k32Bits = 2, k64Bits = 3;

  Binding() = default;
  // A binding that writes a whole word.
  Binding(uint32_t offset, uint64_t objId, uint32_t sizeCode, int32_t offsetInObject = 0);

  // Writes the address of the object, `address`, into the code.
  void Apply(uint8_t* code, uint64_t address) const;
  // Clears the bits of the code that Apply overwrites with the address.
  void Clear(uint8_t* code) const;
  // Returns the offset in the code at which the binding's word ends. For a word of 4 bytes at
  // offset 8, that is 12.
  uint64_t End() const { return mOffset + (uint64_t{1} << mAttrs.SizeCode()); }

  uint32_t mOffset = 0;         // of the word, in bytes from the start of the code's buffer
  int32_t mOffsetInObject = 0;  // added to the address
  uint64_t mObjId = 0;
  BindingAttrs mAttrs;
  QUIREN_STORED(mOffset, mOffsetInObject, mObjId, mAttrs)
};

// The bindings of one piece of code. A binding is pending as long as it must still be applied. That
// is so until its buffer has memory, and forever if the buffer's address may change between
// inferences.
struct BindingList {
  // Adds a pending binding that writes a whole word.
  void Add(uint32_t offset, uint64_t objId, uint32_t sizeCode, int32_t offsetInObject = 0);
  // Marks all bindings as pending, so that all addresses are written into the code. Must be called
  // after code has been loaded, since loaded code doesn't contain valid addresses yet. Must also be
  // called after mBindings has been changed directly.
  void MakeAllPending() {
    mNumPending = mBindings.size();
    mBoundBuffers.clear();
  }

  size_t mNumPending = 0;
  std::vector<Binding> mBindings;  // the pending ones first
  QUIREN_STORED(mBindings)

  // A buffer with pending bindings. MapMovedBuffers remembers its address, so that the next call
  // can tell whether the buffer has moved.
  struct BoundBuffer {
    size_t buffer;                    // position in MemoryMap::mBufferMap
    size_t begin, end;                // the range of the buffer's pending bindings in mBindings
    std::optional<uint64_t> address;  // std::nullopt if the buffer had no memory
  };
  std::vector<BoundBuffer> mBoundBuffers;
  const uint8_t* mCode = nullptr;  // the code that contains these addresses
};

// The place that an allocator chose for an object. The fields mean the same as in MemoryObject.
struct ObjectEntry {
  uint64_t objSize = 0;
  uint64_t offsetInBuffer = 0;
  qir::Dimensions dims = {};
  qir::Dimensions pitch = {0, 0, 0};
  uint32_t bufferId = 0;  // BufferRecord::id
  qir::DataType dataType = qir::DataType::Invalid;
  qir::DataType rawDataType = qir::DataType::Invalid;
};

// The buffers of a compiled result and the objects in them.
struct MemoryMap {
  // Builds the map from an allocator's result: objects by id, and their buffers.
  static MemoryMap Build(const std::map<uint64_t, ObjectEntry>& objects,
                         std::vector<BufferRecord> buffers);

  // Returns the new buffer's id.
  uint32_t AddBuffer(uint64_t size, BufferType type, MemoryAffinity affinity, uint8_t addressGroup,
                     uint64_t handle);
  // Adds a command buffer: an object with a buffer of its own.
  void AddCodeObject(uint64_t id, uint32_t size, uint64_t handle);

  // These return nullptr or std::nullopt if there is no such object or buffer.
  MemoryObject* FindObject(uint64_t id);
  const MemoryObject* FindObject(uint64_t id) const;
  std::optional<size_t> FindBufferIndexById(uint32_t id) const;

  // These end the process if there is no such object.
  MemoryObject& GetObject(uint64_t id);
  const MemoryObject& GetObject(uint64_t id) const;
  BufferRecord& GetBufferOfObject(uint64_t id);
  const BufferRecord& GetBufferOfObject(uint64_t id) const;

  // Returns true if `size` bytes from the beginning of the object lie within its buffer.
  bool HasRoom(const MemoryObject& object, uint64_t size) const;
  // Returns the object if a device may read `size` bytes there, or write them if `isWritten`.
  // Returns nullptr if there is no such object, if the buffer is too small or holds code, or if the
  // device would write into an input, which can be the caller's own memory.
  const MemoryObject* FindOperand(uint64_t id, uint64_t size, bool isWritten) const;

  // Applies the pending bindings whose buffers have memory, that is, writes the addresses of
  // objects into the code. A binding stays pending if the buffer's address may change
  // (`alwaysRebind`), so that the next call applies it again.
  void MapBuffers(BindingList& bindings, uint8_t* code, DeviceAddressFunction deviceAddress) const;
  // Does the same as MapBuffers, but is faster when it is called again for the same code. It then
  // calls `deviceAddress` only once for each buffer, and writes addresses into the code only if the
  // buffer's address has changed since the previous call.
  void MapMovedBuffers(BindingList& bindings, uint8_t* code,
                       DeviceAddressFunction deviceAddress) const;

  std::vector<BufferRecord> mBufferMap;
  std::vector<MemoryObject> mObjectMap;  // sorted by id
  bool mReady = false;                   // set by Build
  QUIREN_STORED(mBufferMap, mObjectMap, mReady)
};

}  // namespace quiren::dla
