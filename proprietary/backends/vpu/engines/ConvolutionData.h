#pragma once

#include "proprietary/backends/vpu/engines/Convolution.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::vpu {

// Writes the filter and the bias of a planned convolution in the form that the DSP reads. The two
// functions are called after all commands are made. They read the data of the layer's constants,
// but neither the layer nor the record.
struct ConvData {
  ConvData(const qir::Layer& layer, const ConvShape& shape, const CommandRecord& record);

  uint64_t filterSize;  // in bytes
  dla::ObjectFiller fillFilter;
  // Writes the bias, with the contribution of the zero points to each sum added. It is nullptr if
  // the DSP reads the bias of the graph: then it computes this contribution itself, or finds it
  // behind the weights.
  dla::ObjectFiller fillBias;
};

}  // namespace quiren::vpu
