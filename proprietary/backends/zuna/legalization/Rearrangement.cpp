#include "proprietary/backends/zuna/legalization/Rearrangement.h"

#include <set>

#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::Constant;
using qir::Dimensions;
using qir::GetConstantValues;
using qir::GraphBuilder;
using qir::Shape;
using qir::Tensor;

namespace {

// Cuts an image into blocks of height * width pixels. Returns a tensor for each position in a
// block, row by row: the pixels that all blocks have at this position. `part` is the shape of these
// tensors.
std::vector<Tensor*> LoadBlockPositions(GraphBuilder& builder, const Shape& part, Tensor* image,
                                        uint32_t height, uint32_t width) {
  std::vector<Tensor*> positions;
  for (uint32_t y = 0; y < height; ++y) {
    for (uint32_t x = 0; x < width; ++x) {
      positions.push_back(Load(builder, part, image, {.h = y, .w = x}, MakeStrides(height, width)));
    }
  }
  return positions;
}

// Replaces a layer that cuts its operand along `axis` into several results, by a load for each
// result. If `keepsAxis` is false, the shapes of the results leave out this axis. For example, a
// tensor of 3 x 4 elements, cut along axis 0, then becomes three tensors of 4 elements.
void LoadResults(Rewriter& rewriter, const qir::Layer& layer, uint32_t axis, bool keepsAxis) {
  Tensor* input = layer.GetInput(0);
  const size_t rank = input->shape.GetRank();
  if (rank > 4) return rewriter.Fail(fmt::format("Unsupported rank: {}", rank));

  GraphBuilder builder = rewriter.Builder();
  uint32_t begin = 0;  // of the next result
  for (const qir::OpResult& result : layer.GetOutputs()) {
    Shape part = input->shape;
    part[axis] = keepsAxis ? result.shape[axis] : 1;
    Tensor* loaded = Load(builder, part, input, GetPositionOnAxis(axis, rank, begin));
    rewriter.expansion->results.push_back(Reshape(builder, loaded, result.shape));
    begin += part[axis];
  }
}

}  // namespace

Tensor* Concat(GraphBuilder& builder, llvm::ArrayRef<Tensor*> tensors, uint32_t axis) {
  if (tensors.size() == 1) return tensors[0];
  Shape result = tensors[0]->shape;
  result[axis] = 0;
  for (const Tensor* tensor : tensors) result[axis] += tensor->shape[axis];
  return Add<qir::ConcatLayer>(builder, result, tensors, axis);
}

NNTesseract GetPositionOnAxis(uint32_t axis, uint32_t rank, uint32_t index) {
  std::array<uint32_t, 4> position = {};
  position[GetAxisIn4D(axis, rank)] = index;
  return {position[0], position[1], position[2], position[3]};
}

// Returns the tensor repeated `count` times along the axis.
Tensor* TileAlongAxis(GraphBuilder& builder, Tensor* tensor, uint32_t axis, uint32_t count) {
  // Double the tensor again and again, and join those doubled tensors whose sizes add up to
  // `count`.
  std::vector<Tensor*> parts;
  for (; count != 0; count >>= 1) {
    if (count & 1) parts.push_back(tensor);
    if (count > 1) tensor = Concat(builder, {tensor, tensor}, axis);
  }
  return Concat(builder, parts, axis);
}

