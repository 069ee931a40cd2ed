#include "proprietary/platforms/devices/zuna/ZUNADevice.h"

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

// Returns how many images the inputs with a dynamic batch have in this inference, or 0 if there are
// no such inputs. ZUNA can only run a single batch, so this returns std::nullopt and logs an error
// if the inputs have different ones.
std::optional<uint32_t> FindDynamicBatch(const dla::CompiledResult& result) {
  std::optional<uint32_t> batch;
  for (const auto& [link, entries] : result.mIOOpndToTensorMap.mInputMap) {
    for (const dla::IOEntry& entry : entries) {
      if (entry.IsUnread()) continue;
      const dla::MemoryObject& object = result.mMemoryMap.GetObject(entry.mId);
      const qir::Dimensions& declared = object.objGraphDimensions;
      // Skip inputs whose batch was known when the network was compiled.
      if (declared.empty() || declared[0] != qir::kDynamic) continue;
      const uint32_t inputBatch =
          object.objRuntimeDimensions.empty() ? 0 : object.objRuntimeDimensions[0];
      if (batch.value_or(inputBatch) != inputBatch) {
        LogError("ZUNA can't run inputs with batches of {} and {} together", *batch, inputBatch);
        return std::nullopt;
      }
      batch = inputBatch;
    }
  }
  return batch.value_or(0);
}

// Returns how many batches of commands the code for ZUNA 3.0 has. For each of them, ZUNA writes a
// record with the values of its performance counters.
uint32_t CountCommandBatches(std::span<const uint8_t> code) {
  zuna3::StreamReader reader(
      {reinterpret_cast<const uint32_t*>(code.data()), code.size() / sizeof(uint32_t)});
  uint32_t count = 0;
  while (const auto packet = reader.Next()) count = packet->batch + 1;
  return count;
}

// Makes all commands in `code`, which is for ZUNA 1.5 to 2.1, work on `batch` images. The compiler
// couldn't know this number. Returns false and logs an error if there are too many images.
bool SetBatch(std::span<uint8_t> code, uint32_t batch) {
  using zuna1::Field;
  constexpr uint64_t kMaxTiles = (1 << 24) - 1;  // the number of tiles has 24 bits of its word
  for (size_t offset = 0; offset + sizeof(zuna1::CommandRecord) <= code.size();
       offset += sizeof(zuna1::CommandRecord)) {
    auto& command = reinterpret_cast<zuna1::CommandRecord&>(code[offset]);
    // ZUNA cuts each image into tiles, and a command counts those of all images.
    const uint64_t tiles = batch * command.Get(Field::tilesX) * command.Get(Field::tilesY) *
                           command.Get(Field::tilesC);
    if (tiles > kMaxTiles || !command.Set(Field::tilesN, batch)) {
      LogError("ZUNA can't run a batch of {}", batch);
      return false;
    }

    // The upper 8 bits of the word with the number of tiles stay as the compiler has set them.
    uint32_t& tilesWord = command.words[zuna1::InfoOf(Field::tiles).word];
    tilesWord = (tilesWord & ~kMaxTiles) | tiles;
    command.SetLowBits(Field::inputBatches, batch);
    command.SetLowBits(Field::outputBatches, batch);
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
         FitObjects(result, kExtraRows);
}

// Describes to Kolvex's kernel driver how to run a compiled result: by a sub-command for each ZUNA
// core. A sub-command consists of buffers: metadata, room for ZUNA's answer, and the code. If
// operations are profiled, there are three more, for the performance counters.
std::optional<kolvex::SubCommands> V3_0::ZUNADevice::MakeSubCommands(
    dla::CompiledResult& result, kolvex::KolvexSession& session) {
  constexpr size_t kAnswerSize = 16;  // bytes that ZUNA writes after each run

  // The positions of the three buffers for counters among those of a sub-command. The metadata
  // tells the driver these positions.
  constexpr uint32_t kCounterConfig = 3, kCounterHeader = 4, kCounterOutput = 5;

  auto& sections = static_cast<ZUNALoadedSections&>(*result.mTargetData);
  kolvex::SubCommands commands = StartSubCommands(result, DeviceType::kZuna);
  for (size_t i = 0; i < result.mCodeInfoTable.size(); ++i) {
    const PMUSettings counters =
        GetPMUSettings(IsPerOpProfileEnabled() ? CountCommandBatches(GetCode(result, i)) : 0);
    quiren::kolvex::Zuna3Metadata metadata;
    if (counters.enabled) {
      metadata.counterConfig = kCounterConfig;
      metadata.counterHeader = kCounterHeader;
      metadata.counterOutput = kCounterOutput;
    }

    auto& buffers = commands.buffers.emplace_back();
    buffers = {{session.MakeRecord(metadata), Direction::kToDevice},
               {session.MakeZeroed(kAnswerSize), Direction::kFromDevice},
               UseCode(GetCode(result, i))};
    if (counters.enabled) {
      // GeneratePerformanceReport later reads what ZUNA has written to `header` and `output`.
      const auto& [header, output, size] = sections.mCounters.emplace_back(
          session.MakeZeroed(kCounterHeaderSize), session.MakeZeroed(counters.outputBufferSize),
          counters.outputBufferSize);
      // The next three buffers are at the positions kCounterConfig, kCounterHeader and
      // kCounterOutput.
      buffers.push_back({session.MakeRecord(PMUConfigBlock(counters)), Direction::kToDevice});
      buffers.push_back({header, Direction::kFromDevice});
      buffers.push_back({output, Direction::kFromDevice});
    }
    for (const kolvex::SubCommands::Buffer& buffer : buffers) {
      // A sub-command needs memory for each of its buffers.
      if (!buffer.memory) return std::nullopt;
    }
  }
  return commands;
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
