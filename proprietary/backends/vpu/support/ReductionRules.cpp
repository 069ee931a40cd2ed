#include "proprietary/backends/vpu/LocalMemory.h"
#include "proprietary/backends/vpu/ReducedAxes.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

// Log texts: each tells why the VPU can't run a layer. Don't reword them, because users of the
// library may search the log for them. Most begin with "false" or with the condition that the layer
// doesn't meet. Functions and variables in such a condition can have other names than in this code.
namespace reason {

constexpr char kNoAxisOfMean[] = "false Mean: axis should not be null.";
constexpr char kMeanTooLarge[] =
    "minInSize < bankSizeAvail The shape is too large to fit in local memory.";
constexpr char kNoAxisOfReduction[] = "false Reduce: Axis cannot be null.";
constexpr char kUnsupportedAxes[] = "false Reducation of N + H + W in 4D input is not supported";
constexpr char kExtentsDiffer[] =
    "valueShape.IsSameDim(indexShape) output values and output indices should have the same "
    "dimensions";
constexpr char kBatchesDiffer[] =
    "input4D.GetDimensions()[qir::Dimensions::Index::N] == "
    "output4D.GetDimensions()[qir::Dimensions::Index::N] batch size should be same for both input "
    "and output";
constexpr char kInvalidCount[] =
    "kVal > 0 && kVal <= static_cast<int32_t>(inputShape.GetSizeOfLastDim()) Invalid K = {}";

}  // namespace reason

void Check(const ArgMinMaxBase&, LayerReport& report) {
  report.NeedType(report.GetOutput(), {DataType::Int32});
  report.NeedType(report.GetInput(), k8BitTypes);
}

void Check(const SumLayer&, LayerReport& report) {
  report.Need8Bit({&report.GetOutput(), &report.GetInput()});
  constexpr uint32_t kAxes = 1;
  report.NeedConstant(kAxes);
}

namespace {

// Returns the extents of a reduction's result as N, H, W, C: those of the operand, with 1 for each
// axis that is reduced. Returns std::nullopt if GetReducedAxes() does.
std::optional<Dimensions> GetReducedExtents(const ReduceBase& layer) {
  const auto axes = GetReducedAxes(layer);
  if (!axes) return std::nullopt;
  Dimensions extents = NormalizeTo4D(layer.GetInput(0)->shape);
  for (size_t i = 0; i < 4; ++i) {
    if (*axes >> i & 1) extents[3 - i] = 1;
  }
  return extents;
}

}  // namespace

// Adds to `report` why the DSP can't compute the means, if it can't. All elements of one mean
// have to fit into the smaller bank of its memory.
void Check(const MeanLayer& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  if (!report.Need8Bit({&report.GetOutput(), &input})) return;
  const auto output = GetReducedExtents(layer);
  if (!report.Need(output.has_value(), reason::kNoAxisOfMean)) return;

  // Each element of the result is a mean. Count the means, and the elements of the input that each
  // mean is computed from.
  const Dimensions whole = NormalizeTo4D(input);
  uint64_t means = 1, elementsOfMean = 1;
  uint32_t reducedAxes = 0;
  for (size_t i = 0; i < 4; ++i) {
    means *= (*output)[i];
    if (whole[i] == (*output)[i]) continue;
    elementsOfMean *= whole[i];
    ++reducedAxes;
  }

  // The DSP also needs memory for sums, from which it computes the means. If three axes are
  // reduced, there must be room for the sums of all means. Otherwise, room for one sum is enough.
  constexpr uint64_t kSumSize = 4;  // bytes
  const uint64_t sums = reducedAxes == 3 ? means : 1;
  const uint64_t needed = AlignBuffer(elementsOfMean) + AlignBuffer(kSumSize * sums);
  report.Need(needed < report.bankSize, reason::kMeanTooLarge);
}

// Checks whether the DSP can compute the reduction, such as a maximum along some axes. If not, adds
// the reasons to `report`.
void Check(const ReduceBase& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  if (layer.Is<ReduceAnyLayer>()) {
    report.NeedType(report.GetOutput(), {DataType::Boolean});
  } else {
    report.NeedType(report.GetOutput(), k8BitTypes);
  }
  const auto output = GetReducedExtents(layer);
  if (!report.Need(output.has_value(), reason::kNoAxisOfReduction)) return;

  // The DSP can't reduce the batch, the rows and the columns together.
  const Dimensions whole = NormalizeTo4D(input);
  const auto isReduced = [&](size_t i) { return whole[i] != (*output)[i]; };
  report.Need(!isReduced(0) || !isReduced(1) || !isReduced(2), reason::kUnsupportedAxes);
}

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer finds the k largest
// elements of the last axis, and their positions.
void Check(const TopKLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kInput, kCount };
  enum Result : uint32_t { kValues, kIndices };
  const Shape& input = report.GetInput(kInput);
  const Shape& values = report.GetOutput(kValues);
  const Shape& indices = report.GetOutput(kIndices);
  report.Need8Bit({&input, &values});
  report.NeedType(indices, {DataType::Int32});
  report.Need(values.dims() == indices.dims(), reason::kExtentsDiffer);
  report.Need(NormalizeTo4D(input)[0] == NormalizeTo4D(values)[0], reason::kBatchesDiffer);

  report.NeedSameQuantisation();

  // The number k has to be constant.
  const auto counts = GetConstantValues<int32_t>(layer.GetInput(kCount));
  if (!report.NeedConstant(kCount) || counts.empty()) return;
  const int64_t count = counts[0];
  const int64_t maxCount = input.Back();  // the extent of the last axis
  report.Need(0 < count && count <= maxCount, reason::kInvalidCount, count);
}

}  // namespace quiren::vpu
