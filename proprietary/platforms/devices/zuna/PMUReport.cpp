#include "proprietary/platforms/devices/zuna/PMUReport.h"

#include <fmt/core.h>

#include <cstring>
#include <map>
#include <string>

#include "common/Log.h"
#include "common/Profiler.h"
#include "qir/Layer.h"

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
    // The first record can belong to command 0. A later record with the command number 0 marks the
    // end of the records.
    const bool isEnd = offset > 0 && head.command == 0;
    if (isEnd) break;

    times[head.command] = {head.hasFailed, head.failure, head.endCycles - startCycles};
    startCycles = head.endCycles;
  }
  return times;
}

// The operations of the model that a command carries out, as the report shows them.
struct OperationLabel {
  std::string ids;    // "location#12#13"
  std::string names;  // ": conv_a+relu_b"
};

// Returns a list for each layer that a command computes. The list holds the operations of the
// caller's model from which this layer was made.
std::vector<std::span<const OpOrigin>> FindLayers(const OpOriginMap& origins, uint32_t core,
                                                  uint16_t command) {
  // The first layer of the command has this key in `origins`, and each further layer has the next
  // higher key.
  uint64_t key = uint64_t{core & 0xFF} << 32 | uint64_t{command} << 16;
  std::vector<std::span<const OpOrigin>> layers;
  for (; origins.commands.contains(key); ++key) layers.push_back(origins.commands.at(key).origins);
  return layers;
}

// Returns the label of the operations that a command carries out, for example
// {"location#12#13", ": conv_a+relu_b"}.
OperationLabel GetOperationLabel(const OpOriginMap& origins, uint32_t core, uint16_t command) {
  const std::vector<std::span<const OpOrigin>> layers = FindLayers(origins, core, command);
  if (layers.empty()) return {"#N/A", ": Data Conversion/Relayout Opt"};

  OperationLabel label = {.ids = "location", .names = ": "};
  uint32_t previousId = qir::LayerOrigin::kUnknown;  // the id if a layer comes from no operation
  for (size_t i = 0; i < layers.size(); ++i) {
    const std::string_view separator = i == 0 ? "" : "+";
    for (const OpOrigin& operation : layers[i]) {
      // Layers that follow each other can come from the same operation. Name it only once.
      if (operation.id == previousId) continue;
      previousId = operation.id;
      label.ids += fmt::format("#{}", static_cast<int32_t>(operation.id));
      label.names += fmt::format("{}{}", separator, operation.name);
    }
  }
  return label;
}

// How long ZUNA needed for operations of the model.
struct OperationTime {
  OperationLabel operations;
  double milliseconds = 0;
};

// Logs that a command has failed. In the text, "cmdListId" is the hardware's description of the
// error, and "flow" is the command's number.
void LogFailure(uint16_t command, const CommandTime& time) {
  LogInfo("ZUNA PMU error({}) at cmdListId:{} flow:{}", int{time.hasFailed}, time.failure, command);
}

// Returns how long a core needed for the operations of the model. Commands that follow each other
// and compute the same operations count as one.
std::vector<OperationTime> SumTimes(const PMURecords& core, const OpOriginMap& origins,
                                    uint32_t ticksPerMillisecond) {
  std::vector<OperationTime> times;
  for (const auto& [command, time] : ReadCommandTimes(core)) {
    if (time.hasFailed) LogFailure(command, time);
    OperationLabel operations = GetOperationLabel(origins, core.index, command);
    const bool isSame = !times.empty() && times.back().operations.ids == operations.ids;
    if (!isSame) times.push_back({std::move(operations)});
    times.back().milliseconds += static_cast<double>(time.cycles) / ticksPerMillisecond;
  }
  return times;
}

}  // namespace

// Tells the profiler how long the operations of a subgraph took on each ZUNA core. `subgraph` is
// the subgraph's number in the report, such as "0-2".
void ReportOperations(std::span<const PMURecords> cores, const OpOriginMap& origins,
                      std::string_view subgraph) {
  for (const PMURecords& core : cores) {
    const uint32_t ticksPerMillisecond = ReadWord(core.header, /*offset=*/0);
    if (ticksPerMillisecond == 0) {
      LogWarning("ZUNA core {} has no clock to measure by", core.index);
      continue;
    }
    const std::string title = fmt::format("ZUNA Core-{} Per-OP Profiling Report", core.index);
    for (const auto& [operations, milliseconds] : SumTimes(core, origins, ticksPerMillisecond)) {
      const std::string id = fmt::format("ZUNAexe#{}#{}", subgraph, operations.ids);
      const std::string label =
          fmt::format("ZUNA - subgraph#{} {}{}", subgraph, operations.ids, operations.names);
      util::Profiler::RecordElapsed(
          milliseconds, {.function = id, .label = label, .group = title, .per_inference = true});
    }
  }
}

}  // namespace quiren::platforms::zuna_linux
