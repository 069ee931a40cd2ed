#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "proprietary/backends/zuna/v3/conversion/PhaseFilters.h"
#include "qir/Numbers.h"

// Transposed convolutions. PhaseFilters.h explains how one becomes a plain convolution with several
// times as many outputs, one set for each phase. The store engine writes the phases between each
// other. The layer's result is a window of what it writes.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;
using qir::Shape;

// How the plain convolution computes the rows, or the columns, of the layer's result.
struct PhaseAxis {
  // `input`, `output` and `window` are the extents of the layer's input, result and filter.
  // `before` is the padding before the input. It counts pixels of an input that has stride - 1
  // zeros between its pixels, as transposed convolutions are defined.
  PhaseAxis(uint32_t input, uint32_t output, uint32_t window, uint32_t stride, uint32_t before)
      : padBefore(before / stride), begin(stride - 1 - before % stride) {
    const int64_t taps = DivideCeil(window, stride);
    // How many pixels of a phase the convolution computes without padding behind the input, and how
    // many the result needs.
    const int64_t computed = int64_t{input} + padBefore - taps + 1;
    const int64_t needed = DivideCeil(uint64_t{output} + begin, stride);
    padAfter = std::max<int64_t>(std::min(taps - 1, needed - computed), 0);
    extent = (computed + padAfter) * stride;
    missing = std::max<int64_t>(int64_t{output} + begin - extent, 0);
  }

  uint32_t padBefore, padAfter = 0;  // the padding of the plain convolution
  int64_t extent = 0;    // what the plain convolution writes, all phases; useless unless above 0
  uint32_t begin;        // where the layer's result begins in that
  uint32_t missing = 0;  // how many pixels of the result lie behind it, where no tap reaches
};

// Returns a constant that holds the bias in all pixels, for the part of the result where no tap
// reaches. Returns null for a type that numbers can't be converted to.
Value MakeBiasTensor(LoweringContext& context, const Shape& type, const ConstantOperand& bias) {
  qir::Context scratch;
  const qir::Constant* stored = scratch.CreateConstant(bias.shape, bias.data.getBytes().data());
  const auto numbers = stored ? ReadNumbers(*stored) : std::nullopt;
  if (!numbers || (numbers->size() != 1 && numbers->size() != type[kChannels])) return nullptr;
  std::vector<float> all(type.GetNumElements());
  for (size_t i = 0; i < all.size(); ++i) all[i] = (*numbers)[i % numbers->size()];
  const qir::Constant* tensor = WriteNumbers(scratch, type, all);
  if (!tensor) return nullptr;
  const ArrayRef<uint8_t> bytes(static_cast<const uint8_t*>(tensor->data), tensor->size);
  return context.Create<ConstTensorOp>(context.GetType(type),
                                       mlir::qir::DataCopyAttr::get(context.GetContext(), bytes));
}

// The new filters of a module, by the filter, the filter's type and the stride of the layer. A
// layer that was cut into tiles has become several layers, which share one filter.
using PhaseFilters =
    llvm::DenseMap<std::tuple<mlir::Attribute, mlir::Type, mlir::Attribute>, mlir::qir::DataAttr>;

LogicalResult LowerTransposedConvolution(mlir::qir::TransposeConv2DVariantOp layer,
                                         LoweringContext& context, PhaseFilters& filters) {
  const auto filter = context.GetConstant(kFilter), bias = context.GetConstant(kBias);
  const NNSize stride = layer.getStride();
  const NNPadding& padding = layer.getPadding();
  if (!filter || !bias || filter->shape.GetRank() != 4 || stride.width == 0 || stride.height == 0 ||
      layer.getDilationRate() != NNSize{1, 1}) {
    return mlir::failure();
  }

  const Dimensions input = NormalizeTo4D(GetValueShape(context.operands[kInput]));
  const ShapeType resultType = context.GetResultType();
  const Shape& result = resultType.getShape();
  const PhaseAxis y(input[kRows], result[kRows], filter->shape[kFilterRows], stride.height,
                    padding.top);
  const PhaseAxis x(input[kColumns], result[kColumns], filter->shape[kFilterColumns], stride.width,
                    padding.left);
  if (y.extent <= 0 || x.extent <= 0) return mlir::failure();

  // Make the filter for all phases, unless another tile of the layer has done it.
  const Shape phases = GetPhaseFilterShape(filter->shape, stride);
  mlir::qir::DataAttr& weights =
      filters[{filter->data, layer->getOperand(kFilter).getType(), layer.getStrideAttr()}];
  if (!weights) {
    weights = mlir::qir::DataAttr::get(context.GetContext(), phases.GetByteSize());
    WritePhaseFilters(filter->shape, filter->data.getBytes().data(), stride,
                      weights.getBuffer().data());
  }

  // Create the plain convolution. `whole` is the shape of what the store engine writes.
  const ShapeType phaseType = context.GetType(phases);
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

  // Append rows and columns where no tap reaches, and cut out the result.
  const auto append = [&](Dimensions::Index axis, uint32_t count) {
    if (count == 0) return true;
    Shape missingShape = whole;
    missingShape[axis] = count;
    const Value missing = MakeBiasTensor(context, missingShape, *bias);
    if (!missing) return false;
    whole[axis] += count;
    tensor = Concatenate(context, context.GetType(whole), {tensor, missing}, axis);
    return true;
  };
  if (!append(Dimensions::H, y.missing) || !append(Dimensions::W, x.missing)) {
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
