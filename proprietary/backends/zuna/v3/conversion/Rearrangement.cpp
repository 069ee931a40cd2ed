#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Layers that only move elements: reshapes, transposes, and depth to space and back. If the
// elements already lie in memory as the result needs them, the layer becomes a view. Otherwise a
// flow loads the tensor, and the store engine writes it in another order.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Shape;

// Returns the type that `shape` has with the extents `dims`.
ShapeType ReplaceExtents(LoweringContext& context, const Shape& shape,
                         const qir::Dimensions& dims) {
  Shape result = shape;
  result.SetDimensions(dims);
  return context.GetType(result);
}

// Returns the type that the tensor has after `axis` and the next axis have changed places.
ShapeType SwapWithNextAxis(LoweringContext& context, Value tensor, uint32_t axis) {
  Shape shape = NormalizeTypeTo4D(GetValueShape(tensor));
  std::swap(shape[axis], shape[axis + 1]);
  return context.GetType(shape);
}

// Creates a flow that copies the tensor and gives it the shape `result`. If the result of the flow
// is then used by a store view, the store engine works in groups: it takes as many elements as
// `result` has, in their order, writes them as one group, and goes on with the next group.
Value StoreReshaped(LoweringContext& context, ShapeType result, Value tensor) {
  context.StartLayerBlock();
  auto store = context.Create<SteReshapeOp>(
      result, context.Load(tensor), mlir::cast<ShapeType>(tensor.getType()).NormalizeTo4D());
  context.EndLayerBlock();
  return store;
}

// Returns whether the elements of both shapes lie in memory in the same way, with any channel mode
// that the buffer may get (see dialect/BufferPitch.h).
bool HasSameLayout(const Shape& from, const Shape& to) {
  if (from.dims() == to.dims()) return true;

  // If all pixels take whole lines of 16 bytes, there are no gaps.
  const uint32_t lineElements = kLineBytes / GetDataTypeSize(to.type), channels = to[kChannels];
  if (from[kChannels] % lineElements == 0 && channels % lineElements == 0) return true;
  // Otherwise there are gaps behind each pixel, which must be the same.
  if (from[kChannels] != channels) return false;

  // With up to four channels, several pixels can share a line: each takes the room of four
  // channels, or of one if it has only one. Then there may be a gap behind each row, unless rows
  // take whole lines.
  const uint32_t pixelElements = channels == 1 ? 1 : 4;
  return channels > 4 || (pixelElements * from[kColumns] % lineElements == 0 &&
                          pixelElements * to[kColumns] % lineElements == 0);
}

LogicalResult LowerReshape(LoweringContext& context) {
  const Value result = Reshape(context, context.GetResultType(), context.operands[0]);
  return result ? context.Replace(result) : mlir::failure();
}

// Each image of a batch has its own flow, since the store engine can't leave a gap between images
// while it writes groups.
LogicalResult LowerSpaceToDepth(mlir::qir::SpaceToDepthLayerOp layer, LoweringContext& context) {
  // A group is a row of blocks, which becomes one row of the result. The engine gets the rows of
  // pixels one after the other, and writes the pixels of each row into the blocks to which they
  // belong.
  const auto lower = [&](ShapeType type, Value image) -> Value {
    const Shape& result = type.getShape();
    const uint32_t block = layer.getBlockSize();
    const uint32_t blockRowElements = block * GetValueShape(image)[kChannels];
    const ShapeType group =
        ReplaceExtents(context, result, {1, block, result[kColumns], blockRowElements});
    return context.Create<S2dStoreViewOp>(type, StoreReshaped(context, group, image),
                                          context.GetUI32Attr(blockRowElements));
  };
  return context.Replace(LowerImages(context, context.GetResultType(), context.operands[0], lower));
}

// Depth to space turns each pixel of the input into a block of pixels. Returns the channel mode
// that the result's buffer needs so that one flow can store a whole image: there must be no gaps
// between the pixels of a row. Returns std::nullopt if there are always gaps.
std::optional<uint32_t> GetDepthToSpaceCMode(mlir::Operation* layer, const Shape& result) {
  // The caller of the network gets a dense tensor. But if anything else reads the result as well,
  // even only to copy it to a second output, the buffer can't be dense.
  if (layer->hasOneUse() && mlir::isa<mlir::qir::OutputLayerOp>(*layer->user_begin())) {
    return kDenseCMode;
  }
  const uint32_t elementBytes = GetDataTypeSize(result.type);
  if (elementBytes * result[kChannels] % kLineBytes == 0) return kDefaultCMode;
  constexpr uint32_t kFourChannels = 4;
  const bool fillsRows = kFourChannels * elementBytes * result[kColumns] % kLineBytes == 0;
  if (result[kChannels] == kFourChannels && fillsRows) return kFourChannels;
  return std::nullopt;
}

// Creates one flow for a whole image. A group is a row of the input, which becomes `block` rows of
// the result.
Value StoreBlockRows(LoweringContext& context, ShapeType type, Value image, uint32_t block) {
  const Shape &from = GetValueShape(image), &result = type.getShape();
  const ShapeType group =
      ReplaceExtents(context, result, {1, from[kColumns], block, from[kChannels] / block});
  return context.Create<D2sSingleReshapeStoreViewOp>(
      type, StoreReshaped(context, group, image), context.GetUI32Attr(block),
      context.GetUI32Attr(result[kChannels]),
      context.GetUI32Attr(result[kColumns] * result[kChannels]), context.rewriter.getUnitAttr());
}

