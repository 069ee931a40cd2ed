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

// Returns the accelerators of this machine that a caller can choose, each once. `kTargets` has a
// row for each compile target, with the name of the accelerator that it belongs to. The name is
// empty if callers can't choose the target, such as the CPU.
std::vector<QuirenDevice> BuildDeviceTable() {
  std::vector<QuirenDevice> table;
  for (const auto& [kind, device, isPresent] : kTargets) {
    // Several targets can belong to the same accelerator: each version of ZUNA has one, for
    // instance. The first one that this machine has gives the accelerator its description, such as
    // "ZUNA_2_1".
    const bool canBeChosen = *device;  // the others have an empty name
    const bool isListed = std::ranges::count(table, device, &QuirenDevice::name) != 0;
    if (canBeChosen && !isListed && isPresent()) {
      table.push_back({device, std::string(TargetId::KindName(kind))});
    }
  }
  return table;
}

std::vector<QuirenDevice>& GetDeviceTable() {
  static std::vector<QuirenDevice> table = BuildDeviceTable();
  return table;
}

}  // namespace quiren
