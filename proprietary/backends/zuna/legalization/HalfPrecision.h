#pragma once

#include <cmath>

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Some functions of quantised numbers take several steps, and no 8-bit quantisation can hold what
// the steps pass on. They are computed in half precision instead. These functions convert operands
// to half precision, and results back.

namespace quiren::zuna {

// Returns the tensor in Float16, or in the other 16-bit float type `half`. Constants are converted
// at compile time.
qir::Tensor* ToHalf(qir::GraphBuilder& builder, qir::Tensor* tensor,
                    qir::DataType half = qir::DataType::Float16);
// Returns a quantised tensor in Float16, multiplied by a factor, and that factor. The factor is at
// most `mostFactor`, and chosen so that the largest numbers come close to `size`, but don't exceed
// it. Returns tensors that aren't quantised as they are, with a factor of 1. Returns nullptr as the
// tensor if it can't be converted.
std::pair<qir::Tensor*, float> ToHalfOfSize(Rewriter& rewriter, qir::Tensor* tensor, float size,
                                            float mostFactor = INFINITY);
// Returns the tensor in symmetric 16-bit integers with the scale `step`.
qir::Tensor* ToInt16(qir::GraphBuilder& builder, qir::Tensor* tensor, float step);
// Converts a half-precision tensor to the type and the extents of `result`.
void FromHalf(qir::GraphBuilder& builder, qir::Tensor* tensor, const qir::Shape& result);

// Computes the layer in half precision: converts its operands to Float16, and its result back.
// Returns false, and does nothing, if neither operands nor result are quantised.
bool ComputeInHalves(Rewriter& rewriter, const qir::Layer& layer);

}  // namespace quiren::zuna
