#pragma once

#include "proprietary/backends/zuna/v1/encoding/CommandWriter.h"
#include "proprietary/backends/zuna/v1/weights/PackedFilters.h"

namespace quiren::zuna::V1_X {

// Writes the extents and pitches of the command's tensors, and how it rearranges elements.
void EncodeGeometry(CommandWriter& writer);
// Writes how the command is cut into tiles, and where data lies in the on-chip buffers.
void EncodeTiles(CommandWriter& writer);

// Whether the command belongs to the first or to the last group of the list. A group is a command
// that runs alone, or two that run together.
struct GroupPosition {
  bool isFirst = false;
  bool isLast = false;
};
// Writes which stages run, in which order, and the data types between them. Call EncodeFlow before
// EncodeFunction and EncodeActivation: they look up the order in the fields that it writes.
void EncodeFlow(CommandWriter& writer, GroupPosition position);

// Each of the following functions writes the fields of one stage, for the layer that it computes.
void EncodeConvolution(CommandWriter& writer, const qir::ConvolutionBase& layer,
                       const PackedFilters& filters);
void EncodePool(CommandWriter& writer, const qir::Layer& layer);
void EncodeResize(CommandWriter& writer, const qir::ResizeBase& layer);

// Writes the fields of the element-wise stage, which computes functions such as an addition. Its
// first operand is a tensor. Further ones are tensors, or tables with a constant for each channel.
void EncodeFunction(CommandWriter& writer, const qir::Layer& layer);
void EncodeActivation(CommandWriter& writer, const qir::Layer& layer);

}  // namespace quiren::zuna::V1_X
