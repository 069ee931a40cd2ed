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

// Returns the first operation of the model that a record's kernel was made for. Returns nullptr if
// there is none, or if the record isn't valid.
const OpOrigin* FindOperation(const OpOriginMap& origins, const CounterRecord& record) {
  constexpr uint32_t kKernelIdMask = 0xFFFF;
  if (!(record.kernel & CounterRecord::kValid)) return nullptr;
  const auto kernel = origins.commands.find(record.kernel & kKernelIdMask);
  if (kernel == origins.commands.end() || kernel->second.origins.empty()) return nullptr;
  return &kernel->second.origins.front();
}

// Returns how many ticks of the KIPU's clock each operation of the model took in the last run, by
// the operation's id. A kernel that computes several operations counts only for the first one.
// `counters` is a list of CounterRecord, with one for the start of each kernel, and then one for
// its end.
std::map<uint32_t, OperationTime> SumTicks(std::span<const uint8_t> counters,
                                           const OpOriginMap& origins) {
  std::map<uint32_t, OperationTime> times;
  uint32_t kernelStart = 0;  // in ticks
  const size_t recordCount = counters.size() / sizeof(CounterRecord);
  for (size_t i = 0; i < recordCount; ++i) {
    CounterRecord record;
    std::memcpy(&record, &counters[i * sizeof(record)], sizeof(record));
    const OpOrigin* operation = FindOperation(origins, record);
    if (!operation) continue;

    if (record.event == CounterRecord::kStart) {
      kernelStart = record.ticks;
    } else if (record.event == CounterRecord::kEnd) {
      const auto time = times.try_emplace(operation->id, OperationTime{operation->name}).first;
      time->second.ticks += record.ticks - kernelStart;
    }
  }
  return times;
}

// Logs that Execute couldn't do `action` if `hasSucceeded` is false. Returns `hasSucceeded`.
bool LogUnless(bool hasSucceeded, const char* action) {
  if (!hasSucceeded) LogError("[KIPU Device] Execute() fail to {}", action);
  return hasSucceeded;
}

// Returns how many ticks per second the KIPU's clock had in the last run, or 0 if that isn't known.
uint32_t GetTicksPerSecond(const KIPULoadedSections& sections) {
  const bool hasDriverRunIt = !sections.mCounterSummaries.empty();
  if (!hasDriverRunIt) {
    const std::optional<CounterSummary> summary = sections.mPattern->GetCounterSummary();
    return summary ? summary->clock : 0;
  }
  CounterSummary summary;
  std::memcpy(&summary, sections.mCounterSummaries.front().get(), sizeof(summary));
  return summary.clock;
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

// Returns the context that the KIPU's libraries expect: the number by which the driver knows the
// session, in place of an address. The pointer keeps the session open. Without a session it is
// empty.
std::shared_ptr<void> GetDriverContext(const std::shared_ptr<kolvex::KolvexSession>& session) {
  if (!session) return nullptr;
  return {session, reinterpret_cast<void*>(uintptr_t{session->GetHandle()})};
}

}  // namespace

KIPUDevice::KIPUDevice(const RuntimeSettings* settings,
                       std::shared_ptr<kolvex::KolvexSession> session)
    : Device(settings, std::make_unique<KIPUMemoryMgr>(
                           settings, KIPUEngineBinding::Open(GetDriverContext(session)))),
      doesDriverRunPatterns_(session != nullptr),
      player_(KIPUPlayer::Open(GetDriverContext(session))) {}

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

