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

// Updates the addresses in the code of the result's members, because buffers may have moved. The
// code of a ZUNA member can exist twice: for one core, and divided between two cores. Then both
// forms get the new addresses.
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

bool MicroPDevice::IsImageIntact(const MicroPResult& result, bool hasRun) const {
  const uint64_t magic = result.GetHeader().magic;
  if (magic == ImageHeader::kMagic) return true;
  LogError(
      "Code buffer va ({}) and iova ({:#x}) {} corrupted. magic number {}{:#x} is not expected.",
      result.image->hostAddress, result.image->deviceAddress, hasRun ? "is" : "are",
      hasRun ? "after execution: " : "", magic);
  return false;
}

// Tells the MicroP, the processor that controls the accelerators, how urgent the next run is, and
// how fast they should be. It reads that from the headers in the result's image.
void MicroPDevice::WriteParameters(const MicroPResult& result, const SubgraphQoSInfo& qos) const {
  // These settings are for the whole network.
  const QoSInfo& settings = GetSettings().runtime->GetQoSInfo();
  ImageHeader& header = result.GetHeader();
  header.deadline = settings.Deadline;
  header.abortTime = settings.AbortTime;
  header.priority = settings.Priority;
  header.processId = static_cast<uint16_t>(settings.ProcessId);
  if (settings.Preference == kSavePower) header.flags = ImageHeader::kSavesPower;

  // `qos` has settings for each sub-command. In a graph that an If or While layer runs, there can
  // be too few of them. Then none is used.
  const bool hasAllSettings = qos.subCommands.size() == result.subCommands.size();
  if (!hasAllSettings) return;
  for (size_t i = 0; i < result.subCommands.size(); ++i) {
    const SubCmdQoSInfo& request = qos.subCommands[i];
    SubCommandHeader& subCommand = result.GetSubCommand(i);
    subCommand.suggestedTime = request.suggestedTime;
    // The time that the run is expected to take, if known. The MicroP replaces it by the real one.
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

bool MicroPDevice::RunWhole(const MicroPResult& result) {
  const auto timer = util::Profiler::StartTimer(
      {"Execute", "Execute On Device", "Kolvex Device Status (LEVEL 2)", /*per_inference=*/true});
  return Run(result);
}

bool MicroPDevice::RunInPieces(const MicroPResult& result) {
  return MeasureOperations(result, /*run=*/[&] { return Run(result); });
}

// Resets the times and flags of the last run. They are in the result's image, the block of memory
// from which the MicroP reads its commands.
static void ResetTimesAndFlags(const MicroPResult& result) {
  for (size_t i = 0; i < result.subCommands.size(); ++i) {
    result.GetSubCommand(i).driverTime = result.GetSubCommand(i).executionTime = 0;
  }
  result.GetHeader().flags = 0;
}

// Sets bits of the caller's status if a run has failed: one if `hasSucceeded` is false, and others
// for the failures that the MicroP reports in the image.
static void ReportStatus(const MicroPResult& result, bool hasSucceeded,
                         const ExecutionOptions& options) {
  if (!hasSucceeded) options.Report(kStatusFailed);
  const ImageHeader::Completion completion = result.GetHeader().GetCompletion();
  if (completion == ImageHeader::Completion::kTimedOut) options.Report(kStatusTimeout);
  if (completion == ImageHeader::Completion::kFailed) options.Report(kStatusFencedRunFailed);
}

// Copies the time, boost value and bandwidth that each sub-command's header has after a run to
// `qos`, where the caller finds them.
static void ReadMeasurements(const MicroPResult& result, SubgraphQoSInfo& qos) {
  if (qos.subCommands.size() != result.subCommands.size()) return;
  for (size_t i = 0; i < result.subCommands.size(); ++i) {
    const SubCommandHeader& subCommand = result.GetSubCommand(i);
    qos.subCommands[i].executionTime = subCommand.executionTime;
    qos.subCommands[i].boostValue = subCommand.boostValue;
    qos.subCommands[i].bandwidth = subCommand.bandwidth;
  }
}

// Runs a folded result, that is, several parts of a network, on the accelerators. The MicroP, a
// small processor on the chip, reads their commands from an image, a block of memory, and writes
// there how the run went. `qos`, if not nullptr, has settings for the run, and gets its times.
bool MicroPDevice::Execute(dla::CompiledResult& compiled, const ExecutionOptions& options,
                           SubgraphQoSInfo* qos) {
  MicroPResult& result = AsFolded(compiled);
  if (!HasWork(result)) return true;

  // Check that nothing has overwritten the start of the image, and then prepare it for this run.
  if (!IsImageIntact(result, /*hasRun=*/false)) return false;
  ResetTimesAndFlags(result);
  if (qos) WriteParameters(result, *qos);

  // Run the commands in the image, the memory that the MicroP reads. They run all at once, or in
  // small pieces to measure single operations.
  const bool measuresOperations = IsPerOpProfileEnabled();
  bool hasSucceeded = measuresOperations ? RunInPieces(result) : RunWhole(result);
  if (!IsImageIntact(result, /*hasRun=*/true)) return false;
  if (!measuresOperations) ReportSubCommands(result);  // RunInPieces reports by itself

  // Make the outputs visible to the CPU, and tell the caller how the run went.
  hasSucceeded &= InvalidateOutputs(result, "KolvexEngine");
  ReportStatus(result, hasSucceeded, options);
  if (qos) ReadMeasurements(result, *qos);
  return hasSucceeded;
}

}  // namespace quiren::platforms::kolvex::V1_0
