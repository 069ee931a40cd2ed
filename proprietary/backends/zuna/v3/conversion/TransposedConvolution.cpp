#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "proprietary/backends/zuna/v3/conversion/PhaseFilters.h"
#include "qir/Numbers.h"

// Converts layers of the kind TransposeConv2DVariant, which are transposed convolutions. With a
// stride of 2 x 2, for example, such a layer computes 2 x 2 pixels for each pixel of its input. The
// positions in this square are called phases. The layer becomes a plain convolution with a set of
// outputs for each phase (see PhaseFilters.h). The store engine writes each pixel to its place in
// the square. The layer's result is normally a part of the tensor that the store engine writes.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;
using qir::Shape;

// The rows of a transposed convolution, or its columns.
struct LayerAxis {
  uint32_t input, output;  // how many there are in the layer's input and in its result
  uint32_t window;         // of the filter
  uint32_t stride;
  // The padding before the input, as the layer counts it: in pixels of an input that has got
  // stride - 1 zeros between its pixels.
  uint32_t padBefore;
};

// The rows that the plain convolution computes, or the columns. It can compute more of them than
// the layer's result has, or fewer.
struct ComputedRange {
  uint32_t padBefore, padAfter;  // the padding of the plain convolution
  // How many rows the plain convolution computes. If this is 0 or less, it can't be used.
  int64_t extent;
  uint32_t begin;  // the first of these rows that belongs to the layer's result
  // How many rows of the layer's result lie behind those that are computed. They depend on no
  // input.
  uint32_t missing;
};

// The plain convolution that replaces `layer` computes `stride` rows of pixels at each position of
// its window. Returns how many rows of the first position lie before the layer's result, and must
// be cut off.
uint32_t CountRowsBeforeResult(const LayerAxis& layer) {
  // Without padding, only the last of the `stride` rows at the first position belongs to the
  // layer's result. With each row of padding, the result begins one row earlier. But every `stride`
  // rows of padding become a row of padding for the plain convolution, so only the remainder counts
  // here.
  const uint32_t rowsOfResult = 1 + layer.padBefore % layer.stride;
  return layer.stride - rowsOfResult;
}

// A plain convolution takes the place of `layer`, a transposed one. Returns which rows it computes,
// and the padding that it needs for them.
//
// For example, a layer turns 4 rows into 8, with a window of 3 rows, a stride of 2 and a padding of
// 1. The plain convolution has a window of 2 rows, which fits into the input at 3 positions. Each
// position yields 2 rows, which makes only 6. A row of padding behind the input allows a fourth
// position, for the last 2 rows.
ComputedRange GetComputedRange(const LayerAxis& layer) {
  // The numbers on the right are for a layer that turns 4 rows into 8, with a window of 3 rows, a
  // stride of 2 and a padding of 1.
  ComputedRange computed;
  computed.padBefore = layer.padBefore / layer.stride;  // 0
  computed.begin = CountRowsBeforeResult(layer);        // 0

  // At each position of its window, the plain convolution computes `stride` rows.
  const int64_t plainWindow = DivideCeil(layer.window, layer.stride);     // 2
  const int64_t paddedInput = int64_t{layer.input} + computed.padBefore;  // 4
  const int64_t positions = paddedInput - plainWindow + 1;                // 3
  const int64_t neededRows = int64_t{layer.output} + computed.begin;      // 8
  const int64_t neededPositions = DivideCeil(neededRows, layer.stride);   // 4

  // Each row of padding behind the input allows one more position of the window. With more than
  // `maxPadding` rows, the last windows would only see padding.
  const int64_t maxPadding = plainWindow - 1;
  computed.padAfter = std::max<int64_t>(std::min(maxPadding, neededPositions - positions), 0);
  computed.extent = (positions + computed.padAfter) * layer.stride;       // 8
  computed.missing = std::max<int64_t>(neededRows - computed.extent, 0);  // 0
  return computed;
}

// Returns the numbers that the bias stands for, or std::nullopt if it can't be converted.
std::optional<std::vector<float>> ReadBias(const ConstantOperand& bias) {
  qir::Context owner;  // of `constant`
  const qir::Constant* constant = owner.CreateConstant(bias.shape, bias.data.getBytes().data());
  return constant ? ReadNumbers(*constant) : std::nullopt;
}

// Returns the contents of a tensor with these elements, converted to its type. Returns null if they
// can't be converted.
mlir::qir::DataCopyAttr ConvertElements(mlir::MLIRContext* context, const Shape& type,
                                        ArrayRef<float> elements) {
  qir::Context owner;  // of `tensor`, whose bytes are copied below
  const qir::Constant* tensor = WriteNumbers(owner, type, elements);
  if (!tensor) return nullptr;
  const ArrayRef<uint8_t> bytes(static_cast<const uint8_t*>(tensor->data), tensor->size);
  return mlir::qir::DataCopyAttr::get(context, bytes);
}

