#include "proprietary/platforms/devices/microp/OperationProfile.h"

#include "common/Log.h"
#include "common/Profiler.h"
#include "common/TargetId.h"
#include "proprietary/platforms/devices/kolvex/DriverTimeProfiler.h"
#include "proprietary/platforms/devices/vpu/VPUDevice.h"
#include "qir/serialization/LoadedSections.h"
#include "quiren/proprietary/kolvex/Metadata.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::platforms::kolvex::V1_0 {
namespace {

using quiren::kolvex::DeviceType;
using quiren::kolvex::Zuna1Metadata;
using zuna1::CommandRecord;

// The report has this text in place of an operation's name for commands that an OpOriginMap leaves
// out, and for copies without such a map.
constexpr char kNoOperation[] = "Data Conversion/Relayout Opt";

// Returns an accelerator's name in the report, or nullptr if the report has no times for it.
const char* GetReportName(DeviceType type) {
  switch (type) {
    case DeviceType::kZuna:
      return "ZUNA";
    case DeviceType::kVpu:
      return "VPU";
    case DeviceType::kEdma:
      return "EDMA";
    default:
      return nullptr;
  }
}

// Tells the profiler how long a sub-command took in the last run. In the report, the run gets the
// number `command`, and `location` names the operations that were computed.
void ReportTimes(const SubCommandHeader& subCommand, uint32_t command, std::string location) {
  const char* name = GetReportName(subCommand.type);
  if (!name) return LogError("Only support profiling for ZUNA/VPU/EDMA\n");

  // In a report about single operations, a copy without a location gets a placeholder.
  const bool isCopy = subCommand.type == DeviceType::kEdma;
  if (isCopy && location.empty() && IsPerOpProfileEnabled()) {
    location = fmt::format("location#N/A: {}", kNoOperation);
  }
  constexpr double kMicrosecondsPerMillisecond = 1000;
  DriverTimeProfiler(name).Record(location, util::Profiler::graph_index, command,
                                  subCommand.driverTime / kMicrosecondsPerMillisecond,
                                  subCommand.executionTime / kMicrosecondsPerMillisecond);
}

// Returns the operations of the model that a command was made for. One with the id
// LayerOrigin::kUnknown stands for a layer that was made for no operation. Returns an empty span if
// `origins` has no entry for the command.
std::span<const OpOrigin> FindOperations(const OpOriginMap& origins, uint32_t command) {
  const auto found = origins.commands.find(command);
  if (found == origins.commands.end()) return {};
  return found->second.origins;
}

// Adds a name to a text like "conv_a + relu_b".
void AppendName(std::string& names, std::string_view name) {
  if (!names.empty()) names += " + ";
  names += name;
}

// Returns a text that names the operations of the model that `count` commands compute, from number
// `first` on. Examples are "location#12#13: conv_a + relu_b", and for a command without an entry in
// `origins`, "#N/A: Data Conversion/Relayout Opt". Returns "" if `origins` is nullptr.
std::string GetLocation(const OpOriginMap* origins, uint32_t first, uint32_t count) {
  if (!origins) return "";
  std::string numbers, names;
  for (uint32_t command = first; command < first + count; ++command) {
    const std::span<const OpOrigin> operations = FindOperations(*origins, command);
    for (const OpOrigin& operation : operations) {
      numbers += fmt::format("#{}", operation.id);
      AppendName(names, operation.name);
    }
    if (operations.empty()) {
      numbers += "#N/A";
      AppendName(names, kNoOperation);
    }
  }
  // In the report, "location" is left out if the first command has no entry.
  const bool beginsWithOperation = !FindOperations(*origins, first).empty();
  return fmt::format("{}{}: {}", beginsWithOperation ? "location" : "", numbers, names);
}

// Returns the operations of the model that each command of a member was made for, or nullptr if the
// network was compiled without this information.
const OpOriginMap* GetOrigins(const dla::CompiledResult& member) {
  return member.mTargetData && member.mTargetData->mOpOrigins ? &*member.mTargetData->mOpOrigins
                                                              : nullptr;
}

// How long a sub-command took in a run, in microseconds.
struct SubCommandTimes {
  uint32_t driverTime = 0;
  uint32_t executionTime = 0;
};

// Runs one sub-command of the image, that is, one member of a folded result, in pieces. Tells the
// profiler how long each piece took.
class SubCommandProfiler {
 public:
  SubCommandProfiler(const MicroPResult& result, size_t member, llvm::function_ref<bool()> run)
      : result_(result), member_(member), run_(run), subCommand_(result.GetSubCommand(member)) {}

