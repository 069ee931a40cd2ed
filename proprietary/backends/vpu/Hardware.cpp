#include "proprietary/backends/vpu/Hardware.h"

#include "common/HwConfig.h"
#include "common/Log.h"
#include "compiler/CompilerOptions.h"

namespace quiren::vpu {
namespace {

// How many bytes are free in the DSP's memory banks on a chip.
struct PlatformMemory {
  std::string_view platform;
  uint32_t bank0, bank1;
};

constexpr PlatformMemory kPlatforms[] = {
    {"default", 101040, 104448}, {"vyk1", 101040, 104448}, {"vyk2", 105584, 110592},
    {"vyk3", 105584, 110592},    {"vyk4", 105584, 110592}, {"vyk5", 105584, 110592},
    {"vyk6", 118448, 118784},    {"vyk7", 119920, 118784}, {"vyk8", 119920, 118784},
    {"vyk9", 119920, 118784},
};

// Returns the memory sizes of a platform. An unknown platform gets those of "default".
const PlatformMemory& FindPlatform(std::string_view name) {
  for (const PlatformMemory& memory : kPlatforms) {
    if (memory.platform == name) return memory;
  }
  LogWarning("Platform {} is undefined.", name);
  return kPlatforms[0];
}

}  // namespace

// Returns the features and memory sizes of the DSP, as the compiled network will state them. The
// device normally compares them with those of the DSP on which it runs the network.
VPUCompiledOptions GetHardware(const CompilerOptions& options, compiler::TargetId::Kind target) {
  VPUCompiledOptions hardware;
  hardware.flags = VPUCompiledOptions::kBankContiguous;
  if (target == compiler::TargetId::VPU_FPU) hardware.flags |= VPUCompiledOptions::kFpu;

  // How much room the record of a command has.
  hardware.recordLimits.resize(VPUCompiledOptions::kLimitCount);
  hardware.recordLimits[VPUCompiledOptions::kParameterSize] = kParameterBytes;
  hardware.recordLimits[VPUCompiledOptions::kInputCount] = kSlots;
  hardware.recordLimits[VPUCompiledOptions::kOutputCount] = kSlots;

  // The sizes of the memory banks come from the device configuration. If that lacks one of them,
  // both are taken from the table of platforms in this file.
  const PlatformMemory& platform = FindPlatform(options.platform);
  const int32_t bank0 = HwConfig::GetInt({"devices", "VPU", "attributes", "memory", "bank0"});
  const int32_t bank1 = HwConfig::GetInt({"devices", "VPU", "attributes", "memory", "bank1"});
  if (bank0 > 0 && bank1 > 0) {
    hardware.bankFreeSpace = {static_cast<uint32_t>(bank0), static_cast<uint32_t>(bank1)};
  } else {
    hardware.bankFreeSpace = {platform.bank0, platform.bank1};
  }

  // A network can run on two cores if the device has several, and if its configuration allows that.
  if (HwConfig::GetInt({"devices", "VPU", "amount"}) > 1 &&
      HwConfig::GetBool({"devices", "VPU", "attributes", "dual-core"})) {
    hardware.flags |= VPUCompiledOptions::kDualCore;
  }
  return hardware;
}

LocalMemory GetLocalMemory(const VPUCompiledOptions& hardware) {
  return LocalMemory(hardware.bankFreeSpace[0], hardware.bankFreeSpace[1],
                     hardware.Has(VPUCompiledOptions::kBankContiguous));
}

}  // namespace quiren::vpu
