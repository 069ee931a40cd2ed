#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "proprietary/backends/zuna/v3/conversion/PhaseFilters.h"
#include "qir/Numbers.h"

// Converts transposed convolutions. With a stride of 2 x 2, for example, such a layer computes 2 x
// 2 pixels for each pixel of its input. The positions in this square are called phases. The layer
// becomes a plain convolution with a set of outputs for each phase (see PhaseFilters.h), and the
// store engine writes the pixels of each phase between those of the others. The layer's result is a
// part of what it writes.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;
using qir::Shape;

// Which rows, or columns, the plain convolution computes, and where the layer's result lies in
// them.
struct PhaseAxis {
  // A transposed convolution computes `stride` rows, or columns, for each one of its input. A plain
  // convolution takes its place, and computes each of these phases from other taps of the filter.
  // This finds out which padding it needs, and where the layer's result lies in what it computes.
  //
  // `input`, `output` and `window` are the extents of the layer's input, result and filter.
  // `before` is the padding before the input, as the layer counts it: in pixels of an input that
  // has got stride - 1 zeros between its pixels.
  PhaseAxis(uint32_t input, uint32_t output, uint32_t window, uint32_t stride, uint32_t before)
      : padBefore(before / stride), begin(stride - 1 - before % stride) {
    // Compare how many pixels of a phase the convolution computes without padding behind the input
    // with those that the result needs.
    const int64_t taps = DivideCeil(window, stride);  // of the filter for one phase
    const int64_t computed = int64_t{input} + padBefore - taps + 1;
    const int64_t needed = DivideCeil(uint64_t{output} + begin, stride);

    // Each pixel of padding behind the input yields one pixel more. With `taps` of them or more,
    // the last windows would only see padding.
    const int64_t maxPadding = taps - 1;
    padAfter = std::max<int64_t>(std::min(maxPadding, needed - computed), 0);
    extent = (computed + padAfter) * stride;
    missing = std::max<int64_t>(int64_t{output} + begin - extent, 0);
  }

  uint32_t padBefore, padAfter = 0;  // the padding of the plain convolution
  // How many pixels the plain convolution writes for all phases. It is 0 or less if the convolution
  // can't be computed.
  int64_t extent = 0;
  uint32_t begin;  // the first of these pixels that belongs to the layer's result
  // How many pixels of the layer's result lie behind those that the plain convolution writes. They
  // depend on no input.
  uint32_t missing = 0;
};

// Some pixels of a transposed convolution depend on no input, so that they equal the bias. Returns
// a constant of the type `type` for them, with the bias in all pixels. Returns null if the bias
// doesn't suit this type, or can't be converted to it.
Value MakeBiasTensor(LoweringContext& context, const Shape& type, const ConstantOperand& bias) {
  // Read the bias as real numbers: one for each channel, or one for all.
  qir::Context scratch;  // owns the constants of this function
  const qir::Constant* stored = scratch.CreateConstant(bias.shape, bias.data.getBytes().data());
  const auto numbers = stored ? ReadNumbers(*stored) : std::nullopt;
  if (!numbers || (numbers->size() != 1 && numbers->size() != type[kChannels])) return nullptr;

  // Repeat them for each pixel. The channels of a pixel lie side by side.
  std::vector<float> elements(type.GetNumElements());
  for (size_t i = 0; i < elements.size(); ++i) elements[i] = (*numbers)[i % numbers->size()];

  // Convert them to the type of the result.
  const qir::Constant* tensor = WriteNumbers(scratch, type, elements);
  if (!tensor) return nullptr;
  const ArrayRef<uint8_t> bytes(static_cast<const uint8_t*>(tensor->data), tensor->size);
  return context.Create<ConstTensorOp>(context.GetType(type),
                                       mlir::qir::DataCopyAttr::get(context.GetContext(), bytes));
}

// The filters of plain convolutions, which were created for this module. They are found by the
// filter, its type and the stride of the transposed convolution. If a layer was cut into tiles, it
// has become several layers, which share one filter.
using PhaseFilters =
    llvm::DenseMap<std::tuple<mlir::Attribute, mlir::Type, mlir::Attribute>, mlir::qir::DataAttr>;

