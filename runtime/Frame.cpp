#include "runtime/Frame.h"

#include <algorithm>
#include <limits>

#include "common/Log.h"
#include "qir/serialization/CompiledResult.h"

namespace quiren {

namespace {

// Returns how many bytes a tensor of this type takes. If an extent isn't known yet, or the size
// doesn't fit into 64 bits, returns the highest number there is, so that no memory counts as large
// enough.
uint64_t GetByteSize(const qir::BasicShape& type) {
  return type.GetByteSize64().value_or(std::numeric_limits<uint64_t>::max());
}

}  // namespace

bool IOBinding::IsRaw() const { return qir::BaseType(graphType.type) == qir::DataType::Raw; }

uint64_t IOBinding::GetSize() const {
  if (IsDynamic()) {
    const auto& dims = device->GetObjectRuntimeDims(*buffer.compiledResult, buffer.objId);
    return GetByteSize({graphType.type, dims});
  }
  return IsRaw() ? buffer.size : GetByteSize(graphType);
}

uint64_t IOBinding::GetPaddedSize() const {
  const dla::MemoryObject& object = buffer.compiledResult->mMemoryMap.GetObject(buffer.objId);
  return std::max(object.GetPaddedSize(), GetSize());
}

uint64_t IOBinding::GetInputSize(const RuntimeSettings& settings) const {
  if (IsRaw()) return std::min(callerLength, buffer.size);
  return settings.suppressInputConversion ? GetPaddedSize() : GetSize();
}

bool IOBinding::HasWholeInput(const RuntimeSettings& settings) const {
  const uint64_t size = GetInputSize(settings);
  if (size <= callerLength) return true;
  LogError("Input #{} of {} bytes was given {}", index, size, callerLength);
  return false;
}

bool IOBinding::CopyInputToDevice(const RuntimeSettings& settings) const {
  if (!HasWholeInput(settings)) return false;
  const uint64_t size = GetInputSize(settings);
  return settings.suppressInputConversion ? device->CopyToDevice(buffer, callerAddress, size)
                                          : device->PreprocessInput(buffer, callerAddress, size);
}

bool IOBinding::HasRoomForOutput() const {
  const uint64_t size = GetSize();
  if (size <= callerLength) return true;
  LogError("Output #{} of {} bytes was given {}", index, size, callerLength);
  return false;
}

bool IOBinding::FetchOutput(const RuntimeSettings& settings) const {
  // Without conversion, the caller gets the output as the device has it, with padding, or as much
  // of that as fits into his memory.
  return settings.suppressOutputConversion
             ? device->CopyFromDevice(callerAddress, std::min(callerLength, GetPaddedSize()),
                                      buffer)
             : device->PostprocessOutput(callerAddress, GetSize(), buffer);
}

}  // namespace quiren
