#pragma once

#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

// How much room a filter takes in memory and in the convolution buffer.

namespace mlir::zuna::V3_0 {

// Returns all that the layout of a constant filter depends on.
quiren::zuna::V3_0::FilterForm GetFilterForm(CbldWtOp loader);

// Counts lines of 16 bytes. A constant filter has a part for each of the convolution engine's 16
// lanes. If the network computes the filter, both numbers are for the whole filter.
struct WeightSize {
  // The size of the part for one lane. 0 for a constant filter that the engine has no layout for.
  uint32_t bankPitch = 0;
  uint32_t atOnce = 0;  // how much of this part is loaded at once
};
WeightSize GetWeightSize(CbldWtOp loader);

}  // namespace mlir::zuna::V3_0
