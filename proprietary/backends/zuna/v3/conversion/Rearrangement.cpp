#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Layers that move elements, and compute none. Where the elements lie in memory as the result wants
// them, there is nothing to move.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Shape;

ShapeType WithExtents(LoweringContext& context, const Shape& shape, const qir::Dimensions& dims) {
  Shape result = shape;
  result.SetDimensions(dims);
  return context.GetType(result);
}

ShapeType Swapped(LoweringContext& context, Value tensor, uint32_t axis) {
  Shape shape = NormalizeTypeTo4D(GetValueShape(tensor));
  std::swap(shape[axis], shape[axis + 1]);
  return context.GetType(shape);
}

// The store engine fills groups with the extents of `result`, one behind the other, with all
// elements in their order.
Value StoreReshaped(LoweringContext& context, ShapeType result, Value tensor) {
  context.StartLayerBlock();
  auto store = context.Create<SteReshapeOp>(
      result, context.Load(tensor), mlir::cast<ShapeType>(tensor.getType()).NormalizeTo4D());
  context.EndLayerBlock();
  return store;
}

// Whether both lie in memory in the same way, whatever channel mode the tensor gets.
bool HasSameLayout(const Shape& from, const Shape& to) {
  if (from.dims() == to.dims()) return true;
  const uint32_t unit = 16 / GetDataTypeSize(to.type), channels = to[3];
  if (from[3] % unit == 0 && channels % unit == 0) return true;
  if (from[3] != channels) return false;
  // Up to four channels can lie side by side, or fill up four places, and a single one just one.
  // Then rows are filled up.
  const uint32_t places = channels == 1 ? 1 : 4;
  return channels > 4 || (places * from[2] % unit == 0 && places * to[2] % unit == 0);
}

LogicalResult LowerReshape(LoweringContext& context) {
  const Value result = Reshape(context, context.GetResultType(), context.operands[0]);
  return result ? context.Replace(result) : mlir::failure();
}

// Groups that make rows of a picture have no other place for its end: pictures of their own are
// stored one by one.
LogicalResult LowerSpaceToDepth(mlir::qir::SpaceToDepthLayerOp layer, LoweringContext& context) {
  // A group is a row of blocks. Its rows come one after the other, and end up side by side.
  const auto lower = [&](ShapeType type, Value picture) -> Value {
    const Shape& result = type.getShape();
    const uint32_t block = layer.getBlockSize(), width = block * GetValueShape(picture)[3];
    const Value stored =
        StoreReshaped(context, WithExtents(context, result, {1, block, result[2], width}), picture);
    return context.Create<S2dStoreViewOp>(type, stored, context.GetUI32Attr(width));
  };
  return context.Replace(
      LowerPictures(context, context.GetResultType(), context.operands[0], lower));
}

// How many channels side by side the result must have in memory, so that a picture can be stored at
// once. Nothing when that can't be.
std::optional<uint32_t> GetDepthToSpaceCMode(mlir::Operation* layer, const Shape& result) {
  // Whoever else reads the result, and be it to copy it into a second output, wants whole pixels.
  if (layer->hasOneUse() && mlir::isa<mlir::qir::OutputLayerOp>(*layer->user_begin())) {
    return kDenseCMode;
  }
  const uint32_t size = GetDataTypeSize(result.type);
  if (size * result[3] % 16 == 0) return 16;
  if (result[3] == 4 && 4 * size * result[2] % 16 == 0) return 4;
  return std::nullopt;
}

// A group is a row of the input. Its pixels hold `block` rows of the result.
Value StoreBlockRows(LoweringContext& context, ShapeType type, Value picture, uint32_t block) {
  const Shape &from = GetValueShape(picture), &result = type.getShape();
  const ShapeType group = WithExtents(context, result, {1, from[2], block, from[3] / block});
  return context.Create<D2sSingleReshapeStoreViewOp>(
      type, StoreReshaped(context, group, picture), context.GetUI32Attr(block),
      context.GetUI32Attr(result[3]), context.GetUI32Attr(result[2] * result[3]),
      context.rewriter.getUnitAttr());
}

// A group is a pixel, and each row of pixels needs a flow.
Value StoreBlocks(LoweringContext& context, ShapeType type, Value picture, uint32_t block) {
  const Shape &from = GetValueShape(picture), &result = type.getShape();
  const ShapeType row = WithExtents(context, from, {1, 1, from[2], from[3]});
  const ShapeType group = WithExtents(context, result, {1, block, block, result[3]});
  const ShapeType rows = WithExtents(context, result, {1, block, result[2], result[3]});
  llvm::SmallVector<Value, 16> parts;
  for (uint32_t h = 0; h < from[1]; ++h) {
    const Value pixels = LoadView(context, row, picture, {0, h, 0, 0});
    parts.push_back(context.Create<D2sMultipleReshapeStoreViewOp>(
        rows, StoreReshaped(context, group, pixels), context.GetUI32Attr(block)));
  }
  return Concatenate(context, type, parts, qir::Dimensions::H);
}

