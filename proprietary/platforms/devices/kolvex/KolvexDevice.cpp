#include "proprietary/platforms/devices/kolvex/KolvexDevice.h"

#include <algorithm>
#include <array>

#include "common/FileDescriptor.h"
#include "common/Log.h"
#include "common/Profiler.h"
#include "proprietary/platforms/devices/kolvex/DriverTimeProfiler.h"
#include "proprietary/platforms/devices/kolvex/KolvexCommandBuilder.h"
#include "proprietary/platforms/devices/kolvex/KolvexRewritePass.h"
#include "proprietary/platforms/devices/kolvex/KolvexTransitHandler.h"
#include "runtime/FenceEvent.h"
#include "runtime/Runtime.h"
#include "runtime/Transit.h"

namespace quiren::platforms::kolvex::V2_0 {
namespace {

using quiren::kolvex::RunStatus;
using quiren::kolvex::SubCommandInfo;

// This device only gets results that KolvexRewritePass has folded.
KolvexCompiledResult& AsFolded(dla::CompiledResult& result) {
  return static_cast<KolvexCompiledResult&>(result);
}
const KolvexCompiledResult& AsFolded(const dla::CompiledResult& result) {
  return static_cast<const KolvexCompiledResult&>(result);
}

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer(
      {function, label, "Kolvex Device Status (LEVEL 2)", /*per_inference=*/true});
}

}  // namespace

std::unique_ptr<Device> KolvexDevice::Create(Runtime& runtime) {
  std::unique_ptr<KolvexEngine> engine = KolvexEngine::Create(&runtime.GetSettings());
  if (!engine) return nullptr;
  runtime.AddEngine(compiler::TargetId::KOLVEX_2_0, std::move(engine));
  runtime.AddTransitHandler(std::make_unique<KolvexTransitHandler>());
  runtime.AddGraphPass(std::make_unique<KolvexRewritePass>(runtime, BuildKolvexResult));
  return std::make_unique<KolvexDevice>(&runtime.GetSettings(),
                                        static_cast<KolvexEngine&>(runtime.GetHostDevice()));
}

std::optional<std::string> KolvexDevice::CheckCompatibility(const dla::CompiledResult& result) {
  if (dynamic_cast<const KolvexCompiledResult*>(&result)) return {};
  return "its commands, which can't be stored";
}

void KolvexDevice::MapDeviceMemory(dla::CompiledResult& result) {
  for (const auto& [member, device] : AsFolded(result).members) device->MapDeviceMemory(*member);
}

// Returns whether the result has anything to compute. If all of its inputs are empty in this
// inference, which is possible with dynamic dimensions, it hasn't.
bool KolvexDevice::HasWork(const KolvexCompiledResult& result) const {
  if (!result.HasDynamicShape()) return true;
  for (const auto& [link, entries] : result.mIOOpndToTensorMap.mInputMap) {
    for (const dla::IOEntry& entry : entries) {
      if (!entry.IsUnread() && GetObjectRuntimeDims(result, entry.mId).GetNumElements64() != 0) {
        return true;
      }
    }
  }
  return false;
}

bool KolvexDevice::SyncInputs(const KolvexCompiledResult& result, std::string_view logName) {
  if (SyncBuffers(result, dla::BufferType::kInput)) return true;
  LogWarning("{} input buffer sync failed", logName);
  return false;
}

bool KolvexDevice::InvalidateOutputs(const KolvexCompiledResult& result, std::string_view logName) {
  if (SyncBuffers(result, dla::BufferType::kOutput)) return true;
  LogWarning("{} output buffer invalidation failed", logName);
  return false;
}

// Returns the parameters for the sub-commands of a member, in the order that
// KolvexCommand::SetParameters needs.
static std::array<uint64_t, 6> GetSubCommandValues(const QoSInfo& model,
                                                   const SubCmdQoSInfo& member) {
  constexpr uint8_t kSustainedSpeed = 2;  // QUIREN_PREFER_SUSTAINED_SPEED of the C interface
  return {model.Preference == kSustainedSpeed,
          member.boostValue,
          member.maxBoostValue,
          member.minBoostValue,
          member.executionTime,
          member.suggestedTime};
}

// Tells the driver how urgent the next run is, and how fast the accelerators should be.
void KolvexDevice::SendParameters(KolvexCompiledResult& result, const SubgraphQoSInfo& qos) {
  const auto& subCommands = result.command->GetSubCommands();
  // `qos` normally has a record for each member of the result. In the graphs that If and While
  // layers run, it has a single one, with default values. If that doesn't fit, nothing is sent.
  if (qos.subCommands.size() != subCommands.size()) return;

  constexpr uint8_t kSingleAnswer = 1;  // QUIREN_PREFER_FAST_SINGLE_ANSWER of the C interface
  const QoSInfo& model = GetSettings().runtime->GetQoSInfo();
  commandValues_ = {model.Priority,       model.AbortTime,
                    model.Deadline,       model.Preference == kSingleAnswer,
                    model.PowerPolicy,    model.DelayedPowerOffTime,
                    model.ApplicationType};

  // All sub-commands of a member get the same values.
  subCommandValues_.clear();
  for (size_t i = 0; i < subCommands.size(); ++i) {
    const auto values = GetSubCommandValues(model, qos.subCommands[i]);
    for (size_t k = 0; k < subCommands[i].size(); ++k) {
      subCommandValues_.insert(subCommandValues_.end(), values.begin(), values.end());
    }
  }
  result.command->SetParameters(commandValues_, subCommandValues_);
}

