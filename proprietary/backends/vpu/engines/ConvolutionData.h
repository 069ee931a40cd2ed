#pragma once

#include "proprietary/backends/vpu/engines/Convolution.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::vpu {

// Filter and bias of a planned convolution as the DSP reads them. The functions keep copies of
// numbers, and pointers to the constants alone.
struct ConvData {
  ConvData(const qir::Layer& layer, const ConvShape& shape, const CommandRecord& record);

  uint64_t filterSize;
  dla::ObjectFiller fillFilter;
  // With what the zero points add to each sum. Null when the DSP takes the bias as it is.
  dla::ObjectFiller fillBias;
};

}  // namespace quiren::vpu
