#include "proprietary/platforms/devices/microp/OperationSteps.h"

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

// The name for commands that the compiler has added by itself.
constexpr char kNoOperation[] = "Data Conversion/Relayout Opt";

void Report(const SubCommandHeader& subCommand, uint32_t command, const std::string& location) {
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
      const std::string fallback = std::string("location#N/A: ") + kNoOperation;
      return DriverTimeProfiler("EDMA").Record(
          IsPerOpProfileEnabled() && location.empty() ? fallback : location, subgraph, command,
          driverTime, executionTime);
    }
    default:
      LogError("Only support profiling for ZUNA/VPU/EDMA\n");
  }
}

// Returns a text like "location#12#13: conv_a + relu_b" for the operations of the model that
// `count` commands carry out, from `first` on. It is empty if `origins` is null.
std::string GetLocation(const OpOriginMap* origins, uint32_t first, uint32_t count) {
  if (!origins) return "";
  std::string numbers = "location", names;
  for (uint32_t command = first; command < first + count; ++command) {
    const auto found = origins->commands.find(command);
    if (found == origins->commands.end() || found->second.origins.empty()) {
      numbers = command == first ? "#N/A" : numbers + "#N/A";
      names += fmt::format("{}{}", names.empty() ? "" : " + ", kNoOperation);
      continue;
    }
    for (const OpOrigin& origin : found->second.origins) {
      numbers += fmt::format("#{}", origin.id);
      names += fmt::format("{}{}", names.empty() ? "" : " + ", origin.name);
    }
  }
  return numbers + ": " + names;
}

// Returns which operations of the model a member's commands come from, or nullptr if it wasn't
// compiled with that information.
const OpOriginMap* GetOrigins(const dla::CompiledResult& member) {
  return member.mTargetData && member.mTargetData->mOpOrigins ? &*member.mTargetData->mOpOrigins
                                                              : nullptr;
}

// Runs the steps of one member.
class MemberSteps {
 public:
  MemberSteps(const MicroPResult& result, size_t member, llvm::function_ref<bool()> run)
      : result_(result), member_(member), run_(run), subCommand_(result.GetSubCommand(member)) {}

  bool Run() {
    if (subCommand_.type != DeviceType::kZuna) return RunCommands(0, 0);
    const auto& fields = *reinterpret_cast<const ZunaFields*>(&subCommand_ + 1);
    auto& metadata = *reinterpret_cast<Zuna1Metadata*>(result_.GetImage() + fields.records[0]);
    auto* commands = reinterpret_cast<CommandRecord*>(result_.GetImage() + fields.codes[0]);
    const uint32_t total = metadata.commandCount;
    if (total == 0) return RunCommands(0, 0);

    // A command that doesn't end its group only works together with the next one.
    for (uint32_t first = 0, count; first < total; first += count) {
      count = commands[first].Get(zuna1::Field::endsGroup) || first + 1 == total ? 1 : 2;
      for (uint32_t i = first; i < first + count; ++i) {
        commands[i].SetLowBits(zuna1::Field::stops, 1);
      }
      metadata.firstCommand = first * sizeof(CommandRecord);
      metadata.commandCount = count;
      if (!RunCommands(first, count)) return false;
    }
    return true;
  }

  uint32_t driverTime = 0, executionTime = 0;  // of all steps, in microseconds

 private:
  // Runs one step and reports it. `count` is 0 for a member that runs as a whole.
  bool RunCommands(uint32_t first, uint32_t count) {
    const dla::CompiledResult& member = *result_.members[member_].result;
    const std::string location = GetLocation(GetOrigins(member), first, std::max(count, 1u));
    const uint32_t subgraph = util::Profiler::graph_index;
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
    Report(subCommand_, first, location);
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
    Report(result.GetSubCommand(i), 0, "");
  }
}

bool RunStepByStep(const MicroPResult& result, llvm::function_ref<bool()> run) {
  uint8_t* const image = result.GetImage();
  const std::vector<uint8_t> originalImage(image, image + result.imageSize);

  // In each step the image has a single sub-command, which waits for no other.
  ImageHeader& header = result.GetHeader();
  header.subCommandCount = 1;
  header.cores = ImageHeader::kOneCore;
  image[header.successors] = image[header.predecessorCounts] = 0;

  std::vector<std::pair<uint32_t, uint32_t>> times;
  bool hasSucceeded = true;
  for (size_t i = 0; i < result.subCommands.size() && hasSucceeded; ++i) {
    if (i > 0) ++util::Profiler::graph_index;
    std::memcpy(image + sizeof(ImageHeader), &result.subCommands[i], sizeof(uint32_t));

    // A step may need what an earlier one has left in the memory on the chip. The contents of a
    // member's own context would be lost after each run, those of context 0 and 1 aren't.
    constexpr uint32_t kSharedContext = 1;
    uint32_t& context = result.GetSubCommand(i).vlmContext;
    if (context != kSharedContext) context = 0;

    MemberSteps steps(result, i, run);
    hasSucceeded = steps.Run();
    times.emplace_back(steps.driverTime, steps.executionTime);
  }

  // The caller still has to see how the last step ended, and by the magic number whether something
  // has written over the image.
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
