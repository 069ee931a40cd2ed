#include "proprietary/platforms/devices/kolvex/KolvexDevice.h"

#include <algorithm>
#include <array>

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

// Returns false if all inputs of `result` are empty in this inference. Then there is nothing to
// run. Always returns true for a result without dynamic dimensions.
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

// Returns the parameters of a driver command, in the order that KolvexCommand::SetParameters needs.
static std::array<uint64_t, 7> GetCommandValues(const QoSInfo& network) {
  return {network.Priority,       network.AbortTime,
          network.Deadline,       network.Preference == kSavePower,
          network.PowerPolicy,    network.DelayedPowerOffTime,
          network.ApplicationType};
}

// Returns the parameters for the sub-commands of a member, in the order that
// KolvexCommand::SetParameters needs.
static std::array<uint64_t, 6> GetSubCommandValues(const QoSInfo& network,
                                                   const SubCmdQoSInfo& member) {
  return {network.Preference == kTopSpeed,
          member.boostValue,
          member.maxBoostValue,
          member.minBoostValue,
          member.executionTime,
          member.suggestedTime};
}

// Returns whether `qos` has a record for each member of a folded result, that is, for each of the
// compiled results that run as one. In the graphs of If and While layers, `qos` always has a single
// record.
static bool HasRecordForEachMember(const SubgraphQoSInfo& qos, const KolvexCompiledResult& result) {
  return qos.subCommands.size() == result.members.size();
}

// Tells the driver how urgent the next run is, and how fast the accelerators should be. Does
// nothing unless `qos` has a record for each member of the result, that is, for each part of the
// network that one accelerator computes.
void KolvexDevice::SendParameters(KolvexCompiledResult& result, const SubgraphQoSInfo& qos) {
  if (!HasRecordForEachMember(qos, result)) return;

  // Collect the values for the driver's command, which runs all members of the folded result.
  const QoSInfo& network = GetSettings().runtime->GetQoSInfo();
  const auto commandValues = GetCommandValues(network);
  commandValues_.assign(commandValues.begin(), commandValues.end());

  // Collect the values for the sub-commands. All sub-commands of a member get the same values.
  subCommandValues_.clear();
  for (size_t i = 0; i < result.members.size(); ++i) {
    const auto memberValues = GetSubCommandValues(network, /*member=*/qos.subCommands[i]);
    const size_t subCommandCount = result.command->GetSubCommands()[i].size();
    for (size_t k = 0; k < subCommandCount; ++k) {
      llvm::append_range(subCommandValues_, memberValues);
    }
  }
  result.command->SetParameters(commandValues_, subCommandValues_);
}

// Runs a folded result, that is, several parts of a network that accelerators compute with one
// driver command. If the caller wants a fence, returns without waiting for the end. If anything
// fails, sets a bit in the status of `options`, and returns false.
bool KolvexDevice::Execute(dla::CompiledResult& compiled, const ExecutionOptions& options,
                           SubgraphQoSInfo* qos) {
  KolvexCompiledResult& result = AsFolded(compiled);
  if (!HasWork(result)) return true;

  // Make the inputs visible to the accelerators. Remove old outputs from the CPU's cache, which
  // could otherwise write them over the new ones.
  const bool areBuffersReady = SyncInputs(result) && InvalidateOutputs(result);
  if (!areBuffersReady) {
    options.Report(kStatusFailed);
    return false;
  }
  if (qos) SendParameters(result, *qos);
  return options.fence ? StartFenced(result, options) : RunToEnd(result, options, qos);
}

// Runs the command and returns when it is done. Returns the driver's error code, or 0 for success.
static int RunCommand(const KolvexCommand& command) {
  const auto timer = StartTimer("Execute", "Execute On Device");
  return command.Run();
}

// Runs the driver command of a result, and returns when the CPU can read the outputs. If the tuning
// key ShowQoSInfo is set, `qos` gets the times of the run, unless it is nullptr. If anything fails,
// sets a bit in the status of `options`, and returns false.
bool KolvexDevice::RunToEnd(KolvexCompiledResult& result, const ExecutionOptions& options,
                            SubgraphQoSInfo* qos) {
  const int error = RunCommand(*result.command);
  if (error != 0) {
    options.Report(error == quiren::kolvex::kTimedOut ? kStatusTimeout : kStatusFailed);
  }
  GeneratePerformanceReport(result, std::to_string(util::Profiler::graph_index));

  // Remove old data from the CPU's cache, so that the CPU sees what the accelerators have written.
  const bool areOutputsVisible = InvalidateOutputs(result);
  if (!areOutputsVisible) options.Report(kStatusFailed);
  if (qos && tuning::kShowQoSInfo.Get()) ReadTimes(result, *qos);
  return error == 0 && areOutputsVisible;
}

// Writes into `qos` how long each member of the result took in the last run, and the bandwidth that
// it used. Does nothing unless `qos` has a record for each member, that is, for each part of the
// network that one accelerator computes.
void KolvexDevice::ReadTimes(const KolvexCompiledResult& result, SubgraphQoSInfo& qos) {
  if (!HasRecordForEachMember(qos, result)) return;
  const KolvexCommand& command = *result.command;
  for (size_t i = 0; i < result.members.size(); ++i) {
    // A member can have several sub-commands, which run at the same time. So the longest one tells
    // the member's time.
    uint64_t longestTime = 0;
    uint32_t bandwidth = 0;
    for (const KolvexCommand::Handle subCommand : command.GetSubCommands()[i]) {
      const uint64_t time = command.GetRunInfo(subCommand, SubCommandInfo::kIpTime);
      longestTime = std::max(longestTime, time);
      bandwidth +=
          static_cast<uint32_t>(command.GetRunInfo(subCommand, SubCommandInfo::kBandwidth));
    }
    SubCmdQoSInfo& member = qos.subCommands[i];
    member.executionTime = longestTime;
    member.bandwidth = bandwidth;
  }
}

