#include "api/DeviceTable.h"

#include <algorithm>

#include "common/HwConfig.h"

namespace quiren {
namespace {

using compiler::TargetId;

constexpr DeviceTarget kTargets[] = {
    {TargetId::ZUNA_1_0, "vyk-zuna", HwConfig::HasZuna10},
    {TargetId::ZUNA_1_5, "vyk-zuna", HwConfig::HasZuna15},
    {TargetId::ZUNA_1_7, "vyk-zuna", HwConfig::HasZuna17},
    {TargetId::ZUNA_2_0, "vyk-zuna", HwConfig::HasZuna20},
    {TargetId::ZUNA_2_1, "vyk-zuna", HwConfig::HasZuna21},
    {TargetId::ZUNA_3_0, "vyk-zuna", HwConfig::HasZuna30},
    {TargetId::VPU, "vyk-dsp", HwConfig::HasVpu},
    {TargetId::KIPU, "vyk-dsp", HwConfig::HasKipu},
    {TargetId::VPU_FPU, "vyk-dsp", HwConfig::HasVpuFpu},
    {TargetId::GPU, "vyk-gpu", HwConfig::HasGpu},
    {TargetId::IMG, "vyk-img", HwConfig::HasImg},
    {TargetId::TFLITE_CPU, "", HwConfig::HasTfliteCpu},
    {TargetId::NEON, "", HwConfig::HasNeon},
    {TargetId::EDMA_2_0, "", HwConfig::HasEdma20},
    {TargetId::EDMA_3_0, "", HwConfig::HasEdma30},
    {TargetId::QVM, "", [] { return true; }},
};

}  // namespace

std::span<const DeviceTarget> GetDeviceTargets() { return kTargets; }

// Returns the devices of this machine that a caller can choose, each once. `kTargets` has a row for
// each compile target, with the name of the device that it belongs to.
std::vector<QuirenDevice> BuildDeviceTable() {
  std::vector<QuirenDevice> table;
  for (const DeviceTarget& target : kTargets) {
    const std::string accelerator = target.device;  // such as "vyk-zuna"
    if (accelerator.empty()) continue;  // callers can't choose this target, such as the CPU

    // Several targets can belong to one accelerator: "vyk-zuna" has a target for each version of
    // ZUNA. The first target that this machine has describes the accelerator.
    const bool isListed = std::ranges::count(table, accelerator, &QuirenDevice::name) != 0;
    if (!isListed && target.isPresent()) {
      const std::string_view targetName = TargetId::KindName(target.kind);  // such as "ZUNA_2_1"
      table.push_back({.name = accelerator, .description = std::string(targetName)});
    }
  }
  return table;
}

std::vector<QuirenDevice>& GetDeviceTable() {
  // Never destroyed, since other threads may still compile while the process ends.
  static auto& table = *new std::vector<QuirenDevice>(BuildDeviceTable());
  return table;
}

}  // namespace quiren
