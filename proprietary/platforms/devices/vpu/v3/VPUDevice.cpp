#include "proprietary/platforms/devices/vpu/v3/VPUDevice.h"

#include <cstring>

#include "common/Log.h"
#include "common/Profiler.h"

namespace quiren::platforms::vpu::V3_0 {
namespace {

// Returns a list of the result's buffers for the driver library. Command records refer to a buffer
// by its position in this list. They contain the buffer's handle, so each buffer is at the position
// of its handle.
std::vector<xrp::BufferDesc> DescribeBuffers(const dla::MemoryMap& map, MemoryManager& manager) {
  std::vector<xrp::BufferDesc> buffers;
  for (const dla::BufferRecord& buffer : map.mBufferMap) {
    if (buffer.handle >= buffers.size()) buffers.resize(buffer.handle + 1);
    buffers[buffer.handle] = {.id = buffer.handle,
                              .size = static_cast<uint32_t>(buffer.targetSize),
                              .deviceAddress = manager.GetDeviceAddress(buffer.handle)};
  }
  return buffers;
}

// Allocates the output buffer of a command, where the DSP writes how the command has ended. Returns
// nullptr and logs an error if that fails.
XrpMemory AllocateOutput(const XrpDevice& device, uint64_t command, uint32_t size) {
  constexpr uint64_t kNoBuffer = ~uint64_t{0};  // in the log: the output is no buffer of the result
  XrpMemory output = device.Allocate(size, kNoBuffer);
  if (!output || !output->hostAddress || output->size < size) {
    LogError("Failed to allocate the output buffer of command {}", command);
    return nullptr;
  }
  std::memset(output->hostAddress, 0, size);
  const xrp::Outcome unknown;  // stands for a command that hasn't ended successfully
  std::memcpy(output->hostAddress, &unknown, sizeof(unknown));
  return output;
}

}  // namespace

VPUDevice::VPUDevice(const RuntimeSettings* settings, const XrpLibrary& library,
                     std::shared_ptr<kolvex::KolvexSession> session, LayerPatcher patcher)
    : VPUDeviceBase(settings,
                    std::make_unique<VPUMemoryManager>(
                        settings, std::make_unique<XrpDevice>(library, std::move(session))),
                    {"PreprocessInput", "PostprocessOutput", "Output Postprocess"},
                    std::move(patcher)) {}

const XrpDevice& VPUDevice::GetXrpDevice() const { return GetManager().GetXrpDevice(); }

VPUMemoryManager& VPUDevice::GetManager() const {
  return static_cast<VPUMemoryManager&>(GetMemoryManager());
}

bool VPUDevice::CheckLibrary(const quiren::vpu::VPUCompiledOptions* options,
                             const quiren::vpu::VPUOpInfo* operations) {
  const auto ask = [this](std::string_view, std::span<quiren::vpu::CommandRecord> records,
                          std::span<uint8_t> answer) {
    return GetXrpDevice().Ask(records, answer);
  };
  return CheckVpuLibrary(
      options, operations,
      {"../proprietary/platforms/devices/vpu/linux/3.x/XrpDevice", " xrp status = success", ask});
}

// Returns how many bytes the DSP writes at the end of a command. If operations are profiled, these
// include the cycles of each operation.
static uint32_t GetOutputSize(uint32_t codeSize) {
  const uint32_t operations = codeSize / sizeof(quiren::vpu::CommandRecord);
  return sizeof(xrp::Outcome) + (IsPerOpProfileEnabled() ? operations * sizeof(uint32_t) : 0);
}

// Makes the driver library prepare a command that runs the code of `result`, on one or two cores.
// The command needs an output buffer, where the DSP writes how it has ended.
bool VPUDevice::PrepareCommand(const dla::CompiledResult& result) {
  const uint64_t command = GetCommandId(result);
  const dla::BufferRecord& code = result.GetCodeBuffer(0);
  const auto codeSize = static_cast<uint32_t>(code.targetSize);
  const uint32_t outputSize = GetOutputSize(codeSize);
  XrpMemory output = AllocateOutput(GetXrpDevice(), command, outputSize);
  if (!output) return false;

  const bool isPrepared = GetXrpDevice().PrepareCommand(
      command, {.id = GetManager().GetLibraryId(code.handle), .size = codeSize},
      {.id = output->id, .size = outputSize}, DescribeBuffers(result.mMemoryMap, GetManager()));
  outputs_[command] = std::move(output);  // frees that of an earlier command with this number
  if (!isPrepared) return false;

  // The result has code for each core that it uses.
  const size_t cores = result.mCodeInfoTable.size();
  if (cores == 1) return true;
  if (cores > 2) {
    LogError("Invalid numReqs = {}", cores);
    return false;
  }
  return GetXrpDevice().HintMultiCore(command);
}

// Runs the command that PrepareCommand has prepared. Returns false and logs an error if either the
// driver library or the DSP itself reports that it has failed.
bool VPUDevice::RunCommand(const dla::CompiledResult& result, xrp::RunInfo& run) {
  const uint64_t command = GetCommandId(result);
  uint32_t deviceStatus = kFunctionMissing;  // logged if the DSP's own status can't be read
  xrp::Status status = GetXrpDevice().Call<&XrpLibrary::XRP_RunCommand>(command, &run);
  if (status == 0) {
    status = GetXrpDevice().Call<&XrpLibrary::XRP_GetDeviceStatus>(command, &deviceStatus);
  }
  if (status == 0 && deviceStatus == 0) return true;
  LogError("Command run failed!! Result = {}, status {}, device error {}", deviceStatus,
           DescribeStatus(status), DescribeDeviceError(deviceStatus));
  return false;
}

std::span<const uint8_t> VPUDevice::GetStatus(const dla::CompiledResult& result) const {
  const XrpMemory& output = outputs_.at(GetCommandId(result));
  return {static_cast<const uint8_t*>(output->hostAddress), output->size};
}

// Returns the requests, one for each core, that make the DSP run the result's command. Kolvex's
// kernel driver gets them if it runs the VPU together with other accelerators. Returns nothing and
// logs an error if the driver library doesn't have a request for each core.
std::vector<std::span<const uint8_t>> VPUDevice::GetPreparedRequests(
    const dla::CompiledResult& result) {
  std::vector<xrp::PreparedRequest> requests(result.mCodeInfoTable.size());
  if (GetXrpDevice().Call<&XrpLibrary::XRP_GetPreparedRequests>(
          GetCommandId(result), requests.data(), static_cast<uint32_t>(requests.size())) != 0) {
    LogError("GetPreparedRequests fail");
    return {};
  }

  // The library numbers the requests. A wrong number means that it has fewer than there are cores.
  std::vector<std::span<const uint8_t>> spans;
  for (const xrp::PreparedRequest& request : requests) {
    if (request.index != spans.size()) {
      LogError("Invalid VpuRequest[{}] with index = {}", spans.size(), request.index);
      LogError("Requests number {} is not equal to SubCmd size {}", spans.size(), requests.size());
      return {};
    }
    spans.emplace_back(static_cast<const uint8_t*>(request.data), request.size);
  }
  return spans;
}

}  // namespace quiren::platforms::vpu::V3_0