// Starts a run and returns while the accelerators still work. The caller gets a fence, a file
// descriptor that becomes readable at the end of the run, and a function that waits for the end.
bool KolvexDevice::StartFenced(KolvexCompiledResult& result, const ExecutionOptions& options) {
  runFence_ = result.command->RunFenced(options.fence->inputFd);
  const bool hasStarted = static_cast<bool>(runFence_);
  if (!hasStarted) {
    options.Report(kStatusFailed);
    return false;
  }
  // The caller gets a duplicate of the descriptor, which it may close before it waits.
  options.fence->outputFd = util::DuplicateDescriptor(runFence_.Get()).Release();
  // Now that the run has started, this must not fail for lack of memory. It can't: std::function
  // allocates none for a lambda that only captures two pointers.
  options.fence->wait = [this, &result](FenceRecord& record) { FinishFenced(result, record); };
  return true;
}

// Waits for the end of a run that StartFenced has started, and copies the outputs to the caller's
// memory. `record` gets the status, which tells what has failed, if anything.
void KolvexDevice::FinishFenced(KolvexCompiledResult& result, FenceRecord& record) {
  AwaitFence(runFence_.Get());
  runFence_ = {};
  const RunStatus status = result.command->GetFencedStatus();
  record.status = 0;
  if (status == RunStatus::kTimedOut) record.status |= kStatusTimeout;
  if (status == RunStatus::kFailed) record.status |= kStatusFencedRunFailed;

  // Remove old data from the CPU's cache, so that the CPU sees what the accelerators have written.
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

// One compiled result writes the tensor `input`, and another one reads it. Copies the dimensions
// that the tensor has in this inference from the writer to the reader.
static void PassDimensionsToReader(const KolvexCompiledResult::TransitLink& input) {
  const qir::Dimensions& dims = input.written.result.GetObjectRuntimeDims(input.written.id);
  input.read.result.SetObjectRuntimeDims(input.read.id, dims);
}

// Adapts a folded result, that is, several compiled results that run as one, to the dimensions that
// its inputs have in this inference. The compiled results are its members.
bool KolvexDevice::FitDynamicShape(dla::CompiledResult& compiled) {
  KolvexCompiledResult& result = AsFolded(compiled);
  for (size_t i = 0; i < result.members.size(); ++i) {
    const auto& [member, device] = result.members[i];
    // Tell the member the dimensions of its `dynamicInputs`, which other compiled results write.
    for (const auto& input : result.dynamicInputs[i]) PassDimensionsToReader(input);
    if (member->HasDynamicShape() && !device->FitDynamicShape(*member)) return false;
  }

  // Buffers may have grown, and then they have moved. Make members find each other's tensors again.
  if (!result.ShareDynamicTensors()) return false;
  // Copy the new sizes to the folded result, where the runtime looks for them.
  result.CopySizesFromMembers();
  // Write the new addresses into the code of the members.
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

// Returns the number that sub-command `k` of member `i` has in the report. It consists of the
// numbers of the subgraph, the member and the sub-command, as in "0-2-1". The member's number is
// left out if there is only one member, and the sub-command's if its member has only one.
static std::string GetReportNumber(const KolvexCommand& command, size_t i, size_t k) {
  const auto& subCommandsByMember = command.GetSubCommands();
  std::string number = std::to_string(util::Profiler::graph_index);
  if (subCommandsByMember.size() != 1) number += fmt::format("-{}", i);
  if (subCommandsByMember[i].size() != 1) number += fmt::format("-{}", k);
  return number;
}

// Tells the profiler how long a sub-command took in the last run. In the report, it has the name of
// its accelerator, `target`, and a `number`.
static void ReportSubCommand(const KolvexCommand& command, KolvexCommand::Handle subCommand,
                             std::string_view target, std::string_view number) {
  constexpr double kMicrosecondsPerMillisecond = 1000;
  const uint64_t driverTime = command.GetRunInfo(subCommand, SubCommandInfo::kDriverTime);
  const uint64_t acceleratorTime = command.GetRunInfo(subCommand, SubCommandInfo::kIpTime);
  RecordDriverTimes(
      fmt::format("{}exe#{}", target, number), fmt::format("{} - subgraph#{}", target, number),
      driverTime / kMicrosecondsPerMillisecond, acceleratorTime / kMicrosecondsPerMillisecond);
}

// Tells the profiler how long each sub-command of the last run took. Each member of the result is a
// part of the network for one accelerator. GetSubCommands() has a list of sub-commands for each
// member.
static void ReportSubCommands(const KolvexCompiledResult& result) {
  const KolvexCommand& command = *result.command;
  for (size_t i = 0; i < command.GetSubCommands().size(); ++i) {
    const uint8_t kind = result.members[i].result->GetTargetKind();
    const std::string_view target = compiler::TargetId::KindName(kind);
    const std::vector<KolvexCommand::Handle>& subCommands = command.GetSubCommands()[i];
    for (size_t k = 0; k < subCommands.size(); ++k) {
      ReportSubCommand(command, subCommands[k], target, GetReportNumber(command, i, k));
    }
  }
}

// Tells the profiler how long each sub-command of the last run took. `compiled` is a folded result,
// and its members are the compiled results that were folded into it. If the caller also wants the
// times of single operations, the device of each member reports them if it can.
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
