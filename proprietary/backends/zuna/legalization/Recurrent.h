#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// One step of a cell with 8-bit weights and a 16-bit state.
void RewriteQLSTM(Rewriter& rewriter, const qir::QLSTMLayer& layer);

}  // namespace quiren::zuna
