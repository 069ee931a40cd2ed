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

// Returns the first operation of the model that a kernel was made for, or nullptr if there is none.
const OpOrigin* FindOperation(const OpOriginMap& origins, const CounterRecord& record) {
  constexpr uint32_t kKernelIdMask = 0xFFFF;
  const auto kernel = origins.commands.find(record.kernel & kKernelIdMask);
  if (kernel == origins.commands.end() || kernel->second.origins.empty()) return nullptr;
  return &kernel->second.origins.front();
}

// Returns how many ticks of the KIPU's clock each operation of the model took in the last run, by
// the operation's id. `counters` has a CounterRecord for the start and for the end of each kernel.
std::map<uint32_t, OperationTime> SumTicks(std::span<const uint8_t> counters,
                                           const OpOriginMap& origins) {
  std::map<uint32_t, OperationTime> operations;
  uint32_t start = 0;
  for (; counters.size() >= sizeof(CounterRecord);
       counters = counters.subspan(sizeof(CounterRecord))) {
    CounterRecord record;
    std::memcpy(&record, counters.data(), sizeof(record));
    const OpOrigin* origin = FindOperation(origins, record);
    if (!(record.kernel & CounterRecord::kValid) || !origin) continue;

    if (record.event == CounterRecord::kStart) start = record.ticks;
    if (record.event != CounterRecord::kEnd) continue;
    const auto [operation, isNew] = operations.try_emplace(origin->id, OperationTime{origin->name});
    operation->second.ticks += record.ticks - start;
  }
  return operations;
}

// Logs that Execute couldn't do `action` if `hasSucceeded` is false. Returns `hasSucceeded`.
bool LogUnless(bool hasSucceeded, const char* action) {
  if (!hasSucceeded) LogError("[KIPU Device] Execute() fail to {}", action);
  return hasSucceeded;
}

// Returns how fast the KIPU's clock was in the last run, or std::nullopt if that isn't known.
std::optional<CounterSummary> ReadSummary(const KIPULoadedSections& sections) {
  const bool hasDriverRunIt = !sections.mCounterSummaries.empty();
  if (!hasDriverRunIt) return sections.mPattern->GetCounterSummary();
  CounterSummary summary;
  std::memcpy(&summary, sections.mCounterSummaries.front().get(), sizeof(summary));
  return summary;
}

