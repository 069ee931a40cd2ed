#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "proprietary/backends/zuna/v3/conversion/PhaseFilters.h"
#include "qir/Numbers.h"

// Converts layers of the kind TransposeConv2DVariant, which are transposed convolutions. With a
// stride of 2 x 2, for example, such a layer computes 2 x 2 pixels for each pixel of its input. The
// positions in this square are called phases. The layer becomes a plain convolution with a set of
// outputs for each phase (see PhaseFilters.h). The store engine writes each pixel to its place in
// the square. The tensor that the store engine writes can have more rows and columns than the
// layer's result, or fewer. Then the tensor is cut or extended.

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

// A plain convolution replaces the layer, which is a transposed one. This structure describes the
// rows that the plain convolution computes, or the columns. There can be more of them than the
// layer's result has, or fewer.
struct ComputedRange {
  uint32_t padBefore, padAfter;  // the padding of the plain convolution
  // The number of rows that the plain convolution computes. If this number is 0 or less, the plain
  // convolution can't replace the layer.
  int64_t extent;
  uint32_t begin;  // the first of these rows that belongs to the layer's result
  // The number of rows at the end of the layer's result that the plain convolution doesn't compute.
  // These rows depend on no input, so all of their pixels equal the bias.
  uint32_t missing;
};

// The plain convolution that replaces `layer` computes its rows in groups of `layer.stride` rows.
// The first group can begin before the layer's result. Returns how many rows of this group lie
// before the result and must be cut off. With a stride of 2, for example, this is 1 row if the
// layer has no padding.
uint32_t CountRowsBeforeResult(const LayerAxis& layer) {
  // Without padding, only the last row of the first group belongs to the layer's result. Each row
  // of padding adds one more. But whole multiples of the stride don't count here: for these, the
  // plain convolution gets padding of its own (see GetComputedRange). With a stride of 3 and a
  // padding of 4 rows, for example, 1 + 1 rows belong to the result.
  const uint32_t rowsOfResult = 1 + layer.padBefore % layer.stride;
  return layer.stride - rowsOfResult;
}

// `layer` is a transposed convolution, which a plain convolution replaces. Returns which rows the
// plain convolution computes, and the padding that it needs for them.
//
// For example, a layer has 4 input rows, 8 output rows, a window of 3 rows, a stride of 2 and a
// padding of 1:
// - The window of the plain convolution has 2 rows: 3 / 2, rounded up.
// - The stride of 2 means that there are 2 output rows for each input row. So the plain convolution
//   computes 2 rows at each position of its window. For 8 rows, the window needs 4 positions.
// - In an input of 4 rows, a window of 2 rows only has 3 positions: it can begin at row 0, 1 or 2.
//   A row of padding behind the input adds the fourth position.
ComputedRange GetComputedRange(const LayerAxis& layer) {
  ComputedRange computed;
  computed.padBefore = layer.padBefore / layer.stride;
  computed.begin = CountRowsBeforeResult(layer);

  // `positions` says at how many places the window of the plain convolution fits into the padded
  // input. `neededPositions` says how many places it needs to compute all rows of the layer's
  // result. At each place, the plain convolution computes `layer.stride` rows.
  const int64_t plainWindow = DivideCeil(layer.window, layer.stride);
  const int64_t paddedInput = int64_t{layer.input} + computed.padBefore;
  const int64_t positions = paddedInput - plainWindow + 1;
  const int64_t neededRows = int64_t{layer.output} + computed.begin;
  const int64_t neededPositions = DivideCeil(neededRows, layer.stride);

  // If the window has too few positions, add padding behind the input. Each row of padding adds a
  // position. With `maxPadding` rows, the window at the last position still contains the last row
  // of the input. With more rows, it would contain nothing but padding.
  const int64_t maxPadding = plainWindow - 1;
  computed.padAfter = std::max<int64_t>(std::min(maxPadding, neededPositions - positions), 0);
  computed.extent = (positions + computed.padAfter) * layer.stride;
  computed.missing = std::max<int64_t>(neededRows - computed.extent, 0);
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

// Returns a constant tensor in which each pixel equals the bias. If the last rows or columns of the
// layer's result depend on no input, they consist of such pixels. Returns null if the bias doesn't
// suit `type`, or can't be converted to it.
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

// Maps filters of transposed convolutions to the filters of the plain convolutions that replace
// them. The key consists of the transposed convolution's filter, the type of this filter, and the
// stride. Several layers can have the same key, for example if they are tiles of one layer.
using PhaseFilterCache =
    llvm::DenseMap<std::tuple<mlir::Attribute, mlir::Type, mlir::Attribute>, mlir::qir::DataAttr>;

// Returns the filter of the plain convolution that replaces a transposed one. `filter` and `stride`
// are those of the transposed convolution.
mlir::qir::DataAttr MakePhaseWeights(mlir::MLIRContext* context, const ConstantOperand& filter,
                                     NNSize stride) {
  const size_t bytes = GetPhaseFilterShape(filter.shape, stride).GetByteSize();
  // The bytes of this new attribute are 0 until WritePhaseFilters sets them.
  const auto weights = mlir::qir::DataAttr::get(context, bytes);
  uint8_t* const destination = weights.getBuffer().data();
  WritePhaseFilters(filter.shape, filter.data.getBytes().data(), stride, destination);
  return weights;
}

// Returns the filter of the plain convolution that replaces `layer`, a transposed one. `filter` is
// the filter of `layer`. If a layer was cut into tiles, several layers can have the same filter, so
// `filterCache` keeps the filters that already exist.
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

// Extends `tensor` by `count` rows or columns, as `axis` says, and updates its shape, `shape`. The
// new pixels depend on no input, so all of them equal the bias. Returns false if MakeBiasTensor
// can't create them.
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

// A plain convolution replaces the layer, which is a transposed one. This structure tells which
// rows and columns the plain convolution computes.
struct ComputedArea {
  // Returns the padding of the plain convolution that replaces the layer.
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
// Returns which rows and columns the plain convolution computes, or std::nullopt if it would
// compute no pixels.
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

// Sets the filter of `convolution`, the plain convolution that replaces `layer`. `filter` is the
// filter of `layer`. With a stride of 2 x 2, for example, `layer` computes 4 pixels for each input
// pixel, so the new filter has 4 times as many outputs as `filter`.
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
  // In the mode TnpsConv, the engine computes a plain convolution, whose window always moves by one
  // pixel. The field `stride` doesn't change that. It says how many pixels the result has for each
  // input pixel: a block of stride.height x stride.width pixels.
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

  // The image can end before the layer's result does. Then append the missing rows and columns. The
  // image can also begin before the layer's result, or end behind it. Then cut off the surplus rows
  // and columns.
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
