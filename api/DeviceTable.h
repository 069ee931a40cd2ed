#pragma once

#include <string>
#include <vector>

#include "quiren/quiren.h"

// An accelerator as callers see it: one name may stand for several compile targets.
struct QuirenDevice {
  std::string name;
  std::string description;
};

namespace quiren {

// From what HwConfig answers now.
std::vector<QuirenDevice> BuildDeviceTable();

// The table of this process. Callers hold on to the addresses of its entries.
std::vector<QuirenDevice>& GetDeviceTable();

}  // namespace quiren
