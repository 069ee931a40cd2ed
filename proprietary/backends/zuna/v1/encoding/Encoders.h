#pragma once

#include "proprietary/backends/zuna/v1/encoding/CommandWriter.h"
#include "proprietary/backends/zuna/v1/weights/PackedFilters.h"

namespace quiren::zuna::V1_X {

// Extents, pitches, and how blocks are rearranged.
void EncodeGeometry(CommandWriter& writer);
// Tiles, and where everything lies on the chip.
void EncodeTiles(CommandWriter& writer);

// Which stages run, in which order, and the types between them. Before any of these stages: how
// some fields are read depends on the order.
struct GroupPosition {
  bool isFirst = false;  // group of the buffer
  bool isLast = false;
};
void EncodeFlow(CommandWriter& writer, GroupPosition position);

void EncodeConvolution(CommandWriter& writer, const qir::ConvolutionBase& layer,
                       const PackedFilters& filters);
void EncodePool(CommandWriter& writer, const qir::Layer& layer);
void EncodeResize(CommandWriter& writer, const qir::ResizeBase& layer);

// Functions of one or two operands, with tables or with tensors.
void EncodeFunction(CommandWriter& writer, const qir::Layer& layer);
void EncodeActivation(CommandWriter& writer, const qir::Layer& layer);

}  // namespace quiren::zuna::V1_X
