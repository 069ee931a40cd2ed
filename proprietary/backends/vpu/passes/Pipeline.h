#pragma once

#include "proprietary/backends/vpu/LocalMemory.h"
#include "qir/passes/Pass.h"

namespace quiren::vpu {

// What every graph goes through before commands are made of its layers.
qir::PassPipeline MakeQirPipeline(const LocalMemory& memory);

// Of these, the ones that decide which commands a single layer becomes.
void AddLayerPasses(qir::PassPipeline& pipeline);

}  // namespace quiren::vpu
