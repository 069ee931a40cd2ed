#pragma once

#include "common/TargetId.h"
#include "qir/Layers.h"

// A window with dilation d reads every d-th pixel. So do the windows d pixels further on: such
// outputs, a phase, are a plain convolution over the pixels that they read.

namespace quiren::zuna {

// Rows or columns of a convolution, and how they fall into phases. Output i belongs to phase
// i % GetPhaseCount().
struct ConvolutionAxis {
  ConvolutionAxis(const qir::Conv2DBase& layer, qir::Dimensions::Index axis);

  uint32_t GetPhaseCount() const;

  struct Phase {
    uint32_t outputs;
    uint32_t firstPixel;
    uint32_t pixels;         // `dilation` apart
    uint32_t before, after;  // padding of the plain convolution
  };
  Phase GetPhase(uint32_t index) const;

  uint32_t input, output, kernel;
  uint32_t stride, dilation;
  uint32_t before, after;  // padding
};

// Whether phases can take the place of the layer: they need strides that divide the dilation, and
// each must read something.
bool IsSWDilatedConvSupported(const qir::Layer& layer, compiler::TargetId::Kind target);

}  // namespace quiren::zuna
