#include "proprietary/platforms/devices/vpu/v3/VPUDevice.h"

#include <cstring>

#include "common/Log.h"
#include "common/Profiler.h"

namespace quiren::platforms::vpu::V3_0 {
namespace {

// Returns a list of the result's buffers for the driver library. Command records refer to a buffer
// by its handle, and the library uses the handle as an index in this list. So the buffer with the
// handle 3, for example, is `buffers[3]`.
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
  // This isn't a buffer of the memory manager, so it has no handle.
  XrpMemory output = device.Allocate(size, dla::kNoHandle);
  if (!output || !output->hostAddress || output->size < size) {
    LogError("Failed to allocate the output buffer of command {}", command);
    return nullptr;
  }
  std::memset(output->hostAddress, 0, size);

  // Before its first run, the command counts as failed.
  constexpr uint32_t kFailed = ~0u;
  const xrp::Outcome outcome = {.result = kFailed};
  std::memcpy(output->hostAddress, &outcome, sizeof(outcome));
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

// Returns how many bytes the output buffer of a command needs. If operations are profiled, these
// include the cycles of each operation.
static uint32_t GetOutputSize(uint32_t operations) {
  return sizeof(xrp::Outcome) + (IsPerOpProfileEnabled() ? operations * sizeof(uint32_t) : 0);
}

// Tells the driver library on how many cores a prepared command should run. Returns false and logs
// an error if that fails, or if there are more than two.
static bool SetCoreCount(const XrpDevice& device, uint64_t command, size_t cores) {
  if (cores == 1) return true;  // commands run on one core unless there is a hint
  if (cores > 2) {
    LogError("Invalid numReqs = {}", cores);
    return false;
  }
  return device.HintMultiCore(command);
}

// Makes the driver library prepare a command that runs the code of `result`, on one or two cores.
bool VPUDevice::PrepareCommand(const dla::CompiledResult& result) {
  const uint64_t command = GetCommandId(result);
  const dla::BufferRecord& code = result.GetCodeBuffer(0);  // all cores run the same code
  const auto codeSize = static_cast<uint32_t>(code.targetSize);

  // The DSP writes to an output buffer how the command has ended and, if operations are profiled,
  // how long each of them took.
  const uint32_t operations = codeSize / sizeof(quiren::vpu::CommandRecord);
  const uint32_t outputSize = GetOutputSize(operations);
  XrpMemory output = AllocateOutput(GetXrpDevice(), command, outputSize);
  if (!output) return false;

  const xrp::BufferDesc codeBuffer = {.id = GetManager().GetLibraryId(code.handle),
                                      .size = codeSize};
  const xrp::BufferDesc outputBuffer = {.id = output->id, .size = outputSize};
  const bool isPrepared = GetXrpDevice().PrepareCommand(
      command, codeBuffer, outputBuffer, DescribeBuffers(result.mMemoryMap, GetManager()));
  // Keep the output buffer even after a failure, because the library can already know it.
  outputs_[command] = std::move(output);

  const size_t cores = result.mCodeInfoTable.size();  // the table has an entry for each core
  return isPrepared && SetCoreCount(GetXrpDevice(), command, cores);
}

// Logs that a command has failed. `libraryStatus` is what the driver library has returned, and
// `dspError` is the DSP's error code, or kFunctionMissing if that isn't known.
static void LogFailedRun(xrp::Status libraryStatus, uint32_t dspError) {
  LogError("Command run failed!! Result = {}, status {}, device error {}", dspError,
           DescribeStatus(libraryStatus), DescribeDeviceError(dspError));
}

// Runs the command that PrepareCommand has prepared. Returns false and logs an error if the driver
// library or the DSP reports one.
bool VPUDevice::RunCommand(const dla::CompiledResult& result, xrp::RunInfo& run) {
  constexpr uint32_t kUnknownError = kFunctionMissing;  // logged if the DSP's error isn't known
  const uint64_t command = GetCommandId(result);
  const xrp::Status runStatus = GetXrpDevice().Call<&XrpLibrary::XRP_RunCommand>(command, &run);
  if (runStatus != 0) {
    LogFailedRun(runStatus, kUnknownError);
    return false;
  }

  // The DSP has run the command. Ask the library whether the DSP has reported an error.
  uint32_t dspError = kUnknownError;
  const xrp::Status askStatus =
      GetXrpDevice().Call<&XrpLibrary::XRP_GetDeviceStatus>(command, &dspError);
  if (askStatus == 0 && dspError == 0) return true;
  LogFailedRun(askStatus, dspError);
  return false;
}

std::span<const uint8_t> VPUDevice::GetStatus(const dla::CompiledResult& result) const {
  const XrpMemory& output = outputs_.at(GetCommandId(result));
  return {static_cast<const uint8_t*>(output->hostAddress), output->size};
}

// Returns the requests, one for each core, that make the DSP run the result's command. If Kolvex's
// kernel driver runs the result, it gets these requests. Returns nothing and logs an error if the
// VPU's driver library doesn't have a request for each core.
std::vector<std::span<const uint8_t>> VPUDevice::GetPreparedRequests(
    const dla::CompiledResult& result) {
  const auto cores = static_cast<uint32_t>(result.mCodeInfoTable.size());
  std::vector<xrp::PreparedRequest> requests(cores);
  const xrp::Status status = GetXrpDevice().Call<&XrpLibrary::XRP_GetPreparedRequests>(
      GetCommandId(result), requests.data(), cores);
  if (status != 0) {
    LogError("GetPreparedRequests fail");
    return {};
  }

  std::vector<std::span<const uint8_t>> spans;
  for (uint32_t core = 0; core < cores; ++core) {
    const xrp::PreparedRequest& request = requests[core];
    // The library sets `index` in each request that it has. If `request.index` is wrong, the
    // library has no request for this core.
    if (request.index != core) {
      LogError("Invalid VpuRequest[{}] with index = {}", core, request.index);
      LogError("Requests number {} is not equal to SubCmd size {}", core, cores);
      return {};
    }
    spans.emplace_back(static_cast<const uint8_t*>(request.data), request.size);
  }
  return spans;
}

}  // namespace quiren::platforms::vpu::V3_0
