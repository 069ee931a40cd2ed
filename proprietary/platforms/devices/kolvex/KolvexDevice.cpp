#include "proprietary/platforms/devices/kolvex/KolvexDevice.h"

#include <algorithm>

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

KolvexCompiledResult& Fold(dla::CompiledResult& result) {
  return static_cast<KolvexCompiledResult&>(result);
}
const KolvexCompiledResult& Fold(const dla::CompiledResult& result) {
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
  for (const auto& [member, device] : Fold(result).members) device->MapDeviceMemory(*member);
}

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

bool KolvexDevice::SyncInputs(const KolvexCompiledResult& result, std::string_view name) {
  if (SyncBuffers(result, dla::BufferType::kInput)) return true;
  LogWarning("{} input buffer sync failed", name);
  return false;
}

bool KolvexDevice::InvalidateOutputs(const KolvexCompiledResult& result, std::string_view name) {
  if (SyncBuffers(result, dla::BufferType::kOutput)) return true;
  LogWarning("{} output buffer invalidation failed", name);
  return false;
}

void KolvexDevice::SendParameters(KolvexCompiledResult& result, const SubgraphQoSInfo& qos) {
  constexpr uint8_t kSingleAnswer = 1, kSustainedSpeed = 2;
  const auto& subCommands = result.command->GetSubCommands();
  if (qos.subCommands.size() != subCommands.size()) return;
  const QoSInfo& model = GetSettings().runtime->GetQoSInfo();
  commandValues_ = {model.Priority,       model.AbortTime,
                    model.Deadline,       model.Preference == kSingleAnswer,
                    model.PowerPolicy,    model.DelayedPowerOffTime,
                    model.ApplicationType};
  subCommandValues_.clear();
  for (size_t i = 0; i < subCommands.size(); ++i) {
    const SubCmdQoSInfo& own = qos.subCommands[i];
    const uint64_t values[] = {model.Preference == kSustainedSpeed,
                               own.boostValue,
                               own.maxBoostValue,
                               own.minBoostValue,
                               own.executionTime,
                               own.suggestedTime};
    for (size_t k = 0; k < subCommands[i].size(); ++k) {
      subCommandValues_.insert(subCommandValues_.end(), std::begin(values), std::end(values));
    }
  }
  result.command->SetParameters(commandValues_, subCommandValues_);
}

bool KolvexDevice::Execute(dla::CompiledResult& compiled, const ExecutionOptions& options,
                           SubgraphQoSInfo* qos) {
  KolvexCompiledResult& result = Fold(compiled);
  if (!HasWork(result)) return true;
  if (!SyncInputs(result) || !InvalidateOutputs(result)) {
    options.Report(kStatusFailed);
    return false;
  }
  if (qos) SendParameters(result, *qos);
  if (options.fence) return StartFenced(result, options);

  int answer;
  {
    const auto timer = StartTimer("Execute", "Execute On Device");
    answer = result.command->Run();
  }
  GeneratePerformanceReport(result, std::to_string(util::Profiler::graph_index));
  if (answer != 0) {
    options.Report(answer == quiren::kolvex::kTimedOut ? kStatusTimeout : kStatusFailed);
  }
  const bool isVisible = InvalidateOutputs(result);
  if (!isVisible) options.Report(kStatusFailed);
  if (qos && tuning::kShowQoSInfo.Get()) ReadTimes(result, *qos);
  return answer == 0 && isVisible;
}

// What the driver has measured of each member.
void KolvexDevice::ReadTimes(const KolvexCompiledResult& result, SubgraphQoSInfo& qos) {
  const auto& subCommands = result.command->GetSubCommands();
  if (qos.subCommands.size() != subCommands.size()) return;
  for (size_t i = 0; i < subCommands.size(); ++i) {
    SubCmdQoSInfo& own = qos.subCommands[i];
    own.executionTime = own.bandwidth = 0;
    for (const auto handle : subCommands[i]) {
      own.executionTime =
          std::max(own.executionTime, result.command->GetRunInfo(handle, SubCommandInfo::kIpTime));
      own.bandwidth +=
          static_cast<uint32_t>(result.command->GetRunInfo(handle, SubCommandInfo::kBandwidth));
    }
  }
}

