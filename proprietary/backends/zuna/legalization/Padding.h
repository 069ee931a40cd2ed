#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Rewrites of padding layers: axis by axis, the tensor is concatenated with what is added on both
// sides.

namespace quiren::zuna {

void RewriteMirrorPad(Rewriter& rewriter, const qir::MirrorPadLayer& layer);
void RewritePad(Rewriter& rewriter, const qir::PadLayer& layer);

}  // namespace quiren::zuna
