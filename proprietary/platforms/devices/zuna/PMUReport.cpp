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
  uint32_t failure;
  uint32_t cycles;
};

uint32_t ReadWord(std::span<const uint8_t> bytes, size_t offset) {
  uint32_t word;
  std::memcpy(&word, &bytes[offset], sizeof(word));
  return word;
}

// By command. Each record has the command, the cycles up to now, and the counters.
std::map<uint16_t, CommandTime> ReadTimes(const PMURecords& core) {
  constexpr uint8_t kSixCounters = 2;
  const size_t counters = (core.header[4] & 0xF) == kSixCounters ? 6 : 14;
  const size_t size = (2 + counters) * sizeof(uint32_t);
  std::map<uint16_t, CommandTime> times;
  uint32_t before = 0;
  for (size_t at = 0; at + size <= core.output.size(); at += size) {
    const uint32_t head = ReadWord(core.output, at);
    const uint16_t command = head & 0xFFFF;
    if (at > 0 && command == 0) break;
    const uint32_t now = ReadWord(core.output, at + sizeof(uint32_t));
    times[command] = {head >> 31 != 0, head & 0xEFFF0000, now - before};
    before = now;
  }
  return times;
}

struct Location {
  std::string layers;
  std::string names;
};

Location Locate(const OpOriginMap& origins, uint32_t core, uint16_t command) {
  Location location = {"location", ": "};
  const uint64_t first = uint64_t{core & 0xFF} << 32 | uint64_t{command} << 16;
  if (!origins.commands.contains(first)) return {"#N/A", ": Data Conversion/Relayout Opt"};
  uint32_t last = ~0u;
  for (uint64_t key = first; origins.commands.contains(key); ++key) {
    for (const OpOrigin& origin : origins.commands.at(key).origins) {
      if (origin.id == last) continue;
      last = origin.id;
      location.layers += fmt::format("#{}", static_cast<int32_t>(origin.id));
      location.names += (key == first ? "" : "+") + origin.name;
    }
  }
  return location;
}

}  // namespace

void ReportOperations(std::span<const PMURecords> cores, const OpOriginMap& origins,
                      std::string_view run) {
  for (const PMURecords& core : cores) {
    const uint32_t ticksPerMillisecond = ReadWord(core.header, 0);
    if (ticksPerMillisecond == 0) {
      LogWarning("ZUNA core {} has no clock to measure by", core.core);
      continue;
    }
    // Commands of the same layers that follow each other count as one.
    const std::string title = fmt::format("ZUNA Core-{} Per-OP Profiling Report", core.core);
    Location location;
    double milliseconds = 0;
    const auto report = [&] {
      if (location.layers.empty()) return;
      util::Profiler::RecordElapsed(
          milliseconds,
          {fmt::format("ZUNAexe#{}#{}", run, location.layers),
           fmt::format("ZUNA - subgraph#{} {}{}", run, location.layers, location.names), title,
           /*per_inference=*/true});
    };
    for (const auto& [command, time] : ReadTimes(core)) {
      if (time.hasFailed) {
        LogInfo("ZUNA PMU error({}) at cmdListId:{} flow:{}", int{time.hasFailed}, time.failure,
                command);
      }
      Location next = Locate(origins, core.core, command);
      if (next.layers != location.layers) {
        report();
        location = std::move(next);
        milliseconds = 0;
      }
      milliseconds += static_cast<double>(time.cycles) / ticksPerMillisecond;
    }
    report();
  }
}

}  // namespace quiren::platforms::zuna_linux
