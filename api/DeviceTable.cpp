#include "api/DeviceTable.h"

#include <algorithm>

#include "common/HwConfig.h"
#include "common/TargetId.h"

namespace quiren {
namespace {

using compiler::TargetId;

// CPU and EDMA targets serve every network and can't be chosen: they have no entry.
constexpr struct {
  const char* device;
  bool (*isPresent)();
  TargetId::Kind target;
} kDevices[] = {
    {"vyk-zuna", HwConfig::HasZuna10, TargetId::ZUNA_1_0},
    {"vyk-zuna", HwConfig::HasZuna15, TargetId::ZUNA_1_5},
    {"vyk-zuna", HwConfig::HasZuna17, TargetId::ZUNA_1_7},
    {"vyk-zuna", HwConfig::HasZuna20, TargetId::ZUNA_2_0},
    {"vyk-zuna", HwConfig::HasZuna21, TargetId::ZUNA_2_1},
    {"vyk-zuna", HwConfig::HasZuna30, TargetId::ZUNA_3_0},
    {"vyk-dsp", HwConfig::HasVpu, TargetId::VPU},
    {"vyk-dsp", HwConfig::HasKipu, TargetId::KIPU},
    {"vyk-dsp", HwConfig::HasVpuFpu, TargetId::VPU_FPU},
    {"vyk-gpu", HwConfig::HasGpu, TargetId::GPU},
    {"vyk-img", HwConfig::HasImg, TargetId::IMG},
};

}  // namespace

std::vector<QuirenDevice> BuildDeviceTable() {
  std::vector<QuirenDevice> table;
  for (const auto& [device, isPresent, target] : kDevices) {
    // The first target that is present describes the device.
    if (std::ranges::find(table, device, &QuirenDevice::name) == table.end() && isPresent()) {
      table.push_back({device, std::string(TargetId::KindName(target))});
    }
  }
  return table;
}

std::vector<QuirenDevice>& GetDeviceTable() {
  static std::vector<QuirenDevice> table = BuildDeviceTable();
  return table;
}

}  // namespace quiren