bool KolvexDevice::StartFenced(KolvexCompiledResult& result, const ExecutionOptions& options) {
  // Once the driver has begun, somebody has to wait for it: nothing may be missing then.
  const auto fence = std::make_shared<util::FileDescriptor>();
  std::function<void(FenceRecord&)> wait = [this, &result, fence](FenceRecord& record) {
    FinishFenced(result, fence->Get(), record);
  };
  *fence = result.command->RunFenced(options.fence->inputFd);
  if (!*fence) {
    options.Report(kStatusFailed);
    return false;
  }
  // The caller may close his at any time. Without one he can still wait for the event.
  options.fence->outputFd = util::DuplicateDescriptor(fence->Get()).Release();
  options.fence->wait = std::move(wait);
  return true;
}

void KolvexDevice::FinishFenced(KolvexCompiledResult& result, int fence, FenceRecord& record) {
  AwaitFence(fence);
  const RunStatus status = result.command->GetFencedStatus();
  record.status = 0;
  if (status == RunStatus::kTimedOut) record.status |= kStatusTimeout;
  if (status == RunStatus::kFailed) record.status |= kStatusFencedRunFailed;
  if (!InvalidateOutputs(result)) record.status |= kStatusFailed;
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

// What is the caller's memory needs no copy, and may not be touched before a fence signals.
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
  for (const auto& [member, id] : Fold(result).externalInputs) {
    if (!transit.Bring(*member, id, after)) return false;
  }
  return true;
}

bool KolvexDevice::FitDynamicShape(dla::CompiledResult& compiled) {
  KolvexCompiledResult& result = Fold(compiled);
  auto link = result.transitLinks.begin();
  for (const auto& [member, device] : result.members) {
    for (; link != result.transitLinks.end() && link->reader == member.get(); ++link) {
      member->SetObjectRuntimeDims(link->readId,
                                   link->writer->GetObjectRuntimeDims(link->writtenId));
    }
    if (member->HasDynamicShape() && !device->FitDynamicShape(*member)) return false;
  }
  if (!result.JoinBuffers()) return false;
  result.UpdateRecords();
  MapDeviceMemory(result);
  return true;
}

bool KolvexDevice::SetObjectRuntimeDims(dla::CompiledResult& result, uint64_t objId,
                                        const qir::Dimensions& dims) {
  Fold(result).GetMember(objId).SetObjectRuntimeDims(objId, dims);
  return true;
}

const qir::Dimensions& KolvexDevice::GetObjectRuntimeDims(const dla::CompiledResult& result,
                                                          uint64_t objId) const {
  return Fold(result).GetMember(objId).GetObjectRuntimeDims(objId);
}

std::optional<std::vector<uint8_t>> KolvexDevice::GetSubCommandKinds(
    const dla::CompiledResult& result) const {
  std::vector<uint8_t> kinds;
  for (const auto& [member, device] : Fold(result).members) {
    kinds.push_back(member->GetTargetKind());
  }
  return kinds;
}

void KolvexDevice::GeneratePerformanceReport(dla::CompiledResult& compiled, std::string_view name) {
  const KolvexCompiledResult& result = Fold(compiled);
  if (util::Profiler::IsEnabled()) {
    const auto& subCommands = result.command->GetSubCommands();
    for (size_t i = 0; i < subCommands.size(); ++i) {
      const uint8_t kind = result.members[i].result->GetTargetKind();
      const std::string member = subCommands.size() == 1 ? "" : fmt::format("-{}", i);
      for (size_t k = 0; k < subCommands[i].size(); ++k) {
        const std::string number =
            fmt::format("{}{}{}", util::Profiler::graph_index, member,
                        subCommands[i].size() == 1 ? "" : fmt::format("-{}", k));
        const auto getMilliseconds = [&](SubCommandInfo item) {
          return result.command->GetRunInfo(subCommands[i][k], item) / 1000.0;
        };
        const std::string_view target = compiler::TargetId::KindName(kind);
        RecordDriverTimes(fmt::format("{}exe#{}", target, number),
                          fmt::format("{} - subgraph#{}", target, number),
                          getMilliseconds(SubCommandInfo::kDriverTime),
                          getMilliseconds(SubCommandInfo::kIpTime));
      }
    }
  }
  if (!IsPerOpProfileEnabled()) return;
  for (size_t i = 0; i < result.members.size(); ++i) {
    const auto& [member, device] = result.members[i];
    device->GeneratePerformanceReport(*member, fmt::format("{}-{}", name, i));
  }
}

}  // namespace quiren::platforms::kolvex::V2_0
