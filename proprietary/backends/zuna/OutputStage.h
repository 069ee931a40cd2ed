#pragma once

#include "common/TargetId.h"
#include "qir/Layer.h"
#include "qir/passes/Passes.h"

// A convolution or fully connected layer adds up products of inputs and weights. The accelerator's
// output stage then multiplies each sum by a factor, which brings it to the scale of the result.
// Most of these functions tell whether the stage can hold the factors that a layer needs.

namespace quiren::zuna {

// Returns whether the stage can hold the factors of all channels, for a result that isn't a float.
bool CheckIntRequant(compiler::TargetId::Kind target, const qir::Shape& input,
                     const qir::Shape& filter, const qir::Shape& output);

// Returns the same for float results, if the input or the filter is quantised.
// TwoStageRequantMultiplier explains `scaled`.
bool CheckTwoStageRequant(compiler::TargetId::Kind target, const qir::Shape& input,
                          const qir::Shape& filter, bool scaled = false);

// Makes the one of these two checks that the layer's types call for. Returns true if neither does,
// because input and result are floats.
bool IsRequantSupported(compiler::TargetId::Kind target, const qir::Layer& layer, bool scaled);

// Returns whether the stage can shift by what all channels' factors need. Before ZUNA 2.0 each
// factor must be less than 1.
bool AreConvShiftsInRange(compiler::TargetId::Kind target, float inputScale,
                          llvm::ArrayRef<float> filterScales, float outputScale);

// What the accumulator needs to hold the sums of 16-bit products, before the output stage.
struct AccumulatorBits {
  bool overflows = false;  // the sums can need more bits than the accumulator has
  uint32_t extraBits = 0;  // beyond 32
};
// Returns what sums need that fill the whole range of `output`. Adds `reserve` bits to sums that
// need fewer than 32. Returns no extra bits unless both input and filter are symmetric 16-bit
// integers.
AccumulatorBits ComputeAccumulatorExtraBits(const qir::Shape& input, const qir::Shape& filter,
                                            const qir::Shape& output, uint32_t reserve = 0);

// Returns what the pass that merges conversions into convolutions needs to know: CheckIntRequant,
// and whether ComputeAccumulatorExtraBits finds that the accumulator overflows.
qir::OutputStage MakeOutputStage(compiler::TargetId::Kind target);

}  // namespace quiren::zuna
