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

// Tells the profiler how long a sub-command took in the last run. `command` is the number of the
// ZUNA command that was run, or 0. `location` names the operations that it has computed, see
// GetLocation.
void ReportTimes(const SubCommandHeader& subCommand, uint32_t command,
                 const std::string& location) {
  const uint32_t subgraph = util::Profiler::graph_index;
  constexpr double kMicrosecondsPerMillisecond = 1000;
  const double driverTime = subCommand.driverTime / kMicrosecondsPerMillisecond;
  const double executionTime = subCommand.executionTime / kMicrosecondsPerMillisecond;
  switch (subCommand.type) {
    case DeviceType::kZuna:
      return DriverTimeProfiler("ZUNA").Record(location, subgraph, command, driverTime,
                                               executionTime);
    case DeviceType::kVpu:
      return DriverTimeProfiler("VPU").Record(location, subgraph, command, driverTime,
                                              executionTime);
    case DeviceType::kEdma: {
      // If operations are profiled, a copy without a location gets this text.
      const std::string fallback = std::string("location#N/A: ") + kNoOperation;
      return DriverTimeProfiler("EDMA").Record(
          IsPerOpProfileEnabled() && location.empty() ? fallback : location, subgraph, command,
          driverTime, executionTime);
    }
    default:
      LogError("Only support profiling for ZUNA/VPU/EDMA\n");
  }
}

// Returns a text like "location#12#13: conv_a + relu_b", which names the operations of the model
// that `count` commands compute, from number `first` on. `origins` has the operations of each
// command. If it is nullptr, the text is empty.
std::string GetLocation(const OpOriginMap* origins, uint32_t first, uint32_t count) {
  if (!origins) return "";
  std::string numbers = "location", names;
  const auto addName = [&names](std::string_view name) {
    if (!names.empty()) names += " + ";
    names += name;
  };
  for (uint32_t command = first; command < first + count; ++command) {
    const auto found = origins->commands.find(command);
    if (found == origins->commands.end() || found->second.origins.empty()) {
      // If the first command has no operation, the text begins with "#N/A" instead of "location".
      numbers = command == first ? "#N/A" : numbers + "#N/A";
      addName(kNoOperation);
      continue;
    }
    for (const OpOrigin& origin : found->second.origins) {
      numbers += fmt::format("#{}", origin.id);
      addName(origin.name);
    }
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
    if (i > 0) ++util::Profiler::graph_index;
    ReportTimes(result.GetSubCommand(i), /*command=*/0, /*location=*/"");
  }
}

// Runs a folded result in pieces that are as small as possible, to find out how long each operation
// of the model takes. The MicroP can only run a whole image, which has the commands for all
// accelerators. So this changes the image for each piece, lets `run` run it, and restores it at the
// end.
bool MeasureOperations(const MicroPResult& result, llvm::function_ref<bool()> run) {
  uint8_t* const image = result.GetImage();
  const std::vector<uint8_t> originalImage(image, image + result.imageSize);

  // From now on the image has a single sub-command. It waits for no other, and no other waits for
  // it.
  ImageHeader& header = result.GetHeader();
  header.subCommandCount = 1;
  header.cores = ImageHeader::kOneCore;
  image[header.successors] = image[header.predecessorCounts] = 0;

  std::vector<std::pair<uint32_t, uint32_t>> times;  // by sub-command: driverTime, executionTime
  bool hasSucceeded = true;
  for (size_t i = 0; i < result.subCommands.size() && hasSucceeded; ++i) {
    if (i > 0) ++util::Profiler::graph_index;
    // The offset of the only sub-command follows the image's header.
    std::memcpy(image + sizeof(ImageHeader), &result.subCommands[i], sizeof(uint32_t));

    // A command may need what an earlier one has left in L1, the memory on the chip. There each
    // context has its own contents, which are lost after a run, except in the contexts 0 and 1.
    constexpr uint32_t kSharedContext = 1;
    uint32_t& context = result.GetSubCommand(i).l1Context;
    if (context != kSharedContext) context = 0;

    MemberProfiler profiler(result, i, run);
    hasSucceeded = profiler.Run();
    times.emplace_back(profiler.driverTime, profiler.executionTime);
  }

  // Restore the image, except the flags, which tell the caller how the last run ended, and the
  // magic number, by which the caller sees whether something has written over the image.
  const uint64_t magic = header.magic;
  const uint32_t flags = header.flags;
  std::memcpy(image, originalImage.data(), originalImage.size());
  header.magic = magic;
  header.flags = flags;
  for (size_t i = 0; i < times.size(); ++i) {
    std::tie(result.GetSubCommand(i).driverTime, result.GetSubCommand(i).executionTime) = times[i];
  }
  return hasSucceeded;
}

}  // namespace quiren::platforms::kolvex::V1_0
