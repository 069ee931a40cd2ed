#include "proprietary/platforms/devices/vpu/v3/XrpDevice.h"

#include <cstring>

#include "common/DynamicLibrary.h"
#include "common/Log.h"
#include "common/Profiler.h"

namespace quiren::platforms::vpu::V3_0 {

// Gets the addresses of the driver library's functions. Logs an error for each function that is
// missing, also for those that are never called.
static void LookUpFunctions(const util::DynamicLibrary& library, XrpLibrary& functions) {
  // XrpEntryPoints.def lists the functions. For example, CALLED(XRP_Create, ...) sets the member
  // `functions.XRP_Create`. A function that is listed as UNUSED has no member. It is only looked up
  // to log an error if it is missing.
#define CALLED(name, ...)   \
  functions.name.function = \
      reinterpret_cast<decltype(functions.name.function)>(library.GetRequiredSymbol(#name));
#define UNUSED(name) library.GetRequiredSymbol(#name);
#include "quiren/proprietary/vpu/XrpEntryPoints.def"
}

// Loads the driver library of the VPU, and looks up its functions. Those that the library lacks
// stay nullptr, and so do all of them if there is no library.
XrpLibrary::XrpLibrary() {
  constexpr char kName[] = "libvelnoraxrp_v2.vyk.so";
  const util::DynamicLibrary library(kName);  // its destructor doesn't unload the library
  if (library) {
    LookUpFunctions(library, *this);
  } else {
    LogError("{} does not exist", kName);
  }
}

void FreeXrpMemory::operator()(xrp::BufferDesc* memory) const {
  const std::unique_ptr<xrp::BufferDesc> owner(memory);
  const xrp::BufferDesc freed = {.kind = memory->kind, .id = memory->id, .size = memory->size};
  if (device->Call<&XrpLibrary::XRP_FreeBuffer>(&freed) == 0) return;
  LogWarning("Failed to free vpu xrp buffer[{}], xrp kind = {}, xrp ID = {}, size = {}", handle,
             freed.kind, freed.id, freed.size);
}

// Opens an instance of the driver library, which allocates its memory in a session with Kolvex's
// kernel driver. If that fails, `instance_` stays 0, and all later calls fail.
XrpDevice::XrpDevice(const XrpLibrary& library, std::shared_ptr<kolvex::KolvexSession> session)
    : session_(std::move(session)), library_(library) {
  if (!library_.XRP_Create.function) return;  // XrpLibrary has logged that
  const xrp::CreateConfig config = {.profilesOperations = IsPerOpProfileEnabled(),
                                    .kolvexSession = session_->GetHandle()};
  const xrp::Status status = library_.XRP_Create(&config, &instance_);
  if (status == 0) return;
  LogError("Failed to create xrp device, status {}", DescribeStatus(status));
  instance_ = 0;
}

XrpDevice::~XrpDevice() {
  if (instance_ == 0) return;
  const xrp::Status status = library_.XRP_Release(&instance_);
  if (status != 0) LogWarning("Failed to release xrp device, status {}", DescribeStatus(status));
}

XrpMemory XrpDevice::Allocate(uint32_t size, uint64_t handle) const {
  xrp::BufferDesc memory;
  if (Call<&XrpLibrary::XRP_AllocateBuffer>(size, &memory) != 0) return nullptr;
  return XrpMemory(new xrp::BufferDesc(memory), {this, handle});
}

// Makes the driver library prepare a command, so that it can run any number of times. `input` has
// its command records, which refer to the `buffers` by their positions. The DSP writes its status
// or its answer to `output`.
bool XrpDevice::PrepareCommand(uint64_t command, const xrp::BufferDesc& input,
                               const xrp::BufferDesc& output,
                               std::span<const xrp::BufferDesc> buffers) const {
  xrp::Status status = Call<&XrpLibrary::XRP_CreateCommand>(command);
  if (status == 0) status = Call<&XrpLibrary::XRP_UseInputBuffer>(command, &input);
  if (status == 0) status = Call<&XrpLibrary::XRP_UseOutputBuffer>(command, &output);
  if (status == 0) {
    status = Call<&XrpLibrary::XRP_FinalizeCommand>(
        command, buffers.empty() ? nullptr : buffers.data(), static_cast<uint32_t>(buffers.size()));
  }
  if (status == 0) return true;
  LogError("XrpDevice::PrepareCommand failed, status {}", DescribeStatus(status));
  return false;
}

bool XrpDevice::HintMultiCore(uint64_t command) const {
  constexpr uint32_t kCores = 2;
  if (Call<&XrpLibrary::XRP_HintMultiCoreInference>(command, kCores) == 0) return true;
  LogError("XrpDevice::HintMultiCore failed.");
  return false;
}

// Runs `records` as a command by which the DSP tells what its library of operations can do. The DSP
// writes to `answer`. If a record asks for the version of an operation, the DSP writes the version
// into that record.
bool XrpDevice::Ask(std::span<quiren::vpu::CommandRecord> records,
                    std::span<uint8_t> answer) const {
  constexpr uint64_t kCommand = 0;  // a number that no result's command has
  const XrpMemory input = Allocate(records.size_bytes(), 0);
  const XrpMemory output = Allocate(answer.size(), 0);
  if (!input || !output || !input->hostAddress || !output->hostAddress) return false;
  std::memcpy(input->hostAddress, records.data(), records.size_bytes());

  // A command that asks the DSP a question always runs with these values. The speed that the
  // application has asked for is only for inferences.
  xrp::RunInfo run = {.boost = 0, .level = 0, .boostHint = 1};
  if (!PrepareCommand(kCommand, *input, *output, {}) ||
      Call<&XrpLibrary::XRP_RunCommand>(kCommand, &run) != 0) {
    return false;
  }

  // The DSP has written to the output buffer, and can also have changed the records.
  std::memcpy(records.data(), input->hostAddress, records.size_bytes());
  std::memcpy(answer.data(), output->hostAddress, answer.size());
  return true;
}

}  // namespace quiren::platforms::vpu::V3_0
