#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// For most element types, the accelerator has no command that only converts them. But convolutions
// can write another type than they read. So a conversion becomes a convolution that multiplies
// every channel by 1, which is called a dummy convolution. Between quantised types with the same
// number of bits, ConvertByAddingZero is enough.

namespace quiren::zuna {

// The weight by which a dummy convolution multiplies every channel: `value` for a float input, and
// `value * scale` for a quantised one.
struct UniformWeight {
  // Returns the number by which the convolution multiplies each element of `input`.
  float GetFactor(const qir::Shape& input) const {
    return input.IsQuantized() ? value * scale : value;
  }

  float value = 1;
  // Just below 1. If input and result have the same scale, the output stage multiplies by this
  // number. On ZUNA 1.5 and 1.7, the output stage has no room for a factor of 1.
  float scale = 0x1.fffffcp-1f;
};

// Returns a weight of exactly 1, for passes that insert dummy convolutions to move data.
inline UniformWeight GetCopyingWeight(const qir::Shape& input) {
  return input.IsQuantized() ? UniformWeight{64, 1.0f / 64} : UniformWeight{};
}

// Adds a dummy convolution of `input`. `result` has the extents of `input`, but can have another
// type. If `weight` is about 1, the layer gets the annotation "IsDummyConv", by which the passes
// that merge conversions into convolutions recognise it.
qir::Tensor* CreateDummyConv2D(qir::GraphBuilder& builder, const qir::Shape& result,
                               qir::Tensor* input, const UniformWeight& weight = {});

void RewriteDequantize(Rewriter& rewriter, const qir::DequantizeLayer& layer);
void RewriteQuantize(Rewriter& rewriter, const qir::QuantizeLayer& layer);
void RewriteRequantize(Rewriter& rewriter, const qir::RequantizeLayer& layer);

// Multiply `input` by `factor`, and convert it to the type of `result`. DequantizeTimes converts
// integers to floats, and QuantizeTimes converts floats to integers. A constant with 32-bit
// elements is only converted, not multiplied. DequantizeTimes returns nullptr if the conversion
// isn't possible.
//
// QuantizeTimes stores `factor` in the type of `input`. In half precision, `factor` can therefore
// be at most 65504.
qir::Tensor* DequantizeTimes(Rewriter& rewriter, qir::Tensor* input, const qir::Shape& result,
                             float factor);
void QuantizeTimes(Rewriter& rewriter, qir::Tensor* input, const qir::Shape& result, float factor);

// Converts the layer's operand to another type with as many bits, by adding 0 to it.
void ConvertByAddingZero(Rewriter& rewriter, const qir::Layer& layer);

}  // namespace quiren::zuna
