#include "common/Arithmetic.h"
#include "qir/Numbers.h"
#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {

void Rephraser::VisitFullyConnectedLayer(const FullyConnectedLayer& layer) {
  if (hasComputedWeights_) return isSecondTry_ ? AddUpProducts(layer) : FillRows(layer);
  // Weights with a scale for each output channel become the filter of a 1 x 1 convolution. Each row
  // of the input becomes a pixel.
  Tensor* weights = layer.GetInput(1);
  if (!weights->IsConstant() || !layer.UsePerChannelQuant()) return;
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t channels = weights->shape[0], rows = result.GetNumElements() / channels;
  Tensor* image = Reshape(builder_, layer.GetInput(0), {1, rows, 1, weights->shape[1]});
  Tensor* filter = Reshape(builder_, weights, {channels, 1, 1, weights->shape[1]});
  Finish(builder_.Create<Conv2DLayer>(WithDims(result, {1, rows, 1, channels}),
                                      {image, filter, layer.GetInput(2)}, NNSize{1, 1}, NNPadding(),
                                      NNSize{1, 1}));
}

// Pads input and weights with zeros, and cuts the additional outputs off the result. Some
// accelerators support weights that the network computes, but only if a row of them has a multiple
// of 32 bytes, and if the number of rows is a multiple of 16.
void Rephraser::FillRows(const FullyConnectedLayer& layer) {
  Tensor* const weights = layer.GetInput(1);
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t outputs = weights->shape[0], inputs = weights->shape[1],
                 rows = result.GetNumElements() / outputs, filledOutputs = AlignTo(outputs, 16),
                 filledInputs = AlignTo(inputs, 32 / GetDataTypeSize(weights->shape.type));
  auto bias = layer.GetConstBias() ? ReadNumbers(*layer.GetConstBias()) : std::nullopt;
  if (!bias || (filledOutputs == outputs && filledInputs == inputs)) return;
  bias->resize(filledOutputs);
  // Pads a matrix of `given` rows to `wanted` rows, and each row to `filledInputs` elements.
  const auto fill = [&](Tensor* matrix, uint32_t given, uint32_t wanted) {
    const int32_t below = wanted - given, behind = filledInputs - inputs;
    Tensor* missing = builder_.context.CreateConstant<int32_t>({DataType::Int32, {4, 2}},
                                                               {0, 0, 0, 0, 0, below, 0, behind});
    const Shape filled = WithDims(matrix->shape, {1, 1, wanted, filledInputs});
    Tensor* picture = Reshape(builder_, matrix, {1, 1, given, inputs});
    return Reshape(builder_, builder_.Create<PadLayer>(filled, {picture, missing})->GetOutput(),
                   {wanted, filledInputs});
  };
  Tensor* offsets =
      WriteNumbers(builder_.context, WithDims(layer.GetInput(2)->shape, {filledOutputs}), *bias);
  const auto* filled = builder_.Create<FullyConnectedLayer>(
      WithDims(result, {rows, filledOutputs}),
      {fill(layer.GetInput(0), rows, rows), fill(weights, outputs, filledOutputs), offsets});
  results.push_back(SliceChannels(builder_, filled->GetOutput(), 0, outputs));
}

// Computes all products by an element-wise multiplication, and then adds them up.
//
// Floats are added up by a fully connected layer whose weights are ones. For 8-bit data, that layer
// would make the planner choose a GPU, if there is one, to which all products would be copied. A
// mean, multiplied by the number of products, leaves them on the CPU. But some accelerators can
// multiply and don't support the mean: there, the fully connected layer keeps the work together.
void Rephraser::AddUpProducts(const FullyConnectedLayer& layer) {
  constexpr uint64_t kMostProducts = 1 << 28;  // a gigabyte of floats
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t count = result.GetNumElements(), depth = layer.GetInput(1)->shape.Back();
  const auto bias = layer.GetConstBias() ? ReadNumbers(*layer.GetConstBias()) : std::nullopt;
  if (!bias || uint64_t{count} * depth > kMostProducts) return;
  const DataType type = result.IsQuantized() ? DataType::Float32 : result.type;
  const auto read = [&](Tensor* operand) -> Tensor* {
    if (!operand->shape.IsQuantized()) return operand;
    return builder_.Create<DequantizeLayer>(Shape(type, operand->shape), operand)->GetOutput();
  };
  const auto fill = [&](const Dimensions& dims, float value) {
    return builder_.context.CreateFilledConstant({type, dims}, value);
  };
  Shape products(type, {count / result.Back(), 1, depth});
  Tensor* rows = Reshape(builder_, read(layer.GetInput(0)), products);
  products[1] = result.Back();
  Layer* last = builder_.Create<ElementWiseMulLayer>(products, {rows, read(layer.GetInput(1))});
  Layer* const multiplication = last;
  if (result.IsQuantized()) {
    const Shape means(type, {products[0], products[1]});
    Layer* mean = builder_.Create<MeanLayer>(means, {multiplication->GetOutput(), MakeVector({2})},
                                             /*keepDims=*/false);
    Graph onlyMean(graph_.module);
    onlyMean.PushBack(builder_.context.Clone(*mean));
    const bool staysOnTarget = isSupported_(multiplication, onlyMean);
    if (staysOnTarget) {
      last = builder_.Create<ElementWiseMulLayer>(means, {mean->GetOutput(), fill({1}, depth)});
    } else {
      graph_.Erase(mean);
    }
  }
  if (last == multiplication) {
    last = builder_.Create<FullyConnectedLayer>(Shape(type, {count, 1}),
                                                {multiplication->GetOutput(), fill({1, depth}, 1)});
  }
  Tensor* sums = Reshape(builder_, last->GetOutput(), result);
  if (llvm::any_of(*bias, [](float number) { return number != 0; })) {
    Tensor* offsets = WriteNumbers(builder_.context, {type, {result.Back()}}, *bias);
    sums = builder_.Create<ElementWiseAddLayer>(Shape(type, result), {sums, offsets})->GetOutput();
  }
  if (result.IsQuantized()) sums = builder_.Create<QuantizeLayer>(result, sums)->GetOutput();
  results.push_back(sums);
}

}  // namespace quiren::qir
