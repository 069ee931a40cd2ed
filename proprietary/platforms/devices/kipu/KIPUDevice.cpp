#include "proprietary/platforms/devices/kipu/KIPUDevice.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "common/Profiler.h"
#include "proprietary/backends/kipu/Csv.h"
#include "qir/serialization/BinaryReader.h"
#include "runtime/BufferAllocation.h"

namespace quiren::platforms::kipu_dev {

using namespace quiren::kipu;  // NOLINT: all of it is about the KIPU

namespace {

KIPULoadedSections& GetSections(const dla::CompiledResult& result) {
  return static_cast<KIPULoadedSections&>(*result.mTargetData);
}

bool IsOperand(const dla::BufferRecord& buffer) {
  return buffer.bufferType == dla::BufferType::kInput ||
         buffer.bufferType == dla::BufferType::kOutput;
}

// How long an operation of the model took.
struct OperationTime {
  std::string name;
  uint64_t ticks = 0;
};

// Returns how many ticks of the KIPU's clock each operation of the model took in the last run, by
// the operation's id. `counters` is a list of CounterRecord: one for the start of each kernel, and
// one for its end. `origins` has the operations that each kernel was made for. The time of a kernel
// counts for the first of them.
std::map<uint32_t, OperationTime> SumTicks(std::span<const uint8_t> counters,
                                           const OpOriginMap& origins) {
  constexpr uint32_t kKernelIdMask = 0xFFFF;
  std::map<uint32_t, OperationTime> operations;
  uint32_t start = 0;
  for (; counters.size() >= sizeof(CounterRecord);
       counters = counters.subspan(sizeof(CounterRecord))) {
    CounterRecord record;
    std::memcpy(&record, counters.data(), sizeof(record));
    // Skip invalid records, and kernels that belong to no operation of the model.
    if (!(record.kernel & CounterRecord::kValid)) continue;
    const auto kernel = origins.commands.find(record.kernel & kKernelIdMask);
    if (kernel == origins.commands.end() || kernel->second.origins.empty()) continue;

    // Remember when a kernel starts. When it ends, add the time since then to that of its
    // operation.
    if (record.event == CounterRecord::kStart) start = record.ticks;
    if (record.event != CounterRecord::kEnd) continue;
    const OpOrigin& origin = kernel->second.origins.front();
    const auto [operation, isNew] = operations.try_emplace(origin.id, OperationTime{origin.name});
    operation->second.ticks += record.ticks - start;
  }
  return operations;
}

}  // namespace

KIPUDevice::KIPUDevice(const RuntimeSettings* settings,
                       std::shared_ptr<kolvex::KolvexSession> session)
    : Device(settings, std::make_unique<KIPUMemoryMgr>(settings, KIPUEngineBinding::Open(session))),
      runsInCommands_(session != nullptr),
      player_(KIPUPlayer::Open(session)) {}

std::optional<std::string> KIPUDevice::CheckCompatibility(const dla::CompiledResult& result) {
  const auto stored =
      std::ranges::find(result.mRawSections, KIPUSection::kTag, &SectionRecord::GetTag);
  const auto section =
      stored == result.mRawSections.end() ? std::nullopt : FromBytes<KIPUSection>(stored->mData);
  if (!section) return "There is no valid KIPU section.";
  if (player_->IsVersionSupported(section->patternVersion)) return std::nullopt;
  return "The KIPU pattern version is not supported.";
}

// Reads what the backend for the KIPU has stored with a compiled result for this device.
std::unique_ptr<LoadedSections> KIPUDevice::DeserializeTargetData(
    std::span<const SectionRecord> sections) {
  auto loaded = std::make_unique<KIPULoadedSections>();
  for (const SectionRecord& section : sections) {
    if (section.GetTag() == KIPUSection::kTag) {
      loaded->mSection = FromBytes<KIPUSection>(section.mData);
    } else {
      KolvexEngineDevice::LoadSection(*loaded, section);
    }
  }
  return loaded;
}

bool KIPUDevice::PreprocessCompiledResult(dla::CompiledResult& result) {
  KIPULoadedSections& sections = GetSections(result);
  const std::span<const uint8_t> code = GetCode(result);
  if (code.empty() || !code.data() || !sections.mSection) {
    LogError("[KIPU Device] PreprocessCompileResult() invalid pattern binary.");
    return false;
  }

  // Drop the names of buffers that don't exist, or that are neither input nor output. An
  // argument of the pattern with such a name would never get memory.
  std::map<uint32_t, std::string> names = sections.mSection->bufferNames;
  std::erase_if(names, [&](const auto& entry) {
    const auto index = result.mMemoryMap.FindBufferIndexById(entry.first);
    return !index || !IsOperand(result.mMemoryMap.mBufferMap[*index]);
  });
  sections.mPattern =
      PatternWrapper::Create(*player_, GetManager().GetEngine(), code.data(), code.size(), names);
  if (!sections.mPattern) return false;

  if (IsPerOpProfileEnabled()) {
    if (!sections.mOpOrigins) {
      LogError("[KIPU Device] No DebugInfo Section in compiledResult.Stop Profiling process.");
    } else {
      sections.mPattern->EnablePMU(sections.mOpOrigins->commands.size() * kCounterBytesPerKernel);
    }
  }
  if (!runsInCommands_) return true;

  // The kernel driver's commands contain the addresses of inputs and outputs, so these need memory
  // now. When a buffer moves later, the callback writes the new address into the commands.
  for (dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
    if (!IsOperand(buffer)) continue;
    if (!AllocateFrom(GetManager(), buffer, &result)) {
      LogError("[KIPU Device] PreprocessCompiledResult() alloc fail.");
      return false;
    }
    if (!sections.mPattern->HasArgument(buffer.id)) continue;
    GetManager().SetFrontendCallback(
        buffer.handle, [&manager = GetManager(), id = buffer.id, handle = buffer.handle,
                        pattern = std::weak_ptr(sections.mPattern)] {
          // The pattern is gone if the network was released. Then there is nothing to change.
          const std::shared_ptr<PatternWrapper> patched = pattern.lock();
          const auto memory = manager.GetFrontendMemory(handle);
          if (memory) return !patched || patched->PatchIOInfo(id, *memory);
          LogError("[KIPU Device] PatchPatternIO() invliad host buffer:{}", handle);
          return false;
        });
  }
  return BindBuffers(result);
}

bool KIPUDevice::BindBuffers(const dla::CompiledResult& result) {
  PatternWrapper& pattern = *GetSections(result).mPattern;
  return std::ranges::all_of(result.mMemoryMap.mBufferMap, [&](const dla::BufferRecord& buffer) {
    if (!IsOperand(buffer) || !pattern.HasArgument(buffer.id)) return true;
    const auto memory = GetManager().GetFrontendMemory(buffer.handle);
    return memory && pattern.SetIOBuffer(buffer.id, *memory);
  });
}

// Runs a compiled result on the KIPU. Its code is a pattern, a program with all commands and
// constants, which a library of the KIPU plays.
bool KIPUDevice::Execute(dla::CompiledResult& result, const ExecutionOptions&, SubgraphQoSInfo*) {
  const std::shared_ptr<PatternWrapper>& pattern = GetSections(result).mPattern;
  if (!pattern) {
    LogError("[KIPU Device] Execute() fail to find pattern ID:{}", result.GetCodeObjectId(0));
    return false;
  }

  // Tell the pattern where inputs and outputs are, and make the inputs visible to the KIPU.
  if (!BindBuffers(result)) return false;
  if (!SyncBuffers(result, dla::BufferType::kInput)) {
    LogError("[KIPU Device] Execute() fail to flush an input");
    return false;
  }
  if (!pattern->Play()) return false;
  if (!SyncBuffers(result, dla::BufferType::kOutput)) {
    LogError("[KIPU Device] Execute() fail to invalidate an output");
    return false;
  }

  if (tuning::kKIPUDumpTempBuffers.Get()) pattern->DumpTempBuffers(GetKipuLogTmpPath());
  if (IsPerOpProfileEnabled()) {
    GeneratePerformanceReport(result, std::to_string(util::Profiler::graph_index));
  }
  return true;
}

bool KIPUDevice::CopyToDevice(const DeviceBufferRef& buffer, const void* source, uint64_t length) {
  if (GetManager().IsION(buffer.handle)) return true;
  if (GetManager().GetHostPtr(buffer.handle)) return Device::CopyToDevice(buffer, source, length);
  LogError("[KIPU Device] PreprocessInput() invalid host ptr.");
  return false;
}

bool KIPUDevice::CopyFromDevice(void* destination, uint64_t length, const DeviceBufferRef& buffer) {
  if (GetManager().IsION(buffer.handle)) return true;
  if (GetManager().GetHostPtr(buffer.handle)) {
    return Device::CopyFromDevice(destination, length, buffer);
  }
  LogError("[KIPU Device] PostprocessOutput() invalid host ptr.");
  return false;
}

// Describes to Kolvex's kernel driver how to run the result, so that it can run in one command with
// results for other accelerators. The KIPU's library makes the sub-commands for that.
std::optional<kolvex::SubCommands> KIPUDevice::MakeSubCommands(dla::CompiledResult& result,
                                                               kolvex::KolvexSession& session) {
  using quiren::kolvex::DeviceType;
  using quiren::kolvex::Direction;
  KIPULoadedSections& sections = GetSections(result);
  const auto patternCommands = sections.mPattern->GetSubCommands();
  if (!patternCommands) return std::nullopt;

  // The driver gets all commands of a result as work for the same accelerator: the copy engine if
  // one of them is for it, or else the KIPU.
  const bool hasCopies = std::ranges::any_of(*patternCommands, [](const PatternCommand& command) {
    return command.type == static_cast<uint32_t>(DeviceType::kEdma);
  });
  kolvex::SubCommands commands = KolvexEngineDevice::StartSubCommands(
      result, hasCopies ? DeviceType::kEdma : DeviceType::kKipu);
  for (const PatternCommand& command : *patternCommands) {
    auto& buffers = commands.buffers.emplace_back();
    for (const auto& [address, direction] : command.buffers) {
      buffers.push_back({kolvex::Borrow(address), static_cast<Direction>(direction)});
    }

    // Add a buffer to which the KIPU writes how fast its clock is, for GeneratePerformanceReport.
    if (!IsPerOpProfileEnabled()) continue;
    const kolvex::DriverMemory summary = session.MakeZeroed(sizeof(CounterSummary));
    if (!summary) return std::nullopt;
    sections.mCounterSummaries.push_back(summary);
    buffers.push_back({summary, Direction::kFromDevice});
  }
  return commands;
}

// Tells the profiler how long each operation of the model took in the last run of the result, as
// the KIPU's performance counters have measured it. `name` is the subgraph's number in the report,
// such as "0" or "0-2".
void KIPUDevice::GeneratePerformanceReport(dla::CompiledResult& result, std::string_view name) {
  const KIPULoadedSections& sections = GetSections(result);
  if (!sections.mOpOrigins) {
    LogError("[KIPU Device] No DebugInfo Section in compiledResult.Stop Profiling process.");
    return;
  }
  if (!sections.mPattern) {
    LogError("[KIPU Device] GeneratePerformanceReport() no valid pattern.");
    return;
  }

  // The summary says how fast the KIPU's clock is. It comes from the player, or from the first
  // sub-command if the kernel driver has run the pattern.
  const auto counters = sections.mPattern->GetPMUData();
  std::optional<CounterSummary> summary;
  if (sections.mCounterSummaries.empty()) {
    summary = sections.mPattern->GetCounterSummary();
  } else {
    summary.emplace();
    std::memcpy(&*summary, sections.mCounterSummaries.front().get(), sizeof(CounterSummary));
  }
  constexpr uint32_t kMillisecondsPerSecond = 1000;
  if (!counters || !summary || summary->clock < kMillisecondsPerSecond) {
    LogError("[KIPU Device] No valid PMU buffer. Stop Profiling process.");
    return;
  }

  const uint32_t ticksPerMillisecond = summary->clock / kMillisecondsPerSecond;
  for (const auto& [id, operation] : SumTicks(*counters, *sections.mOpOrigins)) {
    const auto operationNumber = static_cast<int32_t>(id);
    util::Profiler::RecordElapsed(
        static_cast<double>(operation.ticks) / ticksPerMillisecond,
        {fmt::format("KIPUexe#{}#{}", name, operationNumber),
         fmt::format("KIPU - subgraph#{} OP#{} - {}", name, operationNumber, operation.name),
         "KIPU Per-OP Profiling Report", /*per_inference=*/true});
  }
}

}  // namespace quiren::platforms::kipu_dev