// Returns a constant that has the bias in all pixels, for pixels that depend on no input. Returns
// null if the bias doesn't suit `type`, or can't be converted to it.
Value MakeBiasTensor(LoweringContext& context, const Shape& type, const ConstantOperand& bias) {
  const std::optional<std::vector<float>> numbers = ReadBias(bias);
  if (!numbers) return nullptr;
  const size_t count = numbers->size();  // one for each channel, or one for all
  if (count != 1 && count != type[kChannels]) return nullptr;

  // Repeat the numbers for each pixel, whose channels lie side by side.
  std::vector<float> elements(type.GetNumElements());
  for (size_t i = 0; i < elements.size(); ++i) elements[i] = (*numbers)[i % count];

  const auto contents = ConvertElements(context.GetContext(), type, elements);
  return contents ? context.Create<ConstTensorOp>(context.GetType(type), contents) : Value();
}

// The filters of plain convolutions that were created for this module. The key consists of the
// transposed convolution's filter, the type of this filter, and the stride. If a layer was cut into
// tiles, it has become several layers, which can have the same filter.
using PhaseFilterCache =
    llvm::DenseMap<std::tuple<mlir::Attribute, mlir::Type, mlir::Attribute>, mlir::qir::DataAttr>;

// Creates a filter of a plain convolution from the filter of a transposed one.
mlir::qir::DataAttr MakePhaseWeights(mlir::MLIRContext* context, const ConstantOperand& filter,
                                     NNSize stride) {
  const size_t bytes = GetPhaseFilterShape(filter.shape, stride).GetByteSize();
  // The attribute owns its bytes, which no other attribute shares. They are written only now.
  const auto weights = mlir::qir::DataAttr::get(context, bytes);
  uint8_t* const destination = weights.getBuffer().data();
  WritePhaseFilters(filter.shape, filter.data.getBytes().data(), stride, destination);
  return weights;
}

// Returns the filter that computes all phases. If a layer was cut into tiles, several layers can
// have the same filter, so `filterCache` keeps the filters that already exist.
mlir::qir::DataAttr GetPhaseWeights(mlir::qir::TransposeConv2DVariantOp layer,
                                    const LoweringContext& context, const ConstantOperand& filter,
                                    PhaseFilterCache& filterCache) {
  mlir::qir::DataAttr& weights =
      filterCache[{filter.data, layer->getOperand(kFilter).getType(), layer.getStrideAttr()}];
  const bool isFirstWithThisFilter = !weights;
  if (isFirstWithThisFilter) {
    weights = MakePhaseWeights(context.GetContext(), filter, layer.getStride());
  }
  return weights;
}

// Appends `count` rows, or columns, that depend on no input to `tensor`, which has the shape
// `shape`. All of their pixels equal the bias. Updates both arguments. Returns false if
// MakeBiasTensor can't create these pixels.
bool AppendBiasPixels(LoweringContext& context, const ConstantOperand& bias, Dimensions::Index axis,
                      uint32_t count, Value& tensor, Shape& shape) {
  if (count == 0) return true;
  Shape missingShape = shape;
  missingShape[axis] = count;
  const Value missing = MakeBiasTensor(context, missingShape, bias);
  if (!missing) return false;
  shape[axis] += count;
  tensor = Concatenate(context, context.GetType(shape), {tensor, missing}, axis);
  return true;
}

// The rows and columns that the plain convolution computes.
struct ComputedArea {
  // Returns the padding that the plain convolution needs.
  NNPadding GetPadding() const {
    return {.top = rows.padBefore,
            .right = columns.padAfter,
            .bottom = rows.padAfter,
            .left = columns.padBefore};
  }

  ComputedRange rows, columns;
};
// The plain convolution that replaces `layer` can compute more rows and columns than the layer's
// result has, or fewer. With a stride of 2, for example, it always computes an even number of rows.
// Returns which rows and columns it computes, or std::nullopt if there are none.
std::optional<ComputedArea> GetComputedArea(mlir::qir::TransposeConv2DVariantOp layer,
                                            const LoweringContext& context, const Shape& filter) {
  const Dimensions input = NormalizeTo4D(GetValueShape(context.operands[kInput]));
  const Dimensions& result = context.GetResultType().getShape();
  const LayerAxis rows = {.input = input[kRows],
                          .output = result[kRows],
                          .window = filter[kFilterRows],
                          .stride = layer.getStride().height,
                          .padBefore = layer.getPadding().top};
  const LayerAxis columns = {.input = input[kColumns],
                             .output = result[kColumns],
                             .window = filter[kFilterColumns],
                             .stride = layer.getStride().width,
                             .padBefore = layer.getPadding().left};

  const ComputedArea area = {.rows = GetComputedRange(rows), .columns = GetComputedRange(columns)};
  const bool isEmpty = area.rows.extent <= 0 || area.columns.extent <= 0;
  if (isEmpty) return std::nullopt;
  return area;
}

