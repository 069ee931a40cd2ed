#include "proprietary/backends/zuna/Transpose.h"

#include <array>

namespace quiren::zuna {

using qir::Dimensions;

namespace {

using Order = std::array<int32_t, 4>;
constexpr int32_t N = Dimensions::N, H = Dimensions::H, W = Dimensions::W, C = Dimensions::C;

// Returns `permutation`, extended to four axes. The added axes come first, and stay in place.
Order ExtendToFourAxes(llvm::ArrayRef<int32_t> permutation) {
  Order order{N, H, W, C};
  const int32_t missing = static_cast<int32_t>(order.size() - permutation.size());
  for (size_t i = 0; i < permutation.size(); ++i) order[missing + i] = permutation[i] + missing;
  return order;
}

}  // namespace

// Returns which steps bring the axes into the order of `permutation`, as a combination of the bits
// of TransposeStep. Returns std::nullopt if there are no axes or more than four, or if the batch
// moves, since the accelerator can't do that.
std::optional<uint8_t> GetPermutationCode(llvm::ArrayRef<int32_t> permutation) {
  if (permutation.empty() || permutation.size() > 4) return std::nullopt;
  const Order order = ExtendToFourAxes(permutation);
  if (order[N] != N) return std::nullopt;

  // There are three steps, always in this order. Each exchanges two neighbours of the axes HWC.
  constexpr uint8_t kSwapFirstTwo = kSwapsRowsFirst, kSwapLastTwo = kSwapsChannels,
                    kSwapFirstTwoAgain = kSwapsRowsLast;
  if (order == Order{N, H, W, C}) return 0;
  if (order == Order{N, W, H, C}) return kSwapFirstTwo;                      // HWC -> WHC
  if (order == Order{N, H, C, W}) return kSwapLastTwo;                       // HWC -> HCW
  if (order == Order{N, W, C, H}) return kSwapFirstTwo | kSwapLastTwo;       // HWC -> WHC -> WCH
  if (order == Order{N, C, H, W}) return kSwapLastTwo | kSwapFirstTwoAgain;  // HWC -> HCW -> CHW
  return kSwapFirstTwo | kSwapLastTwo | kSwapFirstTwoAgain;  // HWC -> WHC -> WCH -> CWH
}

std::optional<uint8_t> GetPermutationCode(const qir::TransposeLayer& layer) {
  return GetPermutationCode(qir::GetConstantValues<int32_t>(layer.GetInput(1)));
}

bool IsAcceptedTransposePermutation(const qir::TransposeLayer& layer) {
  const size_t axes = qir::GetConstantValues<int32_t>(layer.GetInput(1)).size();
  return axes >= 1 && axes <= 4;
}

}  // namespace quiren::zuna
