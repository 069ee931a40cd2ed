#pragma once

#include "proprietary/backends/kipu/MemCtrl.h"

namespace quiren::kipu {

// Writes two files for developers. "kipu_dump_mem_info.csv" lists the buffers of all proprietary
// constants, and of the tensors and memory requests in `placed`. "kipu_dump_free_list.csv" tells
// when memory becomes free. It has a row for each result of a layer, which lists the results of
// other layers that the layer reads, and the requests whose lifespan includes the layer. The memory
// of a request is free after the last row that lists it. The file also has a row without a list for
// each request, which shows where the request begins.
void DumpMemory(MemCtrl& memory, const std::vector<Id>& placed);

}  // namespace quiren::kipu
