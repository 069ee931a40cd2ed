#include "proprietary/backends/zuna/Transpose.h"

#include <array>

namespace quiren::zuna {

// Returns the steps by which the accelerator transposes a tensor, as a sum of bits. It exchanges
// two neighbouring axes in each step, and takes up to three steps to bring height, width and
// channels into the order of `permutation`. Returns std::nullopt if it can't do that, because the
// permutation moves the batch or doesn't have one to four axes.
std::optional<uint8_t> GetPermutationCode(llvm::ArrayRef<int32_t> permutation) {
  // kCodes[i][j] is the code if the result's height is axis i + 1 of the input, and its width is
  // axis j + 1. The channels are the axis that is left. Axis 0 is the batch. i and j always differ.
  static constexpr uint8_t kCodes[3][3] = {
      {0, 0, kSwapsChannels},
      {kSwapsRowsFirst, 0, kSwapsRowsFirst | kSwapsChannels},
      {kSwapsChannels | kSwapsRowsLast, kSwapsRowsFirst | kSwapsChannels | kSwapsRowsLast, 0},
  };
  std::array<int32_t, 4> sources{0, 1, 2, 3};
  if (permutation.empty() || permutation.size() > sources.size()) return std::nullopt;

  // Put the axes that a shorter permutation lacks in front of it. These stay in their place.
  const int32_t missing = static_cast<int32_t>(sources.size() - permutation.size());
  for (size_t i = 0; i < permutation.size(); ++i) sources[missing + i] = permutation[i] + missing;
  if (sources[0] != 0) return std::nullopt;  // moves the batch
  return kCodes[sources[1] - 1][sources[2] - 1];
}

std::optional<uint8_t> GetPermutationCode(const qir::TransposeLayer& layer) {
  return GetPermutationCode(qir::GetConstantValues<int32_t>(layer.GetInput(1)));
}

bool IsAcceptedTransposePermutation(const qir::TransposeLayer& layer) {
  const size_t axes = qir::GetConstantValues<int32_t>(layer.GetInput(1)).size();
  return axes >= 1 && axes <= 4;
}

}  // namespace quiren::zuna
