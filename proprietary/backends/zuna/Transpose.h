#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <optional>

#include "qir/Layers.h"

// The accelerator transposes rows, columns and channels by exchanging neighbours: rows and columns,
// then columns and channels, then rows and columns again. The code of a permutation says which of
// these steps it takes.

namespace quiren::zuna {

enum TransposeStep : uint8_t {
  kSwapsRowsLast = 1,  // with columns
  kSwapsChannels = 2,  // with columns
  kSwapsRowsFirst = 4,
};

// Of up to four axes. Nothing when the batch moves, too.
std::optional<uint8_t> GetPermutationCode(llvm::ArrayRef<int32_t> permutation);
std::optional<uint8_t> GetPermutationCode(const qir::TransposeLayer& layer);

// Whether rewrites can make the layer of such steps: it has one to four axes.
bool IsAcceptedTransposePermutation(const qir::TransposeLayer& layer);

}  // namespace quiren::zuna
