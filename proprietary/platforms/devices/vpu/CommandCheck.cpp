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

// Checks the bindings of `code`, the places where the runtime writes into the command records
// before a run. A binding may only write one of the indexes by which a record names the buffers of
// its inputs and outputs. `isWritten` has an element for each of these indexes, record after
// record, and this sets the elements of those that a binding writes. `reference` returns the index
// that stands for a buffer.
bool CheckBindings(const dla::CodeInfo& code, const dla::MemoryMap& map,
                   dla::DeviceAddressFunction reference, std::vector<bool>& isWritten) {
  for (const dla::Binding& binding : code.mBindings.mBindings) {
    const std::optional<size_t> index = FindIndex(binding);
    if (!index || *index >= isWritten.size()) return Refuse("has a relocation at a wrong place");
    isWritten[*index] = true;

    // An index for an input must lead to an input buffer, and one for an output to an output
    // buffer.
    const bool isOutput = *index % kIndexCount >= kSlots;  // a record has the inputs' indexes first
    const dla::MemoryObject* object = map.FindOperand(binding.mObjId, /*size=*/0, isOutput);
    // An index names a whole buffer, so the tensor must begin where its buffer begins.
    if (!object || object->offsetInBuffer != 0 ||
        reference(map.mBufferMap[object->bufferIdx].handle) >= kUnsetIndex) {
      return Refuse("names a buffer that it can't");
    }
  }
  return true;
}

}  // namespace

// Returns whether the command records in `code` are whole, and only refer to buffers of `result`. A
// damaged file could have others, with which the DSP would read or write somebody else's memory.
bool CheckCommands(const dla::CompiledResult& result, const dla::CodeInfo& code,
                   dla::HostAddressFunction hostAddress, dla::DeviceAddressFunction reference) {
  const dla::MemoryMap& map = result.mMemoryMap;
  const dla::BufferRecord& buffer = map.GetBufferOfObject(code.mCodeObjId);
  const uint64_t count = buffer.targetSize / sizeof(CommandRecord);
  if (count == 0 || buffer.targetSize % sizeof(CommandRecord) != 0) {
    return Refuse("isn't a record of 456 bytes");
  }

  // A record refers to its buffers by indexes. The runtime writes them before a run, at places that
  // are called bindings.
  std::vector<bool> isWritten(count * kIndexCount);  // by a binding, for each index of all records
  if (!CheckBindings(code, map, reference, isWritten)) return false;

  // Indexes that the runtime doesn't write must be unset: what the file has there could lead to any
  // buffer.
  const uint8_t* record = hostAddress(buffer.handle);
  for (uint64_t i = 0; i < count; ++i, record += sizeof(CommandRecord)) {
    if (!HasExpectedSizes(*reinterpret_cast<const CommandRecord*>(record))) {
      return Refuse("isn't a record of 456 bytes");
    }
    uint16_t indexes[kIndexCount];
    std::memcpy(indexes, record + kFirstIndexOffset, sizeof(indexes));
    for (size_t k = 0; k < kIndexCount; ++k) {
      if (!isWritten[i * kIndexCount + k] && indexes[k] != kUnsetIndex) {
        return Refuse("names a buffer by itself");
      }
    }
  }
  return true;
}

}  // namespace quiren::platforms::vpu
