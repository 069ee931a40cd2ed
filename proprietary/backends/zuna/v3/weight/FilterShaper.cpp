#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

#include <algorithm>
#include <limits>

#include "common/Arithmetic.h"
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

// Returns how many output channels each of the engine's sixteen lanes computes at once, and how
// many all lanes together, or std::nullopt for modes without such a scheme. With WgtOC4 and WgtOC8,
// only 4 or 8 lanes compute different channels. The other lanes compute the same channels for
// neighbouring pixels.
std::optional<LaneScheme> GetLaneScheme(ConvWeightMode mode) {
  switch (mode) {
    case ConvWeightMode::Wgt1OC:
      return LaneScheme{.laneOutputs = 1, .groupOutputs = 16};
    case ConvWeightMode::Wgt2OC:
      return LaneScheme{.laneOutputs = 2, .groupOutputs = 32};
    case ConvWeightMode::Wgt4OC:
    case ConvWeightMode::WgtFCBatch1248:
      return LaneScheme{.laneOutputs = 4, .groupOutputs = 64};
    case ConvWeightMode::WgtOC4:
      return LaneScheme{.laneOutputs = 1, .groupOutputs = 4, .pixels = {.width = 2, .height = 2}};
    case ConvWeightMode::WgtOC8:
      return LaneScheme{.laneOutputs = 2, .groupOutputs = 16, .pixels = {.width = 2, .height = 1}};
    default:
      return std::nullopt;
  }
}

// Returns whether filters for the mode `form.mode` can have the weight mode `form.weightMode`. Some
// weight modes have no layout for the filters of transposed or 3-D convolutions.
bool HasLayout(const FilterForm& form) {
  const bool isTransposed = form.mode == ConvMode::TnpsConv;
  const bool is3D = form.mode == ConvMode::Conv3D;
  switch (form.weightMode) {
    case ConvWeightMode::WgtFCBatch1248:
    case ConvWeightMode::WgtOC8:
      return !isTransposed && !is3D;
    case ConvWeightMode::WgtOC4:
      return !is3D;
    default:
      return true;
  }
}

// Returns an object that writes the filter of a depthwise convolution in the order in which the
// convolution engine reads it, or nullptr if the outputs aren't all on the filter's last axis.
std::unique_ptr<FilterShaperBase> CreateDepthwiseShaper(const qir::Shape& filter,
                                                        FilterExtents extents,
                                                        const FilterForm& form) {
  if (extents.outputs != 1) return nullptr;  // the channels are on the last axis
  extents.outputs = extents.inputs;
  return std::make_unique<DepthwiseShaper>(
      DepthwiseLayout{filter, extents, form.stride, !Is8Bit(form.activation)});
}

// Returns how many input channels lie in a pack. Filters are stored in packs of channels.
uint32_t GetPackChannels(const FilterForm& form) { return Is8Bit(form.activation) ? 4 : 2; }

// Returns the layout of a filter. Only its size, `unitBytes`, is still missing.
ConvolutionLayout DescribeLayout(const qir::Shape& filter, const FilterExtents& extents,
                                 const LaneScheme& lanes, const FilterForm& form) {
  const bool isTransposed = form.mode == ConvMode::TnpsConv;
  const bool is3D = form.mode == ConvMode::Conv3D;
  const bool isFullyConnected = form.weightMode == ConvWeightMode::WgtFCBatch1248;
  const bool dependsOnStride = !isTransposed && !isFullyConnected;
  // Channels lie in packs. The first pack can begin with channels that the filter doesn't have.
  const uint32_t channelsBeforeFilter = form.leadingChannels % GetPackChannels(form);
  const uint32_t numFilters = form.slices;  // in the tensor, of a transposed or 3-D convolution
  return {.type = filter,
          .filter = extents,
          .lanes = lanes,
          .stride = dependsOnStride ? form.stride : NNSize{1, 1},
          .leadingChannels = channelsBeforeFilter,
          .phases = isTransposed ? numFilters : 1,
          .depth = is3D ? numFilters : 1,
          .isCompressible = !isTransposed && !is3D};
}

// Returns how many bytes a lane needs for a group of outputs, or std::nullopt if they don't fit
// into 64 bits. Input channels lie in packs of `packChannels`.
std::optional<uint64_t> ComputeUnitBytes(const ConvolutionLayout& layout, uint32_t packChannels) {
  const FilterExtents& filter = layout.filter;
  const uint32_t packs = DivideCeil(uint64_t{filter.inputs} + layout.leadingChannels, packChannels);
  const uint32_t packBytes =
      packChannels * GetWeightSize(layout.type.type) * layout.lanes.laneOutputs;
  const NNSize step = layout.GetStep();
  return qir::Dimensions{std::max(filter.width, step.width), std::max(filter.height, step.height),
                         packs, packBytes, layout.depth}
      .GetNumElements64();
}

// A tensor can hold several filters: a transposed convolution has one for each phase, and a 3-D one
// has one for each position along its depth. Lets `layout.filter` describe one of them, with its
// own outputs only. Returns false if the filters can't have equally many.
bool DescribeSingleFilter(ConvolutionLayout& layout) {
  const uint32_t numFilters = layout.phases * layout.depth;
  if (numFilters == 0 || layout.filter.outputs % numFilters != 0) return false;
  layout.filter.outputs /= numFilters;
  return true;
}

