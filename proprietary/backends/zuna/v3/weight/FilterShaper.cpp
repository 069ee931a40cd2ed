#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

#include <algorithm>
#include <limits>

#include "common/Log.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/weight/ConvolutionShaper.h"
#include "proprietary/backends/zuna/v3/weight/DepthwiseShaper.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::zuna::V3_0::ConvMode;
using mlir::zuna::V3_0::ConvWeightMode;

// Returns the extents of a filter with the axes outputs and inputs, or outputs, height, width and
// inputs. All axes before the height count as outputs, such as the depth of a 3-D filter. Returns
// std::nullopt for any other axes, and for filters that are empty or too large.
std::optional<FilterExtents> GetExtents(const qir::Shape& filter) {
  const uint32_t rank = filter.GetRank();
  const std::optional<uint64_t> weights = filter.GetNumElements64();
  if (!weights || *weights == 0 || *weights > std::numeric_limits<uint32_t>::max()) return {};
  if (rank == 2) return FilterExtents{filter[0], 1, 1, filter.Back()};
  if (rank < 4) return {};
  FilterExtents extents = {1, filter.extents()[rank - 3], filter.extents()[rank - 2],
                           filter.Back()};
  for (const uint32_t extent : filter.extents().drop_back(3)) extents.outputs *= extent;
  return extents;
}

// Returns std::nullopt if there is no layout for these modes.
std::optional<LaneScheme> GetLaneScheme(const FilterForm& form) {
  const bool hasSlices = form.mode == ConvMode::TnpsConv || form.mode == ConvMode::Conv3D;
  switch (form.weightMode) {
    case ConvWeightMode::Wgt1OC:
      return LaneScheme{.laneOutputs = 1, .groupOutputs = 16};
    case ConvWeightMode::Wgt2OC:
      return LaneScheme{.laneOutputs = 2, .groupOutputs = 32};
    case ConvWeightMode::Wgt4OC:
      return LaneScheme{.laneOutputs = 4, .groupOutputs = 64};
    case ConvWeightMode::WgtFCBatch1248:
      if (hasSlices) return {};
      return LaneScheme{.laneOutputs = 4, .groupOutputs = 64};
    case ConvWeightMode::WgtOC4:
      if (form.mode == ConvMode::Conv3D) return {};
      return LaneScheme{.laneOutputs = 1, .groupOutputs = 4, .pixels = {2, 2}};
    case ConvWeightMode::WgtOC8:
      if (hasSlices) return {};
      return LaneScheme{.laneOutputs = 2, .groupOutputs = 16, .pixels = {2, 1}};
    default:
      return {};
  }
}

std::unique_ptr<FilterShaperBase> CreateDepthwise(const qir::Shape& filter, FilterExtents extents,
                                                  const FilterForm& form) {
  if (extents.outputs != 1) return nullptr;  // the channels are on the last axis
  extents.outputs = extents.inputs;
  return std::make_unique<DepthwiseShaper>(
      DepthwiseLayout{filter, extents, form.stride, !Is8Bit(form.activation)});
}

std::unique_ptr<FilterShaperBase> CreateConvolution(const qir::Shape& filter,
                                                    const FilterExtents& extents,
                                                    const FilterForm& form) {
  const std::optional<LaneScheme> lanes = GetLaneScheme(form);
  if (!lanes) return nullptr;

  ConvolutionLayout layout = {.type = filter, .filter = extents, .lanes = *lanes};
  const bool isTransposed = form.mode == ConvMode::TnpsConv;
  if (isTransposed) layout.phases = form.slices;
  if (form.mode == ConvMode::Conv3D) layout.depth = form.slices;
  layout.isCompressible = !isTransposed && form.mode != ConvMode::Conv3D;
  const uint32_t slices = layout.phases * layout.depth;
  if (slices == 0 || extents.outputs % slices != 0) return nullptr;
  layout.filter.outputs /= slices;
  if (form.weightMode == ConvWeightMode::WgtOC4 && layout.filter.outputs > 4) return nullptr;
  if (form.weightMode == ConvWeightMode::WgtFCBatch1248) {
    if (extents.width != 1 || extents.height != 1) return nullptr;
  } else if (!isTransposed) {
    layout.stride = form.stride;
  }

  // How much a lane needs for each group of outputs.
  const uint32_t size = GetWeightSize(filter.type), pack = Is8Bit(form.activation) ? 4 : 2;
  layout.leadingChannels = form.leadingChannels % pack;
  const uint32_t packs = (uint64_t{extents.inputs} + layout.leadingChannels + pack - 1) / pack;
  const NNSize step = layout.GetStep();
  const auto bytes =
      qir::Dimensions{std::max(extents.width, step.width), std::max(extents.height, step.height),
                      packs, pack * size * lanes->laneOutputs, layout.depth}
          .GetNumElements64();
  if (!bytes) return nullptr;
  layout.unitBytes = *bytes;
  const uint64_t rows = (*bytes / kLaneRow + 1) * layout.phases;
  if (rows > std::numeric_limits<uint32_t>::max() / layout.GetNumGroups()) return nullptr;

  if (size == 2) return std::make_unique<ConvolutionShaper<2, 2>>(layout);
  if (pack == 2) return std::make_unique<ConvolutionShaper<1, 2>>(layout);
  return std::make_unique<ConvolutionShaper<1, 4>>(layout);
}

// Returns whether there are layouts for such a filter and such an input. Both have 8 bits, or both
// have 16. Symmetric 8-bit filters also go with 16-bit data.
bool IsPairSupported(qir::DataType filter, qir::DataType activation) {
  if (!GetDataClass(activation) || GetWeightSize(filter) == 0) return false;
  if (Is8Bit(filter) == Is8Bit(activation)) return true;
  return GetDataClass(filter) == DataClass::kSymmetric8Bit;
}

}  // namespace

std::unique_ptr<FilterShaperBase> CreateFilterShaper(const qir::Shape& filter,
                                                     const FilterForm& form) {
  constexpr uint32_t kMaxStride = 0xFFFF;
  const std::optional<FilterExtents> extents = GetExtents(filter);
  std::unique_ptr<FilterShaperBase> shaper;
  if (extents && IsPairSupported(filter.type, form.activation) &&
      std::clamp(form.stride.width, 1u, kMaxStride) == form.stride.width &&
      std::clamp(form.stride.height, 1u, kMaxStride) == form.stride.height) {
    shaper = form.weightMode == ConvWeightMode::WgtDW ? CreateDepthwise(filter, *extents, form)
                                                      : CreateConvolution(filter, *extents, form);
  }
  if (!shaper) {
    LogError("No layout {} holds a filter of type {}{} for data of type {}",
             stringifyConvWeightMode(form.weightMode), filter.type, filter.dims(), form.activation);
  }
  return shaper;
}

}  // namespace quiren::zuna::V3_0
