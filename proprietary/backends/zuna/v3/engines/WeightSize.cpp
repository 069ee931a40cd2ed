#include "proprietary/backends/zuna/v3/engines/WeightSize.h"

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {

// Returns how many filters the filter tensor of a convolution holds. A transposed convolution with
// a stride of 2 x 2, for example, has 4 filters. A 3-D convolution whose filter has a depth of 3
// has 3 filters. Other convolutions have one.
static uint32_t CountFilters(ConvOp convolution) {
  const quiren::NNSize stride = convolution.getStride();
  if (convolution.getMode() == ConvMode::TnpsConv) return stride.width * stride.height;
  return convolution.getMode() == ConvMode::Conv3D ? GetFilterDepth(convolution) : 1;
}

// Returns the properties on which the layout of a filter in memory depends. `loader` loads the
// filter for a convolution.
quiren::zuna::V3_0::FilterForm GetFilterForm(CbldWtOp loader) {
  ConvOp convolution = GetConvolution(loader);
  quiren::zuna::V3_0::FilterForm form;
  form.mode = convolution.getMode();
  form.weightMode = loader.getWeightMode();
  form.activation = convolution.getActShape().getShape().type;
  if (!IsDilated(convolution)) form.stride = GetConsumerStride(loader);
  form.slices = CountFilters(convolution);
  form.leadingChannels = GetActAlignment(convolution);
  return form;
}

// Returns the size of a filter that isn't constant. It lies in memory like any other tensor, and
// its pixels can have gaps behind them.
static WeightSize GetSizeOfTensor(Value tensor) {
  const quiren::qir::Shape& filter = qir::GetValueShape(tensor);
  const uint64_t bytesWithoutGaps =
      uint64_t{filter.GetNumElements()} * quiren::zuna::GetElementByteSize(filter.type);
  DramBufferInterface buffer = WalkToInterfaceOp(tensor);
  const uint64_t bytesWithGaps = GetBufferBytes(filter, buffer.getBufferCMode());
  return {.linesPerPart = static_cast<uint32_t>(bytesWithoutGaps / kLineBytes),
          .linesPerLoad = static_cast<uint32_t>(bytesWithGaps / kLineBytes),
          .numParts = 1};
}

// Returns the size of a compressed filter, which the pass that compresses filters has stored.
static WeightSize GetCompressedSize(RepackWeightOp filter) {
  return {.linesPerPart = *filter.getBankPitch(), .linesPerLoad = *filter.getCTileSize()};
}

// Returns the size of a filter in lines of 16 bytes: how many lines each part of the filter has,
// and how many lines of a part are loaded together.
WeightSize GetWeightSize(CbldWtOp loader) {
  if (HasSparseWeight(loader)) return GetCompressedSize(GetSparseRepack(loader));
  if (IsWeightNonConstant(loader)) return GetSizeOfTensor(loader.getInput());

  // Constant filters that aren't compressed get a layout from a shaper, which knows their size.
  const quiren::qir::Shape& filter = qir::GetValueShape(loader.getInput());
  const auto shaper = quiren::zuna::V3_0::CreateFilterShaper(filter, GetFilterForm(loader));
  if (!shaper) return {};
  return {.linesPerPart = shaper->GetNumRows(), .linesPerLoad = shaper->GetRowsPerGroup()};
}

}  // namespace mlir::zuna::V3_0
