#pragma once

#include <cmath>

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Some functions take several steps, and no 8-bit quantisation holds what comes in between.

namespace quiren::zuna {

// The same numbers in Float16, or in another type of 16 bits. Constants are converted at once.
qir::Tensor* ToHalf(qir::GraphBuilder& builder, qir::Tensor* tensor,
                    qir::DataType half = qir::DataType::Float16);
// For those who don't mind a factor, and want to know it: the numbers of a quantised type in
// Float16, where the largest come close to `size`. Null when it fails. Others stay as they are.
std::pair<qir::Tensor*, float> ToHalfOfSize(Rewriter& rewriter, qir::Tensor* tensor, float size,
                                            float mostFactor = INFINITY);
// The same numbers in integers of 16 bits, in steps of this size.
qir::Tensor* ToInt16(qir::GraphBuilder& builder, qir::Tensor* tensor, float step);
// Back to the type and the extents of a result.
void FromHalf(qir::GraphBuilder& builder, qir::Tensor* tensor, const qir::Shape& result);

// Puts the same layer between conversions of its operands and its result. False when none of them
// is quantised.
bool ComputeInHalves(Rewriter& rewriter, const qir::Layer& layer);

}  // namespace quiren::zuna
