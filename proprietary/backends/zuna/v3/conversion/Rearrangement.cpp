#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Converts layers that only move elements: reshapes, transposes, and depth to space and back. If
// the elements already lie in memory as the result needs them, the layer becomes a view. Otherwise
// a flow loads the tensor, and the store engine writes it in another order.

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

// Creates a flow that copies the tensor and gives it the shape `result`. For a store view, which
// tells how to rearrange the elements, `result` can be the shape of only a part of them, which is
// called a group. The store engine then writes the tensor group by group, each as the view says.
Value StoreReshaped(LoweringContext& context, ShapeType result, Value tensor) {
  context.StartLayerBlock();
  auto store = context.Create<SteReshapeOp>(
      result, context.Load(tensor), mlir::cast<ShapeType>(tensor.getType()).NormalizeTo4D());
  context.EndLayerBlock();
  return store;
}

// Returns whether the elements of both shapes lie in memory in the same way, so that a reshape
// needn't move them. In memory, there can be gaps behind pixels and rows, and the channel mode of
// the buffer decides how large they are. It isn't known yet, so the result must be right for any
// mode.
bool HasSameLayout(const Shape& from, const Shape& to) {
  if (from.dims() == to.dims()) return true;

  // There are no gaps in memory if the pixels of both shapes fill whole lines of 16 bytes.
  const uint32_t lineElements = kLineBytes / GetDataTypeSize(to.type), channels = to[kChannels];
  if (from[kChannels] % lineElements == 0 && channels % lineElements == 0) return true;
  // Otherwise there are gaps behind the pixels, which must be equally large.
  if (from[kChannels] != channels) return false;

  // With up to four channels, several pixels can share a line: each takes the room of four
  // channels, or of one if it has only one. Then there may be a gap behind each row, unless rows
  // take whole lines.
  if (channels > 4) return true;
  const uint32_t pixelElements = channels == 1 ? 1 : 4;
  const auto rowsFillLines = [&](const Shape& shape) {
    return pixelElements * shape[kColumns] % lineElements == 0;
  };
  return rowsFillLines(from) && rowsFillLines(to);
}

LogicalResult LowerReshape(LoweringContext& context) {
  const Value result = Reshape(context, context.GetResultType(), context.operands[0]);
  return result ? context.Replace(result) : mlir::failure();
}

// Converts space to depth, which makes one pixel of each block of pixels. Each image of a batch
// gets its own flow: a chain of operations that load it, and store it in another order.
LogicalResult LowerSpaceToDepth(mlir::qir::SpaceToDepthLayerOp layer, LoweringContext& context) {
  // The store engine writes the pixels group by group, and a view tells how to arrange each group.
  // Here, a group is a row of blocks, which becomes one row of the result.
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

// Depth to space makes a block of pixels of each pixel. One store can write a whole image like that
// if there are no gaps in memory between the pixels of a row. The channel mode of a buffer decides
// how large the gaps are. Returns a mode with which the result's buffer has none, or std::nullopt
// if there is no such mode.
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

// Creates one flow that does depth to space for a whole image. The store engine takes the pixels in
// groups (see StoreReshaped). Here, a group is a row of the input, which becomes `block` rows of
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

// Converts depth to space, which makes a block of pixels of each pixel, into operations that store
// one row of the input after another. The store engine writes the pixels group by group, and a view
// tells how to arrange each group. Here, a group is a single pixel, which becomes a block of the
// result. `block` is the height and the width of the block.
Value StoreBlocks(LoweringContext& context, ShapeType type, Value image, uint32_t block) {
  const Shape &from = GetValueShape(image), &result = type.getShape();
  const ShapeType row = ReplaceExtents(context, from, {1, 1, from[kColumns], from[kChannels]});
  const ShapeType group = ReplaceExtents(context, result, {1, block, block, result[kChannels]});
  const ShapeType blockRow =
      ReplaceExtents(context, result, {1, block, result[kColumns], result[kChannels]});

  // Each row of the input becomes a row of blocks. Put these below each other.
  llvm::SmallVector<Value, 16> parts;
  for (uint32_t h = 0; h < from[kRows]; ++h) {
    const Value pixels = LoadView(context, row, image, {0, h, 0, 0});
    parts.push_back(context.Create<D2sMultipleReshapeStoreViewOp>(
        blockRow, StoreReshaped(context, group, pixels), context.GetUI32Attr(block)));
  }
  return Concatenate(context, type, parts, qir::Dimensions::H);
}

// Converts depth to space, which makes a block of pixels of each pixel. Prefers one flow for each
// image. If this isn't possible, creates one for each row.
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

// Converts a transpose to views and an operation of the transposer engine. A view can exchange rows
// and columns without moving any data. The engine exchanges columns and channels.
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

  // Any supported permutation consists of up to three exchanges of neighbouring axes (see
  // zuna/Transpose.h).
  const auto exchanges = GetPermutationCode(permutation);
  if (!exchanges) return mlir::failure();

  // Apply the exchanges one after the other. Only that of columns and channels needs a flow, a
  // chain of operations that load the tensor, transpose it and store it.
  Value tensor = context.operands[kTensor];
  if (*exchanges & kSwapsRowsFirst) tensor = SwapRowsAndColumns(context, tensor);
  if (*exchanges & kSwapsChannels) {
    const ShapeType swapped = SwapWithNextAxis(context, tensor, kColumns);
    context.StartLayerBlock();
    tensor = context.Store(swapped, context.Create<TnpsOp>(context.Load(tensor)));
  }
  if (*exchanges & kSwapsRowsLast) tensor = SwapRowsAndColumns(context, tensor);
  return context.Replace(tensor);
}

}  // namespace

