#include "common/Arithmetic.h"
#include "qir/Numbers.h"
#include "qir/Operands.h"
#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {

using operands::kBias, operands::kWeights;

// Reads `matrix` as a matrix with the extents `dims`, and adds rows and columns of zeros until it
// has the extents `paddedDims`.
static Tensor* PadMatrix(GraphBuilder& builder, Tensor* matrix, const Dimensions& dims,
                         const Dimensions& paddedDims) {
  const int32_t newRows = paddedDims[0] - dims[0], newColumns = paddedDims[1] - dims[1];

  // A PadLayer gets two numbers for each of the axes N, H, W and C: how many elements to add before
  // and behind the input.
  Tensor* paddings = builder.context.CreateConstant<int32_t>(
      {DataType::Int32, {4, 2}}, {0, 0, 0, 0, 0, newRows, 0, newColumns});
  const Shape paddedImage = WithDims(matrix->shape, {1, 1, paddedDims[0], paddedDims[1]});
  Tensor* image = Reshape(builder, matrix, {1, 1, dims[0], dims[1]});
  Tensor* padded = builder.Create<PadLayer>(paddedImage, {image, paddings})->GetOutput();
  return Reshape(builder, padded, paddedDims);
}

// Replaces a fully connected layer, which multiplies a matrix by weights. There are two cases that
// few targets support: weights that the network computes, and weights with a scale for each output
// channel.
void Rephraser::VisitFullyConnectedLayer(const FullyConnectedLayer& layer) {
  // If the network computes the weights, FillRows pads them to a size that more accelerators
  // support. If that doesn't help, the pass tries again, with `isSecondTry_` set. Then
  // AddUpProducts replaces the layer by simpler ones.
  if (hasComputedWeights_) return isSecondTry_ ? AddUpProducts(layer) : FillRows(layer);

  // Weights with a scale for each output channel become the filter of a 1 x 1 convolution. Each row
  // of the input becomes a pixel.
  Tensor* weights = layer.GetInput(kWeights);
  if (!weights->IsConstant() || !layer.UsePerChannelQuant()) return;
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t outputChannels = weights->shape[0], inputChannels = weights->shape[1];
  const uint32_t rows = result.GetNumElements() / outputChannels;
  Tensor* image = Reshape(builder_, layer.GetInput(0), {1, rows, 1, inputChannels});
  Tensor* filter = Reshape(builder_, weights, {outputChannels, 1, 1, inputChannels});
  Finish(builder_.Create<Conv2DLayer>(
      WithDims(result, {1, rows, 1, outputChannels}), {image, filter, layer.GetInput(kBias)},
      /*stride=*/NNSize{1, 1}, /*padding=*/NNPadding(), /*dilationRate=*/NNSize{1, 1}));
}

// Replaces a fully connected layer by a larger one, if the network computes its weights. Some
// accelerators support such a layer only if a row of the weights has a multiple of 32 bytes, and if
// the number of rows, one for each output, is a multiple of 16. So this pads input and weights with
// zeros, and cuts the additional outputs off the result. For example, 8-bit weights with the
// extents <10 x 40>, for 10 outputs and 40 inputs, become <16 x 64>.
void Rephraser::FillRows(const FullyConnectedLayer& layer) {
  constexpr uint32_t kRowBytes = 32, kRowCount = 16;  // both counts must be multiples of these
  Tensor* const weights = layer.GetInput(kWeights);
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t outputs = weights->shape[0], inputs = weights->shape[1];
  const uint32_t batch = result.GetNumElements() / outputs;
  const uint32_t paddedOutputs = AlignTo(outputs, kRowCount);
  const uint32_t paddedInputs = AlignTo(inputs, kRowBytes / GetDataTypeSize(weights->shape.type));
  const bool isPaddedAlready = paddedOutputs == outputs && paddedInputs == inputs;
  if (isPaddedAlready) return;

  // The bias has an element for each output, so it gets zeros for the additional ones. They are
  // added here and not by the network, so the bias must be constant.
  auto bias = layer.GetConstBias() ? ReadNumbers(*layer.GetConstBias()) : std::nullopt;
  if (!bias) return;
  bias->resize(paddedOutputs);
  Tensor* paddedBias = WriteNumbers(builder_.context,
                                    WithDims(layer.GetInput(kBias)->shape, {paddedOutputs}), *bias);

  // Zeros behind the inputs don't change the sums. Zeros behind the outputs give additional
  // results, which the slice at the end leaves out.
  Tensor* paddedInput =
      PadMatrix(builder_, layer.GetInput(0), {batch, inputs}, {batch, paddedInputs});
  Tensor* paddedWeights =
      PadMatrix(builder_, weights, {outputs, inputs}, {paddedOutputs, paddedInputs});
  const auto* larger = builder_.Create<FullyConnectedLayer>(
      WithDims(result, {batch, paddedOutputs}), {paddedInput, paddedWeights, paddedBias});
  results.push_back(SliceChannels(builder_, larger->GetOutput(), /*first=*/0, /*count=*/outputs));
}

