#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// As pools over height and width.
void RewriteMean(Rewriter& rewriter, const qir::MeanLayer& layer);

}  // namespace quiren::zuna