// A transposed convolution becomes a plain one, whose filter has the weights in another order.
// Returns this filter. If the layer was cut into tiles, each tile is a layer of its own, but all of
// them share one filter: `filters` keeps those that were already created.
mlir::qir::DataAttr GetPhaseWeights(mlir::qir::TransposeConv2DVariantOp layer,
                                    const LoweringContext& context, const ConstantOperand& filter,
                                    PhaseFilters& filters) {
  mlir::qir::DataAttr& weights =
      filters[{filter.data, layer->getOperand(kFilter).getType(), layer.getStrideAttr()}];
  if (!weights) {  // this is the first layer with this filter
    const NNSize stride = layer.getStride();
    const Shape phases = GetPhaseFilterShape(filter.shape, stride);
    weights = mlir::qir::DataAttr::get(context.GetContext(), phases.GetByteSize());
    WritePhaseFilters(filter.shape, filter.data.getBytes().data(), stride,
                      weights.getBuffer().data());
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

// Replaces a transposed convolution by a plain one, and by what it takes to make the layer's result
// of what that computes. With a stride of 2 x 2, for example, the layer computes 2 x 2 pixels for
// each pixel of its input. The positions in this square are called phases. The plain convolution
// computes the pixels of all phases.
LogicalResult LowerTransposedConvolution(mlir::qir::TransposeConv2DVariantOp layer,
                                         LoweringContext& context, PhaseFilters& filters) {
  const auto filter = context.GetConstant(kFilter), bias = context.GetConstant(kBias);
  const NNSize stride = layer.getStride();
  const NNPadding& padding = layer.getPadding();
  if (!filter || !bias || filter->shape.GetRank() != 4 || stride.width == 0 || stride.height == 0 ||
      layer.getDilationRate() != NNSize{1, 1}) {
    return mlir::failure();
  }

  // Find out which rows and columns the plain convolution computes.
  const Dimensions input = NormalizeTo4D(GetValueShape(context.operands[kInput]));
  const ShapeType resultType = context.GetResultType();
  const Shape& result = resultType.getShape();
  const PhaseAxis y(input[kRows], result[kRows], filter->shape[kFilterRows], stride.height,
                    padding.top);
  const PhaseAxis x(input[kColumns], result[kColumns], filter->shape[kFilterColumns], stride.width,
                    padding.left);
  if (y.extent <= 0 || x.extent <= 0) return mlir::failure();

  // Create the plain convolution. `whole` is the shape of what the store engine writes.
  const mlir::qir::DataAttr weights = GetPhaseWeights(layer, context, *filter, filters);
  const ShapeType phaseType = context.GetType(GetPhaseFilterShape(filter->shape, stride));
  Shape whole = result;
  whole[kRows] = y.extent;
  whole[kColumns] = x.extent;
  Convolution convolution;
  convolution.mode = ConvMode::TnpsConv;
  convolution.result = context.GetType(whole);
  convolution.input = context.operands[kInput];
  convolution.filter = context.Create<ConstTensorOp>(phaseType, weights);
  convolution.filterType = phaseType;
  convolution.weights = weights;
  convolution.bias = *bias;
  convolution.stride = stride;
  convolution.padding = {y.padBefore, x.padAfter, y.padAfter, x.padBefore};
  Value tensor = LowerConvolution(context, convolution);
  if (!tensor) return mlir::failure();

  // Append the rows and columns that depend on no input, and cut out the result.
  if (!AppendBiasPixels(context, *bias, Dimensions::H, y.missing, tensor, whole) ||
      !AppendBiasPixels(context, *bias, Dimensions::W, x.missing, tensor, whole)) {
    return mlir::failure();
  }
  if (whole.dims() == result.dims()) return context.Replace(tensor);
  return context.Replace(LoadView(context, resultType, tensor, {0, y.begin, x.begin, 0}));
}

}  // namespace

void AddTransposedConvolutionLowerings(LoweringTable& table) {
  using Layer = mlir::qir::TransposeConv2DVariantOp;
  table.Add<Layer>(Lowering([filters = PhaseFilters()](LoweringContext& context) mutable {
    return LowerTransposedConvolution(mlir::cast<Layer>(context.source), context, filters);
  }));
}

}  // namespace quiren::zuna::V3_0
