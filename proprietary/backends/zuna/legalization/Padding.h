#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// What is added stands before and behind the tensor in a concatenation, axis by axis.

namespace quiren::zuna {

void RewriteMirrorPad(Rewriter& rewriter, const qir::MirrorPadLayer& layer);
void RewritePad(Rewriter& rewriter, const qir::PadLayer& layer);

}  // namespace quiren::zuna
