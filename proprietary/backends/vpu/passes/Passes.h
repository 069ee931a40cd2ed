#pragma once

#include "proprietary/backends/vpu/LocalMemory.h"
#include "qir/passes/Pass.h"

// Passes that prepare a graph for the vision DSP, each in a file of its own name, in the order in
// which they run.

namespace quiren::vpu {

// The DSP has means, but no sums: multiplies with the number of elements.
struct GraphAdaptionPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// The DSP sums up cells of a picture in two steps, the first of which is an integral image.
struct CVAdaptionPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Moves 8-bit data to UInt8, but for layers that need it as it is, and lets others answer in a
// quantisation that the DSP can compute: requantisations restore the declared one, and go where
// they cancel out.
struct DataTransformPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Moves what one command computes into a composite: a layer and the activation behind it, or a
// softmax between reshapes. Pads become the padding of convolutions.
struct OperationFusionPass : qir::Pass {
  explicit OperationFusionPass(const LocalMemory& localMemory) : memory(localMemory) {}
  bool Run(qir::Graph& graph) override;

  LocalMemory memory;
};

}  // namespace quiren::vpu