// Replaces a fully connected layer by simple layers, if the network computes its weights: an
// element-wise multiplication computes all products, and another layer adds them up.
//
// For a network of floats, that is a fully connected layer whose weights are ones. For a quantised
// one, the planner would move this layer to a GPU, if there is one, and all products would be
// copied there. So a mean adds them up, and is multiplied by their number. But if an accelerator
// computes the products and doesn't support the mean, the fully connected layer is used after all,
// so that the sums aren't left to the CPU.
void Rephraser::AddUpProducts(const FullyConnectedLayer& layer) {
  constexpr uint64_t kMostProducts = 1 << 28;  // a gigabyte of floats
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t numSums = result.GetNumElements();
  const uint32_t productsPerSum = layer.GetInput(kWeights)->shape.Back();
  const auto bias = layer.GetConstBias() ? ReadNumbers(*layer.GetConstBias()) : std::nullopt;
  if (!bias || uint64_t{numSums} * productsPerSum > kMostProducts) return;
  const DataType type = result.IsQuantized() ? DataType::Float32 : result.type;
  const auto readAsFloats = [&](Tensor* operand) -> Tensor* {
    if (!operand->shape.IsQuantized()) return operand;
    return builder_.Create<DequantizeLayer>(Shape(type, operand->shape), operand)->GetOutput();
  };
  const auto fill = [&](const Dimensions& dims, float value) {
    return builder_.context.CreateFilledConstant({type, dims}, value);
  };

  // Multiply each row of the input by each row of the weights, element by element.
  Shape products(type, {numSums / result.Back(), 1, productsPerSum});
  Tensor* rows = Reshape(builder_, readAsFloats(layer.GetInput(0)), products);
  products[1] = result.Back();
  Layer* last = builder_.Create<ElementWiseMulLayer>(
      products, {rows, readAsFloats(layer.GetInput(kWeights))});

  // Add up the products of each pair of rows.
  Layer* const multiplication = last;
  if (result.IsQuantized()) {
    const Shape means(type, {products[0], products[1]});
    Layer* mean = builder_.Create<MeanLayer>(means, {multiplication->GetOutput(), MakeVector({2})},
                                             /*keepDims=*/false);
    Graph onlyMean(graph_.module);
    onlyMean.PushBack(builder_.context.Clone(*mean));
    const bool staysOnTarget = isSupported_(multiplication, onlyMean);
    if (staysOnTarget) {
      last = builder_.Create<ElementWiseMulLayer>(means,
                                                  {mean->GetOutput(), fill({1}, productsPerSum)});
    } else {
      graph_.Erase(mean);
    }
  }
  if (last == multiplication) {
    last = builder_.Create<FullyConnectedLayer>(
        Shape(type, {numSums, 1}), {multiplication->GetOutput(), fill({1, productsPerSum}, 1)});
  }

  // Add the bias, and convert the sums to the type of the result.
  Tensor* sums = Reshape(builder_, last->GetOutput(), result);
  if (llvm::any_of(*bias, [](float number) { return number != 0; })) {
    Tensor* offsets = WriteNumbers(builder_.context, {type, {result.Back()}}, *bias);
    sums = builder_.Create<ElementWiseAddLayer>(Shape(type, result), {sums, offsets})->GetOutput();
  }
  if (result.IsQuantized()) sums = builder_.Create<QuantizeLayer>(result, sums)->GetOutput();
  results.push_back(sums);
}

}  // namespace quiren::qir
