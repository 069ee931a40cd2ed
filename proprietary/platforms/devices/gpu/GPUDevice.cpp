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

}  // namespace

GPUDevice::GPUDevice(const RuntimeSettings* settings, const ParsedOptions& options)
    : Device(settings, std::make_unique<GPUMemoryManager>(settings)),
      dumpDirectory_(options.Get<std::string>("vexl-dir")),
      clProfile_(options.Given("clprofile")),
      clFinish_(options.Given("clfinish")) {}

std::optional<std::string> GPUDevice::CheckCompatibility(const dla::CompiledResult& result) {
  // Only a network from a file has its code in `mStaticData`. A network that was compiled just now
  // needs no check: the same library has recorded its commands.
  const auto code = result.mStaticData.find(result.GetCodeObjectId(0));
  if (code == result.mStaticData.end()) return std::nullopt;
  const std::optional<CommandBuffer> commands = CommandBuffer::Parse(code->second);
  if (!commands) return "damaged commands";
  const char* problem = FindIncompatibility(commands->stream);
  return problem ? std::optional<std::string>(problem) : std::nullopt;
}

// Loads the GPU commands of a result into the library that replays them, and prepares them so that
// they can run in each inference. They were recorded when the network was compiled.
bool GPUDevice::PreprocessCompiledResult(dla::CompiledResult& result) {
  const std::span<uint8_t> code = GetCode(result);
  const std::optional<CommandBuffer> commands = CommandBuffer::Parse(code);
  if (!commands) {
    LogWarning("The GPU commands are damaged");
    return false;
  }
  CommandListProgram loaded = CommandListProgram::Load(commands->stream);
  if (!loaded.Get()) {
    LogWarning("Vexl program is NULL");
    return false;
  }
  // If the result already has a program, this keeps it, and the new one is freed with `loaded`.
  VexlProgram* program =
      programs_.try_emplace(result.GetCodeBuffer(0).handle, std::move(loaded)).first->second.Get();

  // Pass the settings of this device to the library.
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  VexlHandle* handle = library.GetHandle();
  if (dumpDirectory_) {
    library.Vexl_TreeNodeDumpJsonFile(program, (*dumpDirectory_ + "/vexl_executor.json").c_str());
  }
  library.Vexl_SetControl(handle, VexlControl::kPerOpProfile, IsPerOpProfileEnabled());
  library.Vexl_SetControl(handle, VexlControl::kClProfile, clProfile_);
  library.Vexl_SetControl(handle, VexlControl::kClFinish, clFinish_);
  if (!CheckAddresses(result, *commands, program)) {
    LogWarning("The GPU commands don't fit their buffers");
    return false;
  }

  // The commands have room for the addresses of inputs and outputs. What is there now means
  // nothing, so clear it. Before a run, the runtime writes the real addresses there, because all
  // bindings are pending.
  std::ranges::fill(code.subspan(sizeof(CommandHeader), commands->addresses.size()), 0);
  result.mCodeInfoTable[0].mBindings.MakeAllPending();

  std::lock_guard lock(VexlLibManager::GetMutex());
  if (library.Vexl_Run(handle, VexlPhase::kInit, program) == 0) return true;
  LogWarning("Running Vexl INIT program is failed.");
  return false;
}

