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

// Reads what the backend for the VPU has stored with a compiled result for this device.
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

// Makes the VPU's driver library prepare a command for a result that was just loaded. The command
// can then run in each inference.
bool VPUDeviceBase::PreprocessCompiledResult(dla::CompiledResult& result) {
  MemoryManager& manager = GetMemoryManager();
  for (dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
    if (AllocateFrom(manager, buffer, &result)) continue;
    LogError("Allocate for bufInfo.id = {} failed", buffer.id);
    return false;
  }

  // The code can come from a damaged file.
  for (const dla::CodeInfo& code : result.mCodeInfoTable) {
    const bool isSound = CheckCommands(
        result, code, [&](uint64_t handle) { return manager.GetHostPtr(handle); },
        [&](uint64_t handle) { return manager.GetDevBufferRef(handle); });
    if (!isSound) return false;
  }

  // An earlier result can have the same command number. It loses its command here, and IsPrepared
  // returns false for it from now on.
  preparedCode_.erase(GetCommandId(result));
  if (!PrepareCommand(result)) return false;
  preparedCode_[GetCommandId(result)] = result.GetCodeBuffer(0).handle;
  return true;
}

// Tells a BOXWITHNMS command for how many boxes there is room. The DSP replaces this number by that
// of the boxes that it has returned.
static void ResetBoxCount(CommandRecord& command, uint32_t boxes) {
  auto params = command.Get<BoxNmsParams>();
  params.outNumRois = boxes;
  command.Set(params);
}

// A binding is a place in the commands where the reference to a buffer is written. Returns the
// BOXWITHNMS command to whose first output, a score for each box, `binding` belongs. Returns
// nullptr if it belongs to anything else.
static CommandRecord* FindCommandWithScores(std::span<CommandRecord> commands,
                                            const dla::Binding& binding) {
  const bool isFirstOutput =
      binding.mOffset % sizeof(CommandRecord) == offsetof(CommandRecord, outputIndexes);
  if (!isFirstOutput) return nullptr;
  CommandRecord& command = commands[binding.mOffset / sizeof(CommandRecord)];
  return command.opType == OpType::BOXWITHNMS ? &command : nullptr;
}

// Prepares the result's commands for the next run: updates the references to buffers that have
// moved, and resets what the DSP has changed in the last run.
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

// Returns how fast and how urgent the caller wants a run to be.
static xrp::RunInfo MakeRunInfo(const QoSInfo& model, const SubCmdQoSInfo& subCommand) {
  xrp::RunInfo run;
  run.boost = subCommand.boostValue;
  run.level = model.Priority;
  run.boostHint = model.BoostValue;
  return run;
}

// Gets the dimensions of outputs that depend on the data. Only the DSP knows how many objects it
// has found.
static bool ReadDynamicShapes(dla::CompiledResult& result, std::span<CommandRecord> commands) {
  if (!result.HasDynamicShape() || !HasMutableLayer(result)) return true;
  if (ShapeObtainer(result, commands)) return true;
  LogError("Failed to patch output dimensions for mutable layer");
  return false;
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

  xrp::RunInfo run;
  SubCmdQoSInfo* subCommand = qos && !qos->subCommands.empty() ? &qos->subCommands[0] : nullptr;
  if (subCommand) run = MakeRunInfo(GetSettings().runtime->GetQoSInfo(), *subCommand);
  bool isDone;
  {
    const auto timer = StartTimer("Execute", "Execute On Device");
    isDone = RunCommand(result, run);
  }
  if (!SyncBuffers(result, dla::BufferType::kOutput) || !isDone) return false;

  if (subCommand) {
    subCommand->executionTime = run.nanoseconds / kNanosecondsPerMicrosecond;
    subCommand->bandwidth = std::max(subCommand->bandwidth, run.bandwidth);
  }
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

// Adapts the commands of a result to the dimensions of this inference. `patcher` changes a single
// command.
static bool PatchCommands(dla::CompiledResult& result, std::span<CommandRecord> commands,
                          const LayerPatcher& patcher) {
  // A layer whose data decides how many boxes it returns gets room for as many as there can be.
  if (HasMutableLayer(result) && !ShapeEstimator(result, commands)) {
    LogError("Failed to estimate output dimensions for mutable compiledResult");
    return false;
  }
  const auto& sections = static_cast<const VPULoadedSections&>(*result.mTargetData);
  if (CodePatcher(result, commands, sections.mOptions.value_or(VPUCompiledOptions()), patcher)) {
    return true;
  }
  LogError("Failed to patch command for dynamic/mutable compiledResult");
  return false;
}

// Adapts a result to the dimensions that its inputs have in this inference: its commands, and the
// sizes of its buffers.
bool VPUDeviceBase::FitDynamicShape(dla::CompiledResult& result) {
  if (!result.mTargetData || !result.mTargetData->mGraph) {
    LogError("Missing required section for dynamic shape model.");
    return false;
  }
  if (!result.FitIOShapes()) return false;
  if (HasEmptyInput(result)) {
    LogWarning("Skip FitDynamicShape due to zero input size");
    return true;
  }
  if (!PatchCommands(result, GetCommands(result), patcher_)) return false;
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

  kolvex::SubCommands commands =
      KolvexEngineDevice::StartSubCommands(result, quiren::kolvex::DeviceType::kVpu);
  // Kolvex needs the request of each core in memory of its own driver.
  for (const std::span<const uint8_t> request : GetPreparedRequests(result)) {
    kolvex::DriverMemory copy = session.AllocateCommandBuffer(request.size());
    if (!copy) return std::nullopt;
    std::memcpy(copy.get(), request.data(), request.size());
    commands.buffers.push_back({{std::move(copy), quiren::kolvex::Direction::kNone}});
  }
  if (!commands.buffers.empty()) return commands;
  LogWarning("Skip VPUDriverMeta::BuildMetaData()");
  return std::nullopt;
}

}  // namespace quiren::platforms::vpu
