#include "proprietary/platforms/devices/vpu/v2/VPUDevice.h"

#include <fmt/format.h>

#include <cstring>

#include "common/Log.h"
#include "proprietary/platforms/devices/vpu/XrpStatus.h"

namespace quiren::platforms::vpu::V2_0 {

// CheckStatus logs an error together with the name of a source file. For errors in VPUDevice.cpp,
// the log has this name, although there is no such file.
constexpr char kFileInLog[] = "VPUAllocator";

VPUDevice::VPUDevice(const RuntimeSettings* settings, XrpInstance instance, LayerPatcher patcher)
    : VPUDeviceBase(settings, std::make_unique<VPUMemoryManager>(settings, std::move(instance)),
                    {"PreprocessInputImpl", "PostprocessOutputImpl", "Output Preprocess"},
                    std::move(patcher)) {}

VPUMemoryManager& VPUDevice::GetManager() const {
  return static_cast<VPUMemoryManager&>(GetMemoryManager());
}

// Finalizes and runs a command that asks the DSP about its library of operations, and waits for its
// end. The command must already have its buffers. `name` is for the log.
static bool RunAndWait(xrp::v2::Device& device, uint64_t command, std::string_view name) {
  // A command that asks the DSP a question always runs with these values. The speed that the
  // application has asked for is only for inferences.
  xrp::RunInfo run = {.boost = 0, .level = 0, .boostHint = 1};
  return CheckStatus(device.FinalizeCommand(command), kFileInLog,
                     fmt::format("Failed to finialized command for {}", name)) &&
         CheckStatus(device.RunCommand(command, &run), kFileInLog,
                     fmt::format("Failed to run command for {}", name));
}

// Asks the DSP what its library of operations can do, by a command that consists of `records`. The
// DSP writes to `answer`, and also into the records if they ask for the versions of operations.
// `name` is for the log.
bool VPUDevice::Ask(std::string_view name, std::span<quiren::vpu::CommandRecord> records,
                    std::span<uint8_t> answer) {
  constexpr uint64_t kCommand = 0;  // a number that no result's command has
  xrp::v2::Device* device = GetManager().GetInstance();
  if (!device) return false;
  const xrp::Status status = device->CreateCommand(kCommand);
  const std::string failure = fmt::format("Failed to create internal command for {}", name);
  if (!CheckStatus(status, kFileInLog, failure)) return false;

  // The command has a buffer for its records, and one for the answer.
  const xrp::v2::CommandBuffers buffers =
      device->GetCommandBuffers(records.size_bytes(), answer.size());
  void* const recordBuffer = buffers.parameters.hostAddress;
  const void* const answerBuffer = buffers.output.hostAddress;
  if (!recordBuffer || !answerBuffer) return false;

  std::memcpy(recordBuffer, records.data(), records.size_bytes());
  if (!RunAndWait(*device, kCommand, name)) return false;
  std::memcpy(records.data(), recordBuffer, records.size_bytes());
  std::memcpy(answer.data(), answerBuffer, answer.size());
  return true;
}

bool VPUDevice::CheckLibrary(const quiren::vpu::VPUCompiledOptions* options,
                             const quiren::vpu::VPUOpInfo* operations) {
  const auto ask = [this](std::string_view name, std::span<quiren::vpu::CommandRecord> records,
                          std::span<uint8_t> answer) { return Ask(name, records, answer); };
  return CheckVpuLibrary(
      options, operations,
      {"../proprietary/platforms/devices/vpu/linux/2.x/VPUAllocator", " xrpStatus = 0", ask});
}

// Makes the driver library prepare a command with this number. The command will run the code in a
// buffer, which the library knows by the number `codeBuffer`.
static bool PrepareCode(xrp::v2::Device& device, uint64_t command, uint64_t codeBuffer) {
  xrp::Status status = device.CreateCommand(command);
  if (status == 0) status = device.AttachCommandBuffer(command, codeBuffer);
  if (status == 0) status = device.FinalizeCommand(command);
  return status == 0;
}

// Returns whether RunCommand can run a command on this number of cores, and logs an error if not.
static bool CheckCoreCount(size_t cores) {
  if (cores == 1 || cores == 2) return true;
  LogError("VPUMemoryManager::SetDualVPUInfo with error numReqs = {}", cores);
  return false;
}

// Makes the driver library prepare a command that runs the code of `result`.
bool VPUDevice::PrepareCommand(const dla::CompiledResult& result) {
  const uint64_t codeBuffer = GetManager().GetLibraryId(result.GetCodeBuffer(0).handle);
  xrp::v2::Device* device = GetManager().GetInstance();
  if (!device || !PrepareCode(*device, GetCommandId(result), codeBuffer)) {
    LogError("VPUMemoryManager::PrepareCommands failed");  // the log's name for this function
    return false;
  }
  const size_t cores = result.mCodeInfoTable.size();  // the table has an entry for each core
  return CheckCoreCount(cores);
}

// Runs the command that PrepareCommand has prepared.
bool VPUDevice::RunCommand(const dla::CompiledResult& result, xrp::RunInfo& run) {
  const bool hasCodeForTwoCores = result.mCodeInfoTable.size() == 2;
  // Use a single core if the caller wants to save power.
  const bool savesPower = GetSettings().runtime->GetQoSInfo().Preference == kSavePower;
  run.multiCore = hasCodeForTwoCores && !savesPower;

  const uint64_t command = GetCommandId(result);
  xrp::v2::Device& device = *GetManager().GetInstance();
  const xrp::Status status = device.RunCommand(command, &run);
  const uint32_t code = device.GetCommandResult(command);
  if (status == 0 && code == 0) return true;
  LogError("Command run failed!! Result = {} xrpStatus = {}", code, status);
  LogError("Device Error: {}", DescribeDeviceError(code));
  return false;
}

std::vector<std::span<const uint8_t>> VPUDevice::GetPreparedRequests(
    const dla::CompiledResult& result) {
  const uint64_t command = GetCommandId(result);
  xrp::v2::Device& device = *GetManager().GetInstance();
  std::vector<std::span<const uint8_t>> requests;
  for (uint32_t i = 0; i < device.GetPreparedRequestCount(command); ++i) {
    const xrp::PreparedRequest request = device.GetPreparedRequest(command, i);
    requests.emplace_back(static_cast<const uint8_t*>(request.data), request.size);
  }
  return requests;
}

}  // namespace quiren::platforms::vpu::V2_0
