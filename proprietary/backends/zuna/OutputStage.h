#pragma once

#include "common/TargetId.h"
#include "qir/Layer.h"
#include "qir/passes/Passes.h"

// A convolution or fully connected layer adds up products of inputs and weights. The accelerator's
// output stage then multiplies each sum by a factor, which brings it to the scale of the result.
// Most of these functions tell whether the stage can hold the factors that a layer needs.

namespace quiren::zuna {

// Returns whether a command can hold the factors that bring the sums of a convolution to the scale
// of `output`. This function leaves out two checks:
//   - If input and output are integers, versions before ZUNA 2.0 also need AreConvShiftsInRange.
//   - If the input is an integer and the output a float, CheckTwoStageRequant checks the factors.
//     CanScaleSums then only checks the scale of `output`, which is normally 1 for floats.
bool CanScaleSums(compiler::TargetId::Kind target, const qir::Shape& input,
                  const qir::Shape& filter, const qir::Shape& output);

// Returns whether a command can hold the factors that turn the sums of a convolution into floats.
// Only call this if the input or the filter is quantised. TwoStageRequantMultiplier explains
// `isFilterScaleLast`.
bool CheckTwoStageRequant(compiler::TargetId::Kind target, const qir::Shape& input,
                          const qir::Shape& filter, bool isFilterScaleLast = false);

// Returns whether a command can hold the factors that bring the sums of the layer to the scale of
// its result. For an integer result, CanScaleSums checks that. For an integer input and a float
// result, CheckTwoStageRequant does. Always returns true if both input and result are floats.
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
// Returns how many bits beyond its usual 32 the accumulator should have, so that sums of 16-bit
// products don't overflow if the results fill the whole range of `output`. For example, sums that
// need 34 bits get two extra bits. Sums that need exactly 32 bits get one, although they would fit
// without it. With a `reserve` of 1, sums that need 31 bits get one, too. Returns no extra bits
// unless both input and filter are symmetric 16-bit integers.
AccumulatorBits ComputeAccumulatorExtraBits(const qir::Shape& input, const qir::Shape& filter,
                                            const qir::Shape& output, uint32_t reserve = 0);

// Returns two functions for the pass that merges a conversion into the convolution before it.
// `canRequantize` calls CanScaleSums, to find out whether a command can hold the factors of the
// merged convolution. `exceedsAccumulator` tells whether its sums can overflow the accumulator.
qir::OutputStage MakeOutputStage(compiler::TargetId::Kind target);

}  // namespace quiren::zuna
