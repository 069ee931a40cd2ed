#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// Replaces a power by multiplications, if its exponent is a constant integer.
void RewritePow(Rewriter& rewriter, const qir::PowLayer& layer);

}  // namespace quiren::zuna
