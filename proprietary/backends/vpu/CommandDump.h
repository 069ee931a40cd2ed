#pragma once

#include <ostream>

#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

// Prints most fields of a command. The record may have any contents, since it can come from a file.
void DumpVpuCommand(std::ostream& os, const CommandRecord& record);

}  // namespace quiren::vpu