// Tells the profiler how long each operation took. `subgraph` is a number such as "0" or "0-2".
void ReportTimes(const std::map<uint32_t, OperationTime>& operations, uint32_t ticksPerMillisecond,
                 std::string_view subgraph) {
  for (const auto& [id, operation] : operations) {
    const auto number = static_cast<int32_t>(id);
    util::Profiler::RecordElapsed(
        static_cast<double>(operation.ticks) / ticksPerMillisecond,
        {fmt::format("KIPUexe#{}#{}", subgraph, number),
         fmt::format("KIPU - subgraph#{} OP#{} - {}", subgraph, number, operation.name),
         "KIPU Per-OP Profiling Report", /*per_inference=*/true});
  }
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

// Returns the names of the result's inputs and outputs, by the ids of their buffers. Leaves out
// names of other buffers, for which the pattern would never get memory.
static std::map<uint32_t, std::string> GetOperandNames(const dla::MemoryMap& map,
                                                       const KIPUSection& section) {
  std::map<uint32_t, std::string> names = section.bufferNames;
  std::erase_if(names, [&](const auto& entry) {
    const auto index = map.FindBufferIndexById(entry.first);
    return !index || !IsOperand(map.mBufferMap[*index]);
  });
  return names;
}

// Makes the KIPU measure how long each kernel takes.
static void EnableCounters(const KIPULoadedSections& sections) {
  if (sections.mOpOrigins) {
    sections.mPattern->EnablePMU(sections.mOpOrigins->commands.size() * kCounterBytesPerKernel);
  } else {
    LogError("[KIPU Device] No DebugInfo Section in compiledResult.Stop Profiling process.");
  }
}

// Writes the address of an input or output into the pattern's commands each time it moves.
void KIPUDevice::FollowBuffer(const dla::BufferRecord& buffer,
                              const std::shared_ptr<PatternWrapper>& pattern) {
  GetManager().SetFrontendCallback(
      buffer.handle, [&manager = GetManager(), id = buffer.id, handle = buffer.handle,
                      weakPattern = std::weak_ptr(pattern)] {
        const std::shared_ptr<PatternWrapper> patched = weakPattern.lock();
        const auto memory = manager.GetFrontendMemory(handle);
        if (!memory) {
          LogError("[KIPU Device] PatchPatternIO() invliad host buffer:{}", handle);
          return false;
        }
        if (!patched) return true;  // the network was released, and its commands with it
        return patched->PatchIOInfo(id, *memory);
      });
}

// Allocates the result's inputs and outputs. The commands by which the kernel driver runs a pattern
// contain their addresses.
bool KIPUDevice::AllocateOperands(dla::CompiledResult& result) {
  const std::shared_ptr<PatternWrapper>& pattern = GetSections(result).mPattern;
  for (dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
    if (!IsOperand(buffer)) continue;
    if (!AllocateFrom(GetManager(), buffer, &result)) {
      LogError("[KIPU Device] PreprocessCompiledResult() alloc fail.");
      return false;
    }
    if (pattern->HasArgument(buffer.id)) FollowBuffer(buffer, pattern);
  }
  return true;
}

// Loads the pattern of a result, a program for the KIPU, so that it can run in each inference.
bool KIPUDevice::PreprocessCompiledResult(dla::CompiledResult& result) {
  KIPULoadedSections& sections = GetSections(result);
  const std::span<const uint8_t> code = GetCode(result);
  if (code.empty() || !code.data() || !sections.mSection) {
    LogError("[KIPU Device] PreprocessCompileResult() invalid pattern binary.");
    return false;
  }
  sections.mPattern =
      PatternWrapper::Create(*player_, GetManager().GetEngine(), code.data(), code.size(),
                             GetOperandNames(result.mMemoryMap, *sections.mSection));
  if (!sections.mPattern) return false;
  if (IsPerOpProfileEnabled()) EnableCounters(sections);

  // Kolvex's kernel driver runs patterns by commands that contain the addresses of all buffers, so
  // these must be known now. Without this driver, Execute binds the buffers before each run.
  if (!runsInCommands_) return true;
  return AllocateOperands(result) && BindBuffers(result);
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
  if (!BindBuffers(result)) return false;
  if (!LogUnless(SyncBuffers(result, dla::BufferType::kInput), "flush an input")) return false;
  if (!pattern->Play()) return false;
  if (!LogUnless(SyncBuffers(result, dla::BufferType::kOutput), "invalidate an output")) {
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

// Returns for which accelerator Kolvex's kernel driver gets the commands of a pattern: the copy
// engine if one of them is for it, or else the KIPU.
static quiren::kolvex::DeviceType GetDeviceType(const std::vector<PatternCommand>& commands) {
  using quiren::kolvex::DeviceType;
  const bool hasCopies = std::ranges::any_of(commands, [](const PatternCommand& command) {
    return command.type == static_cast<uint32_t>(DeviceType::kEdma);
  });
  return hasCopies ? DeviceType::kEdma : DeviceType::kKipu;
}

// Adds a buffer to those of a command where the KIPU writes how fast its clock is. The profiler
// needs that to turn ticks into times. Returns false if there isn't enough memory.
static bool AddCounterSummary(kolvex::KolvexSession& session, KIPULoadedSections& sections,
                              std::vector<kolvex::SubCommands::Buffer>& buffers) {
  const kolvex::DriverMemory summary = session.MakeZeroed(sizeof(CounterSummary));
  if (!summary) return false;
  sections.mCounterSummaries.push_back(summary);
  buffers.push_back({summary, quiren::kolvex::Direction::kFromDevice});
  return true;
}

// Describes to Kolvex's kernel driver how to run the result, so that it can run in one command with
// results for other accelerators.
std::optional<kolvex::SubCommands> KIPUDevice::MakeSubCommands(dla::CompiledResult& result,
                                                               kolvex::KolvexSession& session) {
  using quiren::kolvex::Direction;
  KIPULoadedSections& sections = GetSections(result);
  const auto patternCommands = sections.mPattern->GetSubCommands();
  if (!patternCommands) return std::nullopt;
  kolvex::SubCommands commands =
      KolvexEngineDevice::StartSubCommands(result, GetDeviceType(*patternCommands));
  for (const PatternCommand& command : *patternCommands) {
    auto& buffers = commands.buffers.emplace_back();
    for (const auto& [address, direction] : command.buffers) {
      buffers.push_back({kolvex::Borrow(address), static_cast<Direction>(direction)});
    }
    if (IsPerOpProfileEnabled() && !AddCounterSummary(session, sections, buffers)) {
      return std::nullopt;
    }
  }
  return commands;
}

// Tells the profiler how long each operation of the model took in the last run of the result, as
// the KIPU's performance counters have measured it.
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

  constexpr uint32_t kMillisecondsPerSecond = 1000;
  const auto counters = sections.mPattern->GetPMUData();
  const std::optional<CounterSummary> summary = ReadSummary(sections);
  if (!counters || !summary || summary->clock < kMillisecondsPerSecond) {
    LogError("[KIPU Device] No valid PMU buffer. Stop Profiling process.");
    return;
  }
  ReportTimes(SumTicks(*counters, *sections.mOpOrigins), summary->clock / kMillisecondsPerSecond,
              name);
}

}  // namespace quiren::platforms::kipu_dev