// Sets the filter of the plain convolution that replaces `layer`. For each phase, it has as many
// outputs as `filter`, the filter of the layer.
void SetPhaseFilter(Convolution& convolution, mlir::qir::TransposeConv2DVariantOp layer,
                    LoweringContext& context, const ConstantOperand& filter,
                    PhaseFilterCache& filterCache) {
  const mlir::qir::DataAttr weights = GetPhaseWeights(layer, context, filter, filterCache);
  convolution.weights = weights;
  convolution.filterType = context.GetType(GetPhaseFilterShape(filter.shape, layer.getStride()));
  convolution.filter = context.Create<ConstTensorOp>(convolution.filterType, weights);
}

// Returns the type of the image that consists of all rows and columns of `area`.
ShapeType GetTypeOfImage(LoweringContext& context, const ComputedArea& area) {
  Shape image = context.GetResultType().getShape();
  image[kRows] = area.rows.extent;
  image[kColumns] = area.columns.extent;
  return context.GetType(image);
}

// Returns the plain convolution that replaces `layer`, a transposed one. `area` tells which rows
// and columns it computes.
//
// With a stride of 2 x 2, for example, the layer computes a square of 2 x 2 pixels for each pixel
// of its input. The plain convolution has a set of outputs for each of these four pixels, and the
// store engine writes them to their places in the square.
Convolution MakePlainConvolution(mlir::qir::TransposeConv2DVariantOp layer,
                                 LoweringContext& context, const ComputedArea& area,
                                 const ConstantOperand& filter, const ConstantOperand& bias,
                                 PhaseFilterCache& filterCache) {
  Convolution convolution;
  // In this mode, the convolution engine computes a plain convolution with a stride of 1. The field
  // `stride` has another meaning: for each pixel of the input, the result has a block of
  // stride.height x stride.width pixels.
  convolution.mode = ConvMode::TnpsConv;
  convolution.stride = layer.getStride();
  convolution.input = context.operands[kInput];
  convolution.padding = area.GetPadding();
  SetPhaseFilter(convolution, layer, context, filter, filterCache);
  convolution.bias = bias;
  convolution.result = GetTypeOfImage(context, area);  // as the store engine writes it
  return convolution;
}

// The layer's result can have rows and columns behind the end of `computed`, the tensor that the
// plain convolution computes. Appends these rows and columns. They depend on no input, so their
// pixels equal the bias. Returns null if MakeBiasTensor can't create them.
Value AppendMissingPixels(LoweringContext& context, const ConstantOperand& bias,
                          const ComputedArea& area, Value computed) {
  Value tensor = computed;
  Shape shape = GetValueShape(computed);
  const bool isComplete =
      AppendBiasPixels(context, bias, Dimensions::H, area.rows.missing, tensor, shape) &&
      AppendBiasPixels(context, bias, Dimensions::W, area.columns.missing, tensor, shape);
  return isComplete ? tensor : nullptr;
}

// Returns the layer's result, which is a part of `tensor` or the whole tensor.
Value CutOutResult(LoweringContext& context, const ComputedArea& area, Value tensor) {
  const ShapeType result = context.GetResultType();
  if (GetValueShape(tensor).dims() == result.getShape().dims()) return tensor;
  return LoadView(context, result, tensor, {0, area.rows.begin, area.columns.begin, 0});
}

bool IsSupported(mlir::qir::TransposeConv2DVariantOp layer, const Shape& filter) {
  const NNSize stride = layer.getStride();
  return filter.GetRank() == 4 && stride.width != 0 && stride.height != 0 &&
         layer.getDilationRate() == NNSize{1, 1};
}

// Replaces a transposed convolution by a plain one, which the engine can compute. The image that
// the plain convolution computes can be larger or smaller than the layer's result. Then this
// function also cuts or extends the image.
LogicalResult LowerTransposedConvolution(mlir::qir::TransposeConv2DVariantOp layer,
                                         LoweringContext& context, PhaseFilterCache& filterCache) {
  const auto filter = context.GetConstant(kFilter), bias = context.GetConstant(kBias);
  if (!filter || !bias || !IsSupported(layer, filter->shape)) return mlir::failure();

  // Compute the image by a plain convolution.
  const std::optional<ComputedArea> area = GetComputedArea(layer, context, filter->shape);
  if (!area) return mlir::failure();
  const Value image = LowerConvolution(
      context, MakePlainConvolution(layer, context, *area, *filter, *bias, filterCache));
  if (!image) return mlir::failure();

  // Append the rows and columns that the image lacks. Then cut off those that don't belong to the
  // layer's result.
  const Value extendedImage = AppendMissingPixels(context, *bias, *area, image);
  if (!extendedImage) return mlir::failure();
  return context.Replace(CutOutResult(context, *area, extendedImage));
}

}  // namespace

void AddTransposedConvolutionLowerings(LoweringTable& table) {
  using Layer = mlir::qir::TransposeConv2DVariantOp;
  table.Add<Layer>(Lowering([filterCache = PhaseFilterCache()](LoweringContext& context) mutable {
    return LowerTransposedConvolution(mlir::cast<Layer>(context.source), context, filterCache);
  }));
}

}  // namespace quiren::zuna::V3_0