// Returns the names of the result's input and output buffers, by the ids of the buffers.
// `bufferNames` can also have names of temporary buffers. These are left out, so that
// PatternWrapper allocates memory for them.
static std::map<uint32_t, std::string> GetOperandNames(
    const dla::MemoryMap& map, const std::map<uint32_t, std::string>& bufferNames) {
  std::map<uint32_t, std::string> names = bufferNames;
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

// Writes the current address of an input or output, the buffer `handle`, into the commands by which
// the kernel driver runs a pattern. `id` is the buffer's id in the compiled result.
static bool UpdateAddress(KIPUMemoryMgr& manager, uint64_t handle, uint32_t id,
                          const std::weak_ptr<PatternWrapper>& weakPattern) {
  const std::shared_ptr<PatternWrapper> pattern = weakPattern.lock();
  const auto memory = manager.GetFrontendMemory(handle);
  if (!memory) {
    LogError("[KIPU Device] PatchPatternIO() invliad host buffer:{}", handle);
    return false;
  }
  const bool isNetworkReleased = !pattern;  // and its commands with it
  return isNetworkReleased || pattern->PatchIOInfo(id, *memory);
}

// Makes the memory manager call UpdateAddress whenever an input or output gets other memory, for
// example because the caller passes another buffer.
void KIPUDevice::UpdateAddressWhenMoved(const dla::BufferRecord& buffer,
                                        const std::shared_ptr<PatternWrapper>& pattern) {
  KIPUMemoryMgr& manager = GetManager();
  // The manager keeps the function even after the network is released, hence the weak pointer.
  manager.SetFrontendCallback(buffer.handle, [&manager, handle = buffer.handle, id = buffer.id,
                                              weakPattern = std::weak_ptr(pattern)] {
    return UpdateAddress(manager, handle, id, weakPattern);
  });
}

// Allocates the result's inputs and outputs. The kernel driver runs the result's pattern, a program
// for the KIPU, by commands that contain the addresses of these buffers.
bool KIPUDevice::AllocateOperands(dla::CompiledResult& result) {
  const std::shared_ptr<PatternWrapper>& pattern = GetSections(result).mPattern;
  for (dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
    if (!IsOperand(buffer)) continue;
    if (!AllocateFrom(GetManager(), buffer, &result)) {
      LogError("[KIPU Device] PreprocessCompiledResult() alloc fail.");
      return false;
    }
    const bool isUsedInCommands = pattern->HasArgument(buffer.id);
    if (isUsedInCommands) UpdateAddressWhenMoved(buffer, pattern);
  }
  return true;
}

// Creates the pattern of a result, a program for the KIPU, from the result's code. Returns nullptr
// and logs an error if that fails.
std::unique_ptr<PatternWrapper> KIPUDevice::LoadPattern(const dla::CompiledResult& result) const {
  const std::optional<KIPUSection>& section = GetSections(result).mSection;
  const std::span<const uint8_t> code = GetCode(result);
  const bool hasCode = !code.empty() && code.data();
  if (!hasCode || !section) {
    LogError("[KIPU Device] PreprocessCompileResult() invalid pattern binary.");
    return nullptr;
  }
  // The pattern knows the result's inputs and outputs by the names of their buffers.
  const auto operandNames = GetOperandNames(result.mMemoryMap, section->bufferNames);
  return PatternWrapper::Create(*player_, GetManager().GetEngine(), code.data(), code.size(),
                                operandNames);
}

// Prepares a compiled result, so that it can run in each inference. Loads its code, which is a
// program for the KIPU, called a pattern.
bool KIPUDevice::PreprocessCompiledResult(dla::CompiledResult& result) {
  KIPULoadedSections& sections = GetSections(result);
  sections.mPattern = LoadPattern(result);
  if (!sections.mPattern) return false;
  if (IsPerOpProfileEnabled()) EnableCounters(sections);

  if (doesDriverRunPatterns_) {
    // The kernel driver runs the pattern by commands that contain the addresses of inputs and
    // outputs. Allocate the inputs and outputs now, so that they have addresses.
    return AllocateOperands(result) && BindBuffers(result);
  }
  // Otherwise, Execute runs the pattern. Before each run, it tells the pattern the addresses of the
  // inputs and outputs.
  return true;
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

// Adds a buffer to `buffers`, the buffers of a command. Each run of the command stores the speed of
// the KIPU's clock in the new buffer. Returns false if there isn't enough memory.
static bool AddClockBuffer(kolvex::KolvexSession& session, KIPULoadedSections& sections,
                           std::vector<kolvex::SubCommands::Buffer>& buffers) {
  const kolvex::DriverMemory summary = session.MakeZeroed(sizeof(CounterSummary));
  if (!summary) return false;
  sections.mCounterSummaries.push_back(summary);
  buffers.push_back({summary, quiren::kolvex::Direction::kFromDevice});
  return true;
}

// Returns the buffers of a command in the form that Kolvex's kernel driver needs. Their memory
// still belongs to the pattern.
static std::vector<kolvex::SubCommands::Buffer> BorrowBuffers(const PatternCommand& command) {
  std::vector<kolvex::SubCommands::Buffer> buffers;
  for (const auto& [address, direction] : command.buffers) {
    buffers.push_back({kolvex::Borrow(address), static_cast<quiren::kolvex::Direction>(direction)});
  }
  return buffers;
}

// Describes to Kolvex's kernel driver how to run the result's pattern, a program for the KIPU. The
// driver needs a list of buffers for each command of the program.
std::optional<kolvex::SubCommands> KIPUDevice::MakeSubCommands(dla::CompiledResult& result,
                                                               kolvex::KolvexSession& session) {
  KIPULoadedSections& sections = GetSections(result);
  const std::optional<std::vector<PatternCommand>> commands = sections.mPattern->GetCommands();
  if (!commands) return std::nullopt;

  kolvex::SubCommands description =
      KolvexEngineDevice::MakeEmptySubCommands(result, GetDeviceType(*commands));
  for (const PatternCommand& command : *commands) {
    std::vector<kolvex::SubCommands::Buffer> buffers = BorrowBuffers(command);
    // The KIPU measures times in ticks of its clock, so the profiler needs the clock's speed.
    if (IsPerOpProfileEnabled() && !AddClockBuffer(session, sections, buffers)) {
      return std::nullopt;
    }
    description.buffers.push_back(std::move(buffers));
  }
  return description;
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
  const uint32_t ticksPerMillisecond = GetTicksPerSecond(sections) / kMillisecondsPerSecond;
  if (!counters || ticksPerMillisecond == 0) {
    LogError("[KIPU Device] No valid PMU buffer. Stop Profiling process.");
    return;
  }
  ReportTimes(SumTicks(*counters, *sections.mOpOrigins), ticksPerMillisecond, name);
}

}  // namespace quiren::platforms::kipu_dev
