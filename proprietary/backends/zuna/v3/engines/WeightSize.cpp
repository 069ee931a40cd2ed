#include "proprietary/backends/zuna/v3/engines/WeightSize.h"

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {

quiren::zuna::V3_0::FilterForm GetFilterForm(CbldWtOp loader) {
  ConvOp convolution = GetConvolution(loader);
  quiren::zuna::V3_0::FilterForm form;
  form.mode = convolution.getMode();
  form.weightMode = loader.getWeightMode();
  form.activation = convolution.getActShape().getShape().type;
  if (!IsDilated(convolution)) form.stride = GetConsumerStride(loader);
  if (form.mode == ConvMode::TnpsConv) {
    form.slices = convolution.getStride().width * convolution.getStride().height;
  } else if (form.mode == ConvMode::Conv3D) {
    form.slices = GetFilterDepth(convolution);
  }
  form.leadingChannels = GetActAlignment(convolution);
  return form;
}

WeightSize GetWeightSize(CbldWtOp loader) {
  // A compressed filter knows its size.
  if (HasSparseWeight(loader)) {
    RepackWeightOp filter = GetSparseRepack(loader);
    return {*filter.getBankPitch(), *filter.getCTileSize()};
  }

  const quiren::qir::Shape& filter = qir::GetValueShape(loader.getInput());
  if (!IsWeightNonConstant(loader)) {
    const auto shaper = quiren::zuna::V3_0::CreateFilterShaper(filter, GetFilterForm(loader));
    return shaper ? WeightSize{shaper->GetNumRows(), shaper->GetRowsPerGroup()} : WeightSize();
  }

  // A filter that the network computes lies in memory like any other tensor.
  const uint64_t bytes =
      uint64_t{filter.GetNumElements()} * quiren::zuna::GetElementByteSize(filter.type);
  const uint32_t mode = WalkToInterfaceOp(loader.getInput()).getBufferCMode();
  return {static_cast<uint32_t>(bytes / kLineBytes),
          static_cast<uint32_t>(GetBufferBytes(filter, mode) / kLineBytes)};
}

}  // namespace mlir::zuna::V3_0
