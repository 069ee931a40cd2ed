#include <numeric>

#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Converts layers that compute nothing: constants, outputs of the network, and layers that only
// select a part of a tensor or put tensors together. Most of them become views, which tell where in
// memory a tensor lies.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;

constexpr NNMultiplier kNoScaling{1, 1, 1};

LogicalResult LowerLoad(mlir::qir::LoadLayerOp layer, LoweringContext& context) {
  return context.Replace(LoadView(context, context.GetResultType(), context.operands[0],
                                  layer.getOffset(), layer.getPitchMultiplier()));
}

// Returns the numbers of an operand that has one for each axis, such as the beginning of a slice.
// If it has fewer than four, the outer axes get the number `missing`. Returns std::nullopt if it
// has more, or if it isn't a constant of 32-bit integers.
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

// Converts a slice, which takes a part of a tensor, to a view of its input. A view tells where the
// part lies in memory, so that nothing is copied. Fails if the beginning or the steps of the slice
// aren't constant, or if it skips channels.
LogicalResult LowerSlice(LoweringContext& context) {
  enum Operand : uint32_t { kTensor, kBegin, kStrides };
  const auto begin = GetNumbers(context, kBegin, /*missing=*/0);
  const auto strides = mlir::isa<mlir::qir::StridedSliceLayerOp>(context.source)
                           ? GetNumbers(context, kStrides, /*missing=*/1)
                           : std::array<int32_t, 4>{1, 1, 1, 1};
  // A view can't skip channels, because the channels of a pixel always lie side by side.
  if (!begin || !strides || (*strides)[kChannels] != 1) return mlir::failure();

  const auto [n, h, w, c] = *begin;
  const NNTesseract offset{uint32_t(n), uint32_t(h), uint32_t(w), uint32_t(c)};
  // The members of NNMultiplier are the steps over rows, over images and over columns.
  const NNMultiplier multiplier{
      .width = (*strides)[kRows], .height = (*strides)[kBatch], .channel = (*strides)[kColumns]};
  return context.Replace(
      LoadView(context, context.GetResultType(), context.operands[kTensor], offset, multiplier));
}

// Converts a cast to a view of its input. This is only possible if the elements of both types have
// the same size.
LogicalResult LowerCast(LoweringContext& context) {
  const ShapeType result = context.GetResultType();
  if (GetDataTypeSize(result.getShape().type) !=
      GetDataTypeSize(GetValueShape(context.operands[0]).type)) {
    return mlir::failure();
  }
  return context.Replace(LoadView(context, result, context.operands[0], {}));
}

// Converts a constant of the network, such as a filter. Fully connected layers need another shape
// for their filter than all other layers need for their operands. If a constant is both, it gets
// the shape for the other layers.
LogicalResult LowerConstant(mlir::qir::ConstOp constant, LoweringContext& context) {
  if (!constant.getValueAttr()) return mlir::failure();
  const auto isFilter = [&](mlir::OpOperand& use) {
    return use.getOperandNumber() == kFilter &&
           mlir::isa<mlir::qir::FullyConnectedLayerOp>(use.getOwner());
  };
  const bool isOnlyFilter = !constant->use_empty() && llvm::all_of(constant->getUses(), isFilter);

  const ShapeType type = mlir::cast<ShapeType>(constant.getType());
  const ShapeType converted = isOnlyFilter ? type.ToFullyConnected4D() : type.NormalizeTo4D();
  auto tensor = context.Create<ConstTensorOp>(converted, constant.getValueAttr());
  return context.Replace(tensor->getResults());
}

LogicalResult LowerOutput(mlir::qir::OutputLayerOp layer, LoweringContext& context) {
  const auto type = mlir::cast<ShapeType>(context.operands[0].getType());
  context.Create<OutputTensorOp>(context.operands[0], layer.getLinkAttr(),
                                 mlir::TypeAttr::get(type.NormalizeTo4D()));
  return context.Replace({});
}

// Converts a concatenation. Where possible, its parts are written directly to where they belong in
// the result.
LogicalResult LowerConcat(mlir::qir::ConcatLayerOp layer, LoweringContext& context) {
  const qir::Shape& result = GetValueShape(layer->getResult(0));
  const int64_t axis = int64_t{layer.getAxis()} + 4 - result.GetRank();  // in the NHWC view
  if (axis < 0 || axis > 3) return mlir::failure();
  // The NHWC view of five axes joins batch and depth. Concatenation along the depth is then the
  // same as along the batch, but only if the batch is 1.
  if (axis == 0 && result.GetRank() == 5 && result[0] != 1) return mlir::failure();
  return context.Replace(Concatenate(context, context.GetResultType(), context.operands,
                                     static_cast<Dimensions::Index>(axis)));
}

// Converts a layer that writes several tensors into one, each with its own offset and, if the layer
// says so, with gaps between its pixels, rows or images. `multipliers` says how large the gaps are:
// with a factor of 2 for columns, for example, a tensor only fills every second column.
LogicalResult LowerStore(mlir::qir::StoreLayerOp layer, LoweringContext& context) {
  const ShapeType result = context.GetResultType();
  const mlir::ArrayAttr offsets = layer.getOffsetsAttr(),
                        multipliers = layer.getPitchMultipliersAttr();
  if (std::min(offsets.size(), multipliers.size()) < context.operands.size()) {
    return mlir::failure();
  }

  // Create a view for each tensor, which says where it lies in the result, and merge them.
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
  if (multiplier.channel != 1) SuggestBufferCMode(view, kDefaultCMode);
  return view;
}

// Concatenates tensors along an axis, where possible without copying them. For each part, creates a
// view that says where in the result the part lies, so that the engines can write it there
// directly.
Value Concatenate(LoweringContext& context, ShapeType result, ValueRange parts,
                  Dimensions::Index axis) {
  NNTesseract offset;  // of the next part
  uint32_t* const offsetOfAxis[] = {&offset.n, &offset.h, &offset.w, &offset.c};
  llvm::SmallVector<Value, 4> views;
  for (Value part : parts) {
    views.push_back(
        context.Create<TensorStoreViewOp>(result, part, kNoScaling, offset, mlir::UnitAttr()));
    *offsetOfAxis[axis] += NormalizeTo4D(GetValueShape(part))[axis];
  }
  return context.Create<TensorMergeOp>(result, views);
}

// Converts an operation that can only compute one image at a time. Calls `lower` for each image of
// the batch, and concatenates the results. `lower` creates the operations for one image and returns
// their result, or null if this isn't possible. Then this function returns null, too.
Value LowerImages(LoweringContext& context, ShapeType result, Value tensor,
                  llvm::function_ref<Value(ShapeType result, Value image)> lower) {
  qir::Shape image = NormalizeTypeTo4D(GetValueShape(tensor)), part = result.getShape();
  const uint32_t count = image[kBatch];
  if (count == 1) return lower(result, tensor);

  // `image` becomes the shape of one image, and `part` that of its result.
  image[kBatch] = part[kBatch] = 1;
  const ShapeType imageType = context.GetType(image), partType = context.GetType(part);
  llvm::SmallVector<Value, 4> parts;
  for (uint32_t n = 0; n < count; ++n) {
    parts.push_back(lower(partType, LoadView(context, imageType, tensor, {n, 0, 0, 0})));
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
