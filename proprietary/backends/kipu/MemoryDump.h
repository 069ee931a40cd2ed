#pragma once

#include "proprietary/backends/kipu/MemCtrl.h"

namespace quiren::kipu {

// Writes two files for developers. "kipu_dump_mem_info.csv" lists the buffers of all proprietary
// constants and of the ids in `placed`. "kipu_dump_free_list.csv" lists, for each result of a
// layer, the tensors and requests that the layer uses. Memory is free after the last list that
// names it.
void DumpMemory(MemCtrl& memory, const std::vector<Id>& placed);

}  // namespace quiren::kipu