// Runs the command and waits until it has ended. Returns 0 if it has succeeded.
static int RunCommand(const KolvexCommand& command) {
  const auto timer = StartTimer("Execute", "Execute On Device");
  return command.Run();
}

// Runs several parts of a network, which accelerators compute with one driver command. If the
// caller wants a fence, the command is only started, and FinishFenced does the rest.
bool KolvexDevice::Execute(dla::CompiledResult& compiled, const ExecutionOptions& options,
                           SubgraphQoSInfo* qos) {
  KolvexCompiledResult& result = AsFolded(compiled);
  if (!HasWork(result)) return true;

  // The CPU's cache must hold nothing that it could write over the outputs later.
  if (!SyncInputs(result) || !InvalidateOutputs(result)) {
    options.Report(kStatusFailed);
    return false;
  }
  if (qos) SendParameters(result, *qos);
  if (options.fence) return StartFenced(result, options);

  const int error = RunCommand(*result.command);
  GeneratePerformanceReport(result, std::to_string(util::Profiler::graph_index));
  if (error != 0) {
    options.Report(error == quiren::kolvex::kTimedOut ? kStatusTimeout : kStatusFailed);
  }
  const bool areOutputsVisible = InvalidateOutputs(result);
  if (!areOutputsVisible) options.Report(kStatusFailed);
  if (qos && tuning::kShowQoSInfo.Get()) ReadTimes(result, *qos);
  return error == 0 && areOutputsVisible;
}

// Writes into `qos` how long each member of the result, a part of the network for one accelerator,
// took in the last run, and the bandwidth that it used.
void KolvexDevice::ReadTimes(const KolvexCompiledResult& result, SubgraphQoSInfo& qos) {
  const auto& subCommands = result.command->GetSubCommands();
  // `qos` normally has a record for each member. In the graphs that If and While layers run, it has
  // a single one, which can't hold the times of several members.
  if (qos.subCommands.size() != subCommands.size()) return;

  // The sub-commands of a member run at the same time, so the longest one tells its time.
  for (size_t i = 0; i < subCommands.size(); ++i) {
    SubCmdQoSInfo& member = qos.subCommands[i];
    member.executionTime = member.bandwidth = 0;
    for (const auto handle : subCommands[i]) {
      member.executionTime = std::max(member.executionTime,
                                      result.command->GetRunInfo(handle, SubCommandInfo::kIpTime));
      member.bandwidth +=
          static_cast<uint32_t>(result.command->GetRunInfo(handle, SubCommandInfo::kBandwidth));
    }
  }
}

// Starts a run and returns while the accelerators still work. The caller gets a fence, a file
// descriptor that becomes readable at the end of the run, and a function that waits for the end.
bool KolvexDevice::StartFenced(KolvexCompiledResult& result, const ExecutionOptions& options) {
  // Allocate `wait` before the run starts: without it, nobody could wait for the end.
  const auto fence = std::make_shared<util::FileDescriptor>();
  std::function<void(FenceRecord&)> wait = [this, &result, fence](FenceRecord& record) {
    FinishFenced(result, fence->Get(), record);
  };
  *fence = result.command->RunFenced(options.fence->inputFd);
  if (!*fence) {
    options.Report(kStatusFailed);
    return false;
  }

  options.fence->outputFd = util::DuplicateDescriptor(fence->Get()).Release();
  options.fence->wait = std::move(wait);
  return true;
}

// Waits for the end of a run that StartFenced has started, and copies the outputs to the caller's
// memory. `record` gets the status, which tells what has failed, if anything.
void KolvexDevice::FinishFenced(KolvexCompiledResult& result, int fence, FenceRecord& record) {
  AwaitFence(fence);
  const RunStatus status = result.command->GetFencedStatus();
  record.status = 0;
  if (status == RunStatus::kTimedOut) record.status |= kStatusTimeout;
  if (status == RunStatus::kFailed) record.status |= kStatusFencedRunFailed;
  if (!InvalidateOutputs(result)) record.status |= kStatusFailed;

  // Copy the outputs to the caller's memory. ExecuteFenced has stored which ones there are.
  for (const IOBinding& output : std::exchange(fencedOutputs_, {})) {
    if (!output.HasRoomForOutput()) {
      record.status |= kStatusOutputTooSmall;
    } else if (!output.FetchOutput(GetSettings())) {
      record.status |= kStatusFailed;
    }
  }
}

void KolvexDevice::ExecuteFenced(std::vector<IOBinding> outputs) {
  if (!fencedOutputs_.empty()) LogWarning("Previous fence execution callback not called");
  fencedOutputs_ = std::move(outputs);
}

