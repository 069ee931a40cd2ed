#include "proprietary/platforms/devices/vpu/VPUDevice.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "common/Profiler.h"
#include "proprietary/platforms/devices/vpu/CommandCheck.h"
#include "proprietary/platforms/devices/vpu/OperationProfile.h"
#include "qir/serialization/BinaryReader.h"
#include "runtime/BufferAllocation.h"

namespace quiren::platforms::vpu {

using namespace quiren::vpu;

namespace {

constexpr uint64_t kNanosecondsPerMicrosecond = 1000;

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer({function, label, "VPU Device Status (LEVEL 2)",
                                     /*per_inference=*/true,
                                     /*keep_intervals=*/true});
}

// Returns the contents of the section with this tag, or std::nullopt if the result has no such
// section or it can't be read.
template <class Record>
std::optional<Record> ReadSection(const dla::CompiledResult& result, uint32_t tag) {
  const auto section = std::ranges::find(result.mRawSections, tag, &SectionRecord::GetTag);
  if (section == result.mRawSections.end()) return std::nullopt;
  return FromBytes<Record>(section->mData);
}

template <class T>
const T* ToPointer(const std::optional<T>& value) {
  return value ? &*value : nullptr;
}

bool HasEmptyInput(const dla::CompiledResult& result) {
  for (const auto& [link, entries] : result.mIOOpndToTensorMap.mInputMap) {
    for (const dla::IOEntry& entry : entries) {
      if (!entry.IsUnread() && result.GetObjectRuntimeDims(entry.mId).GetNumElements64() == 0) {
        return true;
      }
    }
  }
  return false;
}

}  // namespace

std::optional<std::string> VPUDeviceBase::CheckCompatibility(const dla::CompiledResult& result) {
  if (!result.HasSection(kOptionsSection)) return "There is no VPUCompiledOptions section";
  const auto options = ReadSection<VPUCompiledOptions>(result, kOptionsSection);
  if (options && options->Has(VPUCompiledOptions::kCvOnly)) return std::nullopt;
  const auto operations = ReadSection<VPUOpInfo>(result, kOpVersionsSection);
  if (CheckLibrary(ToPointer(options), ToPointer(operations))) return std::nullopt;
  return "Fail to pass compatibility validation";
}

// Reads the sections of a compiled result that this device keeps. The versions of the operations
// aren't among them: only CheckCompatibility reads these.
std::unique_ptr<LoadedSections> VPUDeviceBase::DeserializeTargetData(
    std::span<const SectionRecord> sections) {
  auto loaded = std::make_unique<VPULoadedSections>();
  for (const SectionRecord& section : sections) {
    if (section.GetTag() == kOptionsSection) {
      loaded->mOptions = FromBytes<VPUCompiledOptions>(section.mData);
    } else {
      KolvexEngineDevice::LoadSection(*loaded, section);
    }
  }
  return loaded;
}

std::span<CommandRecord> VPUDeviceBase::GetCommands(const dla::CompiledResult& result) const {
  const std::span<uint8_t> code = GetCode(result);
  return {reinterpret_cast<CommandRecord*>(code.data()), code.size() / sizeof(CommandRecord)};
}

// Returns whether the result's commands are whole, and only refer to buffers of the result. If the
// result comes from a damaged file, they could lead the DSP to other memory.
static bool CheckCode(const dla::CompiledResult& result, MemoryManager& manager) {
  const auto getHostAddress = [&](uint64_t handle) { return manager.GetHostPtr(handle); };
  const auto getBufferNumber = [&](uint64_t handle) { return manager.GetDevBufferRef(handle); };
  return std::ranges::all_of(result.mCodeInfoTable, [&](const dla::CodeInfo& code) {
    return CheckCommands(result, code, getHostAddress, getBufferNumber);
  });
}

// Prepares a result that was just loaded: allocates the buffers that it still lacks, and makes the
// VPU's driver library prepare a command, which can then run in each inference.
bool VPUDeviceBase::PreprocessCompiledResult(dla::CompiledResult& result) {
  MemoryManager& manager = GetMemoryManager();
  for (dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
    if (AllocateFrom(manager, buffer, &result)) continue;
    LogError("Allocate for bufInfo.id = {} failed", buffer.id);
    return false;
  }
  // The code can come from a damaged file. Check that it only refers to buffers of the result.
  if (!CheckCode(result, manager)) return false;

  // An earlier result can have the same command number. PrepareCommand then replaces the command of
  // the earlier result. Store which code the new command runs, so that IsPrepared can refuse the
  // earlier result.
  const uint64_t command = GetCommandId(result);
  preparedCode_.erase(command);
  if (!PrepareCommand(result)) return false;
  preparedCode_[command] = result.GetCodeBuffer(0).handle;
  return true;
}

// Tells a BOXWITHNMS command for how many boxes there is room. The DSP replaces this number by that
// of the boxes that it has returned.
static void ResetBoxCount(CommandRecord& command, uint32_t boxes) {
  auto params = command.Get<BoxNmsParams>();
  params.outNumRois = boxes;
  command.Set(params);
}

