#pragma once

#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

// How much of memory and of the convolution buffer a filter takes, in units of 16 bytes.

namespace mlir::zuna::V3_0 {

// What decides about the layout of a constant filter.
quiren::zuna::V3_0::FilterForm GetFilterForm(CbldWtOp loader);

struct WeightSize {
  // From one of the accelerator's lanes to the next; 0 for a constant filter that no layout holds.
  uint32_t bankPitch = 0;
  uint32_t atOnce = 0;  // the part of a lane that is loaded at once
};
WeightSize GetWeightSize(CbldWtOp loader);

}  // namespace mlir::zuna::V3_0
