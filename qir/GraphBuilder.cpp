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

Tensor* SliceChannels(GraphBuilder& builder, Tensor* input, uint32_t first, uint32_t count) {
  const size_t axis = input->shape.GetRank() - 1;
  Shape result = input->shape;
  result[axis] = count;
  const Constant* constant = AsConstant(input);
  if (!constant || !constant->data) {
    llvm::SmallVector<int32_t, 5> begin(axis);
    begin.push_back(static_cast<int32_t>(first));
    // An unknown extent becomes -1: all that there is.
    const llvm::SmallVector<int32_t, 5> sizes(result.begin(), result.end());
    const auto makeVector = [&](llvm::ArrayRef<int32_t> values) {
      return builder.context.CreateConstant<int32_t>({DataType::Int32, {result.GetRank()}}, values);
    };
    return builder.Create<SliceLayer>(result, {input, makeVector(begin), makeVector(sizes)})
        ->GetOutput();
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
