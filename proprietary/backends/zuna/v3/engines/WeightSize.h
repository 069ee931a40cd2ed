#pragma once

#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

// Computes how much room a filter takes in memory, and how much of it is loaded at once.

namespace mlir::zuna::V3_0 {

// Returns the properties of a convolution on which the layout of its filter depends if the filter
// is constant. `loader` loads this filter.
quiren::zuna::V3_0::FilterForm GetFilterForm(CbldWtOp loader);

// The size of a filter in lines of 16 bytes. The convolution engine consists of 16 lanes, and a
// constant filter has a part for each of them. Any other filter is a single part. Then
// `linesPerPart` doesn't count the gaps behind pixels, but `linesPerLoad` does.
struct WeightSize {
  // The lines from the beginning of one part to that of the next, or 0 if the engine has no layout
  // for a constant filter.
  uint32_t linesPerPart = 0;
  uint32_t linesPerLoad = 0;  // the lines of a part that are loaded together
  uint32_t numParts = 16;
};
WeightSize GetWeightSize(CbldWtOp loader);

}  // namespace mlir::zuna::V3_0