namespace {

// Returns how many of the positions begin, begin + step, ... lie before `extent`. `begin` itself
// must do so.
uint32_t CountPositions(uint32_t extent, uint32_t begin, uint32_t step) {
  return (extent - begin - 1) / step + 1;
}

// How a BatchToSpaceLayer interleaves small images to a large one, and crops it. The large image
// consists of blocks, which have a pixel from each small image.
struct Interleaving {
  uint32_t blockHeight, blockWidth;
  uint32_t top, left;  // how many rows and columns are cropped there
};
// Returns the size of the blocks, and how much is cropped at the top and on the left. The extents
// of the result tell how much is cropped on the other sides. Returns std::nullopt if the size of
// the blocks or the crops aren't constant, or a crop is negative.
std::optional<Interleaving> GetInterleaving(const qir::BatchToSpaceLayer& layer) {
  enum Operand : uint32_t { kInput, kBlock, kCrops };
  const auto block = GetConstantValues<int32_t>(layer.GetInput(kBlock));  // height, width
  // Top, bottom, left, right.
  const auto crops = GetConstantValues<int32_t>(layer.GetInput(kCrops));
  if (block.empty() || crops.empty()) return std::nullopt;
  if (llvm::any_of(crops, [](int32_t crop) { return crop < 0; })) return std::nullopt;
  return Interleaving{.blockHeight = uint32_t(block[0]),
                      .blockWidth = uint32_t(block[1]),
                      .top = uint32_t(crops[0]),
                      .left = uint32_t(crops[2])};
}

// Returns which pixel of the small images becomes `pixel` of the large images. Each large image is
// interleaved from several small ones. If there are 3 large images, for example, the first of them
// consists of the small images 0, 3, 6 and so on.
NNTesseract FindInSmallImages(const Interleaving& interleaving, const NNTesseract& pixel,
                              uint32_t largeImages) {
  const auto [blockHeight, blockWidth, top, left] = interleaving;
  const uint32_t row = top + pixel.h, column = left + pixel.w;  // before cropping
  const uint32_t smallImage = row % blockHeight * blockWidth + column % blockWidth;
  return {
      .n = smallImage * largeImages + pixel.n, .h = row / blockHeight, .w = column / blockWidth};
}

// A part of a batch of images, from `firstPixel` on: for example, every second row and column.
struct InterleavedPart {
  NNTesseract firstPixel;
  Shape shape;
};
// Cuts a batch of images into parts, each of which has every `rowStep`-th row and every
// `columnStep`-th column of up to `maxImages` images. With steps of 2, for example, the parts begin
// at the pixels (0, 0), (0, 1), (1, 0) and (1, 1).
std::vector<InterleavedPart> CutIntoInterleavedParts(const Shape& images, uint32_t rowStep,
                                                     uint32_t columnStep, uint32_t maxImages) {
  const uint32_t batch = images[Dimensions::N];
  const uint32_t height = images[Dimensions::H], width = images[Dimensions::W];
  std::vector<InterleavedPart> parts;
  for (uint32_t image = 0; image < batch; image += maxImages) {
    // A part begins at each of the first `rowStep` rows and `columnStep` columns, or at fewer if
    // the image is smaller.
    for (uint32_t row = 0; row < std::min(rowStep, height); ++row) {
      for (uint32_t column = 0; column < std::min(columnStep, width); ++column) {
        Shape shape = images;
        shape[Dimensions::N] = std::min(maxImages, batch - image);
        shape[Dimensions::H] = CountPositions(height, row, rowStep);
        shape[Dimensions::W] = CountPositions(width, column, columnStep);
        parts.push_back({{.n = image, .h = row, .w = column}, shape});
      }
    }
  }
  return parts;
}

}  // namespace

// Replaces a layer that interleaves small images to a large one, and crops it, by loads and a
// store. With blocks of 2 x 2 pixels, for example, each of four small images has every second row
// and column of the large one.
void RewriteBatchToSpace(Rewriter& rewriter, const qir::BatchToSpaceLayer& layer) {
  const std::optional<Interleaving> interleaving = GetInterleaving(layer);
  const Shape& result = layer.GetOutput()->shape;
  if (!interleaving || result.IsDynamic()) return;
  const uint32_t rowStep = interleaving->blockHeight, columnStep = interleaving->blockWidth;

  // The result is a batch of large images, each of which is interleaved from several small ones.
  // Cut the result into parts that have every `rowStep`-th row and every `columnStep`-th column. In
  // each large image, the pixels of a part all come from the same small image. A part has at most
  // `maxBatch` images, since a load can't copy more.
  const uint32_t maxBatch = GetMaxBatch(rewriter.target);
  const std::vector<InterleavedPart> parts =
      CutIntoInterleavedParts(result, rowStep, columnStep, maxBatch);

  // Load each part from the small images, which are the layer's input. Then interleave the parts in
  // the result.
  GraphBuilder builder = rewriter.Builder();
  std::vector<StoredPart> loadedParts;
  for (const auto& [firstPixel, shape] : parts) {
    const NNTesseract firstSourcePixel =
        FindInSmallImages(*interleaving, firstPixel, /*largeImages=*/result[Dimensions::N]);
    Tensor* loaded = Load(builder, shape, layer.GetInput(0), firstSourcePixel);
    loadedParts.push_back({loaded, firstPixel});
  }
  Store(builder, result, loadedParts, MakeStrides(rowStep, columnStep));
}

