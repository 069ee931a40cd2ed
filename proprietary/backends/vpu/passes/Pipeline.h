#pragma once

#include "proprietary/backends/vpu/LocalMemory.h"
#include "qir/passes/Pass.h"

namespace quiren::vpu {

// Returns the passes that prepare a graph for the DSP: those of AddLayerPasses, and then those that
// look at several layers. These fuse layers into one command, and make sure that each output of the
// graph is computed by a layer.
qir::PassPipeline MakeQirPipeline(const LocalMemory& memory);

// Adds the passes that matter for a layer on its own. VpuSupportChecker runs only these, to find
// out whether the DSP can compute the layer.
void AddLayerPasses(qir::PassPipeline& pipeline);

}  // namespace quiren::vpu
