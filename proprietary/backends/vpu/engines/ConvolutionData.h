#pragma once

#include "proprietary/backends/vpu/engines/Convolution.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::vpu {

// Filter and bias of a planned convolution as the DSP reads them. The two functions can be called
// when the layer and the record no longer exist, but they still need the data of the constants.
struct ConvData {
  ConvData(const qir::Layer& layer, const ConvShape& shape, const CommandRecord& record);

  uint64_t filterSize;  // in bytes
  dla::ObjectFiller fillFilter;
  // Adds to the bias what the zero points contribute to each sum. It is nullptr if the DSP takes
  // the bias as it is: then it computes this itself, or finds it behind the weights.
  dla::ObjectFiller fillBias;
};

}  // namespace quiren::vpu
