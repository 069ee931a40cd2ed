#pragma once

#include "proprietary/backends/kipu/MemCtrl.h"

namespace quiren::kipu {

// Writes down where everything lies, and what each layer may give back, for developers:
// "kipu_dump_mem_info.csv" and "kipu_dump_free_list.csv".
void DumpMemory(MemCtrl& memory, const std::vector<Id>& placed);

}  // namespace quiren::kipu
