#pragma once

#include <span>
#include <string>
#include <vector>

#include "common/TargetId.h"
#include "quiren/quiren.h"

// An accelerator as callers see it. One device may stand for several compile targets: "vyk-dsp" is
// the VPU, with or without a floating-point unit, and the KIPU.
struct QuirenDevice {
  std::string name;         // "vyk-zuna"
  std::string description;  // the name of its first compile target on this machine: "ZUNA_2_1"
};

namespace quiren {

// A compile target that a machine may have, and the device that it belongs to.
struct DeviceTarget {
  compiler::TargetId::Kind kind;
  const char* device;   // the device's name; empty for a target that callers can't choose
  bool (*isPresent)();  // whether this machine has the target
};

// Returns the compile targets of all machines, whether this one has them or not.
std::span<const DeviceTarget> GetDeviceTargets();

// Returns the devices of this machine that callers can choose. HwConfig says which it has.
std::vector<QuirenDevice> BuildDeviceTable();

// Returns the devices that callers choose from. The table is built at the first call and stays for
// the life of the process, because callers keep pointers to its entries.
std::vector<QuirenDevice>& GetDeviceTable();

}  // namespace quiren
