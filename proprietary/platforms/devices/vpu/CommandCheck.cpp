#include "proprietary/platforms/devices/vpu/CommandCheck.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/Log.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::platforms::vpu {

using namespace quiren::vpu;

namespace {

// Command records refer to buffers by 16-bit numbers. These numbers lie at the end of each record:
// first those of the command's inputs, then those of its outputs.
constexpr size_t kInputsOffset = offsetof(CommandRecord, inputIndexes);
constexpr size_t kOutputsOffset = offsetof(CommandRecord, outputIndexes);
static_assert(kOutputsOffset + kSlots * sizeof(uint16_t) == sizeof(CommandRecord));

constexpr char kWrongSize[] = "isn't a record of 456 bytes";  // in the log
static_assert(sizeof(CommandRecord) == 456);

// Returns whether the sizes in the record's header are those of a CommandRecord.
bool HasExpectedSizes(const CommandRecord& record) {
  return record.recordSize == sizeof(CommandRecord) && record.paramsAreaSize == kParameterBytes &&
         record.numInputSlots == kSlots && record.numOutputSlots == kSlots;
}

// Returns whether a binding writes a whole 16-bit number. Command records refer to each buffer by
// such a number.
bool WritesBufferNumber(const dla::Binding& binding) {
  return binding.mAttrs.SizeCode() == dla::Binding::k16Bits && !binding.mAttrs.IsBitField() &&
         binding.mOffsetInObject == 0;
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

// A binding tells the runtime to write the number of a tensor's buffer into a command record before
// a run. Returns whether it writes to a place for such a number, and whether the command may use
// that buffer.
bool CheckBinding(const dla::Binding& binding, uint64_t codeSize, const dla::MemoryMap& map,
                  BufferNumberFunction getBufferNumber) {
  const size_t offsetInRecord = binding.mOffset % sizeof(CommandRecord);
  const bool isAtNumber = binding.mOffset < codeSize && offsetInRecord >= kInputsOffset &&
                          offsetInRecord % sizeof(uint16_t) == 0;
  if (!isAtNumber || !WritesBufferNumber(binding)) {
    return Refuse("has a relocation at a wrong place");
  }
  const bool isOutput = offsetInRecord >= kOutputsOffset;
  if (!CanUseBuffer(map, binding.mObjId, isOutput, getBufferNumber)) {
    return Refuse("names a buffer that it can't");
  }
  return true;
}

// Returns whether a command record has the right format, and names no buffers.
bool CheckRecord(const CommandRecord& record) {
  if (!HasExpectedSizes(record)) return Refuse(kWrongSize);
  const auto isUnset = [](uint16_t number) { return number == kUnsetIndex; };
  const bool namesNoBuffers = std::ranges::all_of(record.inputIndexes, isUnset) &&
                              std::ranges::all_of(record.outputIndexes, isUnset);
  return namesNoBuffers || Refuse("names a buffer by itself");
}

}  // namespace

// Returns whether the DSP may run the command records in `code`: they must be whole, and refer only
// to buffers of `result`. Those of a damaged file could lead the DSP to other memory.
bool CheckCommands(const dla::CompiledResult& result, const dla::CodeInfo& code,
                   dla::HostAddressFunction hostAddress, BufferNumberFunction getBufferNumber) {
  const dla::BufferRecord& buffer = result.mMemoryMap.GetBufferOfObject(code.mCodeObjId);
  const uint64_t size = buffer.targetSize;
  if (size == 0 || size % sizeof(CommandRecord) != 0) return Refuse(kWrongSize);

  // Each binding names a place in the records where the runtime writes the number of a buffer
  // before a run. Check the bindings, and write kUnsetIndex to these places in a copy of the
  // records.
  std::vector<CommandRecord> records(size / sizeof(CommandRecord));
  auto* const copy = reinterpret_cast<uint8_t*>(records.data());
  std::memcpy(copy, hostAddress(buffer.handle), size);
  for (const dla::Binding& binding : code.mBindings.mBindings) {
    if (!CheckBinding(binding, size, result.mMemoryMap, getBufferNumber)) return false;
    binding.Apply(copy, /*address=*/kUnsetIndex);
  }

  // All places for buffer numbers in `records` should contain kUnsetIndex now. CheckRecord refuses
  // a record with any other number there, because nothing has checked whether the command may use
  // that buffer.
  return std::ranges::all_of(records, CheckRecord);
}

}  // namespace quiren::platforms::vpu
