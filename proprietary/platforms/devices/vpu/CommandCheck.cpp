#include "proprietary/platforms/devices/vpu/CommandCheck.h"

#include <bitset>
#include <cstring>
#include <optional>
#include <vector>

#include "common/Log.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::platforms::vpu {

using namespace quiren::vpu;

namespace {

// A command record names the buffers that its command reads and writes by 16-bit numbers. These lie
// at the end of the record: first those of the inputs, then those of the outputs.
constexpr size_t kNumbersPerRecord = 2 * kSlots;
constexpr size_t kNumbersOffset = offsetof(CommandRecord, inputIndexes);
static_assert(kNumbersOffset + kNumbersPerRecord * sizeof(uint16_t) == sizeof(CommandRecord));

constexpr char kWrongSize[] = "isn't a record of 456 bytes";  // in the log
static_assert(sizeof(CommandRecord) == 456);

// Tells for each buffer number of a record whether the runtime writes it before a run.
using WrittenNumbers = std::bitset<kNumbersPerRecord>;

// Returns whether the sizes in the record's header are those of a CommandRecord.
bool HasExpectedSizes(const CommandRecord& record) {
  return record.recordSize == sizeof(CommandRecord) && record.paramsAreaSize == kParameterBytes &&
         record.numInputSlots == kSlots && record.numOutputSlots == kSlots;
}

// Where a buffer number is in the code.
struct NumberPlace {
  bool IsForOutput() const { return slot >= kSlots; }  // the inputs come first

  size_t record;  // the record's position among all records
  size_t slot;    // the number's position among those of the record
};

// A binding is a place in the code where the runtime writes the number of a buffer before a run.
// Returns std::nullopt if a record can't have a buffer number in this place.
std::optional<NumberPlace> FindNumberPlace(const dla::Binding& binding) {
  const size_t offset = binding.mOffset % sizeof(CommandRecord);
  if (binding.mAttrs.SizeCode() != dla::Binding::k16Bits || binding.mAttrs.IsBitField() ||
      binding.mOffsetInObject != 0 || offset < kNumbersOffset || offset % sizeof(uint16_t) != 0) {
    return std::nullopt;
  }
  return NumberPlace{.record = binding.mOffset / sizeof(CommandRecord),
                     .slot = (offset - kNumbersOffset) / sizeof(uint16_t)};
}

bool Refuse(const char* reason) {
  LogError("A command for the VPU {}", reason);
  return false;
}

// Returns whether a command may use the buffer of this tensor as an input or output.
bool CanUseBuffer(const dla::MemoryMap& map, uint64_t tensor, bool isOutput,
                  BufferNumberFunction getBufferNumber) {
  const dla::MemoryObject* object = map.FindOperand(tensor, /*size=*/0, isOutput);
  const bool beginsBuffer = object && object->offsetInBuffer == 0;
  return beginsBuffer && getBufferNumber(map.mBufferMap[object->bufferIdx].handle) < kUnsetIndex;
}

// A binding tells the runtime to write the number of a buffer into a command record before a run.
// Returns whether each binding writes to a place for such a number, and names a buffer that the
// command may use. Sets in `written`, which has an entry for each record, which numbers they write.
bool CheckBindings(const dla::CodeInfo& code, const dla::MemoryMap& map,
                   BufferNumberFunction getBufferNumber, std::vector<WrittenNumbers>& written) {
  for (const dla::Binding& binding : code.mBindings.mBindings) {
    const std::optional<NumberPlace> place = FindNumberPlace(binding);
    if (!place || place->record >= written.size()) {
      return Refuse("has a relocation at a wrong place");
    }
    if (!CanUseBuffer(map, binding.mObjId, place->IsForOutput(), getBufferNumber)) {
      return Refuse("names a buffer that it can't");
    }
    written[place->record].set(place->slot);
  }
  return true;
}

// Returns whether a command record has the right format, and no buffer numbers of its own: those
// that the runtime doesn't write must be unset. In a damaged file, they could lead to any buffer.
bool CheckRecord(const uint8_t* record, const WrittenNumbers& written) {
  if (!HasExpectedSizes(*reinterpret_cast<const CommandRecord*>(record))) return Refuse(kWrongSize);
  uint16_t numbers[kNumbersPerRecord];
  std::memcpy(numbers, record + kNumbersOffset, sizeof(numbers));
  for (size_t i = 0; i < kNumbersPerRecord; ++i) {
    const bool isUnset = numbers[i] == kUnsetIndex;
    if (!written[i] && !isUnset) return Refuse("names a buffer by itself");
  }
  return true;
}

}  // namespace

// Returns whether the DSP may run the command records in `code`: they must be whole, and refer only
// to buffers of `result`. Those of a damaged file could lead the DSP to other memory.
bool CheckCommands(const dla::CompiledResult& result, const dla::CodeInfo& code,
                   dla::HostAddressFunction hostAddress, BufferNumberFunction getBufferNumber) {
  const dla::BufferRecord& buffer = result.mMemoryMap.GetBufferOfObject(code.mCodeObjId);
  const uint64_t recordCount = buffer.targetSize / sizeof(CommandRecord);
  const bool hasWholeRecords = buffer.targetSize % sizeof(CommandRecord) == 0;
  if (recordCount == 0 || !hasWholeRecords) return Refuse(kWrongSize);

  // The records name buffers by numbers, which the runtime writes into them before a run. Check the
  // bindings in `code`, which tell where to write these numbers, and for which buffers.
  std::vector<WrittenNumbers> written(recordCount);
  if (!CheckBindings(code, result.mMemoryMap, getBufferNumber, written)) return false;

  // Where the runtime writes no buffer number, the records mustn't have one either.
  const uint8_t* records = hostAddress(buffer.handle);
  for (uint64_t i = 0; i < recordCount; ++i) {
    if (!CheckRecord(records + i * sizeof(CommandRecord), written[i])) return false;
  }
  return true;
}

}  // namespace quiren::platforms::vpu
