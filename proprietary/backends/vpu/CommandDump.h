#pragma once

#include <ostream>

#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

// The record as text, field by field. It may come out of a file and hold anything.
void DumpVpuCommand(std::ostream& os, const CommandRecord& record);

}  // namespace quiren::vpu
