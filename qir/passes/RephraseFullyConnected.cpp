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

// Computes a fully connected layer by a 1 x 1 convolution, whose filter holds the weights. Each row
// of the input becomes a pixel. Returns the result.
static Tensor* ComputeByConvolution(GraphBuilder& builder, const FullyConnectedLayer& layer) {
  Tensor* weights = layer.GetInput(kWeights);
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t outputChannels = weights->shape[0], inputChannels = weights->shape[1];
  const uint32_t rows = result.GetNumElements() / outputChannels;
  Tensor* image = Reshape(builder, layer.GetInput(0), {1, rows, 1, inputChannels});
  Tensor* filter = Reshape(builder, weights, {outputChannels, 1, 1, inputChannels});
  const auto* convolution = builder.Create<Conv2DLayer>(
      WithDims(result, {1, rows, 1, outputChannels}), {image, filter, layer.GetInput(kBias)},
      /*stride=*/NNSize{1, 1}, /*padding=*/NNPadding(), /*dilationRate=*/NNSize{1, 1});
  return convolution->GetOutput();
}

// Returns the layer's bias with zeros added at its end, so that it has `numElements` elements.
// Returns nullptr if the bias isn't constant, lacks data, or has a type that isn't supported.
static Tensor* PadBias(Context& context, const FullyConnectedLayer& layer, uint32_t numElements) {
  const Constant* bias = layer.GetConstBias();
  auto numbers = bias ? ReadNumbers(*bias) : std::nullopt;
  if (!numbers) return nullptr;
  numbers->resize(numElements);
  return WriteNumbers(context, WithDims(bias->shape, {numElements}), *numbers);
}

// If the network computes the weights of a fully connected layer, some accelerators support them
// only if the number of rows is a multiple of 16, and the size of a row a multiple of 32 bytes.
// Returns the extents to which PadWeights pads them: 8-bit weights of <10 x 40> get <16 x 64>.
static Dimensions GetPaddedExtents(const Shape& weights) {
  constexpr uint32_t kRowCountMultiple = 16, kRowSizeMultiple = 32;
  const uint32_t rowLengthMultiple = kRowSizeMultiple / GetDataTypeSize(weights.type);
  const uint32_t rowCount = AlignTo(weights[0], kRowCountMultiple);
  const uint32_t rowLength = AlignTo(weights[1], rowLengthMultiple);
  return {rowCount, rowLength};
}

// Replaces a fully connected layer in two cases that few targets support: if the network computes
// the weights, and if constant weights have a scale for each output channel.
void Rephraser::VisitFullyConnectedLayer(const FullyConnectedLayer& layer) {
  Tensor* newResult = nullptr;  // stays nullptr if the layer can't be replaced
  if (hasComputedWeights_) {
    // The pass first tries a larger fully connected layer. If that gives no layer that a target
    // supports, the pass visits `layer` again, with `isSecondTry_` set.
    newResult = isSecondTry_ ? AddUpProducts(layer) : PadWeights(layer);
  } else if (layer.GetInput(kWeights)->IsConstant() && layer.UsePerChannelQuant()) {
    newResult = ComputeByConvolution(builder_, layer);
  }
  if (newResult) results.push_back(newResult);
}

// Computes a fully connected layer by a larger one, whose weights have a size that more
// accelerators support. Returns the result, or nullptr if the weights have such a size already, or
// if the bias can't be padded.
Tensor* Rephraser::PadWeights(const FullyConnectedLayer& layer) {
  Tensor* const weights = layer.GetInput(kWeights);
  const Shape& result = layer.GetOutput()->shape;
  const Dimensions& extents = weights->shape;
  const Dimensions paddedExtents = GetPaddedExtents(weights->shape);
  if (paddedExtents == extents) return nullptr;

  // The weights have a row for each output, and a column for each input.
  const uint32_t numOutputs = extents[0], numInputs = extents[1];
  const uint32_t newNumOutputs = paddedExtents[0], newNumInputs = paddedExtents[1];
  const uint32_t batch = result.GetNumElements() / numOutputs;

  // Pad all operands with zeros, which don't change the sums.
  Tensor* paddedBias = PadBias(builder_.context, layer, newNumOutputs);
  if (!paddedBias) return nullptr;
  Tensor* paddedInput =
      PadMatrix(builder_, layer.GetInput(0), {batch, numInputs}, {batch, newNumInputs});
  Tensor* paddedWeights = PadMatrix(builder_, weights, extents, paddedExtents);

  // The larger layer can have additional outputs. Cut them off.
  const auto* larger = builder_.Create<FullyConnectedLayer>(
      WithDims(result, {batch, newNumOutputs}), {paddedInput, paddedWeights, paddedBias});
  return SliceChannels(builder_, larger->GetOutput(), /*first=*/0, /*count=*/numOutputs);
}

// Computes a fully connected layer by simple layers, if the network computes its weights. An
// element-wise multiplication computes all products, and another layer adds them up. Returns the
// result, or nullptr if the bias can't be read, if there are too many products, or if the result
// consists neither of floats nor of quantised numbers.
//
// If the result consists of floats, a new fully connected layer, whose weights are ones, adds up
// the products.
//
// If the result is quantised, a MeanLayer computes the mean of the products, and a multiplication
// by their number gives the sum. This avoids the new fully connected layer: the planner would move
// that layer to a GPU, if there is one, and all products would be copied there.
//
// If an accelerator computes the products, but doesn't support the MeanLayer, the new fully
// connected layer adds up the products even for a quantised result. Otherwise, the CPU would have
// to compute the means.
Tensor* Rephraser::AddUpProducts(const FullyConnectedLayer& layer) {
  constexpr uint64_t kMostProducts = 1 << 28;  // a gigabyte of floats
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t numSums = result.GetNumElements();
  const uint32_t productsPerSum = layer.GetInput(kWeights)->shape.Back();
  const auto bias = layer.GetConstBias() ? ReadNumbers(*layer.GetConstBias()) : std::nullopt;
  if (!bias || uint64_t{numSums} * productsPerSum > kMostProducts) return nullptr;
  // A model can also state another type for the result by mistake, such as booleans.
  if (!result.IsQuantized() && !IsFloat(result.type)) return nullptr;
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

  // Each pair of rows gives `productsPerSum` products. Add these up. For a quantised result, do so
  // with a MeanLayer if possible, and multiply the mean by `productsPerSum` to get the sum.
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
  return sums;
}

}  // namespace quiren::qir
