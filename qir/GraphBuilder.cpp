#include "qir/GraphBuilder.h"

#include <cstring>

namespace quiren::qir {

Tensor* MakeBiasTensor(Context& context, const Shape& result, const Tensor* input,
                       const Tensor* weights, Tensor* bias) {
  if (bias && !bias->IsInvalid()) return bias;
  const Dimensions dims{result.Back()};
  if (!input->shape.IsQuantized() || !weights->shape.IsQuantized()) {
    return context.CreateFilledConstant({input->shape.type, dims}, 0);
  }
  const float inputScale = input->shape.GetScale();
  auto weightScales = weights->shape.quant.GetScales();
  if (!weights->shape.IsPerChannelQuantized()) weightScales = weightScales.take_front(1);
  auto scales = context.AllocateArray<float>(weightScales.size());
  llvm::transform(weightScales, scales.begin(), [&](float scale) { return inputScale * scale; });
  return context.CreateFilledConstant({DataType::Int32Symmetric, dims, QuantInfo(scales, {})}, 0);
}

SliceLayer* CreateSlice(GraphBuilder& builder, const Shape& result, Tensor* input,
                        llvm::ArrayRef<int32_t> begin) {
  const Shape type(DataType::Int32, {result.GetRank()});
  // An unknown extent becomes -1: all that is left.
  const llvm::SmallVector<int32_t, 5> size(result.begin(), result.end());
  return builder.Create<SliceLayer>(result,
                                    {input, builder.context.CreateConstant<int32_t>(type, begin),
                                     builder.context.CreateConstant<int32_t>(type, size)});
}

Tensor* SliceChannels(GraphBuilder& builder, Tensor* input, uint32_t first, uint32_t count) {
  const size_t axis = input->shape.GetRank() - 1;
  Shape result = input->shape;
  result[axis] = count;
  const Constant* constant = AsConstant(input);
  if (!constant || !constant->data) {
    llvm::SmallVector<int32_t, 5> begin(axis);
    begin.push_back(static_cast<int32_t>(first));
    return CreateSlice(builder, result, input, begin)->GetOutput();
  }
  const size_t channel = GetDataTypeSize(result.type), pixel = channel * input->shape[axis];
  auto data = builder.context.AllocateArray<uint8_t>(result.GetByteSize());
  const auto* source = static_cast<const uint8_t*>(constant->data) + first * channel;
  for (size_t i = 0; i < data.size(); i += count * channel, source += pixel) {
    std::memcpy(&data[i], source, count * channel);
  }
  return builder.context.CreateConstant(result, data.data());
}

}  // namespace quiren::qir
