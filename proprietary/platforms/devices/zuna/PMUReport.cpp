#include "proprietary/platforms/devices/zuna/PMUReport.h"

#include <fmt/core.h>

#include <cstring>
#include <map>
#include <string>

#include "common/Log.h"
#include "common/Profiler.h"

namespace quiren::platforms::zuna_linux {
namespace {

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
// command: a word with the command's number and its errors, one with the cycles since the start of
// the run, and 6 or 14 counters.
size_t GetRecordSize(const PMURecords& core) {
  constexpr size_t kFormatOffset = 4;
  constexpr uint8_t kFormatMask = 0xF, kSixCounters = 2;
  const bool hasSixCounters = (core.header[kFormatOffset] & kFormatMask) == kSixCounters;
  return (2 + (hasSixCounters ? 6 : 14)) * sizeof(uint32_t);
}

// Returns how long each command of a run took, by the command's number.
std::map<uint16_t, CommandTime> ReadCommandTimes(const PMURecords& core) {
  // A record's first word has the command's number in its lower half. The upper half, except bit
  // 28, describes an error, and includes bit 31, which is set if the command has failed.
  constexpr uint32_t kCommandMask = 0xFFFF, kErrorMask = 0xEFFF0000, kFailedBit = 1u << 31;
  const size_t recordSize = GetRecordSize(core);
  std::map<uint16_t, CommandTime> times;
  uint32_t previousCycles = 0;
  for (size_t offset = 0; offset + recordSize <= core.output.size(); offset += recordSize) {
    const uint32_t head = ReadWord(core.output, offset);
    const uint16_t command = head & kCommandMask;
    const bool isBehindLastRecord = offset > 0 && command == 0;
    if (isBehindLastRecord) break;

    const uint32_t cycles = ReadWord(core.output, offset + sizeof(uint32_t));
    const bool hasFailed = (head & kFailedBit) != 0;
    times[command] = {hasFailed, head & kErrorMask, cycles - previousCycles};
    previousCycles = cycles;
  }
  return times;
}

// The operations of the model that a command carries out, as the report shows them.
struct Location {
  std::string layers;  // "location#12#13"
  std::string names;   // ": conv_a+relu_b"
};

// Returns the operations of the model that a command has computed. The keys of `origins` consist of
// the core (bits 32 to 39), the command (16 to 31) and the position of a layer in it (0 to 15).
Location GetLocation(const OpOriginMap& origins, uint32_t core, uint16_t command) {
  const uint64_t first = uint64_t{core & 0xFF} << 32 | uint64_t{command} << 16;
  if (!origins.commands.contains(first)) return {"#N/A", ": Data Conversion/Relayout Opt"};

  // Layers that were made for the same operation follow each other, and it is named only once.
  Location location = {"location", ": "};
  uint32_t lastId = ~0u;
  for (uint64_t key = first; origins.commands.contains(key); ++key) {
    for (const OpOrigin& origin : origins.commands.at(key).origins) {
      if (origin.id == lastId) continue;
      lastId = origin.id;
      location.layers += fmt::format("#{}", static_cast<int32_t>(origin.id));
      location.names += (key == first ? "" : "+") + origin.name;
    }
  }
  return location;
}

// How long ZUNA needed for operations of the model.
struct LocationTime {
  Location location;
  double milliseconds = 0;
};

// Returns how long a core needed for the operations of the model. Commands that follow each other
// and compute the same operations count as one.
std::vector<LocationTime> SumTimes(const PMURecords& core, const OpOriginMap& origins,
                                   uint32_t ticksPerMillisecond) {
  std::vector<LocationTime> times;
  for (const auto& [command, time] : ReadCommandTimes(core)) {
    if (time.hasFailed) {
      LogInfo("ZUNA PMU error({}) at cmdListId:{} flow:{}", int{time.hasFailed}, time.failure,
              command);
    }
    Location location = GetLocation(origins, core.core, command);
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
      LogWarning("ZUNA core {} has no clock to measure by", core.core);
      continue;
    }
    const std::string title = fmt::format("ZUNA Core-{} Per-OP Profiling Report", core.core);
    for (const auto& [location, milliseconds] : SumTimes(core, origins, ticksPerMillisecond)) {
      util::Profiler::RecordElapsed(
          milliseconds,
          {fmt::format("ZUNAexe#{}#{}", run, location.layers),
           fmt::format("ZUNA - subgraph#{} {}{}", run, location.layers, location.names), title,
           /*per_inference=*/true});
    }
  }
}

}  // namespace quiren::platforms::zuna_linux
