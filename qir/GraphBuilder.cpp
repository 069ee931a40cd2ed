#include "qir/GraphBuilder.h"

#include <cstring>

namespace quiren::qir {

// Returns the bias of a layer with weights: `bias` itself, or a new constant of zeros if the layer
// has none. Returns nullptr if the zeros can't be made, for example because the number of the
// result's channels isn't known yet.
Tensor* MakeBiasTensor(Context& context, const Shape& result, const Tensor* input,
                       const Tensor* weights, Tensor* bias) {
  if (bias && !bias->IsInvalid()) return bias;
  const Dimensions dims{result.Back()};  // an element for each channel

  // CreateFilledConstant returns nullptr if the number of channels is dynamic.
  if (!input->shape.IsQuantized() || !weights->shape.IsQuantized()) {
    return context.CreateFilledConstant({input->shape.type, dims}, /*value=*/0);
  }

  // The bias is added to products of input and weights, so its scale is the product of theirs. If
  // the weights have a scale for each channel, so has the bias.
  const float inputScale = input->shape.GetScale();
  const auto weightScales = weights->shape.quant.GetScales();
  auto biasScales = context.AllocateArray<float>(weightScales.size());
  for (size_t i = 0; i < biasScales.size(); ++i) biasScales[i] = inputScale * weightScales[i];
  const QuantInfo quant(biasScales, /*zeroPoints=*/{});
  return context.CreateFilledConstant({DataType::Int32Symmetric, dims, quant}, /*value=*/0);
}

// Returns a tensor with only the `count` channels of `input` from `first` on. Channels are the last
// axis. A constant with data is cut now, and any other tensor by a new SliceLayer when the network
// runs.
Tensor* SliceChannels(GraphBuilder& builder, Tensor* input, uint32_t first, uint32_t count) {
  const size_t axis = input->shape.GetRank() - 1;
  Shape result = input->shape;
  result[axis] = count;

  const Constant* constant = AsConstant(input);
  if (!constant || !constant->data) {
    llvm::SmallVector<int32_t, 5> begin(axis);  // 0 for all axes but the last
    begin.push_back(static_cast<int32_t>(first));
    // A dynamic extent becomes -1, by which a SliceLayer goes on to the end of that axis.
    const llvm::SmallVector<int32_t, 5> sizes(result.begin(), result.end());
    const auto makeVector = [&](llvm::ArrayRef<int32_t> values) {
      return builder.context.CreateConstant<int32_t>({DataType::Int32, {result.GetRank()}}, values);
    };
    return builder.Create<SliceLayer>(result, {input, makeVector(begin), makeVector(sizes)})
        ->GetOutput();
  }

  // Copy the chosen channels of each pixel.
  const size_t elementSize = GetDataTypeSize(result.type);
  const size_t pixelSize = elementSize * input->shape[axis];
  const size_t copiedSize = elementSize * count;  // of a pixel
  auto data = builder.context.AllocateArray<uint8_t>(result.GetByteSize());
  const auto* source = static_cast<const uint8_t*>(constant->data) + first * elementSize;
  for (size_t i = 0; i < data.size(); i += copiedSize, source += pixelSize) {
    std::memcpy(&data[i], source, copiedSize);
  }
  return builder.context.CreateConstant(result, data.data());
}

}  // namespace quiren::qir