  // Runs the sub-command once, in as many pieces as possible. Only ZUNA's code can be run piece by
  // piece. Returns false if a run fails.
  bool RunInPieces() {
    if (subCommand_.type != DeviceType::kZuna) return RunCommands(/*first=*/0, /*count=*/0);

    const auto& fields = *reinterpret_cast<const ZunaFields*>(&subCommand_ + 1);
    auto& metadata = *reinterpret_cast<Zuna1Metadata*>(result_.GetImage() + fields.records[0]);
    auto* commands = reinterpret_cast<CommandRecord*>(result_.GetImage() + fields.codes[0]);
    const uint32_t total = metadata.commandCount;
    if (total == 0) return RunCommands(/*first=*/0, /*count=*/0);

    // Run one command after the other. A command that doesn't end its group only works together
    // with the next one, so these two run together. `stops` makes ZUNA stop after a group.
    uint32_t first = 0;
    while (first < total) {
      const bool runsAlone = commands[first].Get(zuna1::Field::endsGroup) || first + 1 == total;
      const uint32_t count = runsAlone ? 1 : 2;
      for (uint32_t i = first; i < first + count; ++i) {
        commands[i].SetLowBits(zuna1::Field::stops, 1);
      }
      metadata.firstCommand = first * sizeof(CommandRecord);
      metadata.commandCount = count;
      if (!RunCommands(first, count)) return false;
      first += count;
    }
    return true;
  }

  // Returns how long all pieces took together.
  const SubCommandTimes& GetTimes() const { return times_; }

 private:
  // Runs `count` commands, from number `first` on, and reports their times. `count` is 0 for a
  // member that runs as a whole.
  bool RunCommands(uint32_t first, uint32_t count) {
    const dla::CompiledResult& member = *result_.members[member_].result;
    const std::string location = GetLocation(GetOrigins(member), first, std::max(count, 1u));
    const uint32_t subgraph = util::Profiler::graph_index;

    // Reset the times. The MicroP, which controls the accelerators, writes those of this run here.
    subCommand_.driverTime = subCommand_.executionTime = 0;
    bool hasSucceeded;
    {
      const bool isVpu = subCommand_.type == DeviceType::kVpu;
      const auto timer = util::Profiler::StartTimer(
          {fmt::format("execute#{}#{}", subgraph, first),
           fmt::format("Execute On Device ({} - subgraph#{}{})",
                       compiler::TargetId::KindName(member.GetTargetKind()), subgraph,
                       isVpu ? "" : location),
           "Kolvex Device Status (LEVEL 2)", /*per_inference=*/true});
      hasSucceeded = run_();
    }

    // Report these times. The VPU's device also reports those of single operations, if it knows
    // them.
    ReportTimes(subCommand_, first, location);
    if (subCommand_.type == DeviceType::kVpu) {
      static_cast<const vpu::VPUDeviceBase*>(result_.members[member_].device)
          ->ReportTimes(member, uint64_t{subCommand_.executionTime} * kNanosecondsPerMicrosecond);
    }
    times_.driverTime += subCommand_.driverTime;
    times_.executionTime += subCommand_.executionTime;
    return hasSucceeded;
  }

  static constexpr uint64_t kNanosecondsPerMicrosecond = 1000;

  const MicroPResult& result_;
  const size_t member_;
  const llvm::function_ref<bool()> run_;
  SubCommandHeader& subCommand_;
  SubCommandTimes times_;
};

}  // namespace

