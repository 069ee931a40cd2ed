#include "proprietary/platforms/devices/vpu/LibraryCheck.h"

#include <fmt/format.h>

#include <algorithm>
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

// Returns a command record that asks the DSP a question in place of computing something. It has
// `slots` inputs and as many outputs, which all refer to buffer 0.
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

// Returns whether the DSP has answered which versions its operations have. Logs an error if it
// hasn't, or if it lacks some of the operations.
bool CheckAnswer(const DspConnection& dsp, uint32_t status) {
  constexpr uint32_t kSomeMissing = 21;
  if (status == 0) return true;
  if (status == kSomeMissing) {
    LogError("DLA has op which is not defined in Vpu algo");
    return true;
  }
  LogFailedQuestion(dsp, "op version");
  LogError("Result = {}{}", status, dsp.driverStatusText);
  LogError("Device Error: {}", DescribeDeviceError(status));
  return false;
}

// Asks the DSP which version it has of each of these operations, and stores the versions in
// `answers`. Returns false and logs an error if the DSP doesn't answer.
bool AskOpVersions(const DspConnection& dsp, const VPUOpInfo& operations, VPUOpInfo& answers) {
  std::vector<CommandRecord> questions;
  for (const auto& [type, version] : operations.versions) {
    questions.push_back(MakeQuestion(OpType::GET_DETAILED_OP_INFO, /*slots=*/0));
    questions.back().Set(xrp::OperationInfo{type});
  }
  uint32_t status = 0;
  if (!dsp.ask("XFL_GET_DETAILED_OP_INFO", questions, AsBytes(status))) {
    LogFailedQuestion(dsp, "op version");
    return false;
  }
  if (!CheckAnswer(dsp, status)) return false;

  // The DSP has written each version into the parameters of its question.
  auto question = questions.begin();
  for (const auto& [type, version] : operations.versions) {
    answers.versions[type] = question++->Get<xrp::OperationInfo>().version;
  }
  return true;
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
  if (info.parameterSize != getLimit(Options::kParameterSize)) {
    LogWarning("VPU library has param size = {} while VPU backend has param size = {}",
               info.parameterSize, getLimit(Options::kParameterSize));
  }
  return fits;
}

// Returns whether the DSP's own memory has as many banks as the compiler has assumed, with enough
// free space in the first two.
static bool CheckBanks(const xrp::AlgorithmInfo& info, const Options& options) {
  bool fits = Expect(
      !options.Has(Options::kBankContiguous) || info.banksAreContiguous,
      "XtensaDriver: VPU library's bank contiguous = {} while VPU backend's bank contiguous = {}",
      info.banksAreContiguous, 1);
  const std::vector<uint32_t>& needed = options.bankFreeSpace;
  fits &=
      Expect(info.bankCount == needed.size(),
             "XtensaDriver: VPU library's bank number = {} while VPU backend's bank number = {}",
             info.bankCount, needed.size());
  constexpr size_t kCheckedBanks = 2;
  for (size_t i = 0; i < std::min({kCheckedBanks, size_t{info.bankCount}, needed.size()}); ++i) {
    fits &= Expect(info.freeBytes[i] >= needed[i],
                   "XtensaDriver: DMEM{} freeSpace is {} smaller than the freespace defined in vpu "
                   "options {}",
                   i, info.freeBytes[i], needed[i]);
  }
  return fits;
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

// Logs whether the versions of the compiler and of the DSP's library fit each other.
static void LogVersions(const xrp::AlgorithmInfo& info, const Options& options) {
  if (options.quirenVpuVersion >= info.lowestCompilerVersion &&
      info.version >= options.minVpuAlgoVersion) {
    return LogInfo("quirenVpuVersion {} is compatible with vpuAlgoVersion {}",
                   options.quirenVpuVersion, info.version);
  }
  LogWarning("quirenVpuVersion{} is NOT compatible with vpuAlgoVersion {}",
             options.quirenVpuVersion, info.version);
  LogWarning(
      "Please change quirenVpuVersion to {}, or align vpuAlgoVersion to {} based on your "
      "requirement",
      info.lowestCompilerVersion, options.minVpuAlgoVersion);
}

// Returns whether the DSP's library can run what was compiled with `options`. Logs what doesn't
// fit.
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

// Returns whether the DSP's library can run an operation that the network has in this version.
static bool CheckOperation(uint16_t type, uint16_t version, const VPUOpInfo& library) {
  if (type == kCustomOperation) return true;  // the caller's own operation, from a plug-in
  // From kFirstQuestion on, types are questions to the DSP, or undefined. Only kCvOperation and
  // kCustomOperation compute something.
  const bool isOperation = type < kFirstQuestion || type == kCvOperation;
  if (!isOperation) {
    LogError("DLA has invalid op enum = {}", type);
    return false;
  }
  constexpr uint16_t kFirstUndefined = 0xFF00;  // this and higher versions: no such operation
  const std::string name = GetOperationName(type);
  const auto found = library.versions.find(type);
  if (found == library.versions.end() || found->second >= kFirstUndefined) {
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
  VPUOpInfo library;
  return AskOpVersions(dsp, *operations, library) && CheckVpuOpVersions(*operations, library);
}

}  // namespace quiren::platforms::vpu
