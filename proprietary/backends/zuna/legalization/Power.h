#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// A whole, constant exponent: repeated multiplication.
void RewritePow(Rewriter& rewriter, const qir::PowLayer& layer);

}  // namespace quiren::zuna