// Copies a batch of images into one with another number of images, which has the type `result`. The
// store engine can only reshape one image, or turn a batch into a batch of the same size. So a view
// changes to which image the rows belong, either before or after the copy. Views move no data.
// Returns nullptr if the rows can't be divided like that.
static Value ReshapeBatch(LoweringContext& context, const Shape& from, ShapeType result,
                          Value tensor) {
  const Shape& to = result.getShape();
  const uint32_t inputRows = from[kBatch] * from[kRows], resultRows = to[kBatch] * to[kRows];
  const auto canSplit = [](uint32_t rows, uint32_t images) {
    return rows % images == 0 && rows / images <= UINT16_MAX;  // 16 bits for the rows of an image
  };
  // Returns the type that the tensor has if its `rows` rows are divided among `images` images.
  const auto splitRows = [&](const Shape& shape, uint32_t rows, uint32_t images) {
    return ReplaceExtents(context, shape,
                          {images, rows / images, shape[kColumns], shape[kChannels]});
  };
  const auto view = [&](ShapeType type, Value value) -> Value {
    return context.Create<ReshapeLoadViewOp>(type, value);
  };

  // First try to give the input as many images as the result has.
  if (canSplit(inputRows, to[kBatch])) {
    return StoreReshaped(context, result, view(splitRows(from, inputRows, to[kBatch]), tensor));
  }
  // Then try to store as many images as the input has, and to divide them like the result.
  if (canSplit(resultRows, from[kBatch])) {
    return view(result, StoreReshaped(context, splitRows(to, resultRows, from[kBatch]), tensor));
  }
  // As a last resort, make the input a single image.
  if (!canSplit(inputRows, 1)) return nullptr;
  return StoreReshaped(context, result, view(splitRows(from, inputRows, 1), tensor));
}

// Gives a tensor other extents, while its elements keep their order. If the elements also stay
// where they are in memory, a view of the tensor is enough. Otherwise, the store engine has to copy
// the tensor. Returns nullptr if the engine can't do that.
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
  const bool canStoreAtOnce = from[kBatch] == 1 || from[kBatch] == to[kBatch];
  return canStoreAtOnce ? StoreReshaped(context, result, tensor)
                        : ReshapeBatch(context, from, result, tensor);
}

void AddRearrangementLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  table.Add<ReshapeLayerOp>(LowerReshape);
  table.Add<SpaceToDepthLayerOp>(LowerSpaceToDepth);
  table.Add<DepthToSpaceLayerOp>(LowerDepthToSpace);
  table.Add<TransposeLayerOp>(LowerTranspose);
}

}  // namespace quiren::zuna::V3_0
