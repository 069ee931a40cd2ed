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

// Returns how the engine's sixteen lanes share its work: how many output channels each lane
// computes at once (`laneOutputs`), how many all lanes together (`groupOutputs`), and for how many
// pixels. Returns std::nullopt for weight modes that ConvolutionShaper doesn't support, such as
// that of depthwise filters.
std::optional<LaneScheme> GetLaneScheme(ConvWeightMode mode) {
  switch (mode) {
    // The 16 lanes compute different channels of the same pixel.
    case ConvWeightMode::Wgt1OC:
      return LaneScheme{.laneOutputs = 1, .groupOutputs = 16};
    case ConvWeightMode::Wgt2OC:
      return LaneScheme{.laneOutputs = 2, .groupOutputs = 32};
    case ConvWeightMode::Wgt4OC:
    case ConvWeightMode::WgtFCBatch1248:
      return LaneScheme{.laneOutputs = 4, .groupOutputs = 64};

    // The lanes compute 4 pixels at once. For each pixel, 4 lanes compute one channel each.
    case ConvWeightMode::WgtOC4:
      return LaneScheme{.laneOutputs = 1, .groupOutputs = 4, .pixels = {.width = 2, .height = 2}};
    // The lanes compute 2 pixels at once. For each pixel, 8 lanes compute 2 channels each.
    case ConvWeightMode::WgtOC8:
      return LaneScheme{.laneOutputs = 2, .groupOutputs = 16, .pixels = {.width = 2, .height = 1}};
    default:
      return std::nullopt;
  }
}

// Returns whether a filter with these extents can have the weight mode `form.weightMode`. The mode
// tells how the engine's 16 lanes share the output channels, and how many pixels they compute at
// once.
bool CanHaveWeightMode(const FilterExtents& filter, const FilterForm& form) {
  const bool isTransposed = form.mode == ConvMode::TnpsConv;
  const bool is3D = form.mode == ConvMode::Conv3D;
  switch (form.weightMode) {
    // For fully connected layers, whose filters have no window.
    case ConvWeightMode::WgtFCBatch1248:
      return !isTransposed && !is3D && filter.width == 1 && filter.height == 1;
    // Computes 2 pixels at once, with 8 lanes for each. Not for transposed or 3-D convolutions.
    case ConvWeightMode::WgtOC8:
      return !isTransposed && !is3D;
    // Computes 4 pixels at once, with 4 lanes for each, and one output channel in each lane. Not
    // for 3-D convolutions.
    case ConvWeightMode::WgtOC4:
      return !is3D && filter.outputs <= 4;
    default:
      return true;  // FindLayout refuses modes that aren't supported
  }
}

// Returns an object that writes the filter of a depthwise convolution in the order in which the
// convolution engine reads it. Such a filter has all channels on its last axis, so `extents.inputs`
// is their number. Its first axis must have a single element: if `extents.outputs` isn't 1, returns
// nullptr.
std::unique_ptr<FilterShaperBase> CreateDepthwiseShaper(const qir::Shape& filter,
                                                        FilterExtents extents,
                                                        const FilterForm& form) {
  if (extents.outputs != 1) return nullptr;
  extents.outputs = extents.inputs;
  return std::make_unique<DepthwiseShaper>(
      DepthwiseLayout{filter, extents, form.stride, !Is8Bit(form.activation)});
}

// Returns how many input channels lie in a pack. Filters are stored in packs of channels.
uint32_t GetPackChannels(const FilterForm& form) { return Is8Bit(form.activation) ? 4 : 2; }

// Returns how many filters, called phases, the tensor of a transposed convolution holds. With a
// stride of 2 x 2, for example, there are 4. Returns 1 for other convolutions.
uint32_t CountPhases(const FilterForm& form) {
  return form.mode == ConvMode::TnpsConv ? form.slices : 1;
}

// Returns the depth of the filter of a 3-D convolution, or 1 for other convolutions.
uint32_t GetDepth(const FilterForm& form) {
  return form.mode == ConvMode::Conv3D ? form.slices : 1;
}

// Returns the stride on which the order of the weights depends. For transposed convolutions and
// fully connected layers, the order doesn't depend on a stride.
NNSize GetStrideForOrder(const FilterForm& form) {
  const bool isTransposed = form.mode == ConvMode::TnpsConv;
  const bool isFullyConnected = form.weightMode == ConvWeightMode::WgtFCBatch1248;
  return isTransposed || isFullyConnected ? NNSize{1, 1} : form.stride;
}

// In memory, `form.leadingChannels` other channels lie directly before the convolution's input.
// Returns how many of them share a pack with the first input channel. For example, if there are 6
// and a pack has 4 channels, the first 4 fill a pack, and the other 2 share the next pack with the
// input.
uint32_t CountLeadingChannels(const FilterForm& form) {
  return form.leadingChannels % GetPackChannels(form);
}

