#include "proprietary/platforms/devices/vpu/LibraryCheck.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <ranges>
#include <source_location>
#include <vector>

#include "common/Log.h"
#include "proprietary/platforms/devices/vpu/XrpStatus.h"

namespace quiren::platforms::vpu {

using namespace quiren::vpu;

namespace {

constexpr uint16_t kCustomOperation = static_cast<uint16_t>(OpType::CUSTOM_OP);
constexpr uint16_t kCvOperation = static_cast<uint16_t>(OpType::BUILTIN_CV_OP);
// From this OpType on, most commands ask the DSP a question, and don't compute anything.
constexpr uint16_t kFirstQuestion = static_cast<uint16_t>(OpType::GET_ALGO_INFO);

// Returns a command record that asks the DSP a question in place of computing something. Its
// header states `slots` slots for inputs and as many for outputs. All slots contain 0.
CommandRecord MakeQuestion(OpType type, uint32_t slots) {
  CommandRecord question;
  question.opType = type;
  question.opVersion = 0x100;  // version 1.0
  question.numInputSlots = question.numOutputSlots = slots;
  std::fill_n(question.inputIndexes, kSlots, 0);
  std::fill_n(question.outputIndexes, kSlots, 0);
  return question;
}

template <typename T>
std::span<uint8_t> AsBytes(T& value) {
  return {reinterpret_cast<uint8_t*>(&value), sizeof(value)};
}

void LogFailedQuestion(const DspConnection& dsp, std::string_view subject,
                       std::source_location where = std::source_location::current()) {
  LogError("{}{}: Failed to query vpu {} info", dsp.source, where.line(), subject);
}

bool AskLibraryInfo(const DspConnection& dsp, xrp::AlgorithmInfo& info) {
  CommandRecord question = MakeQuestion(OpType::GET_ALGO_INFO, kSlots);
  if (dsp.ask("XFL_GET_ALGO_INFO", {&question, 1}, AsBytes(info)) && info.result == 0) return true;
  LogFailedQuestion(dsp, "algo");
  return false;
}

// Returns whether the DSP has answered which versions its operations have. `status` is the error
// code that it has written.
bool CheckAnswer(const DspConnection& dsp, uint32_t status) {
  constexpr uint32_t kSomeMissing = 21;
  if (status == 0) return true;
  if (status == kSomeMissing) {
    // The DSP has answered, but lacks some operations. CheckVpuOpVersions later finds out which.
    LogError("DLA has op which is not defined in Vpu algo");
    return true;
  }
  LogFailedQuestion(dsp, "op version");
  // The line ends with the driver's own status, for instance "Result = 5 xrpStatus = 0".
  LogError("Result = {}{}", status, dsp.driverStatusText);
  LogError("Device Error: {}", DescribeDeviceError(status));
  return false;
}

// Returns a command record that asks the DSP which version of an operation it has. The DSP writes
// the version into the same record.
CommandRecord MakeVersionQuestion(uint16_t type) {
  CommandRecord question = MakeQuestion(OpType::GET_DETAILED_OP_INFO, /*slots=*/0);
  question.Set(xrp::OperationInfo{.type = type});
  return question;
}

// Asks the DSP which versions it has of the operations that the network uses, and returns these
// versions. Returns std::nullopt and logs an error if the DSP doesn't answer.
std::optional<VPUOpInfo> AskOpVersions(const DspConnection& dsp, const VPUOpInfo& network) {
  const auto types = std::views::keys(network.versions);
  std::vector<CommandRecord> records;
  for (const uint16_t type : types) records.push_back(MakeVersionQuestion(type));

  uint32_t status = 0;
  if (!dsp.ask("XFL_GET_DETAILED_OP_INFO", records, AsBytes(status))) {
    LogFailedQuestion(dsp, "op version");
    return std::nullopt;
  }
  if (!CheckAnswer(dsp, status)) return std::nullopt;

  // Each record now has the DSP's version of its operation, or a very high number if the DSP lacks
  // the operation.
  VPUOpInfo library;
  size_t i = 0;
  for (const uint16_t type : types) {
    const auto answer = records[i++].Get<xrp::OperationInfo>();
    library.versions[type] = answer.version;
  }
  return library;
}

}  // namespace

std::string GetOperationName(uint16_t type) {
  if (type < kOperationCount) return kOperationNames[type];
  if (type == kCustomOperation) return "CUSTOM_OP";
  if (type == kCvOperation) return "BUILTIN_CV_OP";
  return fmt::format("Unknown_{}", type);
}

// Logs an error with this text if `holds` is false. Returns `holds`.
template <typename... Args>
static bool Expect(bool holds, fmt::format_string<Args...> text, Args&&... args) {
  if (!holds) LogError(text, std::forward<Args>(args)...);
  return holds;
}

using Options = VPUCompiledOptions;

// Returns whether the DSP can read the command records that the compiler has made.
static bool CheckRecordFormat(const xrp::AlgorithmInfo& info, const Options& options) {
  const auto getLimit = [&options](Options::Limit limit) {
    return limit < options.recordLimits.size() ? options.recordLimits[limit] : 0;
  };
  bool fits = Expect(info.operationSize >= options.xtensaOperationSize,
                     "VPU library has smaller XtensaOperationSize than VPU backend");
  fits &= Expect(info.inputCount >= getLimit(Options::kInputCount),
                 "VPU library has less input number than VPU backend");
  fits &= Expect(info.outputCount >= getLimit(Options::kOutputCount),
                 "VPU library has less output number than VPU backend");
  // Another size of the parameters is allowed, and only logged.
  if (info.parameterSize != getLimit(Options::kParameterSize)) {
    LogWarning("VPU library has param size = {} while VPU backend has param size = {}",
               info.parameterSize, getLimit(Options::kParameterSize));
  }
  return fits;
}

// Returns whether the banks of the DSP's own memory have as many free bytes as the compiler has
// assumed, which are `needed`.
static bool CheckFreeSpace(const xrp::AlgorithmInfo& info, const std::vector<uint32_t>& needed) {
  constexpr size_t kUsedBanks = 2;  // the compiler places nothing in other banks
  const size_t checkedBanks = std::min({kUsedBanks, size_t{info.bankCount}, needed.size()});
  bool fits = true;
  for (size_t i = 0; i < checkedBanks; ++i) {
    fits &= Expect(info.freeBytes[i] >= needed[i],
                   "XtensaDriver: DMEM{} freeSpace is {} smaller than the freespace defined in vpu "
                   "options {}",
                   i, info.freeBytes[i], needed[i]);
  }
  return fits;
}

// Returns whether the DSP's own memory is as the compiler has assumed: whether its banks follow
// each other without a gap, how many there are, and how much of them is free.
static bool CheckBanks(const xrp::AlgorithmInfo& info, const Options& options) {
  const bool needsContiguousBanks = options.Has(Options::kBankContiguous);
  const bool isContiguous = Expect(
      !needsContiguousBanks || info.banksAreContiguous,
      "XtensaDriver: VPU library's bank contiguous = {} while VPU backend's bank contiguous = {}",
      info.banksAreContiguous, int{needsContiguousBanks});

  const size_t neededBanks = options.bankFreeSpace.size();
  const bool hasAllBanks =
      Expect(info.bankCount == neededBanks,
             "XtensaDriver: VPU library's bank number = {} while VPU backend's bank number = {}",
             info.bankCount, neededBanks);

  const bool hasSpace = CheckFreeSpace(info, options.bankFreeSpace);
  return isContiguous && hasAllBanks && hasSpace;
}

// Returns whether the DSP can run a caller's own operations, if the network has any.
static bool CheckCustomOperations(const xrp::AlgorithmInfo& info, const Options& options) {
  const bool hasCustomLayer = options.Has(Options::kHasCustomLayer);
  if (hasCustomLayer && info.runsCustomOperations == 0) {
    LogError("VPU library customInfo is zero while options.HasCustomLayer() is true.");
    return false;
  }
  LogInfo("options.HasCustomLayer() = {}, VPU library customInfo = {}", int{hasCustomLayer},
          info.runsCustomOperations);
  return true;
}

// Logs whether the compiler and the DSP's library fit each other. Each of them has a version, and
// needs a lowest version of the other one.
static void LogVersions(const xrp::AlgorithmInfo& info, const Options& options) {
  const uint32_t compiler = options.quirenVpuVersion;
  const uint32_t lowestCompiler = info.lowestCompilerVersion;
  const uint32_t library = info.version;
  const uint32_t lowestLibrary = options.minVpuAlgoVersion;
  if (compiler >= lowestCompiler && library >= lowestLibrary) {
    LogInfo("quirenVpuVersion {} is compatible with vpuAlgoVersion {}", compiler, library);
    return;
  }
  LogWarning("quirenVpuVersion{} is NOT compatible with vpuAlgoVersion {}", compiler, library);
  LogWarning(
      "Please change quirenVpuVersion to {}, or align vpuAlgoVersion to {} based on your "
      "requirement",
      lowestCompiler, lowestLibrary);
}

// Returns whether the DSP's library has the features and the limits that a result compiled with
// `options` needs. Logs what doesn't fit.
bool CheckVpuLibraryInfo(const xrp::AlgorithmInfo& info, const VPUCompiledOptions& options) {
  bool fits = Expect(!options.Has(Options::kFpu) || info.hasFpu,
                     "VPU library does not support FPU while the model is compiled with FPU");
  fits &= CheckRecordFormat(info, options);
  fits &= CheckBanks(info, options);
  fits &= CheckCustomOperations(info, options);
  if (options.optionsVersion == info.format) LogVersions(info, options);
  return fits;
}

// Returns whether two versions of an operation have the same major number, which is the upper byte.
// Other differences are only logged.
static bool CheckVersion(const std::string& operation, uint16_t version, uint16_t libraryVersion) {
  const int major = version >> 8, libraryMajor = libraryVersion >> 8;
  const int minor = version & 0xFF, libraryMinor = libraryVersion & 0xFF;
  if (major != libraryMajor) {
    LogError("OP {} major version mismatch ({} != {}). ", operation, major, libraryMajor);
  }
  if (minor != libraryMinor) {
    LogWarning("OP {} minor version mismatch ({} != {}). ", operation, minor, libraryMinor);
  }
  return major == libraryMajor;
}

// Returns whether this OpType can be an operation of a network. Most types from kFirstQuestion on
// are questions to the DSP, which compute nothing.
static bool IsNetworkOperation(uint16_t type) {
  return type < kFirstQuestion || type == kCvOperation || type == kCustomOperation;
}

// Returns whether the DSP's library can run an operation of the network. `type` is the operation's
// OpType, and `version` is the version of the operation that the network was compiled for.
static bool CheckOperation(uint16_t type, uint16_t version, const VPUOpInfo& library) {
  if (!IsNetworkOperation(type)) {
    LogError("DLA has invalid op enum = {}", type);
    return false;
  }
  // The caller's own operations come from a plug-in, and not from the library.
  if (type == kCustomOperation) return true;

  // If the DSP doesn't have an operation, it answers with a version of `kFirstMissing` or more.
  constexpr uint16_t kFirstMissing = 0xFF00;
  const std::string name = GetOperationName(type);
  const auto found = library.versions.find(type);
  if (found == library.versions.end() || found->second >= kFirstMissing) {
    LogError("DLA has op which is not defined in Vpu algo. OpName = {}", name);
    return false;
  }
  return CheckVersion(name, version, found->second);
}

// Returns whether the DSP's library has all operations that the network uses, except the caller's
// own ones, with the same major versions. Logs what doesn't fit.
bool CheckVpuOpVersions(const VPUOpInfo& network, const VPUOpInfo& library) {
  bool fits = true;
  for (const auto& [type, version] : network.versions) {
    if (!CheckOperation(type, version, library)) fits = false;
  }
  return fits;
}

// Returns whether the DSP can run a compiled result. The result was compiled with `options`, and
// uses `operations`. This asks the DSP, through `dsp`, what its library of operations can do.
bool CheckVpuLibrary(const VPUCompiledOptions* options, const VPUOpInfo* operations,
                     const DspConnection& dsp) {
  if (!options) {
    LogError("CompiledOptions must be non-null for vpu algo validation");
    return false;
  }

  // Check the limits and the features of the DSP's library.
  xrp::AlgorithmInfo info;
  if (!AskLibraryInfo(dsp, info) || !CheckVpuLibraryInfo(info, *options)) return false;

  // Check the operations that the result uses. Without a list of them, there is nothing to check.
  if (!operations) {
    LogInfo("VPUOpInfo is absent for op capability check");
    return true;
  }
  if (operations->versions.empty()) {
    LogError("Fail at op capability check due to empty version map");
    return false;
  }
  const std::optional<VPUOpInfo> library = AskOpVersions(dsp, *operations);
  return library && CheckVpuOpVersions(*operations, *library);
}

}  // namespace quiren::platforms::vpu
