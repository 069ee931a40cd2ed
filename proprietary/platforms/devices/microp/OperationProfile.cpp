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

// The name in the report of commands that the compiler has added, and that belong to no operation.
constexpr char kNoOperation[] = "Data Conversion/Relayout Opt";

// Returns the name of an accelerator in the report, or nullptr if there are no times for it.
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

// Tells the profiler how long a sub-command took in the last run. `command` is the number of the
// ZUNA command that was run, or 0. `location` names the operations that it has computed.
void ReportTimes(const SubCommandHeader& subCommand, uint32_t command, std::string location) {
  const char* name = GetReportName(subCommand.type);
  if (!name) return LogError("Only support profiling for ZUNA/VPU/EDMA\n");

  // A rule of the report about single operations: copies without a known operation get this text.
  const bool isUnnamedCopy = subCommand.type == DeviceType::kEdma && location.empty();
  if (isUnnamedCopy && IsPerOpProfileEnabled()) {
    location = std::string("location#N/A: ") + kNoOperation;
  }
  constexpr double kMicrosecondsPerMillisecond = 1000;
  DriverTimeProfiler(name).Record(location, util::Profiler::graph_index, command,
                                  subCommand.driverTime / kMicrosecondsPerMillisecond,
                                  subCommand.executionTime / kMicrosecondsPerMillisecond);
}

// Returns the operations of the model that a command was made for. There are none if the compiler
// has added the command.
std::span<const OpOrigin> FindOperations(const OpOriginMap& origins, uint32_t command) {
  const auto found = origins.commands.find(command);
  if (found == origins.commands.end()) return {};
  return found->second.origins;
}

// Returns a text like "location#12#13: conv_a + relu_b", which names the operations of the model
// that `count` commands compute, from number `first` on. Returns "" if `origins` is nullptr.
std::string GetLocation(const OpOriginMap* origins, uint32_t first, uint32_t count) {
  if (!origins) return "";
  std::string numbers = "location", names;
  const auto addName = [&names](std::string_view name) {
    if (!names.empty()) names += " + ";
    names += name;
  };
  for (uint32_t command = first; command < first + count; ++command) {
    const std::span<const OpOrigin> operations = FindOperations(*origins, command);
    for (const OpOrigin& operation : operations) {
      numbers += fmt::format("#{}", operation.id);
      addName(operation.name);
    }
    if (!operations.empty()) continue;
    // A rule of the report: a text that begins with "#N/A" doesn't have "location" before it.
    if (command == first) numbers.clear();
    numbers += "#N/A";
    addName(kNoOperation);
  }
  return numbers + ": " + names;
}

// Returns the operations of the model that each command of a member was made for, or nullptr if the
// network was compiled without this information.
const OpOriginMap* GetOrigins(const dla::CompiledResult& member) {
  return member.mTargetData && member.mTargetData->mOpOrigins ? &*member.mTargetData->mOpOrigins
                                                              : nullptr;
}

// Runs the commands of one member of a folded result one by one, and reports their times.
class MemberProfiler {
 public:
  MemberProfiler(const MicroPResult& result, size_t member, llvm::function_ref<bool()> run)
      : result_(result), member_(member), run_(run), subCommand_(result.GetSubCommand(member)) {}

  // Runs the member once, in as many pieces as possible. Only ZUNA's code can be run piece by
  // piece. Returns false if a run fails.
  bool Run() {
    if (subCommand_.type != DeviceType::kZuna) return RunCommands(/*first=*/0, /*count=*/0);

    const auto& fields = *reinterpret_cast<const ZunaFields*>(&subCommand_ + 1);
    auto& metadata = *reinterpret_cast<Zuna1Metadata*>(result_.GetImage() + fields.records[0]);
    auto* commands = reinterpret_cast<CommandRecord*>(result_.GetImage() + fields.codes[0]);
    const uint32_t total = metadata.commandCount;
    if (total == 0) return RunCommands(/*first=*/0, /*count=*/0);

    // Run one command after the other. A command that doesn't end its group only works together
    // with the next one, so these two run together. `stops` makes ZUNA stop after a command.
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

  uint32_t driverTime = 0, executionTime = 0;  // the sums of all runs, in microseconds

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

    // Report these times. The VPU can also say how long each of its operations has taken.
    ReportTimes(subCommand_, first, location);
    if (subCommand_.type == DeviceType::kVpu) {
      static_cast<const vpu::VPUDeviceBase*>(result_.members[member_].device)
          ->ReportTimes(member, uint64_t{subCommand_.executionTime} * kNanosecondsPerMicrosecond);
    }
    driverTime += subCommand_.driverTime;
    executionTime += subCommand_.executionTime;
    return hasSucceeded;
  }

