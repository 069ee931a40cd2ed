#include "proprietary/platforms/devices/gpu/GPUDevice.h"

#include <chrono>

#include "common/Log.h"
#include "common/Profiler.h"
#include "common/UtilsLibrary.h"
#include "proprietary/platforms/devices/gpu/OperationProfile.h"
#include "qir/serialization/CompiledResult.h"
#include "quiren/proprietary/gpu/CommandBuffer.h"
#include "runtime/QoSInfo.h"

namespace quiren::platforms::gpu {
namespace {

using quiren::gpu::CommandBuffer;
using quiren::gpu::CommandHeader;
using quiren::gpu::VexlControl;
using quiren::gpu::VexlDirection;
using quiren::gpu::VexlHandle;
using quiren::gpu::VexlLibManager;
using quiren::gpu::VexlPhase;

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer(
      {function, label, "GPU Device Status (LEVEL 2)", /*per_inference=*/true});
}

// Asks the system to raise the GPU's clock, by as much as the boost value `value` says. If that
// fails, this only logs a warning.
void Boost(uint8_t value) {
  static const auto create =
      reinterpret_cast<uint32_t (*)()>(LoadHmpSymbol("HMPYolCreateInternal"));
  if (!create || create() == 0) return LogWarning("Unable dlopen libYol.so");
  static const auto boost = reinterpret_cast<uint32_t (*)(uint32_t, uint32_t)>(
      LoadHmpSymbol("HMPYolBoostGpuFreqInternal"));
  if (!boost || boost(value, 1) != 0) LogWarning("set BoostGpuFreq fail");
  static const auto destroy = reinterpret_cast<void (*)()>(LoadHmpSymbol("HMPYolDestroyInternal"));
  if (destroy) destroy();
}

// Makes the library prepare a program for its first run.
bool Initialize(VexlProgram* program) {
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  std::lock_guard lock(VexlLibManager::GetMutex());
  if (library.Vexl_Run(library.GetHandle(), VexlPhase::kInit, program) == 0) return true;
  LogWarning("Running Vexl INIT program is failed.");
  return false;
}

}  // namespace

GPUDevice::GPUDevice(const RuntimeSettings* settings, const ParsedOptions& options)
    : Device(settings, std::make_unique<GPUMemoryManager>(settings)),
      dumpDirectory_(options.Get<std::string>("vexl-dir")),
      clProfile_(options.Given("clprofile")),
      clFinish_(options.Given("clfinish")) {}

std::optional<std::string> GPUDevice::CheckCompatibility(const dla::CompiledResult& result) {
  // If the network was compiled just now, `mStaticData` can lack its code. The code needs no check
  // then: the GPU library that will run the commands has also recorded them.
  const auto code = result.mStaticData.find(result.GetCodeObjectId(0));
  if (code == result.mStaticData.end()) return std::nullopt;
  const std::optional<CommandBuffer> commands = CommandBuffer::Parse(code->second);
  if (!commands) return "damaged commands";
  const char* problem = FindIncompatibility(commands->stream);
  return problem ? std::optional<std::string>(problem) : std::nullopt;
}

// Loads the commands of a result into the library that replays them. If the result already has a
// program, it keeps that one. Returns nullptr if the library can't load the commands.
VexlProgram* GPUDevice::LoadProgram(const dla::CompiledResult& result,
                                    const CommandBuffer& commands) {
  CommandListProgram loaded = CommandListProgram::Load(commands.stream);
  if (!loaded.Get()) {
    LogWarning("Vexl program is NULL");
    return nullptr;
  }
  const uint64_t code = result.GetCodeBuffer(0).handle;
  return programs_.try_emplace(code, std::move(loaded)).first->second.Get();
}