// Returns the image with rows and columns of zeros around it. `padding` says how many there are at
// the top, at the bottom, on the left and on the right.
static Tensor* PadImage(GraphBuilder& builder, Tensor* image, llvm::ArrayRef<int32_t> padding) {
  if (llvm::all_of(padding, [](int32_t amount) { return amount == 0; })) return image;
  Shape padded = image->shape;
  padded[Dimensions::H] += padding[0] + padding[1];
  padded[Dimensions::W] += padding[2] + padding[3];
  // A PadLayer has two numbers for each of the axes N, H, W and C.
  const int32_t paddings[] = {0, 0, padding[0], padding[1], padding[2], padding[3], 0, 0};
  Constant* constant =
      builder.context.CreateConstant<int32_t>({qir::DataType::Int32, {4, 2}}, paddings);
  return Add<qir::PadLayer>(builder, padded, {image, constant});
}

// Replaces a SpaceToBatchLayer by loads and a concatenation, and adds a PadLayer if the image needs
// padding. A SpaceToBatchLayer takes an image apart into a batch of smaller ones. With blocks of 2
// x 2 pixels, for example, there are four small images, each of which has every second row and
// column.
void RewriteSpaceToBatch(Rewriter& rewriter, const qir::SpaceToBatchLayer& layer) {
  enum Operand : uint32_t { kInput, kBlock, kPadding };
  const auto block = GetConstantValues<int32_t>(layer.GetInput(kBlock));  // height, width
  const auto padding = GetConstantValues<int32_t>(layer.GetInput(kPadding));
  const Shape& result = layer.GetOutput()->shape;
  if (block.empty() || padding.empty() || result.IsDynamic()) return;

  GraphBuilder builder = rewriter.Builder();
  Tensor* image = PadImage(builder, layer.GetInput(kInput), padding);
  Shape part = result;
  part[Dimensions::N] = image->shape[Dimensions::N];
  builder.Create<qir::ConcatLayer>(
      result, LoadBlockPositions(builder, part, image, block[0], block[1]), /*axis=*/0u);
}

// Replaces a SpaceToDepthLayer, which turns pixels into channels, by loads and a concatenation.
// With blocks of 2 x 2 pixels, for example, four pixels become one, which has the channels of all
// four. There is a load for each position in a block.
void RewriteSpaceToDepth(Rewriter& rewriter, const qir::SpaceToDepthLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t block = layer.blockSize;
  GraphBuilder builder = rewriter.Builder();
  Shape part = result;
  part[Dimensions::C] /= block * block;
  builder.Create<qir::ConcatLayer>(
      result, LoadBlockPositions(builder, part, layer.GetInput(0), block, block), /*axis=*/3u);
}

// Returns whether the accelerator's own command can compute the layer. For a result with a single
// channel, the command writes a layout that no other command can read. So it can't be used if
// another command reads such a result.
static bool HasUsableCommand(const Rewriter& rewriter, const qir::DepthToSpaceLayer& layer) {
  const Tensor* output = layer.GetOutput();
  const bool isReadByCommands = llvm::any_of(
      output->uses, [](const qir::InputLink& use) { return !use.user->Is<qir::OutputLayer>(); });
  const bool hasReadableLayout = output->shape.Back() != 1 || !isReadByCommands;
  return hasReadableLayout && rewriter.questions.supportsDepthToSpace(layer);
}

// Replaces a DepthToSpaceLayer, which turns channels into pixels, by loads and a store if it has no
// usable command. With blocks of 2 x 2 pixels, for example, each pixel becomes four, each with a
// quarter of its channels.
void RewriteDepthToSpace(Rewriter& rewriter, const qir::DepthToSpaceLayer& layer) {
  if (HasUsableCommand(rewriter, layer)) return;
  Tensor* image = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t block = layer.blockSize, channels = result[Dimensions::C];
  Shape part = image->shape;
  part[Dimensions::C] = channels;

  // Each position in a block of the result gets its part of the image's channels.
  GraphBuilder builder = rewriter.Builder();
  std::vector<StoredPart> parts;
  for (uint32_t y = 0; y < block; ++y) {
    for (uint32_t x = 0; x < block; ++x) {
      const uint32_t firstChannel = (y * block + x) * channels;
      parts.push_back({Load(builder, part, image, {.c = firstChannel}), {.h = y, .w = x}});
    }
  }
  Store(builder, result, parts, MakeStrides(block, block));
}