  static constexpr uint64_t kNanosecondsPerMicrosecond = 1000;

  const MicroPResult& result_;
  const size_t member_;
  const llvm::function_ref<bool()> run_;
  SubCommandHeader& subCommand_;
};

}  // namespace

void ReportSubCommands(const MicroPResult& result) {
  if (!util::Profiler::IsEnabled()) return;
  for (size_t i = 0; i < result.subCommands.size(); ++i) {
    if (i > 0) ++util::Profiler::graph_index;  // each sub-command has its own number in the report
    ReportTimes(result.GetSubCommand(i), /*command=*/0, /*location=*/"");
  }
}

// Makes the image have a single sub-command. It waits for no other, and no other waits for it.
static void KeepOneSubCommand(const MicroPResult& result) {
  uint8_t* const image = result.GetImage();
  ImageHeader& header = result.GetHeader();
  header.subCommandCount = 1;
  header.cores = ImageHeader::kOneCore;
  image[header.successors] = image[header.predecessorCounts] = 0;
}

// Lets the pieces of a sub-command find what earlier ones have left in L1, the memory on the chip.
// For that, it must have context 0 there, or the one that the whole network shares.
static void KeepContentsOfL1(SubCommandHeader& subCommand) {
  constexpr uint32_t kSharedContext = 1;
  if (subCommand.l1Context != kSharedContext) subCommand.l1Context = 0;
}

// Restores the image, except for the fields that tell how the last run has ended: the flags, and
// the magic number, which changes if something has written over the image.
static void RestoreImage(const MicroPResult& result, const std::vector<uint8_t>& originalImage) {
  ImageHeader& header = result.GetHeader();
  const uint64_t magic = header.magic;
  const uint32_t flags = header.flags;
  std::memcpy(result.GetImage(), originalImage.data(), originalImage.size());
  header.magic = magic;
  header.flags = flags;
}

// Runs a folded result in pieces that are as small as possible, to find out how long each operation
// of the model takes. `run` runs the result's image, which this changes for each piece.
bool MeasureOperations(const MicroPResult& result, llvm::function_ref<bool()> run) {
  uint8_t* const image = result.GetImage();
  const std::vector<uint8_t> originalImage(image, image + result.imageSize);
  KeepOneSubCommand(result);
  std::vector<std::pair<uint32_t, uint32_t>> times;  // by sub-command: driverTime, executionTime
  bool hasSucceeded = true;
  for (size_t i = 0; i < result.subCommands.size() && hasSucceeded; ++i) {
    // Each sub-command has its own number in the report. The runtime sets the number of the first
    // one before each run.
    if (i > 0) ++util::Profiler::graph_index;
    // The offset of the only sub-command follows the image's header.
    std::memcpy(image + sizeof(ImageHeader), &result.subCommands[i], sizeof(uint32_t));
    KeepContentsOfL1(result.GetSubCommand(i));
    MemberProfiler profiler(result, i, run);
    hasSucceeded = profiler.Run();
    times.emplace_back(profiler.driverTime, profiler.executionTime);
  }

  RestoreImage(result, originalImage);
  for (size_t i = 0; i < times.size(); ++i) {
    std::tie(result.GetSubCommand(i).driverTime, result.GetSubCommand(i).executionTime) = times[i];
  }
  return hasSucceeded;
}

}  // namespace quiren::platforms::kolvex::V1_0
