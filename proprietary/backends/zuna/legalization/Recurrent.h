#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// Rewrites one time step of an LSTM cell that has 8-bit weights and a 16-bit state.
void RewriteQLSTM(Rewriter& rewriter, const qir::QLSTMLayer& layer);

}  // namespace quiren::zuna
