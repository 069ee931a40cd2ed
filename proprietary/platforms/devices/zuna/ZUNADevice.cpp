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

// That of the inputs whose batch is open, 0 without any. Nothing, and the reason in the log, when
// they differ.
std::optional<uint32_t> FindBatch(const dla::CompiledResult& result) {
  std::optional<uint32_t> batch;
  for (const auto& [link, entries] : result.mIOOpndToTensorMap.mInputMap) {
    for (const dla::IOEntry& entry : entries) {
      if (entry.IsUnread()) continue;
      const dla::MemoryObject& object = result.mMemoryMap.GetObject(entry.mId);
      const qir::Dimensions& declared = object.objGraphDimensions;
      if (declared.empty() || declared[0] != qir::kDynamic) continue;
      const uint32_t own = object.objRuntimeDimensions.empty() ? 0 : object.objRuntimeDimensions[0];
      if (batch.value_or(own) != own) {
        LogError("ZUNA can't run inputs with batches of {} and {} together", *batch, own);
        return std::nullopt;
      }
      batch = own;
    }
  }
  return batch.value_or(0);
}

// Of ZUNA 3.0, whose counters are written down after each.
uint32_t CountBatches(std::span<const uint8_t> code) {
  zuna3::StreamReader reader(
      {reinterpret_cast<const uint32_t*>(code.data()), code.size() / sizeof(uint32_t)});
  uint32_t count = 0;
  while (const auto packet = reader.Next()) count = packet->batch + 1;
  return count;
}

bool SetBatch(std::span<uint8_t> code, uint32_t batch) {
  using zuna1::Field;
  constexpr uint64_t kMaxTiles = (1 << 24) - 1;
  for (size_t at = 0; at + sizeof(zuna1::CommandRecord) <= code.size();
       at += sizeof(zuna1::CommandRecord)) {
    auto& command = reinterpret_cast<zuna1::CommandRecord&>(code[at]);
    const uint64_t tiles = batch * command.Get(Field::tilesX) * command.Get(Field::tilesY) *
                           command.Get(Field::tilesC);
    if (tiles > kMaxTiles || !command.Set(Field::tilesN, batch)) {
      LogError("ZUNA can't run a batch of {}", batch);
      return false;
    }
    uint32_t& word = command.words[zuna1::InfoOf(Field::tiles).word];
    word = (word & ~kMaxTiles) | tiles;
    command.SetLowBits(Field::inputBatches, batch);
    command.SetLowBits(Field::outputBatches, batch);
  }
  return true;
}

}  // namespace

std::optional<std::string> ZUNADeviceBase::CheckCompatibility(const dla::CompiledResult& result) {
  const size_t needed = result.mCodeInfoTable.size();  // each core has code of its own
  const int32_t cores = HwConfig::GetInt({"devices", "ZUNA", "amount"});
  if (cores <= 0 || needed <= static_cast<size_t>(cores)) return {};
  return fmt::format("the {} cores that it needs, where there are {}", needed, cores);
}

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
  constexpr uint32_t kExtraRows = 1;
  const std::optional<uint32_t> batch = FindBatch(result);
  return batch && (*batch == 0 || SetBatch(GetCode(result), *batch)) &&
         FitObjects(result, kExtraRows);
}

std::optional<kolvex::SubCommands> V3_0::ZUNADevice::MakeSubCommands(
    dla::CompiledResult& result, kolvex::KolvexSession& session) {
  constexpr size_t kAnswerSize = 16, kCounterHeaderSize = 8;
  auto& sections = static_cast<ZUNALoadedSections&>(*result.mTargetData);
  kolvex::SubCommands commands = StartSubCommands(result, DeviceType::kZuna);
  for (size_t i = 0; i < result.mCodeInfoTable.size(); ++i) {
    const PMUSettings counters =
        GetPMUSettings(IsPerOpProfileEnabled() ? CountBatches(GetCode(result, i)) : 0);
    quiren::kolvex::Zuna3Metadata metadata;
    if (counters.enabled) {
      metadata.counterConfig = 3;
      metadata.counterHeader = 4;
      metadata.counterOutput = 5;
    }
    auto& buffers = commands.buffers.emplace_back();
    buffers = {{session.MakeRecord(metadata), Direction::kToDevice},
               {session.MakeZeroed(kAnswerSize), Direction::kFromDevice},
               UseCode(GetCode(result, i))};
    if (counters.enabled) {
      const auto& [header, output, size] = sections.mCounters.emplace_back(
          session.MakeZeroed(kCounterHeaderSize), session.MakeZeroed(counters.outputBufferSize),
          counters.outputBufferSize);
      buffers.push_back({session.MakeRecord(PMUConfigBlock(counters)), Direction::kToDevice});
      buffers.push_back({header, Direction::kFromDevice});
      buffers.push_back({output, Direction::kFromDevice});
    }
    for (const kolvex::SubCommands::Buffer& buffer : buffers) {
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
    cores.push_back({static_cast<uint32_t>(cores.size()), {header.get(), 8}, {output.get(), size}});
  }
  ReportOperations(cores, sections.mOpOrigins.value_or(OpOriginMap()), name);
}

}  // namespace quiren::platforms::zuna_linux
