#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "qir/validation/Checks.h"

// Converts layers that only move elements: reshapes, transposes, and depth to space and back. If
// the elements already lie in memory as the result needs them, the layer becomes a view. Otherwise
// one or several flows copy the elements to where the result needs them.

namespace quiren::zuna::V3_0 {

using qir::Shape;

ShapeType ReplaceExtents(LoweringContext& context, const Shape& shape,
                         const qir::Dimensions& dims) {
  Shape result = shape;
  result.SetDimensions(dims);
  return context.GetType(result);
}

namespace {

// Returns the type that the tensor has after `axis` and the next axis have changed places.
ShapeType SwapWithNextAxis(LoweringContext& context, Value tensor, uint32_t axis) {
  Shape shape = NormalizeTypeTo4D(GetValueShape(tensor));
  std::swap(shape[axis], shape[axis + 1]);
  return context.GetType(shape);
}

// Creates a flow that copies the tensor and gives it the shape `result`. Returns nullptr if
// `result` has more images than the store engine can write.
//
// For depth to space and space to depth, the caller adds a store view to the returned tensor. Then
// the store engine writes the elements in groups, such as one group for each row of an image. In
// this case, `result` is the shape of a single group.
Value ReshapeByCopy(LoweringContext& context, ShapeType result, Value tensor) {
  constexpr uint32_t kMaxImages = UINT16_MAX;  // the command has 16 bits for their number
  if (result.getShape()[kBatch] > kMaxImages) return nullptr;

  context.StartLayerBlock();
  auto store = context.Create<SteReshapeOp>(
      result, context.Load(tensor), mlir::cast<ShapeType>(tensor.getType()).NormalizeTo4D());
  context.EndLayerBlock();
  return store;
}

// Each row of an image begins with a new line of memory, unless the buffer is dense. Returns
// whether the pixels of a row fill whole lines, so that there is no gap before the next row. If
// there is a gap behind the channels of each pixel, it counts as a part of the pixel.
// `lineElements` is the number of elements in a line of 16 bytes.
bool DoRowsFillLines(const Shape& shape, uint32_t lineElements) {
  const uint32_t channels = shape[kChannels];
  constexpr uint32_t kMaxNarrowChannels = 4;
  // Normally, a pixel with more than 4 channels takes whole lines, and so does a row of such
  // pixels. In a dense buffer, there are no gaps at all. In both cases, there is no gap before the
  // next row.
  if (channels > kMaxNarrowChannels) return true;
  // Smaller pixels can share a line. A pixel with 1 channel can take the memory of 1 element, and a
  // pixel with 2 to 4 channels that of 4 elements.
  const uint32_t pixelElements = channels == 1 ? 1 : kMaxNarrowChannels;
  return pixelElements * shape[kColumns] % lineElements == 0;
}

// Returns whether a tensor can change its shape from `from` to `to` without moving any elements in
// memory. There can be gaps between the pixels, whose size depends on the buffer's channel mode
// (see BufferPitch.h). Only returns true if this works with each mode that the buffer can have.
bool HasSameLayout(const Shape& from, const Shape& to) {
  if (from.dims() == to.dims()) return true;
  // If the channels of each pixel fill whole lines of memory in both shapes, neither has any gaps.
  const uint32_t lineElements = kLineBytes / GetDataTypeSize(to.type);
  if (from[kChannels] % lineElements == 0 && to[kChannels] % lineElements == 0) return true;
  // Otherwise, there can be a gap behind each pixel. This gap has the same size in both shapes if
  // they have equally many channels. There can also be a gap behind each row, unless the pixels of
  // a row fill whole lines.
  return from[kChannels] == to[kChannels] && DoRowsFillLines(from, lineElements) &&
         DoRowsFillLines(to, lineElements);
}

LogicalResult LowerReshape(LoweringContext& context) {
  const Value result = Reshape(context, context.GetResultType(), context.operands[0]);
  return result ? context.Replace(result) : mlir::failure();
}

// Creates a flow that turns each block of `block` x `block` pixels into a single pixel with more
// channels. The store engine writes the elements in groups (see ReshapeByCopy). Here, a group is a
// row of blocks.
Value StoreBlocksAsPixels(LoweringContext& context, ShapeType type, Value image, uint32_t block) {
  // Each row of a block becomes a piece of the result's pixel. With blocks of 2 x 2 pixels and 3
  // channels, for example, a pixel of the result consists of 2 pieces with 6 elements each.
  const uint32_t pieceElements = block * GetValueShape(image)[kChannels];
  const uint32_t blocksPerRow = type.getShape()[kColumns];
  const ShapeType group = ReplaceExtents(
      context, type.getShape(), {/*images=*/1, /*rows=*/block, blocksPerRow, pieceElements});
  return context.Create<S2dStoreViewOp>(type, ReshapeByCopy(context, group, image),
                                        context.GetUI32Attr(pieceElements));
}

LogicalResult LowerSpaceToDepth(mlir::qir::SpaceToDepthLayerOp layer, LoweringContext& context) {
  const auto lower = [&](ShapeType type, Value image) {
    return StoreBlocksAsPixels(context, type, image, layer.getBlockSize());
  };
  return context.Replace(LowerImages(context, context.GetResultType(), context.operands[0], lower));
}

// Returns whether the layer's result is an output of the graph, and no other layer reads it.
bool IsOnlyReadByCaller(mlir::Operation* layer) {
  return layer->hasOneUse() && mlir::isa<mlir::qir::OutputLayerOp>(*layer->user_begin());
}

// Depth to space turns each pixel into a block of pixels. A single flow can do that for a whole
// image if the result's pixels have no gaps between them in memory. Returns a channel mode for the
// result's buffer that leaves no gaps, or std::nullopt if it finds none.
std::optional<uint32_t> GetDepthToSpaceCMode(mlir::Operation* layer, const Shape& result) {
  if (IsOnlyReadByCaller(layer)) return kDenseCMode;  // the caller gets a dense tensor
  const uint32_t pixelBytes = GetDataTypeSize(result.type) * result[kChannels];
  if (pixelBytes % kLineBytes == 0) return kDefaultCMode;

  constexpr uint32_t kFourChannelsCMode = 4;
  const bool doRowsFillLines = pixelBytes * result[kColumns] % kLineBytes == 0;
  if (result[kChannels] == 4 && doRowsFillLines) return kFourChannelsCMode;
  return std::nullopt;
}

// Creates one flow that does depth to space for a whole image: each pixel of `image` becomes a
// block of `block` x `block` pixels. The store engine writes the elements in groups (see
// ReshapeByCopy). Here, it writes a group for each row of `image`. If `block` is 2, for example,
// each group fills 2 rows of the result.
Value StoreBlockRows(LoweringContext& context, ShapeType type, Value image, uint32_t block) {
  const Shape &from = GetValueShape(image), &result = type.getShape();
  const ShapeType group =
      ReplaceExtents(context, result, {1, from[kColumns], block, from[kChannels] / block});
  return context.Create<D2sSingleReshapeStoreViewOp>(
      type, ReshapeByCopy(context, group, image), context.GetUI32Attr(block),
      context.GetUI32Attr(result[kChannels]),
      context.GetUI32Attr(result[kColumns] * result[kChannels]), context.rewriter.getUnitAttr());
}

// Creates a flow that does depth to space for `row`, a single row of pixels: each pixel becomes a
// block of `block` x `block` pixels. The store engine writes the elements in groups (see
// ReshapeByCopy). Here, each block is a group.
Value StoreRowOfBlocks(LoweringContext& context, const Shape& result, Value row, uint32_t block) {
  const ShapeType group = ReplaceExtents(context, result, {1, block, block, result[kChannels]});
  const ShapeType rowOfBlocks =
      ReplaceExtents(context, result, {1, block, result[kColumns], result[kChannels]});
  const Value blocks = ReshapeByCopy(context, group, row);
  return context.Create<D2sMultipleReshapeStoreViewOp>(rowOfBlocks, blocks,
                                                       context.GetUI32Attr(block));
}

// Turns each pixel of `image` into a block of `block` x `block` pixels, with a flow for each row of
// `image`.
Value StoreBlocks(LoweringContext& context, ShapeType type, Value image, uint32_t block) {
  const Shape& from = GetValueShape(image);
  const ShapeType rowType = ReplaceExtents(context, from, {1, 1, from[kColumns], from[kChannels]});
  llvm::SmallVector<Value, 16> rowsOfBlocks;
  for (uint32_t h = 0; h < from[kRows]; ++h) {
    const Value row = LoadView(context, rowType, image, {0, h, 0, 0});
    rowsOfBlocks.push_back(StoreRowOfBlocks(context, type.getShape(), row, block));
  }
  return Concatenate(context, type, rowsOfBlocks, qir::Dimensions::H);
}

// Converts depth to space, which turns each pixel into a block of pixels. If possible, creates one
// flow for each image, and otherwise one for each row.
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

// Creates a view that exchanges rows and columns, without moving elements.
Value SwapRowsAndColumns(LoweringContext& context, Value tensor) {
  auto view = context.Create<TensorLoadViewOp>(SwapWithNextAxis(context, tensor, kRows), tensor,
                                               NNMultiplier{}, NNTesseract{},
                                               /*HWTnps=*/context.rewriter.getUnitAttr());
  SuggestBufferCMode(view, kDefaultCMode);
  return view;
}

// Creates a flow in which the transposer engine exchanges columns and channels.
Value SwapColumnsAndChannels(LoweringContext& context, Value tensor) {
  const ShapeType swapped = SwapWithNextAxis(context, tensor, kColumns);
  context.StartLayerBlock();
  return context.Store(swapped, context.Create<TnpsOp>(context.Load(tensor)));
}

enum TransposeOperand : uint32_t { kTensor, kPermutation };

// Returns the steps that LowerTranspose must take, as a combination of TransposeStep bits. Returns
// std::nullopt if the permutation isn't constant, or if the engines can't do it.
std::optional<uint8_t> GetTransposeSteps(const LoweringContext& context) {
  const auto constant = context.GetConstant(kPermutation);
  if (!constant) return std::nullopt;
  const ArrayRef<int32_t> permutation = constant->GetValues<int32_t>();
  if (!qir::validation::IsPermutation(permutation)) return std::nullopt;
  return GetPermutationCode(permutation);
}

// Converts a transpose into up to three steps, each of which exchanges two neighbouring axes.
LogicalResult LowerTranspose(LoweringContext& context) {
  const auto steps = GetTransposeSteps(context);
  if (!steps) return mlir::failure();
  Value tensor = context.operands[kTensor];
  if (*steps & kSwapsRowsFirst) tensor = SwapRowsAndColumns(context, tensor);
  if (*steps & kSwapsChannels) tensor = SwapColumnsAndChannels(context, tensor);
  if (*steps & kSwapsRowsLast) tensor = SwapRowsAndColumns(context, tensor);
  return context.Replace(tensor);
}

}  // namespace

// Creates a view that gives a tensor the type `type`, normally without moving elements.
static Value ReshapeByView(LoweringContext& context, ShapeType type, Value tensor) {
  return context.Create<ReshapeLoadViewOp>(type, tensor);
}

// Returns whether all rows of a batch can be distributed equally among `images` new images. For
// example, 2 images of 6 rows can become 3 images of 4 rows.
static bool CanDivideRows(const Shape& batch, uint32_t images) {
  constexpr uint32_t kMaxRows = UINT16_MAX;  // the command has 16 bits for the rows of an image
  const uint32_t rows = batch[kBatch] * batch[kRows];
  return rows % images == 0 && rows / images <= kMaxRows;
}

// Returns the type that a batch has if its rows are divided among `images` images.
static ShapeType DivideRows(LoweringContext& context, const Shape& batch, uint32_t images) {
  const uint32_t rows = batch[kBatch] * batch[kRows];
  return ReplaceExtents(context, batch, {images, rows / images, batch[kColumns], batch[kChannels]});
}

// Reshapes several images to another number of images. The store engine can't do that while it
// copies, but a view can: for example, it turns 2 images of 6 rows into 3 images of 4 rows. So this
// takes a view and a copy. Returns nullptr if there are too many rows or images for that.
static Value ReshapeBatch(LoweringContext& context, const Shape& from, ShapeType result,
                          Value tensor) {
  const Shape& to = result.getShape();
  const uint32_t oldImages = from[kBatch], newImages = to[kBatch];
  // First choice: a view, then a copy. The view distributes the rows of `tensor` among `newImages`
  // images. The copy gives each of these images its new shape.
  if (CanDivideRows(from, newImages)) {
    const Value view = ReshapeByView(context, DivideRows(context, from, newImages), tensor);
    return ReshapeByCopy(context, result, view);
  }
  // Second choice: a copy, then a view. The copy still has `oldImages` images, but its rows are
  // already those of the result. The view distributes these rows among `newImages` images.
  if (CanDivideRows(to, oldImages)) {
    const Value copy = ReshapeByCopy(context, DivideRows(context, to, oldImages), tensor);
    return copy ? ReshapeByView(context, result, copy) : nullptr;
  }
  // Third choice: a view, then a copy. The view joins all images to a single one. The store engine
  // can divide a single image into any number of images while it copies.
  if (CanDivideRows(from, /*images=*/1)) {
    const Value view = ReshapeByView(context, DivideRows(context, from, /*images=*/1), tensor);
    return ReshapeByCopy(context, result, view);
  }
  return nullptr;
}

// Reshapes a tensor to a single pixel with more channels than the store engine can write. The store
// engine writes many pixels with 16 channels each, and a view joins them to a single pixel. Returns
// nullptr if `result` has several pixels, if its number of channels isn't a multiple of 16, or if
// the tensor has too many rows for ReshapeBatch.
static Value ReshapeToLongPixel(LoweringContext& context, ShapeType result, Value tensor) {
  constexpr uint32_t kFewerChannels = 16;
  const Shape& to = result.getShape();
  const uint32_t channels = to[kChannels];
  const bool isSinglePixel = to.GetNumElements() == channels;
  if (channels % kFewerChannels != 0 || !isSinglePixel) return nullptr;

  const ShapeType pixels =
      ReplaceExtents(context, to, {1, 1, channels / kFewerChannels, kFewerChannels});
  const Value copy = Reshape(context, pixels, tensor);
  return copy ? ReshapeByView(context, result, copy) : nullptr;
}

// Gives a tensor the type `result`, which must have the axes N, H, W and C. The elements keep their
// order. Returns nullptr if the engines can't do that.
Value Reshape(LoweringContext& context, ShapeType result, Value tensor) {
  if (tensor.getType() == result) return tensor;
  const Shape from = NormalizeTypeTo4D(GetValueShape(tensor)), &to = result.getShape();
  // If the elements also lie in memory as the result needs them, a view is enough.
  if (HasSameLayout(from, to)) return ReshapeByView(context, result, tensor);

  // A view isn't enough here, so the store engine must copy the tensor. It can write at most
  // `kMaxChannels` channels for each pixel. If the result has more, ReshapeToLongPixel lets it
  // write many smaller pixels, and joins them by a view.
  constexpr uint32_t kMaxChannels = UINT16_MAX;
  if (to[kChannels] > kMaxChannels) return ReshapeToLongPixel(context, result, tensor);

  // When the store engine copies a single image, it can divide the image into any number of images.
  // But if there are several images, a copy can't change their number. To change it, ReshapeBatch
  // combines the copy with a view.
  const uint32_t oldImages = from[kBatch], newImages = to[kBatch];
  const bool canCopyImages = oldImages == 1 || oldImages == newImages;
  if (canCopyImages) return ReshapeByCopy(context, result, tensor);
  return ReshapeBatch(context, from, result, tensor);
}

void AddRearrangementLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  table.Add<ReshapeLayerOp>(LowerReshape);
  table.Add<SpaceToDepthLayerOp>(LowerSpaceToDepth);
  table.Add<DepthToSpaceLayerOp>(LowerDepthToSpace);
  table.Add<TransposeLayerOp>(LowerTranspose);
}

}  // namespace quiren::zuna::V3_0