// Replaces a PackLayer, which stacks its operands along a new axis, by a concatenation. For that,
// each operand is reshaped, and gets a single element along the new axis.
void RewritePack(Rewriter& rewriter, const qir::PackLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  Dimensions part = result;
  part[layer.axis] = 1;
  GraphBuilder builder = rewriter.Builder();
  std::vector<Tensor*> parts;
  for (Tensor* input : layer.GetInputTensors()) parts.push_back(Reshape(builder, input, part));
  builder.Create<qir::ConcatLayer>(result, parts, layer.axis);
}

// Replaces a ReverseLayer, which reverses the order of rows or columns, by a load that reads them
// backwards. The accelerator can't reverse other axes.
void RewriteReverse(Rewriter& rewriter, const qir::ReverseLayer& layer) {
  constexpr uint32_t kAxes = 1;  // operand
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(kAxes));
  const Shape& result = layer.GetOutput()->shape;
  const int32_t rank = result.GetRank();
  if (axes.empty() || result.IsDynamic() || rank > 4) return;

  std::set<int32_t> axes4D;
  for (int32_t axis : axes) axes4D.insert(GetAxisIn4D(axis, rank));
  const bool reversesRows = axes4D.erase(Dimensions::H) != 0;
  const bool reversesColumns = axes4D.erase(Dimensions::W) != 0;
  if (!axes4D.empty()) return rewriter.Fail("it reverses more than rows and columns");

  // Along a reversed axis, begin with the last row or column, and go backwards.
  const Dimensions dims = NormalizeTo4D(result);
  const NNTesseract begin{.h = reversesRows ? dims[Dimensions::H] - 1 : 0,
                          .w = reversesColumns ? dims[Dimensions::W] - 1 : 0};
  const NNMultiplier strides = MakeStrides(reversesRows ? -1 : 1, reversesColumns ? -1 : 1);
  GraphBuilder builder = rewriter.Builder();
  Tensor* input = Reshape(builder, layer.GetInput(0), dims);
  Reshape(builder, Load(builder, WithDims(result, dims), input, begin, strides), result);
}

// Replaces a SliceLayer, which copies a part of a tensor, by a load.
void RewriteSlice(Rewriter& rewriter, const qir::SliceLayer& layer) {
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(1));
  if (begin.empty()) return;
  if (begin.size() > 4) return rewriter.Fail(fmt::format("Unsupported rank: {}", begin.size()));

  // Loads have four axes. The operand can have fewer, and the load begins at 0 along the others.
  uint32_t offset[4] = {};
  for (size_t axis = 0; axis < begin.size(); ++axis) {
    offset[GetAxisIn4D(axis, begin.size())] = begin[axis];
  }
  GraphBuilder builder = rewriter.Builder();
  Load(builder, layer.GetOutput()->shape, layer.GetInput(0),
       {offset[0], offset[1], offset[2], offset[3]});
}

void RewriteSplit(Rewriter& rewriter, const qir::SplitLayer& layer) {
  LoadResults(rewriter, layer, layer.axis, /*keepsAxis=*/true);
}
void RewriteUnpack(Rewriter& rewriter, const qir::UnpackLayer& layer) {
  LoadResults(rewriter, layer, layer.axis, /*keepsAxis=*/false);
}

// Replaces a TileLayer, which repeats a tensor along its axes, by concatenations. The result of the
// last layer that is added here replaces that of `layer`.
void RewriteTile(Rewriter& rewriter, const qir::TileLayer& layer) {
  enum Operand : uint32_t { kInput, kMultiples };
  // How often to repeat the input along each axis.
  const auto multiples = GetConstantValues<int32_t>(layer.GetInput(kMultiples));
  if (multiples.empty() || layer.GetOutput()->shape.IsDynamic()) return;

  Tensor* input = layer.GetInput(kInput);
  Tensor* repeated = input;
  GraphBuilder builder = rewriter.Builder();
  for (uint32_t axis = 0; axis < multiples.size(); ++axis) {
    repeated = TileAlongAxis(builder, repeated, axis, multiples[axis]);
  }

  // If nothing is repeated, no layer has been added yet. Add one that only copies the input, since
  // the accelerator has no command for a TileLayer.
  const bool repeatsNothing = repeated == input;
  if (repeatsNothing) builder.Create<qir::ReshapeLayer>(input->shape, input);
}

