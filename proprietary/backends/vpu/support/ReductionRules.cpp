#include "proprietary/backends/vpu/LocalMemory.h"
#include "proprietary/backends/vpu/ReducedAxes.h"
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
std::optional<Dimensions> KeepExtents(const ReduceBase& layer) {
  const auto axes = GetReducedAxes(layer);
  if (!axes) return std::nullopt;
  Dimensions kept = NormalizeTo4D(layer.GetInput(0)->shape);
  for (size_t i = 0; i < 4; ++i) {
    if (*axes >> i & 1) kept[3 - i] = 1;
  }
  return kept;
}

}  // namespace

void Check(const MeanLayer& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  if (!report.NeedBytes({&report.GetOutput(), &input})) return;
  const auto kept = KeepExtents(layer);
  if (!report.Need(kept.has_value(), "false Mean: axis should not be null.")) return;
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

void Check(const ReduceBase& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  if (layer.Is<ReduceAnyLayer>()) {
    report.NeedType(report.GetOutput(), {DataType::Boolean});
  } else {
    report.NeedType(report.GetOutput(), kBytes);
  }
  const auto kept = KeepExtents(layer);
  if (!report.Need(kept.has_value(), "false Reduce: Axis cannot be null.")) return;
  const Dimensions whole = NormalizeTo4D(input);
  const auto isReduced = [&](size_t i) { return whole[i] != (*kept)[i]; };
  report.Need(!isReduced(0) || !isReduced(1) || !isReduced(2),
              "false Reducation of N + H + W in 4D input is not supported");
}

void Check(const TopKLayer& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  const Shape &values = report.GetOutput(0), &indices = report.GetOutput(1);
  report.NeedBytes({&input, &values});
  report.NeedType(indices, {DataType::Int32});
  report.Need(values.dims() == indices.dims(),
              "valueShape.IsSameDim(indexShape) "
              "output values and output indices should have the same dimensions");
  report.Need(NormalizeTo4D(input)[0] == NormalizeTo4D(values)[0],
              "input4D.GetDimensions()[qir::Dimensions::Index::N] == "
              "output4D.GetDimensions()[qir::Dimensions::Index::N] "
              "batch size should be same for both input and output");
  report.NeedSameQuantisation();
  const auto counts = GetConstantValues<int32_t>(layer.GetInput(1));
  if (!report.NeedConstant(1) || counts.empty()) return;
  const int64_t count = counts[0];
  report.Need(count > 0 && count <= (input.empty() ? 1 : input.Back()),
              "kVal > 0 && kVal <= static_cast<int32_t>(inputShape.GetSizeOfLastDim()) "
              "Invalid K = {}",
              count);
}

}  // namespace quiren::vpu
