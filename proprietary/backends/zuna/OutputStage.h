#pragma once

#include "common/TargetId.h"
#include "qir/Layer.h"
#include "qir/passes/Passes.h"

// A convolution or fully connected layer adds up products of inputs and weights. The accelerator's
// output stage then multiplies each sum by a factor, which brings it to the scale of the result.
// Most of these functions tell whether the stage can hold the factors that a layer needs.

namespace quiren::zuna {

// Returns whether a command can hold the factors that bring the sums of a convolution to the scale
// of `output`. Before ZUNA 2.0, factors between integers must also satisfy AreConvShiftsInRange.
// For an integer input and a float output, only checks the scale of `output`: CheckTwoStageRequant
// checks the factors.
bool CanScaleSums(compiler::TargetId::Kind target, const qir::Shape& input,
                  const qir::Shape& filter, const qir::Shape& output);

// Returns whether a command can hold the factors that bring the sums of a convolution to a float
// result, if the input or the filter is quantised. TwoStageRequantMultiplier explains
// `isFilterScaleLast`.
bool CheckTwoStageRequant(compiler::TargetId::Kind target, const qir::Shape& input,
                          const qir::Shape& filter, bool isFilterScaleLast = false);

// Returns what CanScaleSums or CheckTwoStageRequant says about the layer, depending on its
// types. Returns true if its input and its result are floats.
bool IsRequantSupported(compiler::TargetId::Kind target, const qir::Layer& layer,
                        bool isFilterScaleLast);

// Returns whether input scale * filter scale / output scale is less than 1 for all channels, as the
// output stage needs before ZUNA 2.0. Always returns true for later generations.
bool AreConvShiftsInRange(compiler::TargetId::Kind target, float inputScale,
                          llvm::ArrayRef<float> filterScales, float outputScale);

// The bits that the accumulator needs to hold the sums of 16-bit products.
struct AccumulatorBits {
  bool overflows = false;  // the sums can need more bits than the accumulator has
  uint32_t extraBits = 0;  // beyond 32, at most 8
};
// Returns by how many bits the accumulator must exceed its usual 32, so that sums of 16-bit
// products don't overflow if the results fill the whole range of `output`. Sums that need fewer
// than 32 bits get `reserve` further bits: with a `reserve` of 3, 31 bits become 34, and the
// accumulator needs 2 extra bits. Exactly 32 bits count as 33. Returns no extra bits unless both
// input and filter are symmetric 16-bit integers.
AccumulatorBits ComputeAccumulatorExtraBits(const qir::Shape& input, const qir::Shape& filter,
                                            const qir::Shape& output, uint32_t reserve = 0);

// Returns two functions for the pass that merges conversions into convolutions: CanScaleSums,
// and one that tells whether the sums can overflow the accumulator.
qir::OutputStage MakeOutputStage(compiler::TargetId::Kind target);

}  // namespace quiren::zuna
