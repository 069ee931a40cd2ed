#include "proprietary/platforms/devices/vpu/CommandCheck.h"

#include <cstring>
#include <optional>
#include <vector>

#include "common/Log.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::platforms::vpu {

using namespace quiren::vpu;

namespace {

// A record ends with the references to its buffers, 16-bit numbers which the code calls indexes:
// first those of the inputs, then those of the outputs.
constexpr size_t kIndexCount = 2 * kSlots;
constexpr size_t kFirstIndexOffset = offsetof(CommandRecord, inputIndexes);
static_assert(kFirstIndexOffset + kIndexCount * sizeof(uint16_t) == sizeof(CommandRecord));

// Returns whether the sizes that a record has in its header are those of CommandRecord.
bool HasExpectedSizes(const CommandRecord& record) {
  return record.recordSize == sizeof(CommandRecord) && record.paramsAreaSize == kParameterBytes &&
         record.numInputSlots == kSlots && record.numOutputSlots == kSlots;
}

// Returns the position of the index that a relocation writes, counted over all records, or
// std::nullopt if it writes anything else.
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

}  // namespace

bool CheckCommands(const dla::CompiledResult& result, const dla::CodeInfo& code,
                   dla::HostAddressFunction hostAddress, dla::DeviceAddressFunction reference) {
  const dla::MemoryMap& map = result.mMemoryMap;
  const dla::BufferRecord& buffer = map.GetBufferOfObject(code.mCodeObjId);
  const uint64_t count = buffer.targetSize / sizeof(CommandRecord);
  if (count == 0 || buffer.targetSize % sizeof(CommandRecord) != 0) {
    return Refuse("isn't a record of 456 bytes");
  }

  // Relocations may only write indexes, and only those of buffers that fit the operand.
  std::vector<bool> isRelocated(count * kIndexCount);
  for (const dla::Binding& binding : code.mBindings.mBindings) {
    const std::optional<size_t> index = FindIndex(binding);
    if (!index || *index >= isRelocated.size()) return Refuse("has a relocation at a wrong place");
    isRelocated[*index] = true;
    const bool isOutput = *index % kIndexCount >= kSlots;
    const dla::MemoryObject* object = map.FindOperand(binding.mObjId, /*size=*/0, isOutput);
    if (!object || object->offsetInBuffer != 0 ||
        reference(map.mBufferMap[object->bufferIdx].handle) >= kUnsetIndex) {
      return Refuse("names a buffer that it can't");
    }
  }

  // All other indexes must be unset.
  const uint8_t* record = hostAddress(buffer.handle);
  for (uint64_t i = 0; i < count; ++i, record += sizeof(CommandRecord)) {
    if (!HasExpectedSizes(*reinterpret_cast<const CommandRecord*>(record))) {
      return Refuse("isn't a record of 456 bytes");
    }
    uint16_t indexes[kIndexCount];
    std::memcpy(indexes, record + kFirstIndexOffset, sizeof(indexes));
    for (size_t k = 0; k < kIndexCount; ++k) {
      if (!isRelocated[i * kIndexCount + k] && indexes[k] != kUnsetIndex) {
        return Refuse("names a buffer by itself");
      }
    }
  }
  return true;
}

}  // namespace quiren::platforms::vpu
