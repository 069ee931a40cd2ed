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

// Returns std::nullopt if there is no section with this tag, or if it can't be read.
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

bool VPUDeviceBase::PreprocessCompiledResult(dla::CompiledResult& result) {
  MemoryManager& manager = GetMemoryManager();
  for (dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
    if (AllocateFrom(manager, buffer, &result)) continue;
    LogError("Allocate for bufInfo.id = {} failed", buffer.id);
    return false;
  }
  for (const dla::CodeInfo& code : result.mCodeInfoTable) {
    const bool isSound = CheckCommands(
        result, code, [&](uint64_t handle) { return manager.GetHostPtr(handle); },
        [&](uint64_t handle) { return manager.GetDevBufferRef(handle); });
    if (!isSound) return false;
  }
  preparedCode_.erase(GetCommandId(result));
  if (!PrepareCommand(result)) return false;
  preparedCode_[GetCommandId(result)] = result.GetCodeBuffer(0).handle;
  return true;
}

// Called before every run, also before one that the kernel driver starts.
void VPUDeviceBase::MapDeviceMemory(dla::CompiledResult& result) {
  Device::MapDeviceMemory(result);

  // A BOXWITHNMS command has a field that tells the DSP for how many boxes there is room. The DSP
  // replaces it by the number of boxes that it has found, so it has to be set again.
  const std::span<CommandRecord> commands = GetCommands(result);
  for (const dla::Binding& binding : result.mCodeInfoTable[0].mBindings.mBindings) {
    if (binding.mOffset % sizeof(CommandRecord) != offsetof(CommandRecord, outputIndexes)) continue;
    CommandRecord& command = commands[binding.mOffset / sizeof(CommandRecord)];
    if (command.opType != OpType::BOXWITHNMS) continue;
    const qir::Dimensions& scores = result.mMemoryMap.GetObject(binding.mObjId).objGraphDimensions;
    if (scores.IsDynamic()) continue;  // FitDynamicShape sets the field
    auto params = command.Get<BoxNmsParams>();
    params.outNumRois = scores.GetNumElements();
    command.Set(params);
  }
}

bool VPUDeviceBase::IsPrepared(const dla::CompiledResult& result) const {
  const auto found = preparedCode_.find(GetCommandId(result));
  if (found != preparedCode_.end() && found->second == result.GetCodeBuffer(0).handle) return true;
  LogError("The VPU has no command {} for this result", GetCommandId(result));
  return false;
}

bool VPUDeviceBase::Execute(dla::CompiledResult& result, const ExecutionOptions&,
                            SubgraphQoSInfo* qos) {
  if (HasEmptyInput(result)) {
    LogWarning("Skip execution due to zero input size");
    return true;
  }
  if (!IsPrepared(result)) return false;
  {
    const auto timer = StartTimer("PrepareToExecute", "Prepare To Execute");
    if (!SyncBuffers(result, dla::BufferType::kInput) ||
        !SyncBuffers(result, dla::BufferType::kOutput)) {
      return false;
    }
  }

  // What the caller wants of the result's only sub-command, and then what was measured.
  xrp::RunInfo run;
  SubCmdQoSInfo* subCommand = qos && !qos->subCommands.empty() ? &qos->subCommands[0] : nullptr;
  if (subCommand) {
    const QoSInfo& model = GetSettings().runtime->GetQoSInfo();
    run.boost = subCommand->boostValue;
    run.level = model.Priority;
    run.boostHint = model.BoostValue;
  }
  bool isDone;
  {
    const auto timer = StartTimer("Execute", "Execute On Device");
    isDone = RunCommand(result, run);
  }
  if (!SyncBuffers(result, dla::BufferType::kOutput) || !isDone) {
    return false;
  }
  if (subCommand) {
    subCommand->executionTime = run.nanoseconds / kNanosecondsPerMicrosecond;
    subCommand->bandwidth = std::max(subCommand->bandwidth, run.bandwidth);
  }
  if (IsPerOpProfileEnabled()) ReportTimes(result, run.nanoseconds);

  // Only the DSP knows how many objects it has found.
  if (result.HasDynamicShape() && HasMutableLayer(result) &&
      !ShapeObtainer(result, GetCommands(result))) {
    LogError("Failed to patch output dimensions for mutable layer");
    return false;
  }
  return true;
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

  const std::span<CommandRecord> commands = GetCommands(result);
  if (HasMutableLayer(result) && !ShapeEstimator(result, commands)) {
    LogError("Failed to estimate output dimensions for mutable compiledResult");
    return false;
  }
  const auto& sections = static_cast<const VPULoadedSections&>(*result.mTargetData);
  if (!CodePatcher(result, commands, sections.mOptions.value_or(VPUCompiledOptions()), patcher_)) {
    LogError("Failed to patch command for dynamic/mutable compiledResult");
    return false;
  }
  return FitOpenObjects(result, GetMemoryManager(), [](const dla::MemoryObject& object) {
    return object.GetRuntimeType().GetByteSize64();
  });
}

std::optional<kolvex::SubCommands> VPUDeviceBase::MakeSubCommands(dla::CompiledResult& result,
                                                                  kolvex::KolvexSession& session) {
  if (!IsPrepared(result)) return std::nullopt;
  kolvex::SubCommands commands =
      KolvexEngineDevice::StartSubCommands(result, quiren::kolvex::DeviceType::kVpu);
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