LogicalResult LowerDepthToSpace(mlir::qir::DepthToSpaceLayerOp layer, LoweringContext& context) {
  const ShapeType type = context.GetResultType();
  const auto mode = GetDepthToSpaceCMode(layer, type.getShape());
  const auto lower = [&](ShapeType result, Value picture) {
    if (!mode) return StoreBlocks(context, result, picture, layer.getBlockSize());
    const Value stored = StoreBlockRows(context, result, picture, layer.getBlockSize());
    RequireBufferCMode(stored.getDefiningOp(), *mode);
    return stored;
  };
  return context.Replace(LowerPictures(context, type, context.operands[0], lower));
}

Value SwapRowsAndColumns(LoweringContext& context, Value tensor) {
  auto view = context.Create<TensorLoadViewOp>(Swapped(context, tensor, 1), tensor, NNMultiplier{},
                                               NNTesseract{}, context.rewriter.getUnitAttr());
  SuggestBufferCMode(view, 16);
  return view;
}

LogicalResult LowerTranspose(LoweringContext& context) {
  const auto constant = context.GetConstant(1);
  const auto permutation = constant ? constant->GetValues<int32_t>() : ArrayRef<int32_t>();
  llvm::SmallVector<int32_t, 4> axes(permutation.begin(), permutation.end());
  llvm::sort(axes);
  for (size_t i = 0; i < axes.size(); ++i) {
    if (axes[i] != int32_t(i)) return mlir::failure();
  }
  const auto steps = GetPermutationCode(permutation);
  if (!steps) return mlir::failure();

  Value tensor = context.operands[0];
  if (*steps & kSwapsRowsFirst) tensor = SwapRowsAndColumns(context, tensor);
  if (*steps & kSwapsChannels) {
    const ShapeType swapped = Swapped(context, tensor, 2);
    context.StartLayerBlock();
    tensor = context.Store(swapped, context.Create<TnpsOp>(context.Load(tensor)));
  }
  if (*steps & kSwapsRowsLast) tensor = SwapRowsAndColumns(context, tensor);
  return context.Replace(tensor);
}

}  // namespace

Value Reshape(LoweringContext& context, ShapeType result, Value tensor) {
  const auto view = [&](ShapeType type, Value value) -> Value {
    return context.Create<ReshapeLoadViewOp>(type, value);
  };
  if (tensor.getType() == result) return tensor;
  const Shape from = NormalizeTypeTo4D(GetValueShape(tensor)), &to = result.getShape();
  if (HasSameLayout(from, to)) return view(result, tensor);
  if (to[3] > UINT16_MAX) {
    // The store engine can't count them, but a single pixel is also many with fewer channels.
    constexpr uint32_t kChannels = 16;
    if (to[3] % kChannels != 0 || to.GetNumElements() != to[3]) return nullptr;
    const ShapeType pixels = WithExtents(context, to, {1, 1, to[3] / kChannels, kChannels});
    return view(result, Reshape(context, pixels, tensor));
  }
  if (from[0] == 1 || from[0] == to[0]) return StoreReshaped(context, result, tensor);

  // The engine wants a single picture, or as many as it stores. Rows can be counted as others', as
  // far as 16 bits can count them.
  const uint32_t rows = from[0] * from[1], newRows = to[0] * to[1];
  const auto fit = [](uint32_t allRows, uint32_t pictures) {
    return allRows % pictures == 0 && allRows / pictures <= UINT16_MAX;
  };
  const auto regroup = [&](const Shape& shape, uint32_t pictures, uint32_t allRows) {
    return WithExtents(context, shape, {pictures, allRows / pictures, shape[2], shape[3]});
  };
  if (fit(rows, to[0])) {
    return StoreReshaped(context, result, view(regroup(from, to[0], rows), tensor));
  }
  if (fit(newRows, from[0])) {
    return view(result, StoreReshaped(context, regroup(to, from[0], newRows), tensor));
  }
  if (!fit(rows, 1)) return nullptr;
  return StoreReshaped(context, result, view(regroup(from, 1, rows), tensor));
}

void AddRearrangementLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  table.Add<ReshapeLayerOp>(LowerReshape);
  table.Add<SpaceToDepthLayerOp>(LowerSpaceToDepth);
  table.Add<DepthToSpaceLayerOp>(LowerDepthToSpace);
  table.Add<TransposeLayerOp>(LowerTranspose);
}

}  // namespace quiren::zuna::V3_0
