#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// Operands whose extents differ: as one value for each channel, in pieces, or repeated.
void RewriteElementWise(Rewriter& rewriter, const qir::ElementWiseBase& layer);

}  // namespace quiren::zuna
