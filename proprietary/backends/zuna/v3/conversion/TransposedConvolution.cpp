#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "proprietary/backends/zuna/v3/conversion/PhaseFilters.h"
#include "qir/Numbers.h"

// Converts transposed convolutions. With a stride of 2 x 2, for example, such a layer computes 2 x
// 2 pixels for each pixel of its input. The positions in this square are called phases. The layer
// becomes a plain convolution with a set of outputs for each phase (see PhaseFilters.h). The store
// engine writes each pixel to its place in the square. The layer's result is normally a part of the
// tensor that the store engine writes.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;
using qir::Shape;

// A transposed convolution is replaced by a plain one, which can write more rows than the layer's
// result has, or fewer. Tells which rows it writes, and where the result lies in them. The same
// applies to columns.
struct WrittenRange {
  // `input`, `output` and `window` are the extents of the layer's input, result and filter.
  // `before` is the padding before the input, as the layer counts it: in pixels of an input that
  // has got stride - 1 zeros between its pixels.
  //
  // For example, a layer turns 4 rows into 8, with a window of 3 rows, a stride of 2 and a padding
  // of 1. The plain convolution then has a window of 2 rows, which fits into the input at 3
  // positions. It computes 2 rows at each position, which makes 6 rows, but the result has 8. So
  // there must be a row of padding behind the input.
  WrittenRange(uint32_t input, uint32_t output, uint32_t window, uint32_t stride, uint32_t before)
      : padBefore(before / stride), begin(stride - 1 - before % stride) {
    // At each position of its window, the plain convolution computes `stride` pixels.
    const int64_t plainWindow = DivideCeil(window, stride);
    const int64_t positions = int64_t{input} + padBefore - plainWindow + 1;
    const int64_t neededPositions = DivideCeil(uint64_t{output} + begin, stride);

    // Each pixel of padding behind the input allows one more position of the window. With more than
    // `maxPadding` pixels, the last windows would only see padding.
    const int64_t maxPadding = plainWindow - 1;
    padAfter = std::max<int64_t>(std::min(maxPadding, neededPositions - positions), 0);
    extent = (positions + padAfter) * stride;
    missing = std::max<int64_t>(int64_t{output} + begin - extent, 0);
  }

  uint32_t padBefore, padAfter = 0;  // the padding of the plain convolution
  // How many pixels the plain convolution writes. It is 0 or less if the convolution can't be
  // computed.
  int64_t extent = 0;
  uint32_t begin;  // the first of these pixels that belongs to the layer's result
  // How many pixels of the layer's result lie behind those that the plain convolution writes. They
  // depend on no input.
  uint32_t missing = 0;
};

// Returns the bias as floats, or std::nullopt if it can't be converted.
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
// tiles, it has become several layers, which share one filter.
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

// Returns the filter that computes all phases. If the layer was cut into tiles, each tile is a
// layer of its own, but all of them share one filter: `filterCache` keeps those that already exist.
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
// `shape`. All of their pixels equal the bias. Updates both arguments. Returns false if the bias
// can't be converted to the tensor's type.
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

// The rows and columns that the plain convolution writes, and where the layer's result lies in
// them.
struct WrittenArea {
  // Returns the padding that the plain convolution needs.
  NNPadding GetPadding() const {
    return {.top = rows.padBefore,
            .right = columns.padAfter,
            .bottom = rows.padAfter,
            .left = columns.padBefore};
  }

  WrittenRange rows, columns;
};
// A transposed convolution is replaced by a plain one. With a stride of 2, for example, that one
// always writes an even number of rows, even if the layer's result has an odd number. Returns which
// rows and columns it writes, and where the result lies in them, or std::nullopt if there are none.
std::optional<WrittenArea> GetWrittenArea(mlir::qir::TransposeConv2DVariantOp layer,
                                          const LoweringContext& context, const Shape& filter) {
  const Dimensions input = NormalizeTo4D(GetValueShape(context.operands[kInput]));
  const Dimensions& result = context.GetResultType().getShape();
  const NNSize stride = layer.getStride();
  const NNPadding padding = layer.getPadding();
  const WrittenRange rows(input[kRows], result[kRows], filter[kFilterRows], stride.height,
                          padding.top);
  const WrittenRange columns(input[kColumns], result[kColumns], filter[kFilterColumns],
                             stride.width, padding.left);
  if (rows.extent <= 0 || columns.extent <= 0) return std::nullopt;
  return WrittenArea{.rows = rows, .columns = columns};
}