void ReportSubCommands(const MicroPResult& result) {
  if (!util::Profiler::IsEnabled()) return;
  for (size_t i = 0; i < result.subCommands.size(); ++i) {
    if (i > 0) ++util::Profiler::graph_index;  // each sub-command has its own number in the report
    ReportTimes(result.GetSubCommand(i), /*command=*/0, /*location=*/"");
  }
}

// Makes the first sub-command of the image wait for no other, and no other wait for it.
static void ClearDependencies(const MicroPResult& result) {
  // The header tells where two tables are. Both begin with a number for the first sub-command: how
  // many others wait for it, and for how many others it waits.
  const ImageHeader& header = result.GetHeader();
  result.GetImage()[header.successors] = 0;
  result.GetImage()[header.predecessorCounts] = 0;
}

// Lets a sub-command that runs in several pieces find in L1, the memory on the chip, what earlier
// pieces have left there.
static void KeepL1BetweenRuns(SubCommandHeader& subCommand) {
  // From one run to the next, L1 keeps the data of context 0, and of the context that the whole
  // network shares. So a sub-command with any other context gets context 0.
  constexpr uint32_t kSharedContext = 1;
  if (subCommand.l1Context != kSharedContext) subCommand.l1Context = 0;
}

// Changes the image so that a run only executes sub-command `i`.
static void SelectSubCommand(const MicroPResult& result, size_t i) {
  ImageHeader& header = result.GetHeader();
  header.subCommandCount = 1;
  header.cores = ImageHeader::kOneCore;

  // Behind the header, the image lists the offsets of its sub-commands. Put `i` first.
  uint8_t* const offsets = result.GetImage() + sizeof(ImageHeader);
  std::memcpy(offsets, &result.subCommands[i], sizeof(uint32_t));
  ClearDependencies(result);
  KeepL1BetweenRuns(result.GetSubCommand(i));
}

// Restores the image as it was before it was run in pieces, except for two fields that the caller
// of MeasureOperations still needs: they tell how the last run has ended.
static void RestoreImage(const MicroPResult& result, const std::vector<uint8_t>& originalImage) {
  ImageHeader& header = result.GetHeader();
  const uint64_t magic = header.magic;  // is wrong if something has written over the image
  const uint32_t flags = header.flags;  // tell whether the run has failed or timed out
  std::memcpy(result.GetImage(), originalImage.data(), originalImage.size());
  header.magic = magic;
  header.flags = flags;
}

// Writes into each sub-command's header how long all of its pieces took together. If the MicroP
// runs all sub-commands at once, it writes their times there itself.
static void WriteTimes(const MicroPResult& result, const std::vector<SubCommandTimes>& times) {
  for (size_t i = 0; i < times.size(); ++i) {
    result.GetSubCommand(i).driverTime = times[i].driverTime;
    result.GetSubCommand(i).executionTime = times[i].executionTime;
  }
}

// Runs the sub-commands in the result's image one after the other, each of them in as many pieces
// as possible, and tells the profiler how long each piece took. A sub-command is a part of the
// network that one accelerator computes. `run` runs whatever the image contains at that moment.
bool MeasureOperations(const MicroPResult& result, llvm::function_ref<bool()> run) {
  // Remember the image, which is changed for each sub-command.
  uint8_t* const image = result.GetImage();
  const std::vector<uint8_t> originalImage(image, image + result.imageSize);

  std::vector<SubCommandTimes> times;
  bool hasSucceeded = true;
  for (size_t i = 0; i < result.subCommands.size() && hasSucceeded; ++i) {
    if (i > 0) ++util::Profiler::graph_index;  // each sub-command has its own number in the report

    // Run only this sub-command, piece by piece.
    SelectSubCommand(result, i);
    SubCommandProfiler profiler(result, i, run);
    hasSucceeded = profiler.RunInPieces();
    times.push_back(profiler.GetTimes());
  }

  RestoreImage(result, originalImage);
  WriteTimes(result, times);
  return hasSucceeded;
}

}  // namespace quiren::platforms::kolvex::V1_0
