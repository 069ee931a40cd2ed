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

// Asks the DSP which version it has of each of these operations, and stores the versions in
// `answers`. Returns false and logs an error if the DSP doesn't answer.
bool AskOpVersions(const DspConnection& dsp, const VPUOpInfo& operations, VPUOpInfo& answers) {
  constexpr uint32_t kSomeMissing = 21;  // the DSP's status if it lacks one of the operations

  // Ask one question for each operation. The DSP writes its version into the question's parameters.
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

  // Even if some operations are missing, CheckVpuOpVersions still gets to know the others.
  if (status == kSomeMissing) {
    LogError("DLA has op which is not defined in Vpu algo");
  } else if (status != 0) {
    LogFailedQuestion(dsp, "op version");
    LogError("Result = {}{}", status, dsp.success);
    LogError("Device Error: {}", DescribeDeviceError(status));
    return false;
  }

  // The answers are in the questions, which are in the order of the operations.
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

bool CheckVpuLibraryInfo(const xrp::AlgorithmInfo& info, const VPUCompiledOptions& options) {
  using Options = VPUCompiledOptions;
  bool fits = true;
  // Logs a difference because of which the result can't run.
  const auto refuse = [&fits]<typename... Args>(fmt::format_string<Args...> text, Args&&... args) {
    LogError(text, std::forward<Args>(args)...);
    fits = false;
  };
  const auto getLimit = [&options](Options::Limit limit) {
    return limit < options.recordLimits.size() ? options.recordLimits[limit] : 0;
  };

  // Compare what the DSP's library can do with what the commands need.
  if (options.Has(Options::kFpu) && !info.hasFpu) {
    refuse("VPU library does not support FPU while the model is compiled with FPU");
  }
  if (info.operationSize < options.xtensaOperationSize) {
    refuse("VPU library has smaller XtensaOperationSize than VPU backend");
  }
  if (info.inputCount < getLimit(Options::kInputCount)) {
    refuse("VPU library has less input number than VPU backend");
  }
  if (info.outputCount < getLimit(Options::kOutputCount)) {
    refuse("VPU library has less output number than VPU backend");
  }
  if (info.parameterSize != getLimit(Options::kParameterSize)) {
    LogWarning("VPU library has param size = {} while VPU backend has param size = {}",
               info.parameterSize, getLimit(Options::kParameterSize));
  }

  // The DSP's own memory consists of banks. There must be as many as the compiler has assumed, with
  // enough free space in the first two.
  if (options.Has(Options::kBankContiguous) && !info.banksAreContiguous) {
    refuse(
        "XtensaDriver: VPU library's bank contiguous = {} while VPU backend's bank contiguous = {}",
        info.banksAreContiguous, 1);
  }
  const std::vector<uint32_t>& needed = options.bankFreeSpace;
  if (info.bankCount != needed.size()) {
    refuse("XtensaDriver: VPU library's bank number = {} while VPU backend's bank number = {}",
           info.bankCount, needed.size());
  }
  constexpr size_t kCheckedBanks = 2;
  for (size_t i = 0; i < std::min({kCheckedBanks, size_t{info.bankCount}, needed.size()}); ++i) {
    if (info.freeBytes[i] >= needed[i]) continue;
    refuse(
        "XtensaDriver: DMEM{} freeSpace is {} smaller than the freespace defined in vpu options {}",
        i, info.freeBytes[i], needed[i]);
  }

  const bool hasCustomLayer = options.Has(Options::kHasCustomLayer);
  if (hasCustomLayer && info.runsCustomOperations == 0) {
    refuse("VPU library customInfo is zero while options.HasCustomLayer() is true.");
  } else {
    LogInfo("options.HasCustomLayer() = {}, VPU library customInfo = {}", int{hasCustomLayer},
            info.runsCustomOperations);
  }

  // Versions that don't fit each other are only logged.
  if (options.optionsVersion != info.format) return fits;
  if (options.quirenVpuVersion >= info.lowestCompilerVersion &&
      info.version >= options.minVpuAlgoVersion) {
    LogInfo("quirenVpuVersion {} is compatible with vpuAlgoVersion {}", options.quirenVpuVersion,
            info.version);
  } else {
    LogWarning("quirenVpuVersion{} is NOT compatible with vpuAlgoVersion {}",
               options.quirenVpuVersion, info.version);
    LogWarning(
        "Please change quirenVpuVersion to {}, or align vpuAlgoVersion to {} based on your "
        "requirement",
        info.lowestCompilerVersion, options.minVpuAlgoVersion);
  }
  return fits;
}

// Returns whether the DSP's library has all operations that the network uses, with the same major
// versions. Other differences of the versions are only logged. A caller's own operations aren't
// checked, because they come from a plug-in.
bool CheckVpuOpVersions(const VPUOpInfo& network, const VPUOpInfo& library) {
  constexpr uint16_t kFirstUndefined = 0xFF00;  // this and higher versions: no such operation
  bool fits = true;
  for (const auto& [type, version] : network.versions) {
    if (type >= kFirstQuestion && type != kCustomOperation && type != kCvOperation) {
      LogError("DLA has invalid op enum = {}", type);
      fits = false;
      continue;
    }
    if (type == kCustomOperation) continue;  // the caller's own operation, from a plug-in

    const std::string name = GetOperationName(type);
    const auto found = library.versions.find(type);
    if (found == library.versions.end() || found->second >= kFirstUndefined) {
      LogError("DLA has op which is not defined in Vpu algo. OpName = {}", name);
      fits = false;
      continue;
    }
    // The upper byte of a version is the major one.
    const int major = version >> 8, libraryMajor = found->second >> 8;
    const int minor = version & 0xFF, libraryMinor = found->second & 0xFF;
    if (major != libraryMajor) {
      LogError("OP {} major version mismatch ({} != {}). ", name, major, libraryMajor);
      fits = false;
    }
    if (minor != libraryMinor) {
      LogWarning("OP {} minor version mismatch ({} != {}). ", name, minor, libraryMinor);
    }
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