// Returns every `stride`-th channel of an image, `channels` in all. Loads can skip columns, but not
// channels. So this reshapes the image first: each pixel becomes a row, and each of its channels a
// column. The result stays in this form.
static Tensor* TakeEveryNthChannel(GraphBuilder& builder, Tensor* image, uint32_t channels,
                                   int32_t stride) {
  const Dimensions& dims = image->shape;
  const uint32_t batch = dims[Dimensions::N], pixels = dims[Dimensions::H] * dims[Dimensions::W];
  image = Reshape(builder, image, {batch, pixels, dims[Dimensions::C], 1});
  return Load(builder, WithDims(image->shape, {batch, pixels, channels, 1}), image, {},
              MakeStrides(1, stride));
}

// Returns the strides of a load that reads every strides[i]-th element along axis i, but always all
// channels. The names of NNMultiplier's fields are misleading: `width` is for rows, `height` for
// the batch, and `channel` for columns.
static NNMultiplier MakeLoadStrides(const std::array<int32_t, 4>& strides) {
  return {.width = strides[Dimensions::H],
          .height = strides[Dimensions::N],
          .channel = strides[Dimensions::W]};
}

namespace {

// Where a slice begins, and its strides, along each of four axes.
struct Slice {
  std::array<uint32_t, 4> begin = {};
  std::array<int32_t, 4> strides = {1, 1, 1, 1};
};
// Returns a slice with four axes. If `begin` and `strides` have only two elements, for example,
// these belong to the last two axes. Along the first two axes, the slice then begins at 0, with a
// stride of 1.
Slice MakeSlice(llvm::ArrayRef<int32_t> begin, llvm::ArrayRef<int32_t> strides) {
  Slice slice;
  llvm::copy(begin, slice.begin.end() - begin.size());
  llvm::copy(strides, slice.strides.end() - begin.size());
  return slice;
}

}  // namespace

// Returns a slice of `source` as a tensor with the type and the extents of `result`. A load can
// leave out rows and columns, but not channels. So if the slice leaves out channels, this function
// loads them as well, and removes them afterwards.
static Tensor* LoadSlice(GraphBuilder& builder, const Shape& result, Tensor* source,
                         const Slice& slice) {
  Shape part = NormalizeTypeTo4D(result);
  const uint32_t channels = part[Dimensions::C];
  const int32_t channelStride = slice.strides[Dimensions::C];
  const bool skipsChannels = channels > 1 && channelStride != 1;
  // To get 3 channels with a stride of 2, for example, load 5 channels.
  if (skipsChannels) part[Dimensions::C] = (channels - 1) * channelStride + 1;

  const auto [n, h, w, c] = slice.begin;
  Tensor* loaded = Load(builder, part, source, {n, h, w, c}, MakeLoadStrides(slice.strides));
  if (skipsChannels) loaded = TakeEveryNthChannel(builder, loaded, channels, channelStride);
  return Reshape(builder, loaded, result);
}

// Replaces a StridedSliceLayer, which copies a part of a tensor and can leave out elements, by
// loads.
void RewriteStridedSlice(Rewriter& rewriter, const qir::StridedSliceLayer& layer) {
  enum Operand : uint32_t { kInput, kBegin, kStrides };
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(kBegin));
  const auto strides = GetConstantValues<int32_t>(layer.GetInput(kStrides));
  const Shape& result = layer.GetOutput()->shape;
  if (begin.empty() || strides.empty() || result.IsDynamic()) return;
  if (begin.size() > 4) return rewriter.Fail(fmt::format("Unsupported rank: {}", begin.size()));

  const Slice slice = MakeSlice(begin, strides);
  GraphBuilder builder = rewriter.Builder();
  Tensor* source = layer.GetInput(kInput);
  source = Reshape(builder, source, NormalizeTo4D(source->shape));

  // Loads can read rows and columns backwards, but not channels.
  const bool isBackwards = slice.strides[Dimensions::C] < 1;
  const bool takesSeveralChannels = NormalizeTo4D(result)[Dimensions::C] > 1;
  if (takesSeveralChannels && isBackwards) return rewriter.Fail("it takes channels backwards");
  LoadSlice(builder, result, source, slice);
}

