#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <optional>

#include "qir/Layers.h"

// The accelerator transposes height, width and channels by exchanging neighbouring axes, in up to
// three steps. ZUNA 1.5 and 1.7 can only exchange height and width. A permutation code says which
// of the steps a permutation takes: it combines the bits of TransposeStep.

namespace quiren::zuna {

// The steps, each with its bit in a permutation code. The accelerator takes kSwapsRowsFirst first,
// then kSwapsChannels, then kSwapsRowsLast. Height, width and channels are those of the tensor
// after the previous step, not those of the operand.
enum TransposeStep : uint8_t {
  kSwapsRowsLast = 1,   // exchanges height and width
  kSwapsChannels = 2,   // exchanges width and channels
  kSwapsRowsFirst = 4,  // exchanges height and width
};

// Return the permutation code. Four axes are batch, height, width and channels, three axes are
// height, width and channels, and so on. {1, 0}, for example, exchanges width and channels.
//
// Return std::nullopt if the permutation moves the batch, has more than four axes, or is empty. For
// a layer, also return std::nullopt if its permutation isn't constant.
std::optional<uint8_t> GetPermutationCode(llvm::ArrayRef<int32_t> permutation);
std::optional<uint8_t> GetPermutationCode(const qir::TransposeLayer& layer);

// Returns whether the layer has a constant permutation of one to four axes. The permutation may
// move the batch: rewrites replace such a layer by reshapes, and by transposes that leave the batch
// in place.
bool IsAcceptedTransposePermutation(const qir::TransposeLayer& layer);

}  // namespace quiren::zuna
