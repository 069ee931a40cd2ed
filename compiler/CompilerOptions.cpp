#include "compiler/CompilerOptions.h"

#include <algorithm>

#include "common/Log.h"
#include "compiler/TargetPriority.h"
#include "compiler/TargetRegistry.h"

namespace quiren {
namespace {

using compiler::TargetId;

// Sets `member` to the option's value, or to its fallback in OptionTable.h if it isn't given. If
// there is no fallback either, leaves `member` as it is.
template <typename T>
void ReadOption(const ParsedOptions& parsed, std::type_identity_t<OptionName<T>> name, T& member) {
  if (const auto value = parsed.Get(name)) member = *value;
}

// Returns the size in bytes that an option gives in kilobytes, but no more than fits into 32 bits.
// Returns 0 if the option isn't given.
uint32_t ReadKilobytes(const ParsedOptions& parsed, OptionName<uint32_t> name) {
  constexpr uint32_t kKilobyte = 1024;
  return std::min(parsed.Get(name).value_or(0), UINT32_MAX / kKilobyte) * kKilobyte;
}

}  // namespace

// Reads the options that several parts of the compiler need. The other options can be found in
// `parsed`.
CompilerOptions::CompilerOptions(const ParsedOptions& parsedOptions) : parsed(parsedOptions) {
  // Options without a value, which set the flag if they are given.
  const struct {
    OptionName<> name;
    bool CompilerOptions::* flag;
  } kFlags[] = {
      {"opt-bw", &CompilerOptions::optimizeForBandwidth},
      {"opt-aggressive", &CompilerOptions::aggressive},
      {"relax-fp32", &CompilerOptions::relaxFp32},
      {"int8-to-uint8", &CompilerOptions::int8ToUInt8},
      {"suppress-input", &CompilerOptions::suppressInput},
      {"suppress-output", &CompilerOptions::suppressOutput},
      {"use-sw-dilated-conv", &CompilerOptions::softwareDilatedConv},
      {"use-sw-deconv", &CompilerOptions::softwareDeconv},
      {"req-per-ch-conv", &CompilerOptions::perChannelRequantConv},
      {"trim-io-alignment", &CompilerOptions::trimIOAlignment},
      {"gen-debug-info", &CompilerOptions::debugInfo},
      {"show-exec-plan", &CompilerOptions::showExecPlan},
      {"show-memory-summary", &CompilerOptions::showMemorySummary},
  };
  for (const auto& [name, flag] : kFlags) this->*flag = parsed.Given(name);
  graphBridging = !parsed.Given("disable-graph-bridging");
  sequenceOrdering = !parsed.Given("direct-couple");

  // Options with a value.
  ReadOption(parsed, "opt", optimizationLevel);
  constexpr uint8_t kHighestLevel = 3;
  if (optimizeForBandwidth || optimizationLevel > kHighestLevel) optimizationLevel = kHighestLevel;
  l1Size = ReadKilobytes(parsed, "l1-size-kb");
  l2Size = ReadKilobytes(parsed, "l2-size-kb");
  ReadOption(parsed, "platform", platform);
  ReadOption(parsed, "intval-coloring-coverage", intervalColoringCoverage);
  ReadOption(parsed, "num-zuna", zunaCores);
  ReadOption(parsed, "zuna-bw", zunaBandwidth);
  ReadOption(parsed, "zuna-freq", zunaFrequency);
}

// Lets the compilation use a target. Returns false and logs an error if this machine has no such
// target, or if it was added before.
bool CompilerOptions::AddTarget(TargetId::Kind kind) {
  if (!TargetRegistry::Get().IsRegistered(kind)) {
    LogError("unregistered target: {}", TargetId::KindName(kind));
    return false;
  }
  if (std::ranges::count(targets, kind) != 0) {
    LogError("duplicate target: {}", TargetId::KindName(kind));
    return false;
  }
  targets.push_back(kind);
  return true;
}

TargetId::Kind CompilerOptions::GetBridgingDevice() const {
  const auto& priorities = compiler::GetTargetPriorities();
  for (auto it = priorities.rbegin(); it != priorities.rend(); ++it) {  // the highest first
    if (std::find(targets.begin(), targets.end(), it->kind) != targets.end()) return it->kind;
  }
  if (!graphBridging) LogFatal("No bridging device is enabled in CompilerOptions");
  return TargetId::QVM;
}

}  // namespace quiren