// Returns whether the GPU will only read and write buffers of the result. The commands have a list
// with the addresses of all outputs and inputs. Each address must be written by a binding, a place
// in the code where the runtime writes the address of a tensor, and the tensor must be large
// enough. The result can come from a damaged file.
bool GPUDevice::CheckAddresses(const dla::CompiledResult& result, const CommandBuffer& commands,
                               VexlProgram* program) const {
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  const dla::MemoryMap& map = result.mMemoryMap;
  // A second code object could have bindings that overwrite the addresses checked here.
  if (result.mCodeInfoTable.size() != 1) return false;

  // By slot, that is, by position in the list of addresses. The outputs' slots come first.
  std::vector<bool> isWritten(commands.numInputs + commands.numOutputs);
  for (const dla::Binding& binding : result.mCodeInfoTable[0].mBindings.mBindings) {
    // The binding must write the whole 64-bit address of a tensor, to one slot of the list. An
    // offset before the list wraps around, and is too large then.
    const uint64_t offset = uint64_t{binding.mOffset} - sizeof(CommandHeader);
    const uint64_t slot = offset / sizeof(uint64_t);
    const bool isSlot = slot < isWritten.size() && offset % sizeof(uint64_t) == 0;
    const bool writesWholeAddress =
        binding.mOffsetInObject == 0 &&
        binding.mAttrs.mValue == dla::Binding(0, 0, dla::Binding::k64Bits).mAttrs.mValue;
    if (!isSlot || !writesWholeAddress) return false;
    isWritten[slot] = true;

    // The library knows how many bytes the commands read or write at the address.
    const bool isInput = slot >= commands.numOutputs;
    uint64_t size = 0;
    library.Vexl_GetHostPtrSize(library.GetHandle(), program,
                                isInput ? VexlDirection::kInput : VexlDirection::kOutput,
                                isInput ? slot - commands.numOutputs : slot, &size);
    if (!map.FindOperand(binding.mObjId, size, !isInput)) return false;
  }
  return std::ranges::find(isWritten, false) == isWritten.end();
}

// Runs a compiled result on the GPU. `qos` says how fast the GPU should be, and gets the time that
// the run took.
bool GPUDevice::Execute(dla::CompiledResult& result, const ExecutionOptions&,
                        SubgraphQoSInfo* qos) {
  const auto timer = StartTimer("GpuExecute", "Execute On Device");
  // PreprocessCompiledResult has loaded the result's GPU commands as a program.
  const auto found = programs_.find(result.GetCodeBuffer(0).handle);
  if (found == programs_.end()) {
    LogWarning("No Vexl program while execution.");
    return false;
  }
  VexlProgram* program = found->second.Get();

  // The caller can ask for a faster clock.
  SubCmdQoSInfo* subCommand = qos && !qos->subCommands.empty() ? &qos->subCommands[0] : nullptr;
  if (subCommand) Boost(subCommand->boostValue);

  // Run the program, and measure how long that takes.
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  if (!Run(*CommandBuffer::Parse(GetCode(result)), program)) return false;
  if (subCommand) {
    subCommand->executionTime =
        std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - start).count();
  }
  if (IsPerOpProfileEnabled()) ReportOperationTimes(result, program);
  return true;
}

// Lets the command-list library replay the recorded commands on the GPU, with the inputs and
// outputs whose addresses are in `commands`. Returns when they are done.
bool GPUDevice::Run(const CommandBuffer& commands, VexlProgram* program) const {
  const VexlLibManager& library = *VexlLibManager::GetInstance();
  std::lock_guard lock(VexlLibManager::GetMutex());

  // Tells the library where an input or output is in this inference.
  const auto setAddress = [&](VexlDirection direction, uint32_t i, uint64_t address,
                              const char* name) {
    if (library.Vexl_SetHostPtr(library.GetHandle(), program, direction, i,
                                reinterpret_cast<void*>(address)) == 0) {
      return true;
    }
    LogWarning("Vexl_SetHostPtr {} is failed.", name);
    LogWarning("Setting Vexl input/output pointer is failed.");
    return false;
  };
  for (uint32_t i = 0; i < commands.numInputs; ++i) {
    if (!setAddress(VexlDirection::kInput, i, commands.GetInput(i), "INPUT")) return false;
  }
  for (uint32_t i = 0; i < commands.numOutputs; ++i) {
    if (!setAddress(VexlDirection::kOutput, i, commands.GetOutput(i), "OUTPUT")) return false;
  }

  // All addresses are known, so replay the commands.
  if (library.Vexl_Run(library.GetHandle(), VexlPhase::kExecute, program) == 0) return true;
  LogWarning("Running Vexl EXECUTE program is failed.");
  return false;
}

util::ScopedTimer GPUDevice::TimeCopy(bool isInput) const {
  return isInput ? StartTimer("PreprocessInput", "Input Preprocess")
                 : StartTimer("PostprocessoOutput", "Output Preprocess");
}

}  // namespace quiren::platforms::gpu
