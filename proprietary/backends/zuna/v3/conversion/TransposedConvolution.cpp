#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "proprietary/backends/zuna/v3/conversion/PhaseFilters.h"
#include "qir/Numbers.h"

// A transposed convolution is a plain one with outputs for all phases, which the store engine
// spreads over rows and columns. The result is a window on what it writes.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;
using qir::Shape;

// Rows or columns.
struct PhaseAxis {
  // `before` is the padding in front of the picture, once zeros lie between its pixels.
  PhaseAxis(uint32_t input, uint32_t output, uint32_t window, uint32_t stride, uint32_t before)
      : padBefore(before / stride), begin(stride - 1 - before % stride) {
    const int64_t taps = DivideCeil(window, stride);
    const int64_t inner = int64_t{input} + padBefore - taps + 1;
    const int64_t wanted = DivideCeil(uint64_t{output} + begin, stride);
    padAfter = std::max<int64_t>(std::min(taps - 1, wanted - inner), 0);
    extent = (inner + padAfter) * stride;
    missing = std::max<int64_t>(int64_t{output} + begin - extent, 0);
  }

  uint32_t padBefore, padAfter = 0;  // of the plain convolution
  int64_t extent = 0;                // of what it makes; of no use if it isn't above 0
  uint32_t begin;                    // of the result in it
  uint32_t missing = 0;              // behind its end, where no tap reaches
};

// What stands where no tap reaches: the bias. Null for types without arithmetic.
Value MakeBiasTensor(LoweringContext& context, const Shape& type, const ConstantOperand& bias) {
  qir::Context scratch;
  const qir::Constant* stored = scratch.CreateConstant(bias.shape, bias.data.getBytes().data());
  const auto numbers = stored ? ReadNumbers(*stored) : std::nullopt;
  if (!numbers || (numbers->size() != 1 && numbers->size() != type[3])) return nullptr;
  std::vector<float> all(type.GetNumElements());
  for (size_t i = 0; i < all.size(); ++i) all[i] = (*numbers)[i % numbers->size()];
  const qir::Constant* tensor = WriteNumbers(scratch, type, all);
  if (!tensor) return nullptr;
  const ArrayRef<uint8_t> bytes(static_cast<const uint8_t*>(tensor->data), tensor->size);
  return context.Create<ConstTensorOp>(context.GetType(type),
                                       mlir::qir::DataCopyAttr::get(context.GetContext(), bytes));
}

// Filters for all phases, by the layers' own filters and strides: tiles of a layer share theirs.
using PhaseFilters =
    llvm::DenseMap<std::tuple<mlir::Attribute, mlir::Type, mlir::Attribute>, mlir::qir::DataAttr>;

LogicalResult LowerTransposedConvolution(mlir::qir::TransposeConv2DVariantOp layer,
                                         LoweringContext& context, PhaseFilters& filters) {
  const auto filter = context.GetConstant(1), bias = context.GetConstant(2);
  const NNSize stride = layer.getStride();
  const NNPadding& padding = layer.getPadding();
  if (!filter || !bias || filter->shape.GetRank() != 4 || stride.width == 0 || stride.height == 0 ||
      layer.getDilationRate() != NNSize{1, 1}) {
    return mlir::failure();
  }
  const Dimensions input = NormalizeTo4D(GetValueShape(context.operands[0]));
  const ShapeType resultType = context.GetResultType();
  const Shape& result = resultType.getShape();
  const PhaseAxis y(input[1], result[1], filter->shape[1], stride.height, padding.top);
  const PhaseAxis x(input[2], result[2], filter->shape[2], stride.width, padding.left);
  if (y.extent <= 0 || x.extent <= 0) return mlir::failure();

  const Shape phases = GetPhaseFilterShape(filter->shape, stride);
  mlir::qir::DataAttr& weights =
      filters[{filter->data, layer->getOperand(1).getType(), layer.getStrideAttr()}];
  if (!weights) {
    weights = mlir::qir::DataAttr::get(context.GetContext(), phases.GetByteSize());
    WritePhaseFilters(filter->shape, filter->data.getBytes().data(), stride,
                      weights.getBuffer().data());
  }
  const ShapeType phaseType = context.GetType(phases);
  Shape whole = result;
  whole[1] = y.extent;
  whole[2] = x.extent;
  Convolution convolution;
  convolution.mode = ConvMode::TnpsConv;
  convolution.result = context.GetType(whole);
  convolution.input = context.operands[0];
  convolution.filter = context.Create<ConstTensorOp>(phaseType, weights);
  convolution.filterType = phaseType;
  convolution.weights = weights;
  convolution.bias = *bias;
  convolution.stride = stride;
  convolution.padding = {y.padBefore, x.padAfter, y.padAfter, x.padBefore};
  Value tensor = LowerConvolution(context, convolution);
  if (!tensor) return mlir::failure();

  const auto append = [&](Dimensions::Index axis, uint32_t count) {
    if (count == 0) return true;
    Shape slab = whole;
    slab[axis] = count;
    const Value missing = MakeBiasTensor(context, slab, *bias);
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
