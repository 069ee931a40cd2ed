#pragma once

#include <span>
#include <string>
#include <vector>

#include "common/TargetId.h"
#include "quiren/quiren.h"

// An accelerator as callers see it: one name may stand for several compile targets.
struct QuirenDevice {
  std::string name;
  std::string description;
};

namespace quiren {

// A compile target that a machine may have, and the device that stands for it.
struct DeviceTarget {
  compiler::TargetId::Kind kind;
  const char* device;  // empty for a target that callers can't choose
  bool (*isPresent)();
};
// All of them.
std::span<const DeviceTarget> GetDeviceTargets();

// From what HwConfig answers now.
std::vector<QuirenDevice> BuildDeviceTable();

// The table of this process. Callers hold on to the addresses of its entries.
std::vector<QuirenDevice>& GetDeviceTable();

}  // namespace quiren