void GPUDevice::ApplyDebugOptions(VexlProgram* program) const {
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  VexlHandle* handle = library.GetHandle();
  if (dumpDirectory_) {
    library.Vexl_TreeNodeDumpJsonFile(program, (*dumpDirectory_ + "/vexl_executor.json").c_str());
  }
  library.Vexl_SetControl(handle, VexlControl::kPerOpProfile, IsPerOpProfileEnabled());
  library.Vexl_SetControl(handle, VexlControl::kClProfile, clProfile_);
  library.Vexl_SetControl(handle, VexlControl::kClFinish, clFinish_);
}

// Sets the addresses of all inputs and outputs in the code, which follow its header, to 0.
static void ClearAddresses(std::span<uint8_t> code, const CommandBuffer& commands) {
  const size_t byteCount = commands.addresses.size();
  std::ranges::fill(code.subspan(sizeof(CommandHeader), byteCount), 0);
}

// Prepares the GPU commands of a result, so that they can run in each inference. They were recorded
// when the network was compiled.
bool GPUDevice::PreprocessCompiledResult(dla::CompiledResult& result) {
  const std::span<uint8_t> code = GetCode(result);
  const std::optional<CommandBuffer> commands = CommandBuffer::Parse(code);
  if (!commands) {
    LogWarning("The GPU commands are damaged");
    return false;
  }
  VexlProgram* program = LoadProgram(result, *commands);
  if (!program) return false;
  ApplyDebugOptions(program);
  if (!CheckAddresses(result, *commands, program)) {
    LogWarning("The GPU commands don't fit their buffers");
    return false;
  }

  // The code can come from a file, where the addresses of inputs and outputs mean nothing. The
  // runtime writes the real ones before the first run.
  ClearAddresses(code, *commands);
  result.mCodeInfoTable[0].mBindings.MakeAllPending();
  return Initialize(program);
}

// The commands contain a list with the addresses of all outputs and inputs. Returns the index of
// the entry that the runtime writes for `binding`. The index can lie behind the end of the list.
// Returns std::nullopt if `binding` doesn't fill one whole entry with the address of a tensor.
static std::optional<uint64_t> FindAddressIndex(const dla::Binding& binding) {
  // The list follows the header. If the binding writes into the header, this subtraction wraps
  // around, and the position lies far behind the end of the list.
  const uint64_t offset = uint64_t{binding.mOffset} - sizeof(CommandHeader);
  const bool writesWholeAddress =
      binding.mOffsetInObject == 0 &&
      binding.mAttrs.mValue == dla::Binding(0, 0, dla::Binding::k64Bits).mAttrs.mValue;
  if (!writesWholeAddress || offset % sizeof(uint64_t) != 0) return std::nullopt;
  return offset / sizeof(uint64_t);
}

// The commands contain a list of addresses: first those of all outputs, then those of all inputs.
// Returns how many bytes the GPU reads or writes at the address with the number `index` in this
// list. Returns 0 if the library can't tell.
static uint64_t GetAccessedSize(const CommandBuffer& commands, VexlProgram* program,
                                uint64_t index) {
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  VexlHandle* const handle = library.GetHandle();
  uint64_t size = 0;
  if (index < commands.numOutputs) {
    library.Vexl_GetHostPtrSize(handle, program, VexlDirection::kOutput, index, &size);
  } else {
    const uint64_t input = index - commands.numOutputs;
    library.Vexl_GetHostPtrSize(handle, program, VexlDirection::kInput, input, &size);
  }
  return size;
}

// Returns whether the runtime will write an address into every entry of the commands' list of
// addresses, and won't write anywhere else in the commands. For each binding, the runtime writes
// the address of one tensor.
static bool AreAllAddressesWritten(const CommandBuffer& commands,
                                   std::span<const dla::Binding> bindings) {
  std::vector<bool> isWritten(commands.numOutputs + commands.numInputs);  // by position in the list
  for (const dla::Binding& binding : bindings) {
    const std::optional<uint64_t> index = FindAddressIndex(binding);
    if (!index || *index >= isWritten.size()) return false;
    isWritten[*index] = true;
  }
  return std::ranges::count(isWritten, false) == 0;
}

