#pragma once

#include "proprietary/backends/vpu/LocalMemory.h"
#include "qir/passes/Pass.h"

// The passes that only the vision DSP needs, in the order in which they run. Each is in a file of
// its own name.

namespace quiren::vpu {

// Replaces each SumLayer with known extents by two layers: a MeanLayer, and a multiplication by the
// number of summands. The DSP can compute means, but not sums.
struct GraphAdaptionPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Splits qcv_CellBasedSum, which sums up the pixels of each cell of an image, into the two
// operations that the DSP has for it: an integral image, and the extraction of the cells' sums from
// that.
struct CVAdaptionPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Brings 8-bit data into the types, scales and zero points that the DSP can compute with:
//   - Int8 becomes UInt8. Only some data stays Int8, such as that of QLSTMV2Layers, and filters
//     with a scale for each channel.
//   - Some layers can't compute the scale or zero point that the graph asks for. Such a layer gets
//     another one, and a RequantizeLayer behind it converts the result.
//   - Requantisations that cancel each other out are removed.
struct DataTransformPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Looks for layers that a single command can compute together, and puts them into a CompositeLayer:
// a layer such as a convolution and the ReLU behind it, or a softmax and the reshapes around it.
// Also turns PadLayers in front of convolutions into the padding of these where it can.
struct OperationFusionPass : qir::Pass {
  explicit OperationFusionPass(const LocalMemory& localMemory) : memory(localMemory) {}
  bool Run(qir::Graph& graph) override;

  LocalMemory memory;  // of the DSP; needed to plan the commands of convolutions
};

}  // namespace quiren::vpu
