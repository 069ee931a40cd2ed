#include "proprietary/backends/zuna/v3/engines/WeightSize.h"

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {
namespace {

std::unique_ptr<quiren::zuna::V3_0::FilterShaperBase> CreateShaper(CbldWtOp loader) {
  return quiren::zuna::V3_0::CreateFilterShaper(qir::GetValueShape(loader.input()),
                                                GetFilterForm(loader));
}

}  // namespace

quiren::zuna::V3_0::FilterForm GetFilterForm(CbldWtOp loader) {
  ConvOp convolution = GetConvolution(loader);
  quiren::zuna::V3_0::FilterForm form;
  form.mode = convolution.mode();
  form.weightMode = loader.weightMode();
  form.activation = convolution.actShape().getShape().type;
  if (!IsDilated(convolution)) form.stride = GetConsumerStride(loader);
  if (form.mode == ConvMode::TnpsConv) {
    form.slices = convolution.stride().width * convolution.stride().height;
  } else if (form.mode == ConvMode::Conv3D) {
    form.slices = GetFilterDepth(convolution);
  }
  form.leadingChannels = GetActAlignment(convolution);
  return form;
}

uint32_t GetBankPitch(CbldWtOp loader) {
  if (HasSparseWeight(loader)) return *GetSparseRepack(loader).bankPitch();
  if (!IsWeightNonConstant(loader)) {
    const auto shaper = CreateShaper(loader);
    return shaper ? shaper->GetNumRows() : 0;
  }
  const quiren::qir::Shape& filter = qir::GetValueShape(loader.input());
  return uint64_t{filter.GetNumElements()} * quiren::zuna::GetElementByteSize(filter.type) / 16;
}

uint32_t cTileSize(CbldWtOp loader) {
  if (HasSparseWeight(loader)) return *GetSparseRepack(loader).cTileSize();
  if (!IsWeightNonConstant(loader)) {
    const auto shaper = CreateShaper(loader);
    return shaper ? shaper->GetRowsPerGroup() : 0;
  }
  const uint32_t cMode = WalkToInterfaceOp(loader.input()).getBufferCMode();
  return GetBufferBytes(qir::GetValueShape(loader.input()), cMode) / 16;
}

}  // namespace mlir::zuna::V3_0
