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

std::vector<QuirenDevice> BuildDeviceTable() {
  std::vector<QuirenDevice> table;
  for (const auto& [kind, device, isPresent] : kTargets) {
    // A device's description is the first of its targets that this machine has.
    if (*device && std::ranges::find(table, device, &QuirenDevice::name) == table.end() &&
        isPresent()) {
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
