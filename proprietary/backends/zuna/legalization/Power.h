#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// Replaces a power by multiplications, and by a reciprocal if the exponent is negative. Keeps the
// power if this isn't possible, for example because the exponent isn't a constant integer.
void RewritePow(Rewriter& rewriter, const qir::PowLayer& layer);

}  // namespace quiren::zuna
