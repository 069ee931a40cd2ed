#pragma once

#include "qir/Layer.h"
#include "quiren/proprietary/vpu/CommandRecord.h"
#include "quiren/proprietary/vpu/Sections.h"

namespace quiren::dla {
struct MemoryMap;
}

namespace quiren::vpu {

// Completes the command of a layer whose batch, or number of boxes, an inference brings: the map
// has the extents. A command may be patched again for the next inference. False, with lines in the
// log, when there is none for these extents.
bool PatchCommand(const qir::Layer& layer, CommandRecord& command, const dla::MemoryMap& map,
                  const VPUCompiledOptions& options);

}  // namespace quiren::vpu
