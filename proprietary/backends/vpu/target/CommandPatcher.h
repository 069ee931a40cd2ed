#pragma once

#include "qir/Layer.h"
#include "quiren/proprietary/vpu/CommandRecord.h"
#include "quiren/proprietary/vpu/Sections.h"

namespace quiren::dla {
struct MemoryMap;
}

namespace quiren::vpu {

// Completes the command of a layer that was compiled with a dynamic extent, such as the batch or
// the number of boxes. The device calls this before an inference, with the extents of the inference
// in `map`. Logs an error and returns false if this fails, for example because the DSP can't
// compute the layer with these extents.
bool PatchCommand(const qir::Layer& layer, CommandRecord& command, const dla::MemoryMap& map,
                  const VPUCompiledOptions& options);

}  // namespace quiren::vpu