// A binding is a place in the commands where the number of a buffer is written. If `binding` is the
// place for the first output of a BOXWITHNMS command, returns this command. Otherwise returns
// nullptr. The first output of such a command has a score for each box.
static CommandRecord* FindCommandWithScores(std::span<CommandRecord> commands,
                                            const dla::Binding& binding) {
  const bool isFirstOutput =
      binding.mOffset % sizeof(CommandRecord) == offsetof(CommandRecord, outputIndexes);
  if (!isFirstOutput) return nullptr;
  CommandRecord& command = commands[binding.mOffset / sizeof(CommandRecord)];
  return command.opType == OpType::BOXWITHNMS ? &command : nullptr;
}

// Prepares the result's commands for the next run: writes the numbers of their buffers into them. A
// BOXWITHNMS command with fixed dimensions also gets the number of boxes that its outputs have room
// for.
void VPUDeviceBase::MapDeviceMemory(dla::CompiledResult& result) {
  Device::MapDeviceMemory(result);
  const std::span<CommandRecord> commands = GetCommands(result);
  for (const dla::Binding& binding : result.mCodeInfoTable[0].mBindings.mBindings) {
    CommandRecord* command = FindCommandWithScores(commands, binding);
    if (!command) continue;
    // There is a score for each box. FitDynamicShape handles scores with dynamic dimensions.
    const qir::Dimensions& scores = result.mMemoryMap.GetObject(binding.mObjId).objGraphDimensions;
    if (!scores.IsDynamic()) ResetBoxCount(*command, scores.GetNumElements());
  }
}

bool VPUDeviceBase::IsPrepared(const dla::CompiledResult& result) const {
  const auto found = preparedCode_.find(GetCommandId(result));
  if (found != preparedCode_.end() && found->second == result.GetCodeBuffer(0).handle) return true;
  LogError("The VPU has no command {} for this result", GetCommandId(result));
  return false;
}

bool VPUDeviceBase::SyncOperands(const dla::CompiledResult& result) const {
  const auto timer = StartTimer("PrepareToExecute", "Prepare To Execute");
  return SyncBuffers(result, dla::BufferType::kInput) &&
         SyncBuffers(result, dla::BufferType::kOutput);
}

// Returns what the driver library must know about a run: how fast and how urgent the caller wants
// it to be.
static xrp::RunInfo MakeRunInfo(const QoSInfo& model, const SubCmdQoSInfo& subCommand) {
  xrp::RunInfo run;
  run.boost = subCommand.boostValue;
  run.level = model.Priority;
  run.boostHint = model.BoostValue;
  return run;
}

// Tells the caller what the driver library has measured in a run.
static void StoreMeasurements(const xrp::RunInfo& run, SubCmdQoSInfo& subCommand) {
  subCommand.executionTime = run.nanoseconds / kNanosecondsPerMicrosecond;
  // The record keeps the bandwidth that it has already if that is higher.
  subCommand.bandwidth = std::max(subCommand.bandwidth, run.bandwidth);
}

// Gets the dimensions of outputs that depend on the data. Only the DSP knows how many objects it
// has found.
static bool ReadDynamicShapes(dla::CompiledResult& result, std::span<CommandRecord> commands) {
  if (!result.HasDynamicShape() || !HasMutableLayer(result)) return true;
  if (ShapeObtainer(result, commands)) return true;
  LogError("Failed to patch output dimensions for mutable layer");
  return false;
}

// Runs the prepared command of a result, and makes its outputs visible to the CPU, even if the run
// has failed. Returns whether both have succeeded.
bool VPUDeviceBase::RunAndSyncOutputs(const dla::CompiledResult& result, xrp::RunInfo& run) {
  auto timer = StartTimer("Execute", "Execute On Device");
  const bool isDone = RunCommand(result, run);
  timer.Stop();
  const bool isSynced = SyncBuffers(result, dla::BufferType::kOutput);
  return isDone && isSynced;
}

// Runs a compiled result on the VPU, by the command that the driver library has prepared for it.
// `qos` says how fast the VPU should be, and gets the time that the run took.
bool VPUDeviceBase::Execute(dla::CompiledResult& result, const ExecutionOptions&,
                            SubgraphQoSInfo* qos) {
  if (HasEmptyInput(result)) {
    LogWarning("Skip execution due to zero input size");
    return true;
  }
  if (!IsPrepared(result) || !SyncOperands(result)) return false;

  // `qos` counts a result for the VPU as one sub-command, even if it runs on two cores.
  SubCmdQoSInfo* subCommand = qos && !qos->subCommands.empty() ? &qos->subCommands[0] : nullptr;
  xrp::RunInfo run;
  if (subCommand) run = MakeRunInfo(GetSettings().runtime->GetQoSInfo(), *subCommand);
  if (!RunAndSyncOutputs(result, run)) return false;

  // The driver library has added its measurements to `run`.
  if (subCommand) StoreMeasurements(run, *subCommand);
  if (IsPerOpProfileEnabled()) ReportTimes(result, run.nanoseconds);
  return ReadDynamicShapes(result, GetCommands(result));
}

