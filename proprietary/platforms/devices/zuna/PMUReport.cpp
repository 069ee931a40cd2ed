#include "proprietary/platforms/devices/zuna/PMUReport.h"

#include <fmt/core.h>

#include <cstring>
#include <map>
#include <string>

#include "common/Log.h"
#include "common/Profiler.h"

namespace quiren::platforms::zuna_linux {
namespace {

// How a command of a run has ended, and how long it took.
struct CommandTime {
  bool hasFailed;
  uint32_t failure;  // the hardware's description of the error
  uint32_t cycles;
};

uint32_t ReadWord(std::span<const uint8_t> bytes, size_t offset) {
  uint32_t word;
  std::memcpy(&word, &bytes[offset], sizeof(word));
  return word;
}

// Returns the size of the record that ZUNA's performance monitoring unit (PMU) has written for each
// command: the two words of a RecordHead, and 6 or 14 counters.
size_t GetRecordSize(const PMURecords& core) {
  constexpr size_t kFormatOffset = 4;
  constexpr uint8_t kFormatMask = 0xF, kSixCounters = 2;
  const bool hasSixCounters = (core.header[kFormatOffset] & kFormatMask) == kSixCounters;
  return (2 + (hasSixCounters ? 6 : 14)) * sizeof(uint32_t);
}

// What the PMU writes at the beginning of a command's record.
struct RecordHead {
  uint16_t command;  // the command's number
  bool hasFailed;
  uint32_t failure;    // the hardware's description of the error
  uint32_t endCycles;  // from the start of the run to the end of the command
};

RecordHead ReadRecordHead(std::span<const uint8_t> output, size_t offset) {
  // The first word has the command's number and the error, the second one the cycles.
  constexpr uint32_t kCommandMask = 0xFFFF, kFailedBit = 1u << 31;
  constexpr uint32_t kFailureMask = 0xEFFF0000;  // includes kFailedBit, but not bit 28
  const uint32_t word = ReadWord(output, offset);
  return {.command = static_cast<uint16_t>(word & kCommandMask),
          .hasFailed = (word & kFailedBit) != 0,
          .failure = word & kFailureMask,
          .endCycles = ReadWord(output, offset + sizeof(word))};
}

// Returns how long each command of a run took, by the command's number.
std::map<uint16_t, CommandTime> ReadCommandTimes(const PMURecords& core) {
  const size_t recordSize = GetRecordSize(core);
  std::map<uint16_t, CommandTime> times;
  uint32_t startCycles = 0;  // when the command before has ended
  for (size_t offset = 0; offset + recordSize <= core.output.size(); offset += recordSize) {
    const RecordHead head = ReadRecordHead(core.output, offset);
    // Behind the first record, the number 0 marks the end of the records.
    const bool isEnd = offset > 0 && head.command == 0;
    if (isEnd) break;

    times[head.command] = {head.hasFailed, head.failure, head.endCycles - startCycles};
    startCycles = head.endCycles;
  }
  return times;
}

// The operations of the model that a command carries out, as the report shows them.
struct Location {
  std::string layers;  // "location#12#13"
  std::string names;   // ": conv_a+relu_b"
};

// Returns the key by which an OpOriginMap knows the first layer of a command. The other layers of
// the command have the keys that follow.
uint64_t GetFirstLayerKey(uint32_t core, uint16_t command) {
  return uint64_t{core & 0xFF} << 32 | uint64_t{command} << 16;
}

// Returns the operations of the model that a command has computed, for example
// {"location#12#13", ": conv_a+relu_b"}. The command can have several layers, and `origins` has the
// operations that each of them was made for.
Location GetLocation(const OpOriginMap& origins, uint32_t core, uint16_t command) {
  const uint64_t firstLayer = GetFirstLayerKey(core, command);
  if (!origins.commands.contains(firstLayer)) return {"#N/A", ": Data Conversion/Relayout Opt"};

  // The layers of a command have consecutive keys.
  Location location = {.layers = "location", .names = ": "};  // the loop adds to both
  uint32_t lastId = ~0u;
  for (uint64_t layer = firstLayer; origins.commands.contains(layer); ++layer) {
    for (const OpOrigin& origin : origins.commands.at(layer).origins) {
      if (origin.id == lastId) continue;  // name an operation only once if it became several layers
      lastId = origin.id;
      location.layers += fmt::format("#{}", static_cast<int32_t>(origin.id));
      location.names += (layer == firstLayer ? "" : "+") + origin.name;
    }
  }
  return location;
}

// How long ZUNA needed for operations of the model.
struct LocationTime {
  Location location;
  double milliseconds = 0;
};

// Logs that a command has failed. The text has misleading names: "cmdListId" is the hardware's
// description of the error, and "flow" is the command's number.
void LogFailure(uint16_t command, const CommandTime& time) {
  LogInfo("ZUNA PMU error({}) at cmdListId:{} flow:{}", int{time.hasFailed}, time.failure, command);
}

// Returns how long a core needed for the operations of the model. Commands that follow each other
// and compute the same operations count as one.
std::vector<LocationTime> SumTimes(const PMURecords& core, const OpOriginMap& origins,
                                   uint32_t ticksPerMillisecond) {
  std::vector<LocationTime> times;
  for (const auto& [command, time] : ReadCommandTimes(core)) {
    if (time.hasFailed) LogFailure(command, time);
    Location location = GetLocation(origins, core.index, command);
    const bool isSame = !times.empty() && times.back().location.layers == location.layers;
    if (!isSame) times.push_back({std::move(location)});
    times.back().milliseconds += static_cast<double>(time.cycles) / ticksPerMillisecond;
  }
  return times;
}

}  // namespace

// Tells the profiler how long each operation of the model took on each ZUNA core. `run` is the
// subgraph's number in the report, such as "0-2".
void ReportOperations(std::span<const PMURecords> cores, const OpOriginMap& origins,
                      std::string_view run) {
  for (const PMURecords& core : cores) {
    const uint32_t ticksPerMillisecond = ReadWord(core.header, /*offset=*/0);
    if (ticksPerMillisecond == 0) {
      LogWarning("ZUNA core {} has no clock to measure by", core.index);
      continue;
    }
    const std::string title = fmt::format("ZUNA Core-{} Per-OP Profiling Report", core.index);
    for (const auto& [location, milliseconds] : SumTimes(core, origins, ticksPerMillisecond)) {
      const std::string id = fmt::format("ZUNAexe#{}#{}", run, location.layers);
      const std::string label =
          fmt::format("ZUNA - subgraph#{} {}{}", run, location.layers, location.names);
      util::Profiler::RecordElapsed(
          milliseconds, {.function = id, .label = label, .group = title, .per_inference = true});
    }
  }
}

}  // namespace quiren::platforms::zuna_linux