// Returns whether the GPU will only access buffers of the result, as far as the library can tell.
// Commands from a damaged file could make it access other memory. They contain a list of addresses,
// one for each output and input.
bool GPUDevice::CheckAddresses(const dla::CompiledResult& result, const CommandBuffer& commands,
                               VexlProgram* program) const {
  if (result.mCodeInfoTable.size() != 1) return false;
  // Each binding makes the runtime write the address of one tensor into the list.
  const std::vector<dla::Binding>& bindings = result.mCodeInfoTable[0].mBindings.mBindings;
  if (!AreAllAddressesWritten(commands, bindings)) return false;

  // The buffer of each tensor must have all bytes that the GPU accesses at the tensor's address.
  for (const dla::Binding& binding : bindings) {
    const uint64_t index = *FindAddressIndex(binding);
    const uint64_t accessedSize = GetAccessedSize(commands, program, index);  // 0 if unknown
    const bool isOutput = index < commands.numOutputs;  // outputs come first in the list
    const bool isAccessAllowed =
        result.mMemoryMap.FindOperand(binding.mObjId, accessedSize, isOutput) != nullptr;
    if (!isAccessAllowed) return false;
  }
  return true;
}

// Runs a compiled result on the GPU. `qos` says how fast the GPU should be, and gets the time that
// the run took.
bool GPUDevice::Execute(dla::CompiledResult& result, const ExecutionOptions&,
                        SubgraphQoSInfo* qos) {
  const auto timer = StartTimer("GpuExecute", "Execute On Device");
  const auto found = programs_.find(result.GetCodeBuffer(0).handle);
  if (found == programs_.end()) {
    LogWarning("No Vexl program while execution.");
    return false;
  }
  VexlProgram* program = found->second.Get();
  SubCmdQoSInfo* subCommand = qos && !qos->subCommands.empty() ? &qos->subCommands[0] : nullptr;
  if (subCommand) Boost(subCommand->boostValue);

  const auto start = std::chrono::steady_clock::now();
  if (!Run(*CommandBuffer::Parse(GetCode(result)), program)) return false;
  const auto elapsed = std::chrono::steady_clock::now() - start;
  if (subCommand) {
    subCommand->executionTime =
        std::chrono::duration_cast<std::chrono::microseconds>(elapsed).count();
  }
  if (IsPerOpProfileEnabled()) ReportOperationTimes(result, program);
  return true;
}

// Tells the command-list library where an input or output is in this inference.
static bool SetAddress(VexlProgram* program, VexlDirection direction, uint32_t i,
                       uint64_t address) {
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  if (library.Vexl_SetHostPtr(library.GetHandle(), program, direction, i,
                              reinterpret_cast<void*>(address)) == 0) {
    return true;
  }
  LogWarning("Vexl_SetHostPtr {} is failed.",
             direction == VexlDirection::kInput ? "INPUT" : "OUTPUT");
  LogWarning("Setting Vexl input/output pointer is failed.");
  return false;
}

// Lets the command-list library replay the recorded commands on the GPU, with the inputs and
// outputs whose addresses are in `commands`. Returns when they are done.
bool GPUDevice::Run(const CommandBuffer& commands, VexlProgram* program) const {
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  std::lock_guard lock(VexlLibManager::GetMutex());
  for (uint32_t i = 0; i < commands.numInputs; ++i) {
    if (!SetAddress(program, VexlDirection::kInput, i, commands.GetInput(i))) return false;
  }
  for (uint32_t i = 0; i < commands.numOutputs; ++i) {
    if (!SetAddress(program, VexlDirection::kOutput, i, commands.GetOutput(i))) return false;
  }
  if (library.Vexl_Run(library.GetHandle(), VexlPhase::kExecute, program) == 0) return true;
  LogWarning("Running Vexl EXECUTE program is failed.");
  return false;
}

util::ScopedTimer GPUDevice::TimeCopy(bool isInput) const {
  return isInput ? StartTimer("PreprocessInput", "Input Preprocess")
                 : StartTimer("PostprocessoOutput", "Output Preprocess");
}

}  // namespace quiren::platforms::gpu
