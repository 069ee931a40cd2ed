#include "api/Compilation.h"
#include "api/InterfaceFrame.h"
#include "common/HwConfig.h"
#include "common/Profiler.h"
#include "common/Split.h"
#include "common/TuningKeys.h"
#include "common/UtilsLibrary.h"

namespace quiren {
namespace {

// Returns the value of the option --h2o-information: a number from the vendor's frequency-hint
// library, or 0 if there is no such library. The compiler ignores this option.
uint32_t GetHmpInformation() {
  static const auto read = reinterpret_cast<uint32_t (*)()>(LoadHmpSymbol("HMPReadFileInternal"));
  return read ? read() : 0;
}

}  // namespace

std::vector<std::string> Compilation::BuildCompilerArguments() const {
  // The first argument stands for the program's name.
  std::vector<std::string> arguments = {"adapter"};
  arguments.insert(arguments.end(), optimizationStrings_.begin(), optimizationStrings_.end());

  // `add` adds an option without a value if `condition` is true, and `addAndLog` can also log it.
  // `addValue` adds an option with a number. `addText` adds one with a text, unless that is empty.
  const auto add = [&](bool condition, const char* option) {
    if (condition) arguments.push_back(option);
  };
  const auto addValue = [&](const char* option, int64_t value) {
    arguments.insert(arguments.end(), {option, std::to_string(value)});
  };
  const auto addText = [&](const char* option, const std::string& value) {
    if (!value.empty()) arguments.insert(arguments.end(), {option, value});
  };
  // An agent is a part of the compiler that decides which layers to compute together, tile by tile.
  // Each agent has another purpose, such as the use of several cores.
  const auto addAgent = [&](bool condition, const char* name) {
    if (!condition) return;
    LogInfo("Add GNO agent: {}", name);
    arguments.push_back(std::string("--gno=") + name);
  };
  const bool logsDetails = IsDebugging(kDebugCompilation);
  const auto addAndLog = [&](bool condition, const char* option) {
    if (condition && logsDetails) LogInfo("Enabling {}", option);
    add(condition, option);
  };

  add(HwConfig::HasZuna10() || HwConfig::HasZuna15(), "--int8-to-uint8");
  add(model_.relaxFloat32toFloat16, "--relax-fp32");
  add(tuning::kAdapterShowExecPlan.Get() || tuning::kEnableDebugger.Get(), "--show-exec-plan");
  const bool isProfiled = IsProfilerEnabled() || platforms::IsPerOpProfileEnabled();
  add(isProfiled, "--time-report");
  add(isProfiled, "--gen-debug-info");
  if (l1SizeKb_ != 0) {
    const int64_t tunedSizeKb = tuning::kAdapterAxuTcmSizeKb.Get();
    addValue("--l1-size-kb", tunedSizeKb ? tunedSizeKb : l1SizeKb_);
  }

  // For each optimisation hint that the caller has given, add the agent that follows it.
  const uint32_t hint = settings_.optimizationHint;
  const bool isMultiCore = hint & QUIREN_OPTIMIZE_MULTI_CORE || tuning::kEnableMultiZUNA.Get();
  addAgent(hint & QUIREN_OPTIMIZE_BATCH, "BMP");
  addAgent(hint & QUIREN_OPTIMIZE_DEPTH_FIRST, "NDF");
  addAgent(isMultiCore, "SMP");
  if (isMultiCore) {
    const int64_t tunedCores = tuning::kAdapterZunaCoreNum.Get();
    addValue("--num-zuna",
             tunedCores ? tunedCores : HwConfig::GetInt({"devices", "ZUNA", "amount"}));
  }

  add(model_.suppressInputConversion, "--suppress-input");
  add(model_.suppressOutputConversion, "--suppress-output");
  addAndLog(settings_.trimIOAlignment, "--trim-io-alignment");
  addAndLog(settings_.swDilatedConv, "--use-sw-dilated-conv");
  add(logsDetails, "--show-exec-plan");

  // Pass on the options for the GPU that a developer has set by tuning keys.
  add(tuning::kClProfle.Get(), "--clprofile");
  add(tuning::kClFinish.Get(), "--clfinish");
  addText("--vexl-dir", tuning::kVexlDumpDir.Get());
  addText("--cltuning-mode", tuning::kClTuningMode.Get());
  addText("--cltuner-file", tuning::kClTunerFilePath.Get());

  // If the chip's vendor provides a frequency-hint library, pass on its configuration data.
  if (const char* data = GetHmpConfigData()) {
    addText("--h2o-settingdata", data);
    add(true, "--h2o-enable");
    if (logsDetails) LogInfo("H2O enable");
    addValue("--h2o-information", GetHmpInformation());
    // The frequency-hint library tells compilations apart by their addresses.
    addValue("--h2o-handle", static_cast<int64_t>(reinterpret_cast<uintptr_t>(this)));
  }

  // Add the options that a developer has given by the tuning key AdapterCompilerOptions.
  if (const std::string more = tuning::kAdapterCompilerOptions.Get(); !more.empty()) {
    for (std::string& piece : util::Split(more, " ")) arguments.push_back(std::move(piece));
  }
  if (logsDetails) {
    for (const std::string& argument : arguments) LogInfo(" Optimization arg: {}", argument);
  }
  return arguments;
}

}  // namespace quiren
