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

// Returns the steps by which the accelerator brings the axes into the order of `permutation`, as a
// combination of the bits of TransposeStep. Returns std::nullopt if there are no axes or more than
// four, or if the batch moves, since the accelerator can't do that.
std::optional<uint8_t> GetPermutationCode(llvm::ArrayRef<int32_t> permutation) {
  if (permutation.empty() || permutation.size() > 4) return std::nullopt;
  const Order order = ExtendToFourAxes(permutation);
  if (order[N] != N) return std::nullopt;

  // The axes after the batch are HWC at first. There are three possible steps, in this order:
  //   1. kSwapsRowsFirst exchanges the first two axes.
  //   2. kSwapsChannels exchanges the last two.
  //   3. kSwapsRowsLast exchanges the first two of the new order.
  if (order == Order{N, H, W, C}) return 0;
  if (order == Order{N, W, H, C}) return kSwapsRowsFirst;                   // HWC -> WHC
  if (order == Order{N, H, C, W}) return kSwapsChannels;                    // HWC -> HCW
  if (order == Order{N, W, C, H}) return kSwapsRowsFirst | kSwapsChannels;  // HWC -> WHC -> WCH
  if (order == Order{N, C, H, W}) return kSwapsChannels | kSwapsRowsLast;   // HWC -> HCW -> CHW
  return kSwapsRowsFirst | kSwapsChannels | kSwapsRowsLast;  // HWC -> WHC -> WCH -> CWH
}

std::optional<uint8_t> GetPermutationCode(const qir::TransposeLayer& layer) {
  return GetPermutationCode(qir::GetConstantValues<int32_t>(layer.GetInput(1)));
}

bool IsAcceptedTransposePermutation(const qir::TransposeLayer& layer) {
  const size_t axes = qir::GetConstantValues<int32_t>(layer.GetInput(1)).size();
  return axes >= 1 && axes <= 4;
}

}  // namespace quiren::zuna