// Copies an input to its buffer, unless the accelerator works in the caller's own memory (IsION).
// That memory must not be touched here: the caller may write to it until the input fence signals.
bool KolvexDevice::CopyToDevice(const DeviceBufferRef& buffer, const void* source,
                                uint64_t length) {
  const auto timer = StartTimer("PreprocessInput", "Input Preprocess");
  return GetEngine().IsION(buffer.handle) || Device::CopyToDevice(buffer, source, length);
}

bool KolvexDevice::CopyFromDevice(void* destination, uint64_t length,
                                  const DeviceBufferRef& buffer) {
  const auto timer = StartTimer("PostprocessOutput", "Output Postprocess");
  return GetEngine().IsION(buffer.handle) || Device::CopyFromDevice(destination, length, buffer);
}

bool KolvexDevice::FillConstantData(dla::CompiledResult& result, const TransitRecord& transit,
                                    bool after) {
  for (const auto& [member, id] : AsFolded(result).externalInputs) {
    if (!transit.FetchObject(*member, id, after)) return false;
  }
  return true;
}

// Adapts the members of a folded result, that is, several compiled results that run as one, to the
// dimensions that its inputs have in this inference.
bool KolvexDevice::FitDynamicShape(dla::CompiledResult& compiled) {
  KolvexCompiledResult& result = AsFolded(compiled);

  // Pass the dimensions of tensors to the members that read them. `transitLinks` are in the order
  // of these members.
  auto transit = result.transitLinks.begin();
  for (const auto& [member, device] : result.members) {
    for (; transit != result.transitLinks.end() && transit->reader == member.get(); ++transit) {
      member->SetObjectRuntimeDims(transit->readId,
                                   transit->writer->GetObjectRuntimeDims(transit->writtenId));
    }
    if (member->HasDynamicShape() && !device->FitDynamicShape(*member)) return false;
  }

  // Buffers may have grown, and then they have moved.
  if (!result.ShareDynamicTensors()) return false;
  result.UpdateRecords();
  MapDeviceMemory(result);
  return true;
}

bool KolvexDevice::SetObjectRuntimeDims(dla::CompiledResult& result, uint64_t objId,
                                        const qir::Dimensions& dims) {
  AsFolded(result).GetMember(objId).SetObjectRuntimeDims(objId, dims);
  return true;
}

const qir::Dimensions& KolvexDevice::GetObjectRuntimeDims(const dla::CompiledResult& result,
                                                          uint64_t objId) const {
  return AsFolded(result).GetMember(objId).GetObjectRuntimeDims(objId);
}

std::optional<std::vector<uint8_t>> KolvexDevice::GetSubCommandKinds(
    const dla::CompiledResult& result) const {
  std::vector<uint8_t> kinds;
  for (const auto& [member, device] : AsFolded(result).members) {
    kinds.push_back(member->GetTargetKind());
  }
  return kinds;
}

// Returns how the report numbers sub-command `k` of member `i`: by the subgraph, the member and the
// sub-command, as in "0-2-1". Leaves out a number if there is only one member, or sub-command.
static std::string GetReportNumber(const KolvexCommand& command, size_t i, size_t k) {
  const auto& subCommands = command.GetSubCommands();
  std::string number = std::to_string(util::Profiler::graph_index);
  if (subCommands.size() != 1) number += fmt::format("-{}", i);
  if (subCommands[i].size() != 1) number += fmt::format("-{}", k);
  return number;
}

// Tells the profiler how long each sub-command of the last run took.
static void ReportSubCommands(const KolvexCompiledResult& result) {
  constexpr double kMicrosecondsPerMillisecond = 1000;
  const KolvexCommand& command = *result.command;
  for (size_t i = 0; i < command.GetSubCommands().size(); ++i) {
    const std::string_view target =
        compiler::TargetId::KindName(result.members[i].result->GetTargetKind());
    for (size_t k = 0; k < command.GetSubCommands()[i].size(); ++k) {
      const auto getMilliseconds = [&](SubCommandInfo item) {
        const auto subCommand = command.GetSubCommands()[i][k];
        return command.GetRunInfo(subCommand, item) / kMicrosecondsPerMillisecond;
      };
      const std::string number = GetReportNumber(command, i, k);
      RecordDriverTimes(
          fmt::format("{}exe#{}", target, number), fmt::format("{} - subgraph#{}", target, number),
          getMilliseconds(SubCommandInfo::kDriverTime), getMilliseconds(SubCommandInfo::kIpTime));
    }
  }
}

// Tells the profiler how long each sub-command of the last run took. If the caller wants to know
// that for single operations, too, the devices of the members report them.
void KolvexDevice::GeneratePerformanceReport(dla::CompiledResult& compiled, std::string_view name) {
  const KolvexCompiledResult& result = AsFolded(compiled);
  if (util::Profiler::IsEnabled()) ReportSubCommands(result);
  if (!IsPerOpProfileEnabled()) return;
  for (size_t i = 0; i < result.members.size(); ++i) {
    const auto& [member, device] = result.members[i];
    device->GeneratePerformanceReport(*member, fmt::format("{}-{}", name, i));
  }
}

}  // namespace quiren::platforms::kolvex::V2_0
