#include "proprietary/platforms/devices/vpu/CommandCheck.h"

#include <cstring>
#include <optional>
#include <vector>

#include "common/Log.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::platforms::vpu {

using namespace quiren::vpu;

namespace {

// A command record refers to its buffers by indexes, 16-bit numbers at the end of the record: first
// those of the inputs, then those of the outputs.
constexpr size_t kIndexCount = 2 * kSlots;
constexpr size_t kFirstIndexOffset = offsetof(CommandRecord, inputIndexes);
static_assert(kFirstIndexOffset + kIndexCount * sizeof(uint16_t) == sizeof(CommandRecord));

// Returns whether the sizes in the record's header are those of a CommandRecord.
bool HasExpectedSizes(const CommandRecord& record) {
  return record.recordSize == sizeof(CommandRecord) && record.paramsAreaSize == kParameterBytes &&
         record.numInputSlots == kSlots && record.numOutputSlots == kSlots;
}

// Returns the number of the buffer index that a binding writes to, counted over all command
// records, or std::nullopt if the binding writes to anything else. A binding is a place in the code
// where the reference to a buffer is written before a run.
std::optional<size_t> FindIndex(const dla::Binding& binding) {
  constexpr uint32_t k16Bits = 1;
  const size_t offset = binding.mOffset % sizeof(CommandRecord);
  if (binding.mAttrs.SizeCode() != k16Bits || binding.mAttrs.IsBitField() ||
      binding.mOffsetInObject != 0 || offset < kFirstIndexOffset ||
      offset % sizeof(uint16_t) != 0) {
    return std::nullopt;
  }
  return binding.mOffset / sizeof(CommandRecord) * kIndexCount +
         (offset - kFirstIndexOffset) / sizeof(uint16_t);
}

bool Refuse(const char* reason) {
  LogError("A command for the VPU {}", reason);
  return false;
}

// Returns whether a command record may name the buffer of this tensor. `getBufferIndex` returns the
// index by which records name a buffer.
bool CanName(const dla::MemoryMap& map, uint64_t tensor, bool isOutput,
             dla::DeviceAddressFunction getBufferIndex) {
  const dla::MemoryObject* object = map.FindOperand(tensor, /*size=*/0, isOutput);
  const bool beginsBuffer = object && object->offsetInBuffer == 0;
  return beginsBuffer && getBufferIndex(map.mBufferMap[object->bufferIdx].handle) < kUnsetIndex;
}

// Command records name their buffers by indexes, which the runtime writes before a run. Returns
// whether it writes nothing else, and only names suitable buffers. Marks the indexes that it writes
// in `isWritten`.
bool CheckBindings(const dla::CodeInfo& code, const dla::MemoryMap& map,
                   dla::DeviceAddressFunction getBufferIndex, std::vector<bool>& isWritten) {
  for (const dla::Binding& binding : code.mBindings.mBindings) {
    const std::optional<size_t> index = FindIndex(binding);
    if (!index || *index >= isWritten.size()) return Refuse("has a relocation at a wrong place");
    isWritten[*index] = true;
    const bool isOutput = *index % kIndexCount >= kSlots;  // a record has the inputs' indexes first
    if (!CanName(map, binding.mObjId, isOutput, getBufferIndex)) {
      return Refuse("names a buffer that it can't");
    }
  }
  return true;
}

// Returns whether a command record has the right format, and names no buffer by itself: the buffer
// indexes that the runtime doesn't write must be unset. `firstIndex` is the number of the record's
// first one, counted over all records.
bool CheckRecord(const uint8_t* record, const std::vector<bool>& isWritten, size_t firstIndex) {
  if (!HasExpectedSizes(*reinterpret_cast<const CommandRecord*>(record))) {
    return Refuse("isn't a record of 456 bytes");
  }
  uint16_t indexes[kIndexCount];
  std::memcpy(indexes, record + kFirstIndexOffset, sizeof(indexes));
  for (size_t i = 0; i < kIndexCount; ++i) {
    if (!isWritten[firstIndex + i] && indexes[i] != kUnsetIndex) {
      return Refuse("names a buffer by itself");
    }
  }
  return true;
}

}  // namespace

// Returns whether the command records in `code` are whole, and only refer to buffers of `result`. A
// damaged file could have others, with which the DSP would read or write somebody else's memory.
bool CheckCommands(const dla::CompiledResult& result, const dla::CodeInfo& code,
                   dla::HostAddressFunction hostAddress,
                   dla::DeviceAddressFunction getBufferIndex) {
  const dla::MemoryMap& map = result.mMemoryMap;
  const dla::BufferRecord& buffer = map.GetBufferOfObject(code.mCodeObjId);
  const uint64_t count = buffer.targetSize / sizeof(CommandRecord);
  if (count == 0 || buffer.targetSize % sizeof(CommandRecord) != 0) {
    return Refuse("isn't a record of 456 bytes");
  }

  std::vector<bool> isWritten(count * kIndexCount);  // for each buffer index: by the runtime
  if (!CheckBindings(code, map, getBufferIndex, isWritten)) return false;
  const uint8_t* records = hostAddress(buffer.handle);
  for (uint64_t i = 0; i < count; ++i) {
    if (!CheckRecord(records + i * sizeof(CommandRecord), isWritten, i * kIndexCount)) return false;
  }
  return true;
}

}  // namespace quiren::platforms::vpu
