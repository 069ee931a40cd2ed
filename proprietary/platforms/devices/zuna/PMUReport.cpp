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

// Returns how long each command of a run took, by the command's number.
//
// ZUNA's performance monitoring unit (PMU) has written a record for each command: a word with the
// command's number and its errors, a word with the cycles since the start of the run, and 6 or 14
// counters. The header tells how many counters there are.
std::map<uint16_t, CommandTime> ReadCommandTimes(const PMURecords& core) {
  constexpr size_t kFormatOffset = 4;
  constexpr uint8_t kFormatMask = 0xF, kSixCounters = 2;
  // The parts of a record's first word.
  constexpr uint32_t kCommandMask = 0xFFFF, kErrorMask = 0xEFFF0000, kFailedBit = 1u << 31;
  const bool hasSixCounters = (core.header[kFormatOffset] & kFormatMask) == kSixCounters;
  const size_t counters = hasSixCounters ? 6 : 14;
  const size_t recordSize = (/*number and cycles*/ 2 + counters) * sizeof(uint32_t);

  std::map<uint16_t, CommandTime> times;
  uint32_t previousCycles = 0;
  for (size_t offset = 0; offset + recordSize <= core.output.size(); offset += recordSize) {
    const uint32_t head = ReadWord(core.output, offset);
    const uint16_t command = head & kCommandMask;
    // Behind the last record, the buffer has only zeros. A record of command 0 can only be the
    // first.
    if (offset > 0 && command == 0) break;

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

// Returns the operations of the model that a command has computed. `origins` has them for each
// layer of the command. The key of a layer has the number of the core in its bits 32 to 39, that of
// the command in bits 16 to 31, and the layer's position in the command in bits 0 to 15.
Location GetLocation(const OpOriginMap& origins, uint32_t core, uint16_t command) {
  Location location = {"location", ": "};
  const uint64_t first = uint64_t{core & 0xFF} << 32 | uint64_t{command} << 16;
  // The compiler has added commands that belong to no operation.
  if (!origins.commands.contains(first)) return {"#N/A", ": Data Conversion/Relayout Opt"};

  // Layers that were made for the same operation follow each other, and it is named only once.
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

}  // namespace

// Tells the profiler how long each operation of the model took on each ZUNA core, by the records of
// the cores' performance counters. `origins` has the operations of each command, and `run` is the
// subgraph's number in the report, such as "0-2".
void ReportOperations(std::span<const PMURecords> cores, const OpOriginMap& origins,
                      std::string_view run) {
  for (const PMURecords& core : cores) {
    const uint32_t ticksPerMillisecond = ReadWord(core.header, /*offset=*/0);
    if (ticksPerMillisecond == 0) {
      LogWarning("ZUNA core {} has no clock to measure by", core.core);
      continue;
    }

    // Commands that follow each other and compute the same operations are reported as one, with the
    // sum of their times.
    const std::string title = fmt::format("ZUNA Core-{} Per-OP Profiling Report", core.core);
    Location location;
    double milliseconds = 0;
    const auto reportLocation = [&] {
      if (location.layers.empty()) return;  // there was no command yet
      util::Profiler::RecordElapsed(
          milliseconds,
          {fmt::format("ZUNAexe#{}#{}", run, location.layers),
           fmt::format("ZUNA - subgraph#{} {}{}", run, location.layers, location.names), title,
           /*per_inference=*/true});
    };

    // Go through the commands in the order of their numbers.
    for (const auto& [command, time] : ReadCommandTimes(core)) {
      if (time.hasFailed) {
        LogInfo("ZUNA PMU error({}) at cmdListId:{} flow:{}", int{time.hasFailed}, time.failure,
                command);
      }
      Location next = GetLocation(origins, core.core, command);
      if (next.layers != location.layers) {
        reportLocation();
        location = std::move(next);
        milliseconds = 0;
      }
      milliseconds += static_cast<double>(time.cycles) / ticksPerMillisecond;
    }
    reportLocation();
  }
}

}  // namespace quiren::platforms::zuna_linux
