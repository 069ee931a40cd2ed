#include "proprietary/backends/vpu/LocalMemory.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

void Check(const ArgMinMaxBase&, LayerReport& report) {
  report.NeedType(report.GetOutput(), {DataType::Int32});
  report.NeedType(report.GetInput(), kBytes);
}

void Check(const SumLayer&, LayerReport& report) {
  report.NeedBytes({&report.GetOutput(), &report.GetInput()});
  report.NeedConstant(1);
}

namespace {

// The extents, as N, H, W, C, with 1 for the axes that are reduced.
std::optional<Dimensions> KeepExtents(const Shape& input, llvm::ArrayRef<int32_t> axes) {
  Dimensions kept = NormalizeTo4D(input);
  const int64_t rank = input.GetRank();
  for (const int64_t axis : axes) {
    if (axis < -rank || axis >= rank) return std::nullopt;
    kept[static_cast<size_t>(axis < 0 ? 4 + axis : 4 - rank + axis)] = 1;
  }
  return kept;
}

}  // namespace

void Check(const MeanLayer& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  if (!report.NeedBytes({&report.GetOutput(), &input})) return;
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(1));
  const auto kept = KeepExtents(input, axes);
  if (!report.Need(!axes.empty() && kept, "false Mean: axis should not be null.")) return;
  // What one mean is made from, and room for sums when three axes are reduced.
  const Dimensions whole = NormalizeTo4D(input);
  uint64_t reduced = 1, largest = 1;
  uint32_t count = 0;
  for (size_t i = 0; i < 4; ++i) {
    largest = std::max<uint64_t>(largest, (*kept)[i]);
    if (whole[i] == (*kept)[i]) continue;
    reduced *= whole[i];
    ++count;
  }
  const uint64_t needed = AlignBuffer(reduced) + AlignBuffer(count == 3 ? 4 * largest : 1);
  report.Need(needed < report.bankSize,
              "minInSize < bankSizeAvail The shape is too large to fit in local memory.");
}

}  // namespace quiren::vpu
