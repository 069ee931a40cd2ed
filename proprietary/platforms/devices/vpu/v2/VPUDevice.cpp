#include "proprietary/platforms/devices/vpu/v2/VPUDevice.h"

#include <fmt/format.h>

#include <cstring>

#include "common/Log.h"
#include "proprietary/platforms/devices/vpu/XrpStatus.h"

namespace quiren::platforms::vpu::V2_0 {

constexpr char kQuestionSource[] = "VPUAllocator";  // in the log, for commands that ask the DSP

VPUDevice::VPUDevice(const RuntimeSettings* settings, XrpInstance instance, LayerPatcher patcher)
    : VPUDeviceBase(settings, std::make_unique<VPUMemoryManager>(settings, std::move(instance)),
                    {"PreprocessInputImpl", "PostprocessOutputImpl", "Output Preprocess"},
                    std::move(patcher)) {}

VPUMemoryManager& VPUDevice::GetManager() const {
  return static_cast<VPUMemoryManager&>(GetMemoryManager());
}

// Runs a command that asks the DSP about its library of operations, and waits for its end. The
// command must already have its buffers. `name` is for the log.
static bool RunAndWait(xrp::v2::Device& device, uint64_t command, std::string_view name) {
  // A command that asks the DSP a question always runs with these values. The speed that the
  // application has asked for is only for inferences.
  xrp::RunInfo run = {.boost = 0, .level = 0, .boostHint = 1};
  return CheckStatus(device.FinalizeCommand(command), kQuestionSource,
                     fmt::format("Failed to finialized command for {}", name)) &&
         CheckStatus(device.RunCommand(command, &run), kQuestionSource,
                     fmt::format("Failed to run command for {}", name));
}

// Runs `records` as a command by which the DSP tells what its library of operations can do. The DSP
// writes its answer to `answer`, or into the records. `name` is for the log.
bool VPUDevice::Ask(std::string_view name, std::span<quiren::vpu::CommandRecord> records,
                    std::span<uint8_t> answer) {
  constexpr uint64_t kCommand = 0;  // a number that no result's command has
  xrp::v2::Device* device = GetManager().GetInstance();
  if (!device || !CheckStatus(device->CreateCommand(kCommand), kQuestionSource,
                              fmt::format("Failed to create internal command for {}", name))) {
    return false;
  }

  const xrp::v2::CommandBuffers buffers =
      device->GetCommandBuffers(records.size_bytes(), answer.size());
  if (!buffers.parameters.hostAddress || !buffers.output.hostAddress) return false;
  std::memcpy(buffers.parameters.hostAddress, records.data(), records.size_bytes());
  if (!RunAndWait(*device, kCommand, name)) return false;

  // The DSP has written its answer to one of these two buffers.
  std::memcpy(records.data(), buffers.parameters.hostAddress, records.size_bytes());
  std::memcpy(answer.data(), buffers.output.hostAddress, answer.size());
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

// Makes the driver library prepare a command with this number. It runs the code in a buffer, which
// the library knows by the number `codeBuffer`.
static bool PrepareCode(xrp::v2::Device& device, uint64_t command, uint64_t codeBuffer) {
  xrp::Status status = device.CreateCommand(command);
  if (status == 0) status = device.AttachCommandBuffer(command, codeBuffer);
  if (status == 0) status = device.FinalizeCommand(command);
  return status == 0;
}

// Makes the driver library prepare a command that runs the code of `result`.
bool VPUDevice::PrepareCommand(const dla::CompiledResult& result) {
  const uint64_t codeBuffer = GetManager().GetLibraryId(result.GetCodeBuffer(0).handle);
  xrp::v2::Device* device = GetManager().GetInstance();
  if (!device || !PrepareCode(*device, GetCommandId(result), codeBuffer)) {
    LogError("VPUMemoryManager::PrepareCommands failed");
    return false;
  }

  // RunCommand can run the command on one or two cores, but not on more.
  const size_t cores = result.mCodeInfoTable.size();  // there is code for each core
  if (cores == 1 || cores == 2) return true;
  LogError("VPUMemoryManager::SetDualVPUInfo with error numReqs = {}", cores);
  return false;
}

// Returns whether the caller's preference is QUIREN_PREFER_FAST_SINGLE_ANSWER. Version 2 of the VPU
// then uses a single core.
static bool PrefersSingleCore(const RuntimeSettings& settings) {
  constexpr uint8_t kFastSingleAnswer = 1;
  return settings.runtime->GetQoSInfo().Preference == kFastSingleAnswer;
}

// Runs the command that PrepareCommand has prepared.
bool VPUDevice::RunCommand(const dla::CompiledResult& result, xrp::RunInfo& run) {
  const bool hasCodeForTwoCores = result.mCodeInfoTable.size() == 2;
  run.multiCore = hasCodeForTwoCores && !PrefersSingleCore(GetSettings());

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
