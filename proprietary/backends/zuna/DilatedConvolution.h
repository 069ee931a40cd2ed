#pragma once

#include "common/TargetId.h"
#include "qir/Layers.h"

// How to compute a dilated convolution by plain ones.
//
// Along an axis, a window with dilation d reads every d-th pixel. The window d pixels further on
// reads the same pixels but for the first, and one more. The outputs of all such windows are called
// a phase. They are the result of a plain convolution over the pixels that they read. For example,
// with dilation 2 and stride 1, the even outputs are one phase, and the odd outputs the other.

namespace quiren::zuna {

// One axis (height or width) of a convolution, and its phases. Output i belongs to phase
// i % GetPhaseCount().
struct ConvolutionAxis {
  ConvolutionAxis(const qir::Conv2DBase& layer, qir::Dimensions::Index axis);

  uint32_t GetPhaseCount() const;

  // The plain convolution that computes a phase.
  struct Phase {
    uint32_t outputs;
    uint32_t firstPixel;     // of the input
    uint32_t pixels;         // how many it reads, each `dilation` behind the one before
    uint32_t before, after;  // its padding on both sides
  };
  Phase GetPhase(uint32_t index) const;

  uint32_t input, output, kernel;  // extents
  uint32_t stride, dilation;
  uint32_t before, after;  // padding on both sides
};

// Returns whether the layer can be computed phase by phase. Along both axes, its dilation must be
// greater than its stride and a multiple of it, and each phase must read at least one pixel.
bool IsSWDilatedConvSupported(const qir::Layer& layer, compiler::TargetId::Kind target);

}  // namespace quiren::zuna
