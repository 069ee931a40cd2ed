#include "proprietary/backends/zuna/v3/engines/WeightSize.h"

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {

// Returns the properties on which the layout of a filter in memory depends. Most of them belong to
// the convolution that reads the filter. `loader` is the operation that loads the filter for it.
quiren::zuna::V3_0::FilterForm GetFilterForm(CbldWtOp loader) {
  ConvOp convolution = GetConvolution(loader);
  quiren::zuna::V3_0::FilterForm form;
  form.mode = convolution.getMode();
  form.weightMode = loader.getWeightMode();
  form.activation = convolution.getActShape().getShape().type;
  if (!IsDilated(convolution)) form.stride = GetConsumerStride(loader);

  // Some convolutions have several filters, the slices: a transposed one has a filter for each
  // pixel of its stride, a 3-D one for each position along the depth axis.
  if (form.mode == ConvMode::TnpsConv) {
    form.slices = convolution.getStride().width * convolution.getStride().height;
  } else if (form.mode == ConvMode::Conv3D) {
    form.slices = GetFilterDepth(convolution);
  }

  // The engine also reads the channels that lie before the input in its first 16 bytes of memory.
  // The layout of the filter depends on their number.
  form.leadingChannels = GetActAlignment(convolution);
  return form;
}

// Returns how much memory a filter takes, and how much of it is loaded at once, in lines of 16
// bytes. The command that loads the filter needs both numbers. A constant filter is divided into a
// part for each of the convolution engine's 16 lanes, and the numbers are for one part.
WeightSize GetWeightSize(CbldWtOp loader) {
  // The pass that compresses filters has written their sizes to attributes.
  if (HasSparseWeight(loader)) {
    RepackWeightOp filter = GetSparseRepack(loader);
    return {*filter.getBankPitch(), *filter.getCTileSize()};
  }

  // For other constant filters, the shaper knows the size. It brings weights into the engine's
  // order.
  const quiren::qir::Shape& filter = qir::GetValueShape(loader.getInput());
  if (!IsWeightNonConstant(loader)) {
    const auto shaper = quiren::zuna::V3_0::CreateFilterShaper(filter, GetFilterForm(loader));
    return shaper ? WeightSize{shaper->GetNumRows(), shaper->GetRowsPerGroup()} : WeightSize();
  }

  // A filter that the network computes lies in memory like any other tensor, with gaps behind its
  // pixels. The channel mode of its buffer tells how large they are. Only the second number
  // includes them.
  const uint64_t bytesWithoutGaps =
      uint64_t{filter.GetNumElements()} * quiren::zuna::GetElementByteSize(filter.type);
  DramBufferInterface buffer = WalkToInterfaceOp(loader.getInput());
  const uint64_t bytesWithGaps = GetBufferBytes(filter, buffer.getBufferCMode());
  return {static_cast<uint32_t>(bytesWithoutGaps / kLineBytes),
          static_cast<uint32_t>(bytesWithGaps / kLineBytes)};
}

}  // namespace mlir::zuna::V3_0
