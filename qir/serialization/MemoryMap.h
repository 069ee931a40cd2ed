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

// What the functions here ask of a memory manager: where a buffer's handle leads to on the host,
// and the address or reference by which the device knows the buffer.
using HostAddressFunction = llvm::function_ref<uint8_t*(uint64_t handle)>;
using DeviceAddressFunction = llvm::function_ref<uint64_t(uint64_t handle)>;

enum class BufferType : uint8_t { kUnknown, kInput, kOutput, kTemporary, kStatic, kCode };
enum class MemoryAffinity : uint8_t { kUnknown, kL1, kL2, kDram };

struct AddressGroup {
  static constexpr uint8_t kNone = 255;

  uint8_t mGroupId = kNone;
  QUIREN_STORED(mGroupId)
};

struct BufferRecord {
  bool HoldsStaticData() const {
    return bufferType == BufferType::kStatic || bufferType == BufferType::kCode;
  }
  // Whether it lies in the L1 that all results of a network see as one memory.
  bool IsSharedOnChip() const {
    return memoryAffinity == MemoryAffinity::kL1 && addrGroupId.mGroupId == AddressGroup::kNone;
  }

  uint64_t targetSize = 0;
  uint64_t handle = kNoHandle;
  uint32_t id = 0;  // unique in its map, but objects refer to buffers by position
  BufferType bufferType = BufferType::kUnknown;
  MemoryAffinity memoryAffinity = MemoryAffinity::kUnknown;
  AddressGroup addrGroupId;
  bool alwaysRebind = false;  // its address may change between inferences
  bool mapped = false;        // whether `handle` leads anywhere
  QUIREN_STORED(id, targetSize, bufferType, memoryAffinity, addrGroupId, alwaysRebind)
};

struct ObjectPitch {
  qir::Dimensions mStrides;
  QUIREN_STORED(mStrides)
};

struct PaddedWHC {
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t channels = 0;
  bool operator==(const PaddedWHC&) const = default;
};

// A tensor's or a command buffer's place in a buffer. Objects of tensors bear the tensor's id.
struct MemoryObject {
  MemoryObject() = default;
  MemoryObject(uint64_t id, uint64_t size, uint64_t buffer, uint64_t offset, qir::Dimensions dims,
               qir::DataType dataType, qir::DataType rawDataType);
  static MemoryObject MakeRaw(uint64_t id, uint32_t size, uint64_t buffer);

  qir::BasicShape GetGraphType() const { return {objDataType, objGraphDimensions}; }
  qir::BasicShape GetRuntimeType() const { return {objDataType, objRuntimeDimensions}; }
  // N, H, W, C of its extents in an inference. The first one is N where the graph leaves it open.
  std::optional<qir::Dimensions> GetPicture(const qir::Dimensions& dims) const;
  // From the strides of a padded layout, else from four runtime dimensions, else all zero.
  PaddedWHC GetPaddedWHC() const;
  // N, H, W, C as they lie in memory, in the current inference, and the bytes that they take.
  qir::Dimensions GetPaddedDimensions() const;
  uint64_t GetPaddedSize() const;

  uint64_t objId = 0;
  uint64_t objSize = 0;
  uint64_t bufferIdx = 0;
  uint64_t offsetInBuffer = 0;
  ObjectPitch pitch;  // C, W*C, H*W*C of a padded layout; zeros without one
  qir::Dimensions objGraphDimensions;
  qir::Dimensions objRuntimeDimensions;  // of the current inference
  qir::DataType objDataType = qir::DataType::Invalid;
  qir::DataType objRawDataType = qir::DataType::Invalid;  // as it lies in memory
  QUIREN_STORED(objId, objSize, bufferIdx, offsetInBuffer, pitch, objGraphDimensions,
                objRuntimeDimensions, objDataType, objRawDataType)
};

// How an address is written into code: all of it, or a range of its bits into a range of a word's.
struct BindingAttrs {
  // The last two take the number of a hardware semaphore in place of an address.
  enum Class : uint32_t { kWholeWord, kBitField, kWaits, kSignals };

  uint64_t mValue = 0;
  QUIREN_STORED(mValue)

  uint32_t SizeCode() const { return Bits(0, 4); }  // of the patched word: 1 << code bytes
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

// A relocation: the place in the code that takes an object's address.
struct Binding {
  // Size codes of addresses; those of 16 bits are numbers of buffers.
  static constexpr uint32_t k16Bits = 1, k32Bits = 2, k64Bits = 3;