// Returns the layout of a filter, which tells in which order its weights lie in memory. `extents`
// are those of each filter in `tensor`. `lanes` tells how the engine's 16 lanes share the output
// channels, and `form` describes the convolution. FindLayout adds the size, `unitBytes`.
ConvolutionLayout DescribeLayout(const qir::Shape& tensor, const FilterExtents& extents,
                                 const LaneScheme& lanes, const FilterForm& form) {
  ConvolutionLayout layout = {.type = tensor, .filter = extents, .lanes = lanes};
  layout.stride = GetStrideForOrder(form);
  // Input channels lie in packs of 2 or 4. The filter can begin in the middle of a pack.
  layout.leadingChannels = CountLeadingChannels(form);

  // Normally, a tensor holds one filter. For a transposed convolution with a stride of 2 x 2, it
  // holds 4 filters, called phases. For a 3-D convolution, it holds one for each position along the
  // depth.
  layout.phases = CountPhases(form);
  layout.depth = GetDepth(form);

  // Rule: the filters of transposed and 3-D convolutions are never compressed.
  const bool isTransposed = form.mode == ConvMode::TnpsConv;
  const bool is3D = form.mode == ConvMode::Conv3D;
  layout.isCompressible = !isTransposed && !is3D;
  return layout;
}

// Returns the size of a unit in bytes, or std::nullopt if it doesn't fit into 64 bits. A unit has
// the weights for the output channels that one of the engine's 16 lanes computes at once. In a
// unit, input channels lie in packs of `packChannels`, and the last pack is filled up.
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

// Returns the extents of each filter in a tensor with the extents `tensor`. The tensor of a
// transposed or 3-D convolution can hold several filters, which share the axis of the outputs.
// Returns std::nullopt if they can't have equally many outputs.
std::optional<FilterExtents> GetExtentsOfEachFilter(const FilterExtents& tensor,
                                                    const FilterForm& form) {
  const uint32_t numFilters = CountPhases(form) * GetDepth(form);
  if (numFilters == 0 || tensor.outputs % numFilters != 0) return std::nullopt;
  FilterExtents filter = tensor;
  filter.outputs /= numFilters;
  return filter;
}

// Returns whether the number of rows that the filter takes in memory fits into 32 bits.
bool DoesRowCountFit(const ConvolutionLayout& layout) {
  const uint64_t maxRowsPerGroup = (layout.unitBytes / kLaneRow + 1) * layout.phases;
  return maxRowsPerGroup <= std::numeric_limits<uint32_t>::max() / layout.GetNumGroups();
}

// Returns the layout of a filter, which tells in which order its weights lie in memory. Returns
// std::nullopt if the weight mode isn't supported, or if the filter is too large for the integers
// that describe it. `tensor` can hold several filters, each with the extents `filter`.
std::optional<ConvolutionLayout> FindLayout(const qir::Shape& tensor, const FilterExtents& filter,
                                            const FilterForm& form) {
  // The weight mode decides how the engine's 16 lanes share the output channels.
  const std::optional<LaneScheme> lanes = GetLaneScheme(form.weightMode);
  if (!lanes) return std::nullopt;
  ConvolutionLayout layout = DescribeLayout(tensor, filter, *lanes, form);

  // Add the size of a unit, that is, of the weights for the outputs that one lane computes at once.
  const uint32_t inputsStoredTogether = GetPackChannels(form);
  const std::optional<uint64_t> unitBytes = ComputeUnitBytes(layout, inputsStoredTogether);
  if (!unitBytes) return std::nullopt;  // the size doesn't fit into 64 bits
  layout.unitBytes = *unitBytes;
  if (!DoesRowCountFit(layout)) return std::nullopt;  // the filter is too large
  return layout;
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

// Returns an object that writes the filter of a convolution in the order in which the engine reads
// it, or nullptr if the engine can't use this filter. `form` says what the order depends on. For
// depthwise convolutions, call CreateDepthwiseShaper.
std::unique_ptr<FilterShaperBase> CreateConvolutionShaper(const qir::Shape& tensor,
                                                          const FilterExtents& tensorExtents,
                                                          const FilterForm& form) {
  // The tensor of a transposed or 3-D convolution can hold several filters of the same size.
  const std::optional<FilterExtents> filter = GetExtentsOfEachFilter(tensorExtents, form);
  if (!filter || !CanHaveWeightMode(*filter, form)) return nullptr;

  const std::optional<ConvolutionLayout> layout = FindLayout(tensor, *filter, form);
  if (!layout) return nullptr;
  return MakeShaper(*layout, GetPackChannels(form));
}

// Returns whether the engine can multiply weights and inputs of these sizes. Weights of 8 bits go
// with inputs of 8 bits. Weights of 16 or 32 bits go with inputs of 16 or 32 bits, in any
// combination. Symmetric 8-bit weights go with inputs of any of these sizes.
bool CanMultiply(qir::DataType weights, qir::DataType inputs) {
  if (!GetDataClass(inputs) || GetWeightSize(weights) == 0) return false;
  if (Is8Bit(weights) == Is8Bit(inputs)) return true;
  return GetDataClass(weights) == DataClass::kSymmetric8Bit;
}

// Returns whether the stride is valid: neither 0 nor so large that numbers could overflow when the
// weights are put into order.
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
