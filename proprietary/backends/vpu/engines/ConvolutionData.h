#pragma once

#include "proprietary/backends/vpu/engines/Convolution.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::vpu {

// Writes the filter and the bias of a planned convolution in the form that the DSP reads.
// `fillFilter` and `fillBias` are called after all commands are made. They still read the data of
// the layer's constants, but `layer` and `record` are only used by the constructor.
struct ConvData {
  ConvData(const qir::Layer& layer, const ConvShape& shape, const CommandRecord& record);

  uint64_t filterSize;  // in bytes
  dla::ObjectFiller fillFilter;
  // Writes the bias plus the constant terms that the zero points add to each sum. `fillBias` is
  // nullptr for depthwise, dilated and transposed convolutions: for these, the DSP reads the bias
  // as it lies in the graph.
  dla::ObjectFiller fillBias;
};

}  // namespace quiren::vpu
