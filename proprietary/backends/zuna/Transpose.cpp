#include "proprietary/backends/zuna/Transpose.h"

#include <array>

namespace quiren::zuna {

std::optional<uint8_t> GetPermutationCode(llvm::ArrayRef<int32_t> permutation) {
  // kCodes[i][j] is the code when the result's height comes from axis i + 1 of the input, and its
  // width from axis j + 1. The channels then come from the axis that is left.
  static constexpr uint8_t kCodes[3][3] = {
      {0, 0, kSwapsChannels},
      {kSwapsRowsFirst, 0, kSwapsRowsFirst | kSwapsChannels},
      {kSwapsChannels | kSwapsRowsLast, kSwapsRowsFirst | kSwapsChannels | kSwapsRowsLast, 0},
  };
  std::array<int32_t, 4> sources{0, 1, 2, 3};
  if (permutation.empty() || permutation.size() > sources.size()) return std::nullopt;

  // Put the axes that a shorter permutation lacks in front of it.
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
