#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// A convolution that multiplies every channel by 1: the accelerator converts types on the way out
// of one.

namespace quiren::zuna {

// What stands for 1, or another factor: value times scale, or the value alone behind floats.
struct DummyWeight {
  float value = 1;
  float scale = 0x1.fffffcp-1f;  // a factor of 1 itself has no room in the output stage
};

// Exactly 1, for passes that only want to move data.
inline DummyWeight GetCopyingWeight(const qir::Shape& input) {
  return input.IsQuantized() ? DummyWeight{64, 1.0f / 64} : DummyWeight{};
}

// To a result with the extents of `input`, of any type. Passes that merge conversions into
// convolutions know it by its annotation "IsDummyConv".
qir::Tensor* CreateDummyConv2D(qir::GraphBuilder& builder, const qir::Shape& result,
                               qir::Tensor* input, const DummyWeight& weight = {});

void RewriteDequantize(Rewriter& rewriter, const qir::DequantizeLayer& layer);
void RewriteQuantize(Rewriter& rewriter, const qir::QuantizeLayer& layer);
// The same for numbers that have to be multiplied on the way. Their products may be larger than
// halves where these are quantised.
qir::Tensor* DequantizeTimes(Rewriter& rewriter, qir::Tensor* input, const qir::Shape& result,
                             float factor);
void QuantizeTimes(Rewriter& rewriter, qir::Tensor* input, const qir::Shape& result, float factor);
void RewriteRequantize(Rewriter& rewriter, const qir::RequantizeLayer& layer);
// The same numbers in another type of the same width: adds 0 to them.
void AddZeros(Rewriter& rewriter, const qir::Layer& layer);

}  // namespace quiren::zuna
