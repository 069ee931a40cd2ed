#pragma once

#include "proprietary/backends/kipu/MemCtrl.h"

namespace quiren::kipu {

// Writes two files for developers:
// - "kipu_dump_mem_info.csv" lists the buffers of all proprietary constants, and of the tensors and
//   memory requests in `placed`.
// - "kipu_dump_free_list.csv" shows which memory each layer uses. Each tensor that a layer computes
//   has a row. This row lists the results of other layers that the layer reads, and the memory
//   requests that it needs. Each memory request also has a row of its own, with an empty list.
//   This row stands before the rows of the first layer that needs the request.
void DumpMemory(MemCtrl& memory, const std::vector<Id>& placed);

}  // namespace quiren::kipu
