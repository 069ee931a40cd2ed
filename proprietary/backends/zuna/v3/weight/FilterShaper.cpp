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
// inputs. If there are more axes before the height, such as the depth of a 3-D filter, they count
// as outputs, too. Returns std::nullopt if the filter is empty or too large, or has other axes.
std::optional<FilterExtents> GetExtents(const qir::Shape& filter) {
  const uint32_t rank = filter.GetRank();
  const std::optional<uint64_t> weights = filter.GetNumElements64();
  if (!weights || *weights == 0 || *weights > std::numeric_limits<uint32_t>::max()) return {};
  if (rank == 2) {
    return FilterExtents{.outputs = filter[0], .height = 1, .width = 1, .inputs = filter.Back()};
  }
  if (rank < 4) return {};

  FilterExtents extents = {.outputs = 1,
                           .height = filter.extents()[rank - 3],
                           .width = filter.extents()[rank - 2],
                           .inputs = filter.Back()};
  for (const uint32_t extent : filter.extents().drop_back(3)) extents.outputs *= extent;
  return extents;
}

// Returns how the sixteen lanes of the convolution engine share the outputs of the filter: how many
// outputs each lane computes at once, and how many all lanes together. In some weight modes, they
// also compute several pixels at once. Returns std::nullopt if there is no layout for this weight
// mode and this kind of convolution.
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

// Returns an object that writes the filter of a depthwise convolution in the order in which the
// convolution engine reads it, or nullptr if the outputs aren't all on the filter's last axis.
std::unique_ptr<FilterShaperBase> CreateDepthwise(const qir::Shape& filter, FilterExtents extents,
                                                  const FilterForm& form) {
  if (extents.outputs != 1) return nullptr;  // the channels are on the last axis
  extents.outputs = extents.inputs;
  return std::make_unique<DepthwiseShaper>(
      DepthwiseLayout{filter, extents, form.stride, !Is8Bit(form.activation)});
}

// Returns an object that writes a filter in the order in which the convolution engine reads it, or
// nullptr if the engine has no layout for this filter. Depthwise filters have a function of their
// own.
std::unique_ptr<FilterShaperBase> CreateConvolution(const qir::Shape& filter,
                                                    const FilterExtents& extents,
                                                    const FilterForm& form) {
  const std::optional<LaneScheme> lanes = GetLaneScheme(form);
  if (!lanes) return nullptr;

  // The first axis has the outputs of all filters in this tensor, one for each phase or depth.
  ConvolutionLayout layout = {.type = filter, .filter = extents, .lanes = *lanes};
  const bool isTransposed = form.mode == ConvMode::TnpsConv;
  if (isTransposed) layout.phases = form.slices;
  if (form.mode == ConvMode::Conv3D) layout.depth = form.slices;
  layout.isCompressible = !isTransposed && form.mode != ConvMode::Conv3D;
  const uint32_t slices = layout.phases * layout.depth;
  if (slices == 0 || extents.outputs % slices != 0) return nullptr;
  layout.filter.outputs /= slices;

  // Some weight modes are only for certain filters.
  if (form.weightMode == ConvWeightMode::WgtOC4 && layout.filter.outputs > 4) return nullptr;
  if (form.weightMode == ConvWeightMode::WgtFCBatch1248) {
    if (extents.width != 1 || extents.height != 1) return nullptr;
  } else if (!isTransposed) {
    layout.stride = form.stride;
  }

  // Compute how many bytes a lane needs for each group of outputs. Input channels lie in packs of
  // 4, or of 2 if the data has 16 bits.
  const uint32_t weightSize = GetWeightSize(filter.type);
  const uint32_t channelsPerPack = Is8Bit(form.activation) ? 4 : 2;
  layout.leadingChannels = form.leadingChannels % channelsPerPack;
  const uint32_t packs =
      (uint64_t{extents.inputs} + layout.leadingChannels + channelsPerPack - 1) / channelsPerPack;
  const uint32_t packBytes = channelsPerPack * weightSize * lanes->laneOutputs;
  const NNSize step = layout.GetStep();
  const auto bytes =
      qir::Dimensions{std::max(extents.width, step.width), std::max(extents.height, step.height),
                      packs, packBytes, layout.depth}
          .GetNumElements64();
  if (!bytes) return nullptr;  // they don't fit into 64 bits
  layout.unitBytes = *bytes;
  const uint64_t maxRowsPerGroup = (*bytes / kLaneRow + 1) * layout.phases;
  if (maxRowsPerGroup > std::numeric_limits<uint32_t>::max() / layout.GetNumGroups())
    return nullptr;

  // The parameters are the bytes of a weight, and the input channels in a pack.
  if (weightSize == 2) return std::make_unique<ConvolutionShaper<2, 2>>(layout);
  if (channelsPerPack == 2) return std::make_unique<ConvolutionShaper<1, 2>>(layout);
  return std::make_unique<ConvolutionShaper<1, 4>>(layout);
}

// Returns whether the engine can multiply weights and inputs of these types. Both must have 8 bits,
// or both 16 bits. Symmetric 8-bit filters can also be used with 16-bit inputs.
bool IsPairSupported(qir::DataType filter, qir::DataType activation) {
  if (!GetDataClass(activation) || GetWeightSize(filter) == 0) return false;
  if (Is8Bit(filter) == Is8Bit(activation)) return true;
  return GetDataClass(filter) == DataClass::kSymmetric8Bit;
}

}  // namespace

// Returns an object that writes a filter in the order in which the convolution engine reads it.
// Logs an error and returns nullptr if the engine has no layout for this filter.
std::unique_ptr<FilterShaperBase> CreateFilterShaper(const qir::Shape& filter,
                                                     const FilterForm& form) {
  const auto isValidStride = [](uint32_t stride) { return stride >= 1 && stride <= 0xFFFF; };
  const std::optional<FilterExtents> extents = GetExtents(filter);
  std::unique_ptr<FilterShaperBase> shaper;
  if (extents && IsPairSupported(filter.type, form.activation) &&
      isValidStride(form.stride.width) && isValidStride(form.stride.height)) {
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