// Returns the plain convolution that replaces a transposed one. `weights` is its filter, and `area`
// tells which rows and columns it writes. With a stride of 2 x 2, for example, it has four outputs
// for each of the layer's, and computes 2 x 2 pixels at each position of its window.
Convolution MakePlainConvolution(LoweringContext& context, const WrittenArea& area,
                                 ShapeType filterType, const mlir::qir::DataAttr& weights,
                                 const ConstantOperand& bias, NNSize stride) {
  // The convolution can write more rows and columns than the layer's result has, or fewer. The
  // caller then corrects that.
  Shape written = context.GetResultType().getShape();
  written[kRows] = area.rows.extent;
  written[kColumns] = area.columns.extent;

  Convolution convolution;
  convolution.mode = ConvMode::TnpsConv;  // stores these outputs as neighbouring pixels
  convolution.result = context.GetType(written);
  convolution.input = context.operands[kInput];
  convolution.filter = context.Create<ConstTensorOp>(filterType, weights);
  convolution.filterType = filterType;
  convolution.weights = weights;
  convolution.bias = bias;
  convolution.stride = stride;
  convolution.padding = area.GetPadding();
  return convolution;
}

// The layer's result can have rows and columns behind the end of `written`, the tensor that the
// convolution writes. Appends these rows and columns. They depend on no input, so their pixels
// equal the bias. Returns null if the bias can't be converted to the tensor's type.
Value AppendMissingPixels(LoweringContext& context, const ConstantOperand& bias,
                          const WrittenArea& area, Value written) {
  Value tensor = written;
  Shape shape = GetValueShape(written);
  const bool isComplete =
      AppendBiasPixels(context, bias, Dimensions::H, area.rows.missing, tensor, shape) &&
      AppendBiasPixels(context, bias, Dimensions::W, area.columns.missing, tensor, shape);
  return isComplete ? tensor : nullptr;
}

// Returns the layer's result, which is a part of `tensor` or the whole tensor.
Value ExtractResult(LoweringContext& context, const WrittenArea& area, Value tensor) {
  const ShapeType result = context.GetResultType();
  if (GetValueShape(tensor).dims() == result.getShape().dims()) return tensor;
  return LoadView(context, result, tensor, {0, area.rows.begin, area.columns.begin, 0});
}

bool IsSupported(mlir::qir::TransposeConv2DVariantOp layer, const Shape& filter) {
  const NNSize stride = layer.getStride();
  return filter.GetRank() == 4 && stride.width != 0 && stride.height != 0 &&
         layer.getDilationRate() == NNSize{1, 1};
}

// Replaces a transposed convolution, which computes several pixels for each pixel of its input, by
// a plain convolution that has outputs for all of these pixels (see PhaseFilters.h). The layer's
// result is normally a part of what this convolution writes.
LogicalResult LowerTransposedConvolution(mlir::qir::TransposeConv2DVariantOp layer,
                                         LoweringContext& context, PhaseFilterCache& filterCache) {
  const auto filter = context.GetConstant(kFilter), bias = context.GetConstant(kBias);
  if (!filter || !bias || !IsSupported(layer, filter->shape)) return mlir::failure();
  const std::optional<WrittenArea> area = GetWrittenArea(layer, context, filter->shape);
  if (!area) return mlir::failure();

  // Create the plain convolution. Several layers can share its filter, which `filterCache` keeps.
  const NNSize stride = layer.getStride();
  const mlir::qir::DataAttr weights = GetPhaseWeights(layer, context, *filter, filterCache);
  const ShapeType filterType = context.GetType(GetPhaseFilterShape(filter->shape, stride));
  const Value written = LowerConvolution(
      context, MakePlainConvolution(context, *area, filterType, weights, *bias, stride));
  if (!written) return mlir::failure();

  // Append the pixels that the plain convolution lacks, if any, and cut out the layer's result.
  const Value complete = AppendMissingPixels(context, *bias, *area, written);
  return complete ? context.Replace(ExtractResult(context, *area, complete)) : mlir::failure();
}

}  // namespace

void AddTransposedConvolutionLowerings(LoweringTable& table) {
  using Layer = mlir::qir::TransposeConv2DVariantOp;
  table.Add<Layer>(Lowering([filterCache = PhaseFilterCache()](LoweringContext& context) mutable {
    return LowerTransposedConvolution(mlir::cast<Layer>(context.source), context, filterCache);
  }));
}

}  // namespace quiren::zuna::V3_0
