#pragma once

#include "common/TargetId.h"
#include "qir/Layer.h"
#include "qir/passes/Passes.h"

// Which results the accelerator's output stage can make out of the sums of a layer with weights.

namespace quiren::zuna {

// Integer or unscaled results: whether the target holds the factors of all channels.
bool CheckIntRequant(compiler::TargetId::Kind target, const qir::Shape& input,
                     const qir::Shape& filter, const qir::Shape& output);

// Float results of a quantised layer; `scaled` as for TwoStageRequantMultiplier.
bool CheckTwoStageRequant(compiler::TargetId::Kind target, const qir::Shape& input,
                          const qir::Shape& filter, bool scaled = false);

// The one of both that concerns the layer.
bool IsRequantSupported(compiler::TargetId::Kind target, const qir::Layer& layer, bool scaled);

// Whether the shifts of all channels' factors can be expressed: before ZUNA 2.0 there are none for
// factors of 1 and more.
bool AreConvShiftsInRange(compiler::TargetId::Kind target, float inputScale,
                          llvm::ArrayRef<float> filterScales, float outputScale);

struct AccumulatorBits {
  bool overflows = false;
  uint32_t extraBits = 0;  // beyond 32
};
// What sums of 16-bit products need before they are rescaled; `reserve` bits come on top.
AccumulatorBits ComputeAccumulatorExtraBits(const qir::Shape& input, const qir::Shape& filter,
                                            const qir::Shape& output, uint32_t reserve = 0);

// All this, for the pass that merges conversions into convolutions.
qir::OutputStage MakeOutputStage(compiler::TargetId::Kind target);

}  // namespace quiren::zuna