// Returns whether the number of rows that the filter takes in memory fits into 32 bits.
bool DoesRowCountFit(const ConvolutionLayout& layout) {
  const uint64_t maxRowsPerGroup = (layout.unitBytes / kLaneRow + 1) * layout.phases;
  return maxRowsPerGroup <= std::numeric_limits<uint32_t>::max() / layout.GetNumGroups();
}

// Sets how many bytes a lane reads for a group of outputs. Returns false if the filter is too large
// for the integers that describe its layout.
bool SetUnitBytes(ConvolutionLayout& layout, uint32_t packChannels) {
  const std::optional<uint64_t> unitBytes = ComputeUnitBytes(layout, packChannels);
  if (!unitBytes) return false;
  layout.unitBytes = *unitBytes;
  return DoesRowCountFit(layout);
}

// Returns whether filters with these extents can have this weight mode.
bool SuitsExtents(ConvWeightMode mode, const FilterExtents& filter) {
  if (mode == ConvWeightMode::WgtOC4) return filter.outputs <= 4;
  if (mode == ConvWeightMode::WgtFCBatch1248) return filter.width == 1 && filter.height == 1;
  return true;
}

// Returns an object that writes a filter in this layout. The parameters of ConvolutionShaper are
// the bytes of a weight, and the input channels in a pack.
std::unique_ptr<FilterShaperBase> MakeShaper(const ConvolutionLayout& layout,
                                             uint32_t packChannels) {
  if (GetWeightSize(layout.type.type) == 2) {
    return std::make_unique<ConvolutionShaper<2, 2>>(layout);
  }
  if (packChannels == 2) return std::make_unique<ConvolutionShaper<1, 2>>(layout);
  return std::make_unique<ConvolutionShaper<1, 4>>(layout);
}

// Returns an object that writes a filter in the order in which the convolution engine reads it, or
// nullptr if the engine has no layout for this filter. CreateDepthwiseShaper is for depthwise ones.
std::unique_ptr<FilterShaperBase> CreateConvolutionShaper(const qir::Shape& filter,
                                                          const FilterExtents& extents,
                                                          const FilterForm& form) {
  const std::optional<LaneScheme> lanes = GetLaneScheme(form.weightMode);
  if (!lanes || !HasLayout(form)) return nullptr;
  ConvolutionLayout layout = DescribeLayout(filter, extents, *lanes, form);
  // The tensor of a transposed or 3-D convolution can hold several filters of the same size.
  if (!DescribeSingleFilter(layout)) return nullptr;
  if (!SuitsExtents(form.weightMode, layout.filter)) return nullptr;

  const uint32_t packChannels = GetPackChannels(form);  // input channels that lie side by side
  const bool isSmallEnough = SetUnitBytes(layout, packChannels);
  return isSmallEnough ? MakeShaper(layout, packChannels) : nullptr;
}

// Returns whether the engine can multiply weights and inputs of these types. Both must have 8 bits,
// or both 16 bits. Symmetric 8-bit filters can also be used with 16-bit inputs.
bool CanMultiply(qir::DataType weights, qir::DataType inputs) {
  if (!GetDataClass(inputs) || GetWeightSize(weights) == 0) return false;
  if (Is8Bit(weights) == Is8Bit(inputs)) return true;
  return GetDataClass(weights) == DataClass::kSymmetric8Bit;
}

// Returns whether the weights can be put into an order that depends on this stride. It can't be 0,
// and numbers could overflow if it were huge.
bool IsValidStride(const NNSize& stride) {
  const auto isValid = [](uint32_t extent) { return extent >= 1 && extent <= 0xFFFF; };
  return isValid(stride.width) && isValid(stride.height);
}

// Returns an object that writes the filter in the engine's order, or nullptr if the engine can't
// use such a filter.
std::unique_ptr<FilterShaperBase> FindShaper(const qir::Shape& filter, const FilterForm& form) {
  const std::optional<FilterExtents> extents = GetExtents(filter);
  if (!extents || !IsValidStride(form.stride)) return nullptr;
  if (!CanMultiply(/*weights=*/filter.type, /*inputs=*/form.activation)) return nullptr;
  const bool isDepthwise = form.weightMode == ConvWeightMode::WgtDW;
  return isDepthwise ? CreateDepthwiseShaper(filter, *extents, form)
                     : CreateConvolutionShaper(filter, *extents, form);
}

}  // namespace

// Returns an object that writes a filter in the order in which the convolution engine reads it.
// Logs an error and returns nullptr if the engine has no layout for this filter.
std::unique_ptr<FilterShaperBase> CreateFilterShaper(const qir::Shape& filter,
                                                     const FilterForm& form) {
  std::unique_ptr<FilterShaperBase> shaper = FindShaper(filter, form);
  if (!shaper) {
    LogError("No layout {} holds a filter of type {}{} for data of type {}",
             stringifyConvWeightMode(form.weightMode), filter.type, filter.dims(), form.activation);
  }
  return shaper;
}

}  // namespace quiren::zuna::V3_0
