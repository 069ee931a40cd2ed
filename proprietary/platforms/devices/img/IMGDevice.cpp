#include "proprietary/platforms/devices/img/IMGDevice.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "common/Profiler.h"
#include "proprietary/platforms/devices/img/LoadedNetwork.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/LoadedSections.h"
#include "runtime/HostDeviceMemoryManager.h"

namespace quiren::platforms::img {
namespace {

using quiren::img::Blob;
using quiren::img::BlobHeader;

// What this device keeps for each loaded result. PreprocessCompiledResult stores it in
// `mTargetData`, in place of the LoadedSections that the runtime has put there.
struct State : LoadedSections {
  std::unique_ptr<LoadedNetwork> network;  // null if the result can't run
};

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer({function, label, "IMG Device Status", /*per_inference=*/true});
}

// Returns the index of the record into which the runtime writes a tensor's address, as `binding`
// asks it to. Returns std::nullopt if `binding` names another place in the code, or asks for
// anything but the whole address. The caller must check that a record with this index exists.
std::optional<size_t> FindRecordIndex(const dla::Binding& binding) {
  // If the binding writes to a place before the address in the first record, this subtraction wraps
  // around, and `i` gets too large.
  const size_t i = (uint64_t{binding.mOffset} - quiren::img::GetAddressOffset(0)) /
                   sizeof(quiren::img::IoRecord);
  const dla::Binding expected(quiren::img::GetAddressOffset(i), binding.mObjId,
                              dla::Binding::k64Bits);
  const bool writesWholeAddress = binding.mOffset == expected.mOffset &&
                                  binding.mOffsetInObject == 0 &&
                                  binding.mAttrs.mValue == expected.mAttrs.mValue;
  return writesWholeAddress ? std::optional(i) : std::nullopt;
}

// Returns the records of all outputs, and then those of all inputs, which follow them in the code.
std::span<const quiren::img::IoRecord> GetRecords(const Blob& blob) {
  return {blob.outputs.data(), blob.outputs.size() + blob.inputs.size()};
}

// Logs the sizes and addresses with which a network runs. These messages only trace the run, but
// their texts and their level must not change.
void LogBuffers(const Blob& blob) {
  // The "ioInfo" is all that comes before the binary's size: a header, and a record for each input
  // and output.
  const uint64_t ioInfoSize = quiren::img::GetRecordsEnd(blob.inputs.size() + blob.outputs.size());
  LogError("IMGDevice::Execute<131>Binary Size: {}, ioInfo Size: {}", blob.binary.size(),
           ioInfoSize);
  for (const auto& input : blob.inputs) {
    LogError("IMGDevice::Execute<141>input host address:(@{:#x})size:{}", input.address,
             input.size);
  }
  for (const auto& output : blob.outputs) {
    LogError("IMGDevice::Execute<152>output host address:(@{:#x})size:{}", output.address,
             output.size);
  }
}

// Returns whether the runtime will write the address in each of the `recordCount` records exactly
// once, and nothing else. Each binding makes it write the address of one tensor.
bool AreAllAddressesWritten(size_t recordCount, std::span<const dla::Binding> bindings) {
  std::vector<bool> isWritten(recordCount);
  for (const dla::Binding& binding : bindings) {
    const std::optional<size_t> index = FindRecordIndex(binding);
    if (!index || *index >= recordCount || isWritten[*index]) return false;
    isWritten[*index] = true;
  }
  return std::ranges::count(isWritten, false) == 0;
}

// Returns whether the GPU will only access buffers of the result. Code from a damaged file could
// make it access other memory. The code, `blob`, has a record for each output and input, with the
// address and the size of the memory that the GPU uses for it.
bool CheckRecords(const Blob& blob, const dla::CompiledResult& result) {
  if (result.mCodeInfoTable.size() != 1) return false;
  // Each binding makes the runtime write the address of one tensor into a record.
  const std::vector<dla::Binding>& bindings = result.mCodeInfoTable.front().mBindings.mBindings;
  const std::span<const quiren::img::IoRecord> records = GetRecords(blob);
  if (!AreAllAddressesWritten(records.size(), bindings)) return false;

  // The buffer of each tensor must be at least as large as the tensor's record says.
  for (const dla::Binding& binding : bindings) {
    const size_t index = *FindRecordIndex(binding);
    const bool isOutput = index < blob.outputs.size();  // the records of outputs come first
    const bool isAccessAllowed =
        result.mMemoryMap.FindOperand(binding.mObjId, records[index].size, isOutput) != nullptr;
    if (!isAccessAllowed) return false;
  }
  return true;
}

}  // namespace

IMGDevice::IMGDevice(const RuntimeSettings* settings)
    : Device(settings,
             std::make_unique<HostBufferMemoryManager>(settings, "IMGDeviceMemoryManager")) {}

// Returns std::nullopt if this device knows the format of the result's code, or the reason why not.
// The code begins with the version of its format.
std::optional<std::string> IMGDevice::CheckCompatibility(const dla::CompiledResult& result) {
  if (result.mCodeInfoTable.empty()) return "current IMG dla file size invalid, may be damaged";
  const auto code = result.mStaticData.find(result.GetCodeObjectId(0));
  // A result that was compiled just now can lack stored code, and needs no check then.
  if (code == result.mStaticData.end()) return {};
  uint64_t version;
  if (code->second.size() < sizeof(version)) {
    return "current IMG dla file size invalid, may be damaged";
  }
  std::memcpy(&version, code->second.data(), sizeof(version));
  if (version == BlobHeader::kVersion) return {};
  return fmt::format(
      "current IMG dla version: {} is not compatible with current quiren IMG version, please "
      "upgrade quiren IMG version to {}",
      version, BlobHeader::kVersion);
}

// Loads the network in the result's code into the library of the GPU's vendor, so that it can run
// in each inference.
bool IMGDevice::PreprocessCompiledResult(dla::CompiledResult& result) {
  auto state = std::make_unique<State>();
  const std::optional<Blob> blob = Blob::Read(GetCode(result));
  if (blob && CheckRecords(*blob, result)) {
    state->network = LoadedNetwork::Load(*blob);
  } else {
    LogError("IMG: the code of a result is damaged");
  }
  const bool isReady = state->network != nullptr;
  result.mTargetData = std::move(state);
  return isReady;
}

// Runs a compiled result on the GPU.
bool IMGDevice::Execute(dla::CompiledResult& result, const ExecutionOptions&, SubgraphQoSInfo*) {
  const auto timer = StartTimer("GpuExecute", "Execute On Device");
  LoadedNetwork* network = static_cast<State&>(*result.mTargetData).network.get();
  const std::optional<Blob> blob = Blob::Read(GetCode(result));
  if (!network || !blob) {
    LogError("IMG: there is no network to run");
    return false;
  }
  LogBuffers(*blob);
  return network->Run(*blob);
}

util::ScopedTimer IMGDevice::TimeCopy(bool isInput) const {
  return isInput ? StartTimer("PreprocessInput", "Input Preprocess")
                 : StartTimer("PostprocessoOutput", "Output Preprocess");
}

}  // namespace quiren::platforms::img
