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

// The report has this text in place of an operation's name if the OpOriginMap of a compiled result
// has no entry for a command. A copy by EDMA also gets this text if its result has no OpOriginMap.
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

// Returns a text that names operations of the model, such as "location#12#13: conv_a + relu_b". It
// names the operations that `count` commands compute, beginning with command number `first`. If
// `origins` has no entry for a command, the text has "#N/A" and "Data Conversion/Relayout Opt" for
// this command. Returns "" if `origins` is nullptr.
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
  // The text begins with "location" only if `origins` has an entry for the first command.
  const bool beginsWithOperation = !FindOperations(*origins, first).empty();
  return fmt::format("{}{}: {}", beginsWithOperation ? "location" : "", numbers, names);
}

// Returns a map that tells which operations of the model each command of `member`, a compiled
// result, was made for. Returns nullptr if the network was compiled without this information.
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

    // Run each command by itself. But if `endsGroup` of a command is 0, run it together with the
    // next command, which reads its result directly. The field `stops` makes ZUNA stop after these
    // commands.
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

  // Returns how long the sub-command took: the sum of the times of all pieces that it was run in.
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

// Removes the dependencies between the first sub-command in the MicroP's image and the other ones.
static void ClearDependencies(const MicroPResult& result) {
  // At the offset `successors`, the image has the number of sub-commands that wait for the first
  // one. At `predecessorCounts`, it has the number of sub-commands that the first one waits for.
  const ImageHeader& header = result.GetHeader();
  result.GetImage()[header.successors] = 0;
  result.GetImage()[header.predecessorCounts] = 0;
}

// A sub-command can run in several pieces. Makes sure that L1, the memory on the chip, keeps the
// sub-command's data from one piece to the next.
static void KeepL1BetweenRuns(SubCommandHeader& subCommand) {
  // Each piece of the sub-command is a run of its own. The context is a number that selects the
  // sub-command's data in L1. After a run, L1 only keeps the data of context 0 and of
  // kSharedContext, which the whole network shares. So a sub-command with any other context gets
  // context 0. The next sub-command can use context 0 again, since it only begins when all pieces
  // of this one have run.
  constexpr uint32_t kSharedContext = 1;
  if (subCommand.l1Context != kSharedContext) subCommand.l1Context = 0;
}

// Changes the image so that a run only executes sub-command `i`.
static void SelectSubCommand(const MicroPResult& result, size_t i) {
  ImageHeader& header = result.GetHeader();
  header.subCommandCount = 1;
  header.cores = ImageHeader::kOneCore;

  // Behind its header, the image has a list with the offset of each sub-command. Overwrite the
  // first offset by that of sub-command `i`, since a run only reads the first one now.
  uint8_t* const offsets = result.GetImage() + sizeof(ImageHeader);
  std::memcpy(offsets, &result.subCommands[i], sizeof(uint32_t));
  ClearDependencies(result);
  KeepL1BetweenRuns(result.GetSubCommand(i));
}

// Undoes the changes that MeasureOperations has made to the image, the memory from which the MicroP
// reads its commands. Only `magic` and `flags` in the header stay as they are after the last run,
// because the caller of MeasureOperations checks them.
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
// network that one accelerator computes. This function changes the image for each piece, and then
// calls `run`, which must run the changed image.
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
