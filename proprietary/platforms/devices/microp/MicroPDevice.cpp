#include "proprietary/platforms/devices/microp/MicroPDevice.h"

#include "common/Log.h"
#include "common/Profiler.h"
#include "proprietary/platforms/devices/kolvex/KolvexRewritePass.h"
#include "proprietary/platforms/devices/kolvex/KolvexTransitHandler.h"
#include "proprietary/platforms/devices/microp/OperationProfile.h"
#include "runtime/Runtime.h"

namespace quiren::platforms::kolvex::V1_0 {
namespace {

// This device only gets results that KolvexRewritePass has folded.
MicroPResult& AsFolded(dla::CompiledResult& result) { return static_cast<MicroPResult&>(result); }

}  // namespace

std::unique_ptr<Device> MicroPDevice::Create(Runtime& runtime) {
  const RuntimeSettings* settings = &runtime.GetSettings();
  MicroPInstance instance = OpenMicroPInstance();
  std::unique_ptr<V2_0::KolvexEngine> created = V2_0::KolvexEngine::Create(settings);
  if (!instance || !created) return nullptr;
  V2_0::KolvexEngine& engine = *created;
  runtime.AddEngine(compiler::TargetId::KOLVEX_1_0, std::move(created));
  runtime.AddTransitHandler(std::make_unique<KolvexTransitHandler>());
  runtime.AddGraphPass(std::make_unique<KolvexRewritePass>(runtime, BuildMicroPResult));
  return std::make_unique<MicroPDevice>(settings, engine, std::move(instance));
}

// Writes the addresses of buffers that have moved into the code of the result's members. If the
// code of a member was divided between two ZUNA cores, this second form of it needs the addresses,
// too.
void MicroPDevice::MapDeviceMemory(dla::CompiledResult& compiled) {
  KolvexDevice::MapDeviceMemory(compiled);
  MicroPResult& result = AsFolded(compiled);
  for (MicroPResult::SplitCode& split : result.splitCodes) {
    for (size_t core = 0; core < split.bindings.size(); ++core) {
      split.memoryMap.MapMovedBuffers(
          split.bindings[core], result.GetImage() + split.offsets[core],
          [&split](uint64_t buffer) { return split.memory->GetDevBufferRef(buffer); });
    }
  }
}

bool MicroPDevice::IsIntact(const MicroPResult& result, bool hasRun) const {
  const uint64_t magic = result.GetHeader().magic;
  if (magic == ImageHeader::kMagic) return true;
  LogError(
      "Code buffer va ({}) and iova ({:#x}) {} corrupted. magic number {}{:#x} is not expected.",
      result.image->hostAddress, result.image->deviceAddress, hasRun ? "is" : "are",
      hasRun ? "after execution: " : "", magic);
  return false;
}

// Writes into the image, the block of memory with a result's commands, how urgent the next run is,
// and how fast the accelerators should be. The MicroP, the processor that controls the
// accelerators, reads that from the image's header and, for each member of the result, from its
// sub-command.
void MicroPDevice::WriteParameters(const MicroPResult& result, const SubgraphQoSInfo& qos) const {
  constexpr uint8_t kFastAnswer = 1;  // QUIREN_PREFER_FAST_SINGLE_ANSWER of the C interface
  const QoSInfo& model = GetSettings().runtime->GetQoSInfo();
  ImageHeader& header = result.GetHeader();
  header.deadline = model.Deadline;
  header.abortTime = model.AbortTime;
  header.priority = model.Priority;
  header.processId = static_cast<uint16_t>(model.ProcessId);
  if (model.Preference == kFastAnswer) header.flags = ImageHeader::kPrefersSpeed;

  // In the graph of an If or While layer, `qos` has a single record, whatever the number of
  // members.
  if (qos.subCommands.size() != result.subCommands.size()) return;
  for (size_t i = 0; i < result.subCommands.size(); ++i) {
    const SubCmdQoSInfo& request = qos.subCommands[i];
    SubCommandHeader& subCommand = result.GetSubCommand(i);
    subCommand.suggestedTime = request.suggestedTime;
    subCommand.executionTime = static_cast<uint32_t>(request.executionTime);
    subCommand.boostValue = request.boostValue;
    subCommand.bandwidth = request.bandwidth;
  }
}

bool MicroPDevice::Run(const MicroPResult& result) {
  if (!instance_->Flush(result.image.get())) {
    LogWarning("KolvexEngine code buffer sync failed");
    return false;
  }
  return SyncInputs(result, "KolvexEngine") && instance_->Run(result.image.get()) != 0;
}

// Runs a folded result, that is, several parts of a network. The MicroP, a small processor on the
// chip, gets them as one image, and gives their commands to the accelerators.
bool MicroPDevice::Execute(dla::CompiledResult& compiled, const ExecutionOptions& options,
                           SubgraphQoSInfo* qos) {
  MicroPResult& result = AsFolded(compiled);
  if (!HasWork(result)) return true;
  if (!IsIntact(result, /*hasRun=*/false)) return false;

  // Reset the times and flags, which are still those of the last run.
  for (size_t i = 0; i < result.subCommands.size(); ++i) {
    result.GetSubCommand(i).driverTime = result.GetSubCommand(i).executionTime = 0;
  }
  result.GetHeader().flags = 0;
  if (qos) WriteParameters(result, *qos);

  bool hasSucceeded;
  if (IsPerOpProfileEnabled()) {
    hasSucceeded = MeasureOperations(result, [&] { return Run(result); });
  } else {
    const auto timer = util::Profiler::StartTimer(
        {"Execute", "Execute On Device", "Kolvex Device Status (LEVEL 2)", /*per_inference=*/true});
    hasSucceeded = Run(result);
  }
  if (!IsIntact(result, /*hasRun=*/true)) return false;
  if (!IsPerOpProfileEnabled()) ReportSubCommands(result);  // else MeasureOperations has done it

  hasSucceeded &= InvalidateOutputs(result, "KolvexEngine");
  if (!hasSucceeded) options.Report(kStatusFailed);
  switch (result.GetHeader().GetCompletion()) {
    case ImageHeader::Completion::kTimedOut:
      options.Report(kStatusTimeout);
      break;
    case ImageHeader::Completion::kFailed:
      options.Report(kStatusFencedRunFailed);
      break;
    default:
      break;
  }

  // Tell the caller what the MicroP has measured.
  if (qos && qos->subCommands.size() == result.subCommands.size()) {
    for (size_t i = 0; i < result.subCommands.size(); ++i) {
      const SubCommandHeader& subCommand = result.GetSubCommand(i);
      qos->subCommands[i].executionTime = subCommand.executionTime;
      qos->subCommands[i].boostValue = subCommand.boostValue;
      qos->subCommands[i].bandwidth = subCommand.bandwidth;
    }
  }
  return hasSucceeded;
}

}  // namespace quiren::platforms::kolvex::V1_0
