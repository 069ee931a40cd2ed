#pragma once

#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

// Computes how much room a filter takes in memory, and how much of it is loaded at once.

namespace mlir::zuna::V3_0 {

// `loader` loads the filter of a convolution. Returns the properties of this convolution that
// decide how a constant filter lies in memory.
quiren::zuna::V3_0::FilterForm GetFilterForm(CbldWtOp loader);

// The size of a filter in memory, in lines of 16 bytes. A constant filter consists of 16 parts
// there, one for each lane of the convolution engine. A filter that isn't constant is a single
// part. It lies in memory like any other tensor, so there can be gaps between its pixels.
struct WeightSize {
  // For a constant filter: the size of each of its 16 parts in lines of 16 bytes, or 0 if the
  // engine has no layout for this filter. For any other filter: the size of all its weights,
  // without the gaps between pixels.
  uint32_t linesPerPart = 0;
  // For a constant filter: how many lines of 16 bytes are loaded at once from each of its 16 parts.
  // For any other filter: its whole size, including the gaps between pixels.
  uint32_t linesPerLoad = 0;
  uint32_t numParts = 16;
};
WeightSize GetWeightSize(CbldWtOp loader);

}  // namespace mlir::zuna::V3_0