void VPUDeviceBase::ReportTimes(const dla::CompiledResult& result, uint64_t nanoseconds) const {
  constexpr double kMicrosecondsPerMillisecond = 1000;
  const double milliseconds =
      nanoseconds / kNanosecondsPerMicrosecond / kMicrosecondsPerMillisecond;
  ReportOperations(GetStatus(result), GetCommands(result), GetCommandId(result), milliseconds,
                   ToPointer(result.mTargetData->mOpOrigins));
}

util::ScopedTimer VPUDeviceBase::TimeCopy(bool isInput) const {
  return isInput ? StartTimer("PreprocessInputImpl", "Input Preprocess")
                 : StartTimer("PostprocessOutputImpl", texts_.outputLabel);
}

bool VPUDeviceBase::CopyToDevice(const DeviceBufferRef& buffer, const void* source,
                                 uint64_t length) {
  if (buffer.memoryManager->GetHostPtr(buffer.handle)) {
    return Device::CopyToDevice(buffer, source, length);
  }
  LogWarning("VPUDevice::{} skip memcpy for null devBufferOnHost", texts_.skippedInput);
  return length == 0;
}

bool VPUDeviceBase::CopyFromDevice(void* destination, uint64_t length,
                                   const DeviceBufferRef& buffer) {
  if (buffer.memoryManager->GetHostPtr(buffer.handle)) {
    return Device::CopyFromDevice(destination, length, buffer);
  }
  LogWarning("VPUDevice::{} skip memcpy for null devBufferOnHost", texts_.skippedOutput);
  return length == 0;
}

// Some layers return a box for each object that they find in an image. Until the run has told how
// many these are, gives the outputs of such a layer dimensions for the largest possible number.
static bool AssumeMostBoxes(dla::CompiledResult& result, std::span<CommandRecord> commands) {
  if (!HasMutableLayer(result)) return true;
  if (ShapeEstimator(result, commands)) return true;
  LogError("Failed to estimate output dimensions for mutable compiledResult");
  return false;
}

// Adapts the commands of a result to the dimensions that its tensors have in this inference.
// `patcher` changes a single command.
static bool PatchCommands(dla::CompiledResult& result, std::span<CommandRecord> commands,
                          const LayerPatcher& patcher) {
  const auto& sections = static_cast<const VPULoadedSections&>(*result.mTargetData);
  const VPUCompiledOptions options = sections.mOptions.value_or(VPUCompiledOptions());
  // CodePatcher is a function, which calls `patcher` for each layer with dynamic dimensions.
  if (CodePatcher(result, commands, options, patcher)) return true;
  LogError("Failed to patch command for dynamic/mutable compiledResult");
  return false;
}

// Adapts a result to the dimensions that its inputs have in this inference: changes the result's
// commands, and enlarges buffers that are too small.
bool VPUDeviceBase::FitDynamicShape(dla::CompiledResult& result) {
  if (!result.mTargetData || !result.mTargetData->mGraph) {
    LogError("Missing required section for dynamic shape model.");
    return false;
  }
  // Compute the dimensions of the other tensors from those of the inputs.
  if (!result.FitIOShapes()) return false;
  if (HasEmptyInput(result)) {
    LogWarning("Skip FitDynamicShape due to zero input size");
    return true;
  }

  // The inputs' dimensions don't tell how many boxes the DSP will find in an image. Make room for
  // the largest possible number.
  const std::span<CommandRecord> commands = GetCommands(result);
  if (!AssumeMostBoxes(result, commands)) return false;

  // Adapt the commands and the buffers to the dimensions.
  if (!PatchCommands(result, commands, patcher_)) return false;
  return EnlargeDynamicBuffers(result, GetMemoryManager(), [](const dla::MemoryObject& object) {
    return object.GetRuntimeType().GetByteSize64();
  });
}

// Describes to Kolvex's kernel driver how to run the result, so that it can run in one command with
// results for other accelerators. The VPU's own driver library has prepared a request for each
// core, and Kolvex gets copies of them.
std::optional<kolvex::SubCommands> VPUDeviceBase::MakeSubCommands(dla::CompiledResult& result,
                                                                  kolvex::KolvexSession& session) {
  if (!IsPrepared(result)) return std::nullopt;
  const std::vector<std::span<const uint8_t>> requests = GetPreparedRequests(result);
  if (requests.empty()) {
    LogWarning("Skip VPUDriverMeta::BuildMetaData()");  // the VPU's driver library has no request
    return std::nullopt;
  }

  // Add a sub-command for each core. Its only buffer is the core's request, which has to be in
  // memory of Kolvex's driver.
  kolvex::SubCommands commands =
      KolvexEngineDevice::MakeEmptySubCommands(result, quiren::kolvex::DeviceType::kVpu);
  for (const std::span<const uint8_t> request : requests) {
    kolvex::DriverMemory copy = session.AllocateCommandBuffer(request.size());
    if (!copy) return std::nullopt;
    std::memcpy(copy.get(), request.data(), request.size());
    auto& buffers = commands.buffers.emplace_back();
    buffers.push_back({std::move(copy), quiren::kolvex::Direction::kNone});
  }
  return commands;
}

}  // namespace quiren::platforms::vpu