// A transpose that brings an axis of a tensor to the front, before the batch. The accelerator can
// only transpose the last three of four axes. So the tensor is first reshaped: it gets a new first
// axis with a single element, and two of its own axes are joined into one. After the transpose,
// another reshape removes the new axis, and splits the joined one.
struct TransposeToFront {
  Dimensions dimsBefore;         // the extents that the source gets before the transpose
  std::array<int32_t, 4> order;  // of the transpose: its axis i is axis order[i] of dimsBefore
  Dimensions dimsAfter;          // the extents that the result gets after the transpose
  std::array<int32_t, 4> axes;   // axis i of the moved tensor is axis axes[i] of the source
};
// Returns how to bring the height, the width or the channels of a tensor to the front. The comments
// show the axes before the transpose, after it, and after the last reshape. WC, for example, is an
// axis that joins W and C.
static TransposeToFront BringToFront(int32_t axis, const Dimensions& dims) {
  const uint32_t n = dims[0], h = dims[1], w = dims[2], c = dims[3];
  switch (axis) {
    case Dimensions::H:  // (1, N, H, WC) becomes (1, H, N, WC), then (H, N, W, C)
      return {{1, n, h, w * c}, {0, 2, 1, 3}, {h, n, w, c}, {1, 0, 2, 3}};
    case Dimensions::W:  // (1, NH, W, C) becomes (1, W, NH, C), then (W, N, H, C)
      return {{1, n * h, w, c}, {0, 2, 1, 3}, {w, n, h, c}, {2, 0, 1, 3}};
    default:  // (1, N, HW, C) becomes (1, C, N, HW), then (C, N, H, W)
      return {{1, n, h * w, c}, {0, 3, 1, 2}, {c, n, h, w}, {3, 0, 1, 2}};
  }
}

// Adds the transpose that `toFront` describes, and the reshapes around it. Returns the result.
static Tensor* AddTransposeToFront(GraphBuilder& builder, Tensor* source,
                                   const TransposeToFront& toFront) {
  Tensor* moved = Reshape(builder, source, toFront.dimsBefore);
  moved = Transpose(builder, moved, toFront.order);
  return Reshape(builder, moved, toFront.dimsAfter);
}

// Returns the order of the transpose that turns a tensor with the axes `from` into one with the
// axes `to`. For each axis of `to`, that is its position in `from`: {0, 2, 3, 1} from WNHC to WHCN.
static std::array<int32_t, 4> FindOrderBetween(const std::array<int32_t, 4>& from,
                                               llvm::ArrayRef<int32_t> to) {
  std::array<int32_t, 4> order;
  for (size_t i = 0; i < 4; ++i) order[i] = llvm::find(from, to[i]) - from.begin();
  return order;
}

// Replaces a transpose that moves the batch, since the accelerator can only transpose height, width
// and channels. The result of the last layer that is added here replaces that of `layer`.
void RewriteTranspose(Rewriter& rewriter, const qir::TransposeLayer& layer) {
  enum Operand : uint32_t { kInput, kOrder };
  // Axis i of the result is axis order[i] of the input: {2, 1, 3, 0} from NHWC to WHCN.
  const auto order = GetConstantValues<int32_t>(layer.GetInput(kOrder));
  Tensor* input = layer.GetInput(kInput);
  const bool movesBatch = order.size() >= 4 && order[0] != 0;
  if (!movesBatch || input->shape.IsDynamic()) return;
  if (order.size() > 4) return rewriter.Fail("Unexpected permutation in Transpose");

  // First move only one axis to the front: the one that is the first axis of the result. To turn
  // NHWC into WHCN, for example, move W. This gives WNHC.
  const TransposeToFront toFront = BringToFront(order[0], input->shape);
  GraphBuilder builder = rewriter.Builder();
  Tensor* moved = AddTransposeToFront(builder, input, toFront);

  // The first axis is now right. Bring the last three axes into the order of the result, unless
  // they have it already. For example, turn WNHC into WHCN.
  const std::array<int32_t, 4> remainingOrder = FindOrderBetween(toFront.axes, order);
  const bool isInOrder = llvm::is_sorted(remainingOrder);
  if (!isInOrder) Transpose(builder, moved, remainingOrder);
}

}  // namespace quiren::zuna