// Creates a flow for each row of the input. A group is a pixel, which becomes a block of the
// result.
Value StoreBlocks(LoweringContext& context, ShapeType type, Value image, uint32_t block) {
  const Shape &from = GetValueShape(image), &result = type.getShape();
  const ShapeType row = ReplaceExtents(context, from, {1, 1, from[kColumns], from[kChannels]});
  const ShapeType group = ReplaceExtents(context, result, {1, block, block, result[kChannels]});
  const ShapeType blockRow =
      ReplaceExtents(context, result, {1, block, result[kColumns], result[kChannels]});
  llvm::SmallVector<Value, 16> parts;
  for (uint32_t h = 0; h < from[kRows]; ++h) {
    const Value pixels = LoadView(context, row, image, {0, h, 0, 0});
    parts.push_back(context.Create<D2sMultipleReshapeStoreViewOp>(
        blockRow, StoreReshaped(context, group, pixels), context.GetUI32Attr(block)));
  }
  return Concatenate(context, type, parts, qir::Dimensions::H);
}

LogicalResult LowerDepthToSpace(mlir::qir::DepthToSpaceLayerOp layer, LoweringContext& context) {
  const ShapeType type = context.GetResultType();
  const auto mode = GetDepthToSpaceCMode(layer, type.getShape());
  const auto lower = [&](ShapeType result, Value image) {
    if (!mode) return StoreBlocks(context, result, image, layer.getBlockSize());
    const Value stored = StoreBlockRows(context, result, image, layer.getBlockSize());
    RequireBufferCMode(stored.getDefiningOp(), *mode);
    return stored;
  };
  return context.Replace(LowerImages(context, type, context.operands[0], lower));
}

// A view can exchange rows and columns.
Value SwapRowsAndColumns(LoweringContext& context, Value tensor) {
  auto view = context.Create<TensorLoadViewOp>(SwapWithNextAxis(context, tensor, kRows), tensor,
                                               NNMultiplier{}, NNTesseract{},
                                               /*HWTnps=*/context.rewriter.getUnitAttr());
  SuggestBufferCMode(view, kDefaultCMode);
  return view;
}

LogicalResult LowerTranspose(LoweringContext& context) {
  // The permutation must be constant, and have each axis once.
  enum Operand : uint32_t { kTensor, kPermutation };
  const auto constant = context.GetConstant(kPermutation);
  const auto permutation = constant ? constant->GetValues<int32_t>() : ArrayRef<int32_t>();
  llvm::SmallVector<int32_t, 4> axes(permutation.begin(), permutation.end());
  llvm::sort(axes);
  for (size_t i = 0; i < axes.size(); ++i) {
    if (axes[i] != int32_t(i)) return mlir::failure();
  }

  // Up to three steps, each of which exchanges two neighbouring axes (see zuna/Transpose.h).
  const auto steps = GetPermutationCode(permutation);
  if (!steps) return mlir::failure();
  Value tensor = context.operands[kTensor];
  if (*steps & kSwapsRowsFirst) tensor = SwapRowsAndColumns(context, tensor);
  if (*steps & kSwapsChannels) {
    const ShapeType swapped = SwapWithNextAxis(context, tensor, kColumns);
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

  // The store engine has 16 bits for the number of channels. A single pixel with more channels can
  // be stored as many pixels with 16 channels each, since they lie in memory in the same way.
  if (to[kChannels] > UINT16_MAX) {
    constexpr uint32_t kFewerChannels = 16;
    const bool isSinglePixel = to.GetNumElements() == to[kChannels];
    if (to[kChannels] % kFewerChannels != 0 || !isSinglePixel) return nullptr;
    const ShapeType pixels =
        ReplaceExtents(context, to, {1, 1, to[kChannels] / kFewerChannels, kFewerChannels});
    return view(result, Reshape(context, pixels, tensor));
  }

  // The engine can only reshape one image, or turn a batch into a batch of the same size.
  if (from[kBatch] == 1 || from[kBatch] == to[kBatch]) {
    return StoreReshaped(context, result, tensor);
  }

  // Otherwise first give the input the batch of the result, or the result that of the input. This
  // needs no copy, as it only changes to which image the rows belong. The engine has 16 bits for
  // the rows of an image.
  const uint32_t rows = from[kBatch] * from[kRows], newRows = to[kBatch] * to[kRows];
  const auto canSplit = [](uint32_t allRows, uint32_t images) {
    return allRows % images == 0 && allRows / images <= UINT16_MAX;
  };
  const auto splitRows = [&](const Shape& shape, uint32_t allRows, uint32_t images) {
    return ReplaceExtents(context, shape,
                          {images, allRows / images, shape[kColumns], shape[kChannels]});
  };
  if (canSplit(rows, to[kBatch])) {
    return StoreReshaped(context, result, view(splitRows(from, rows, to[kBatch]), tensor));
  }
  if (canSplit(newRows, from[kBatch])) {
    return view(result, StoreReshaped(context, splitRows(to, newRows, from[kBatch]), tensor));
  }
  // As a last resort, make the input a single image.
  if (!canSplit(rows, 1)) return nullptr;
  return StoreReshaped(context, result, view(splitRows(from, rows, 1), tensor));
}

void AddRearrangementLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  table.Add<ReshapeLayerOp>(LowerReshape);
  table.Add<SpaceToDepthLayerOp>(LowerSpaceToDepth);
  table.Add<DepthToSpaceLayerOp>(LowerDepthToSpace);
  table.Add<TransposeLayerOp>(LowerTranspose);
}

}  // namespace quiren::zuna::V3_0
