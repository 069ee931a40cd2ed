#include <numeric>

#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Layers for which nothing is computed: they tell where in memory a tensor lies.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;

constexpr NNMultiplier kOne{1, 1, 1};

LogicalResult LowerLoad(mlir::qir::LoadLayerOp layer, LoweringContext& context) {
  return context.Replace(LoadView(context, context.GetResultType(), context.operands[0],
                                  layer.getOffset(), layer.getPitchMultiplier()));
}

// An operand with a number for each axis, as four of them. Nothing when it is computed or has more.
std::optional<std::array<int32_t, 4>> GetNumbers(const LoweringContext& context, uint32_t operand,
                                                 int32_t missing) {
  const auto constant = context.GetConstant(operand);
  const auto values = constant ? constant->GetValues<int32_t>() : ArrayRef<int32_t>();
  std::array<int32_t, 4> numbers;
  numbers.fill(missing);
  if (values.empty() || values.size() > numbers.size()) return std::nullopt;
  std::copy(values.begin(), values.end(), numbers.end() - values.size());
  return numbers;
}

LogicalResult LowerSlice(LoweringContext& context) {
  const auto begin = GetNumbers(context, 1, 0);
  // Channels lie side by side, whatever their stride.
  const auto strides = mlir::isa<mlir::qir::StridedSliceLayerOp>(context.source)
                           ? GetNumbers(context, 2, 1)
                           : std::array<int32_t, 4>{1, 1, 1, 1};
  if (!begin || !strides || (*strides)[3] != 1) return mlir::failure();
  const auto [n, h, w, c] = *begin;
  const NNTesseract offset{uint32_t(n), uint32_t(h), uint32_t(w), uint32_t(c)};
  return context.Replace(LoadView(context, context.GetResultType(), context.operands[0], offset,
                                  {(*strides)[1], (*strides)[0], (*strides)[2]}));
}

// The same bytes as elements of another type.
LogicalResult LowerCast(LoweringContext& context) {
  const ShapeType result = context.GetResultType();
  if (GetDataTypeSize(result.getShape().type) !=
      GetDataTypeSize(GetValueShape(context.operands[0]).type)) {
    return mlir::failure();
  }
  return context.Replace(LoadView(context, result, context.operands[0], {}));
}

LogicalResult LowerConstant(mlir::qir::ConstOp constant, LoweringContext& context) {
  if (!constant.getValueAttr()) return mlir::failure();
  const auto isFilter = [&](mlir::OpOperand& use) {
    return use.getOperandNumber() == 1 &&
           mlir::isa<mlir::qir::FullyConnectedLayerOp>(use.getOwner());
  };
  const bool isOnlyFilter = !constant->use_empty() && llvm::all_of(constant->getUses(), isFilter);
  const ShapeType type = mlir::cast<ShapeType>(constant.getType());
  return context.Replace(
      context
          .Create<ConstTensorOp>(isOnlyFilter ? type.ToFullyConnected4D() : type.NormalizeTo4D(),
                                 constant.getValueAttr())
          ->getResults());
}

LogicalResult LowerOutput(mlir::qir::OutputLayerOp layer, LoweringContext& context) {
  const auto type = mlir::cast<ShapeType>(context.operands[0].getType());
  context.Create<OutputTensorOp>(context.operands[0], layer.getLinkAttr(),
                                 mlir::TypeAttr::get(type.NormalizeTo4D()));
  return context.Replace({});
}

LogicalResult LowerConcat(mlir::qir::ConcatLayerOp layer, LoweringContext& context) {
  const qir::Shape& result = GetValueShape(layer->getResult(0));
  const int64_t axis = int64_t{layer.getAxis()} + 4 - result.GetRank();
  if (axis < 0 || axis > 3) return mlir::failure();
  // Of several volumes, layers aren't side by side.
  if (axis == 0 && result.GetRank() == 5 && result[0] != 1) return mlir::failure();
  return context.Replace(Concatenate(context, context.GetResultType(), context.operands,
                                     static_cast<Dimensions::Index>(axis)));
}

LogicalResult LowerStore(mlir::qir::StoreLayerOp layer, LoweringContext& context) {
  const ShapeType result = context.GetResultType();
  const mlir::ArrayAttr offsets = layer.getOffsetsAttr(),
                        multipliers = layer.getPitchMultipliersAttr();
  if (std::min(offsets.size(), multipliers.size()) < context.operands.size()) {
    return mlir::failure();
  }
  llvm::SmallVector<Value, 4> parts;
  for (const auto& [part, multiplier, offset] :
       llvm::zip_first(context.operands, multipliers, offsets)) {
    parts.push_back(context.Create<TensorStoreViewOp>(
        result, part, mlir::cast<mlir::qir::NNMultiplierAttr>(multiplier),
        mlir::cast<mlir::qir::NNTesseractAttr>(offset), mlir::UnitAttr()));
  }
  return context.Replace(context.Create<TensorMergeOp>(result, parts)->getResults());
}

}  // namespace

Value LoadView(LoweringContext& context, ShapeType result, Value tensor, const NNTesseract& offset,
               const NNMultiplier& multiplier) {
  auto view =
      context.Create<TensorLoadViewOp>(result, tensor, multiplier, offset, mlir::UnitAttr());
  if (multiplier.channel != 1) SuggestBufferCMode(view, 16);
  return view;
}

Value Concatenate(LoweringContext& context, ShapeType result, ValueRange parts,
                  Dimensions::Index axis) {
  NNTesseract offset;
  uint32_t* const position[] = {&offset.n, &offset.h, &offset.w, &offset.c};
  llvm::SmallVector<Value, 4> views;
  for (Value part : parts) {
    views.push_back(
        context.Create<TensorStoreViewOp>(result, part, kOne, offset, mlir::UnitAttr()));
    *position[axis] += NormalizeTo4D(GetValueShape(part))[axis];
  }
  return context.Create<TensorMergeOp>(result, views);
}

Value LowerPictures(LoweringContext& context, ShapeType result, Value tensor,
                    llvm::function_ref<Value(ShapeType result, Value picture)> lower) {
  qir::Shape picture = NormalizeTypeTo4D(GetValueShape(tensor)), part = result.getShape();
  const uint32_t count = picture[0];
  if (count == 1) return lower(result, tensor);
  picture[0] = part[0] = 1;
  const ShapeType pictureType = context.GetType(picture), partType = context.GetType(part);
  llvm::SmallVector<Value, 4> parts;
  for (uint32_t n = 0; n < count; ++n) {
    parts.push_back(lower(partType, LoadView(context, pictureType, tensor, {n, 0, 0, 0})));
    if (!parts.back()) return nullptr;
  }
  return Concatenate(context, result, parts, Dimensions::N);
}

void AddViewLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  table.Add<LoadLayerOp>(LowerLoad);
  table.Add<SliceLayerOp>(LowerSlice);
  table.Add<StridedSliceLayerOp>(LowerSlice);
  table.Add<CastLayerOp>(LowerCast);
  table.Add<ConstOp>(LowerConstant);
  table.Add<OutputLayerOp>(LowerOutput);
  table.Add<ConcatLayerOp>(LowerConcat);
  table.Add<StoreLayerOp>(LowerStore);
}

}  // namespace quiren::zuna::V3_0
