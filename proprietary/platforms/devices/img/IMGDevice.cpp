#include "proprietary/platforms/devices/img/IMGDevice.h"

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

// What this device keeps for each loaded result. It takes the place of the result's sections.
struct State : LoadedSections {
  std::unique_ptr<LoadedNetwork> network;  // null if the result can't run
};

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer({function, label, "IMG Device Status", /*per_inference=*/true});
}

// Returns whether the GPU will only read and write tensors of the result. The code, `blob`, has a
// record with the address and size of each output and input. Each address must be written by
// exactly one binding, a place where the runtime writes the address of a tensor, and the tensor
// must be large enough. The result can come from a damaged file.
bool CheckRecords(const Blob& blob, const dla::CompiledResult& result) {
  // A second code object could have bindings that overwrite the addresses checked here.
  if (result.mCodeInfoTable.size() != 1) return false;
  const auto& bindings = result.mCodeInfoTable.front().mBindings.mBindings;
  const std::span records(blob.outputs.data(), blob.outputs.size() + blob.inputs.size());
  std::vector<bool> isBound(records.size());
  for (const dla::Binding& binding : bindings) {
    // The record that the binding writes to. An offset before the first record wraps around, and is
    // too large then.
    const size_t i = (uint64_t{binding.mOffset} - quiren::img::GetAddressOffset(0)) /
                     sizeof(quiren::img::IoRecord);
    if (i >= records.size() || isBound[i]) return false;
    const dla::Binding expected(quiren::img::GetAddressOffset(i), binding.mObjId,
                                dla::Binding::k64Bits);
    const bool writesWholeAddress = binding.mOffset == expected.mOffset &&
                                    binding.mOffsetInObject == 0 &&
                                    binding.mAttrs.mValue == expected.mAttrs.mValue;
    if (!writesWholeAddress) return false;

    const bool isOutput = i < blob.outputs.size();
    if (!result.mMemoryMap.FindOperand(binding.mObjId, records[i].size, isOutput)) return false;
    isBound[i] = true;
  }
  return bindings.size() == records.size();
}

}  // namespace

IMGDevice::IMGDevice(const RuntimeSettings* settings)
    : Device(settings,
             std::make_unique<HostBufferMemoryManager>(settings, "IMGDeviceMemoryManager")) {}

// Returns std::nullopt if this device can run the result, or the reason why not. The code of a
// result begins with the version of its format.
std::optional<std::string> IMGDevice::CheckCompatibility(const dla::CompiledResult& result) {
  if (result.mCodeInfoTable.empty()) return "current IMG dla file size invalid, may be damaged";
  const auto code = result.mStaticData.find(result.GetCodeObjectId(0));
  // A result that was compiled just now has no stored code, and needs no check.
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

// Runs a compiled result on the GPU. The messages with sizes and addresses aren't errors, but are
// logged as such.
bool IMGDevice::Execute(dla::CompiledResult& result, const ExecutionOptions&, SubgraphQoSInfo*) {
  const auto timer = StartTimer("GpuExecute", "Execute On Device");
  LoadedNetwork* network = static_cast<State&>(*result.mTargetData).network.get();
  const std::optional<Blob> blob = Blob::Read(GetCode(result));
  if (!network || !blob) {
    LogError("IMG: there is no network to run");
    return false;
  }
  LogError("IMGDevice::Execute<131>Binary Size: {}, ioInfo Size: {}", blob->binary.size(),
           quiren::img::GetRecordsEnd(blob->inputs.size() + blob->outputs.size()));
  for (const auto& input : blob->inputs) {
    LogError("IMGDevice::Execute<141>input host address:(@{:#x})size:{}", input.address,
             input.size);
  }
  for (const auto& output : blob->outputs) {
    LogError("IMGDevice::Execute<152>output host address:(@{:#x})size:{}", output.address,
             output.size);
  }
  return network->Run(*blob);
}

util::ScopedTimer IMGDevice::TimeCopy(bool isInput) const {
  return isInput ? StartTimer("PreprocessInput", "Input Preprocess")
                 : StartTimer("PostprocessoOutput", "Output Preprocess");
}

}  // namespace quiren::platforms::img
