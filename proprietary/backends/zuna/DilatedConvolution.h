#pragma once

#include "common/TargetId.h"
#include "qir/Layers.h"

// How to compute a dilated convolution by plain ones.
//
// Along an axis, a window with dilation d reads every d-th pixel. A window that lies d pixels
// further on reads the same pixels, except for the first one, and one new pixel. So a plain
// convolution over every d-th pixel can compute the outputs of all windows that lie a multiple of d
// apart. These outputs are called a phase. For example, with dilation 2 and stride 1, the even
// outputs are one phase, and the odd outputs the other.

namespace quiren::zuna {

// One axis (height or width) of a convolution, and its phases. These only exist if the dilation is
// a multiple of the stride. Output i then belongs to phase i % GetPhaseCount().
struct ConvolutionAxis {
  ConvolutionAxis(const qir::Conv2DBase& layer, qir::Dimensions::Index axis);

  uint32_t GetPhaseCount() const;

  // The plain convolution that computes a phase.
  struct Phase {
    uint32_t outputs;
    uint32_t firstPixel;     // of the input
    uint32_t pixels;         // how many it reads; they lie `dilation` apart
    uint32_t before, after;  // its padding on both sides
  };
  Phase GetPhase(uint32_t index) const;

  uint32_t input, output, kernel;  // extents
  uint32_t stride, dilation;
  uint32_t before, after;  // padding on both sides
};

// Returns whether plain convolutions can replace the layer. Each of them computes a phase, that is,
// a group of outputs that read the same grid of pixels. The layer must be a Conv2DLayer or a
// DepthwiseConv2DLayer with a constant filter. Along both axes, its dilation must be greater than
// its stride and a multiple of it, and each phase must read at least one pixel. Also returns false
// for some layers with much padding or with padding around a small input, and always for ZUNA 1.0.
bool IsSWDilatedConvSupported(const qir::Layer& layer, compiler::TargetId::Kind target);

}  // namespace quiren::zuna
