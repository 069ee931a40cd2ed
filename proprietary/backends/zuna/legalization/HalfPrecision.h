#pragma once

#include <cmath>

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Some layers of integers are replaced by several simpler ones, whose results 8-bit integers can't
// hold precisely enough. Such layers are computed in half precision instead. The functions in this
// file convert operands to half precision, and results back.

namespace quiren::zuna {

// Returns the tensor in Float16, or in the other 16-bit float type `half`. Constants are converted
// at compile time.
qir::Tensor* ToHalfPrecision(qir::GraphBuilder& builder, qir::Tensor* tensor,
                             qir::DataType half = qir::DataType::Float16);
// Converts a quantised tensor to Float16, and multiplies it by a factor. Returns the new tensor and
// the factor. The factor is at most `maxFactor`, and normally so small that no element of the new
// tensor exceeds `largest`. If `tensor` isn't quantised, returns it unchanged, with a factor of 1.
// If `tensor` can't be converted, returns nullptr in place of the new tensor.
std::pair<qir::Tensor*, float> ToHalfPrecisionUpTo(Rewriter& rewriter, qir::Tensor* tensor,
                                                   float largest, float maxFactor = INFINITY);
// Returns a quantised tensor in symmetric 16-bit integers with the scale `step`.
qir::Tensor* ToInt16(qir::GraphBuilder& builder, qir::Tensor* tensor, float step);
// Converts a half-precision tensor to the type and the extents of `result`.
void FromHalfPrecision(qir::GraphBuilder& builder, qir::Tensor* tensor, const qir::Shape& result);

// Computes the layer in half precision: converts its quantised operands to Float16, and its result
// back. Returns false, and does nothing, if neither operands nor result are quantised. Otherwise
// returns true, even if it reports that the layer can't be computed in half precision.
bool ComputeInHalfPrecision(Rewriter& rewriter, const qir::Layer& layer);

}  // namespace quiren::zuna
