#pragma once

#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

// Computes how much room a filter takes in memory and in the convolution buffer.

namespace mlir::zuna::V3_0 {

// Returns the properties of a convolution that decide about the layout of its filter, if that is
// constant.
quiren::zuna::V3_0::FilterForm GetFilterForm(CbldWtOp loader);

// The size of a filter in lines of 16 bytes. The convolution engine consists of 16 lanes, and a
// constant filter has a part for each of them. Then the numbers are for one of these parts. If the
// network computes the filter, it isn't divided, and they are for the whole filter.
struct WeightSize {
  // The lines from the beginning of one part to that of the next, or 0 if the engine has no layout
  // for the filter.
  uint32_t bankPitch = 0;
  uint32_t linesPerLoad = 0;  // the lines of a part that are loaded together
};
WeightSize GetWeightSize(CbldWtOp loader);

}  // namespace mlir::zuna::V3_0