  Binding() = default;
  Binding(uint32_t offset, uint64_t objId, uint32_t sizeCode, int32_t offsetInObject = 0);

  void Apply(uint8_t* code, uint64_t address) const;
  // Zeroes the bits that Apply sets.
  void Clear(uint8_t* code) const;
  // Where the word that they touch ends.
  uint64_t End() const { return mOffset + (uint64_t{1} << mAttrs.SizeCode()); }

  uint32_t mOffset = 0;  // from the start of the code's buffer
  int32_t mOffsetInObject = 0;
  uint64_t mObjId = 0;
  BindingAttrs mAttrs;
  QUIREN_STORED(mOffset, mOffsetInObject, mObjId, mAttrs)
};

struct BindingList {
  void Add(uint32_t offset, uint64_t objId, uint32_t sizeCode, int32_t offsetInObject = 0);
  // After the code has been loaded afresh.
  void MakeAllPending() {
    mPending = mBindings.size();
    mTargets.clear();
  }

  size_t mPending = 0;  // so many of the first bindings are still to be applied
  std::vector<Binding> mBindings;
  QUIREN_STORED(mBindings)

  // For MapMovedBuffers: the pending bindings by the buffer that they lead to, with the address
  // that is in the code.
  struct Target {
    size_t buffer;
    size_t begin, end;
    std::optional<uint64_t> address;
  };
  std::vector<Target> mTargets;
  const uint8_t* mCode = nullptr;
};

// Where the allocator puts an object.
struct ObjectEntry {
  uint64_t objSize = 0;
  uint64_t offsetInBuffer = 0;
  qir::Dimensions dims = {};
  qir::Dimensions pitch = {0, 0, 0};
  uint32_t bufferId = 0;
  qir::DataType dataType = qir::DataType::Invalid;
  qir::DataType rawDataType = qir::DataType::Invalid;
};

// The buffers of a compiled result and the objects in them.
struct MemoryMap {
  // From an allocator's result. The buffer ids that the objects name must be among the buffers.
  static MemoryMap Build(const std::map<uint64_t, ObjectEntry>& objects,
                         std::vector<BufferRecord> buffers);

  // Returns the new buffer's id.
  uint32_t AddBuffer(uint64_t size, BufferType type, MemoryAffinity affinity, uint8_t addressGroup,
                     uint64_t handle);
  // A command buffer: one object in a buffer of its own.
  void AddCodeObject(uint64_t id, uint32_t size, uint64_t handle);

  // Null when there is none.
  MemoryObject* FindObject(uint64_t id);
  const MemoryObject* FindObject(uint64_t id) const;
  std::optional<size_t> FindBufferIndexById(uint32_t id) const;

  // These need the object to exist.
  MemoryObject& GetObject(uint64_t id);
  const MemoryObject& GetObject(uint64_t id) const;
  BufferRecord& GetBufferOfObject(uint64_t id);
  const BufferRecord& GetBufferOfObject(uint64_t id) const;

  // Whether the object's buffer has so many bytes from where the object begins.
  bool HasRoom(const MemoryObject& object, uint64_t size) const;
  // The object, if a device may read so many bytes there, or write them. Null for code, and for a
  // result in an input: that can be the caller's memory.
  const MemoryObject* FindOperand(uint64_t id, uint64_t size, bool isWritten) const;

  // Writes the addresses of mapped buffers into the code. A binding into a buffer that keeps its
  // place is done then; one into a buffer that is always rebound is applied at each call, and one
  // into a buffer without a handle waits for it.
  void MapBuffers(BindingList& bindings, uint8_t* code, DeviceAddressFunction deviceAddress) const;
  // The same for one inference after another: looks at each buffer once and leaves the code alone
  // where none has moved.
  void MapMovedBuffers(BindingList& bindings, uint8_t* code,
                       DeviceAddressFunction deviceAddress) const;

  std::vector<BufferRecord> mBufferMap;
  std::vector<MemoryObject> mObjectMap;  // by ascending id
  bool mReady = false;                   // built from an allocator's result
  QUIREN_STORED(mBufferMap, mObjectMap, mReady)
};

}  // namespace quiren::dla
