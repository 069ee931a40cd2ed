#include "proprietary/platforms/devices/zuna/ZUNADevice.h"

#include <algorithm>

#include "common/Log.h"
#include "common/Profiler.h"
#include "proprietary/platforms/devices/zuna/PMUReport.h"
#include "proprietary/platforms/devices/zuna/PMUSettings.h"
#include "qir/serialization/BinaryReader.h"
#include "quiren/proprietary/kolvex/Metadata.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"
#include "quiren/proprietary/zuna3/Commands.h"

namespace quiren::platforms::zuna_linux {

using quiren::kolvex::DeviceType;
using quiren::kolvex::Direction;

namespace {

constexpr size_t kCounterHeaderSize = 8;  // bytes, see PMURecords

// Returns how many images an input has in this inference, or std::nullopt if this number was
// already known when the network was compiled.
std::optional<uint32_t> GetDynamicBatch(const dla::MemoryObject& input) {
  if (!input.HasDynamicBatch()) return std::nullopt;
  const qir::Dimensions& current = input.objRuntimeDimensions;
  return current.empty() ? 0 : current[0];
}

// Returns how many images the inputs with a dynamic batch have in this inference, or 0 if there are
// no such inputs. Returns std::nullopt and logs an error if they have different numbers of images,
// because ZUNA can't run these together.
std::optional<uint32_t> FindDynamicBatch(const dla::CompiledResult& result) {
  std::optional<uint32_t> batch;
  for (const auto& [link, entries] : result.mIOOpndToTensorMap.mInputMap) {
    for (const dla::IOEntry& entry : entries) {
      if (entry.IsUnread()) continue;
      const std::optional<uint32_t> inputBatch =
          GetDynamicBatch(result.mMemoryMap.GetObject(entry.mId));
      if (!inputBatch) continue;
      if (!batch) batch = inputBatch;
      if (*inputBatch != *batch) {
        LogError("ZUNA can't run inputs with batches of {} and {} together", *batch, *inputBatch);
        return std::nullopt;
      }
    }
  }
  if (!batch) return 0;  // no input has a dynamic batch
  return batch;
}

// Returns how many batches of commands the code for ZUNA 3.0 has. ZUNA's performance counters treat
// each batch as one command, for which they write a record.
uint32_t CountCommandBatches(std::span<const uint8_t> code) {
  zuna3::StreamReader reader(
      {reinterpret_cast<const uint32_t*>(code.data()), code.size() / sizeof(uint32_t)});
  uint32_t count = 0;
  while (const auto packet = reader.Next()) count = packet->batch + 1;
  return count;
}

// Sets the number of all tiles, which is in the lower 24 bits of the field `tiles`. The upper 8
// bits stay as the compiler has set them.
void SetTileCount(zuna1::CommandRecord& command, uint32_t count) {
  constexpr uint32_t kUpperBits = 0xFF000000;
  const auto oldValue = static_cast<uint32_t>(command.Get(zuna1::Field::tiles));
  command.SetLowBits(zuna1::Field::tiles, (oldValue & kUpperBits) | count);
}

// Changes a command for ZUNA 1.5 to 2.1 so that it computes `batch` images. Returns false if
// `batch` is too large.
bool SetBatch(zuna1::CommandRecord& command, uint32_t batch) {
  using zuna1::Field;
  // ZUNA cuts each image into tiles.
  const uint64_t tiles =
      batch * command.Get(Field::tilesX) * command.Get(Field::tilesY) * command.Get(Field::tilesC);
  // The command has 8 bits for `batch`, in Field::tilesN, and 24 bits for `tiles`, in Field::tiles.
  constexpr uint32_t kMaxBatch = 0xFF, kMaxTiles = 0xFFFFFF;
  if (batch > kMaxBatch || tiles > kMaxTiles) return false;

  command.SetLowBits(Field::inputBatches, batch);
  command.SetLowBits(Field::outputBatches, batch);
  command.SetLowBits(Field::tilesN, batch);
  SetTileCount(command, static_cast<uint32_t>(tiles));
  return true;
}

// Changes all commands in `code` so that they compute `batch` images, a number that the compiler
// couldn't know. Returns false and logs an error if `batch` is too large.
bool SetBatch(std::span<uint8_t> code, uint32_t batch) {
  constexpr size_t kCommandSize = sizeof(zuna1::CommandRecord);
  for (size_t offset = 0; offset + kCommandSize <= code.size(); offset += kCommandSize) {
    if (SetBatch(reinterpret_cast<zuna1::CommandRecord&>(code[offset]), batch)) continue;
    LogError("ZUNA can't run a batch of {}", batch);
    return false;
  }
  return true;
}

}  // namespace

std::optional<std::string> ZUNADeviceBase::CheckCompatibility(const dla::CompiledResult& result) {
  const size_t needed = result.mCodeInfoTable.size();  // it has a code object for each core
  const int32_t cores = HwConfig::GetInt({"devices", "ZUNA", "amount"});
  if (cores <= 0 || needed <= static_cast<size_t>(cores)) return {};
  return fmt::format("the {} cores that it needs, where there are {}", needed, cores);
}

// Reads what the backend for ZUNA has stored with a compiled result for this device. Sections that
// other accelerators have, too, are read by the base class.
std::unique_ptr<LoadedSections> ZUNADeviceBase::DeserializeTargetData(
    std::span<const SectionRecord> sections) {
  auto loaded = std::make_unique<ZUNALoadedSections>();
  for (const SectionRecord& section : sections) {
    switch (section.GetTag()) {
      case zuna::kBandwidthSection:
        loaded->mBandwidth = FromBytes<zuna::BandwidthHint>(section.mData);
        break;
      case zuna::kMultiCoreScheduleSection:
        loaded->mSchedule = FromBytes<zuna::MultiCoreSchedule>(section.mData);
        break;
      case zuna::kTargetParametersSection:
        // This section has ZUNA's frequency. It is stored as a DirectCoupleInfo, a record that can
        // hold any parameters.
        loaded->mTargetParameters = FromBytes<zuna::DirectCoupleInfo>(section.mData);
        break;
      default:
        LoadSection(*loaded, section);
    }
  }
  return loaded;
}

std::optional<kolvex::SubCommands> V1_X::ZUNADevice::MakeSubCommands(
    dla::CompiledResult& result, kolvex::KolvexSession& session) {
  return DescribeCode(result, session, DeviceType::kZuna, Direction::kNone, [](size_t size) {
    return quiren::kolvex::Zuna1Metadata{
        .codeSize = static_cast<uint32_t>(size),
        .commandCount = static_cast<uint32_t>(size / sizeof(zuna1::CommandRecord))};
  });
}

bool V1_X::ZUNADevice::FitDynamicShape(dla::CompiledResult& result) {
  constexpr uint32_t kExtraRows = 1;  // ZUNA needs room for one more row than an image has
  const std::optional<uint32_t> batch = FindDynamicBatch(result);
  return batch && (*batch == 0 || SetBatch(GetCode(result), *batch)) &&
         ResizeTensors(result, kExtraRows);
}

// The positions of the buffers for performance counters among those of a sub-command.
constexpr uint32_t kCounterConfig = 3, kCounterHeader = 4, kCounterOutput = 5;

// Returns what the driver has to know about a sub-command.
static quiren::kolvex::Zuna3Metadata MakeMetadata(const PMUSettings& counters) {
  quiren::kolvex::Zuna3Metadata metadata;
  if (!counters.enabled) return metadata;
  metadata.counterConfig = kCounterConfig;
  metadata.counterHeader = kCounterHeader;
  metadata.counterOutput = kCounterOutput;
  return metadata;
}

// Adds the buffers kCounterConfig, kCounterHeader and kCounterOutput to those of a sub-command.
// After a run, GeneratePerformanceReport finds in `sections` what ZUNA has written there.
static void AddCounterBuffers(const PMUSettings& counters, kolvex::KolvexSession& session,
                              ZUNALoadedSections& sections,
                              std::vector<kolvex::SubCommands::Buffer>& buffers) {
  const auto& [header, output, size] = sections.mCounters.emplace_back(
      session.MakeZeroed(kCounterHeaderSize), session.MakeZeroed(counters.outputBufferSize),
      counters.outputBufferSize);
  buffers.push_back({session.MakeRecord(PMUConfigBlock(counters)), Direction::kToDevice});
  buffers.push_back({header, Direction::kFromDevice});
  buffers.push_back({output, Direction::kFromDevice});
}

// Returns the settings of ZUNA's performance counters for a run of `code`. They are only enabled if
// the profiler wants to know the time of each operation. ZUNA then writes a record of the counters
// for each batch of commands.
static PMUSettings GetCounterSettings(std::span<const uint8_t> code) {
  return GetPMUSettings(IsPerOpProfileEnabled() ? CountCommandBatches(code) : 0);
}

static bool HasAllMemory(const std::vector<kolvex::SubCommands::Buffer>& buffers) {
  return std::ranges::all_of(buffers, [](const auto& buffer) { return buffer.memory != nullptr; });
}

// Describes to Kolvex's kernel driver how to run a compiled result: by a sub-command for each ZUNA
// core, with its buffers. Returns std::nullopt if there isn't enough memory.
std::optional<kolvex::SubCommands> V3_0::ZUNADevice::MakeSubCommands(
    dla::CompiledResult& result, kolvex::KolvexSession& session) {
  using Buffer = kolvex::SubCommands::Buffer;
  constexpr size_t kAnswerSize = 16;  // bytes that ZUNA writes after each run
  auto& sections = static_cast<ZUNALoadedSections&>(*result.mTargetData);
  kolvex::SubCommands subCommands = MakeEmptySubCommands(result, DeviceType::kZuna);
  for (size_t core = 0; core < result.mCodeInfoTable.size(); ++core) {
    const std::span<uint8_t> code = GetCode(result, core);
    const PMUSettings counters = GetCounterSettings(code);
    const Buffer metadata = {session.MakeRecord(MakeMetadata(counters)), Direction::kToDevice};
    const Buffer answer = {session.MakeZeroed(kAnswerSize), Direction::kFromDevice};

    // The driver expects the buffers in this order. Those for performance counters come last.
    std::vector<Buffer> buffers = {metadata, answer, UseCode(code)};
    if (counters.enabled) AddCounterBuffers(counters, session, sections, buffers);
    if (!HasAllMemory(buffers)) return std::nullopt;
    subCommands.buffers.push_back(std::move(buffers));
  }
  return subCommands;
}

void V3_0::ZUNADevice::GeneratePerformanceReport(dla::CompiledResult& result,
                                                 std::string_view name) {
  const auto& sections = static_cast<const ZUNALoadedSections&>(*result.mTargetData);
  std::vector<PMURecords> cores;
  for (const auto& [header, output, size] : sections.mCounters) {
    cores.push_back({static_cast<uint32_t>(cores.size()),
                     {header.get(), kCounterHeaderSize},
                     {output.get(), size}});
  }
  ReportOperations(cores, sections.mOpOrigins.value_or(OpOriginMap()), name);
}

}  // namespace quiren::platforms::zuna_linux
