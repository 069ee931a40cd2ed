#include "proprietary/backends/zuna/legalization/Rearrangement.h"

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

// Replaces a layer that cuts its operand into several results, one after the other along `axis`, by
// a load for each result. If `keepsAxis` is false, each result is a single element along that axis,
// and doesn't have the axis.
void LoadResults(Rewriter& rewriter, const qir::Layer& layer, uint32_t axis, bool keepsAxis) {
  Tensor* input = layer.GetInput(0);
  const size_t rank = input->shape.GetRank();
  if (rank > 4) return rewriter.Fail(fmt::format("Unsupported rank: {}", rank));

  GraphBuilder builder = rewriter.Builder();
  // Where the next result begins. Loads have four axes, the last of which are those of the operand.
  std::array<uint32_t, 4> offset = {};
  for (const qir::OpResult& result : layer.GetOutputs()) {
    Shape part = input->shape;
    part[axis] = keepsAxis ? result.shape[axis] : 1;
    Tensor* loaded = Load(builder, part, input, {offset[0], offset[1], offset[2], offset[3]});
    rewriter.expansion->results.push_back(Reshape(builder, loaded, result.shape));
    const size_t axis4D = 4 - rank + axis;
    offset[axis4D] += part[axis];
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

// Returns how many of the positions begin, begin + step, ... lie before `extent`.
uint32_t CountPositions(uint32_t extent, uint32_t begin, uint32_t step) {
  return (extent - begin - 1) / step + 1;
}

// Small images are interleaved to a large one: in each block of `height` x `width` pixels, the
// first pixel is from the first small image, and so on. Returns which small image has the pixel at
// `row` and `column` of the large one, and where. As the batch has several large images, there are
// `batch` small images for each position in a block.
NNTesseract FindInSmallImages(uint32_t row, uint32_t column, uint32_t height, uint32_t width,
                              uint32_t batch) {
  const uint32_t positionInBlock = row % height * width + column % width;
  return {.n = positionInBlock * batch, .h = row / height, .w = column / width};
}

}  // namespace

// Replaces a layer that interleaves small images to a large one, and crops it, by loads and a
// store. With blocks of 2 x 2 pixels, for example, each of four small images has every second row
// and column of the large one. The loads copy the small images without the cropped pixels, and the
// store interleaves them.
void RewriteBatchToSpace(Rewriter& rewriter, const qir::BatchToSpaceLayer& layer) {
  enum Operand : uint32_t { kInput, kBlock, kCrops };
  const auto block = GetConstantValues<int32_t>(layer.GetInput(kBlock));
  const auto crops =
      GetConstantValues<int32_t>(layer.GetInput(kCrops));  // top, bottom, left, right
  const Shape& result = layer.GetOutput()->shape;
  if (block.empty() || crops.empty() || result.IsDynamic()) return;
  if (llvm::any_of(crops, [](int32_t crop) { return crop < 0; })) return;
  const uint32_t height = block[0], width = block[1], top = crops[0], left = crops[2];

  // A load can only copy up to `maxBatch` images at once.
  const uint32_t maxBatch = GetMaxBatch(rewriter.target);
  GraphBuilder builder = rewriter.Builder();
  std::vector<StoredPart> parts;
  for (uint32_t n = 0; n < result[Dimensions::N]; n += maxBatch) {
    for (uint32_t y = 0; y < std::min(height, result[Dimensions::H]); ++y) {
      for (uint32_t x = 0; x < std::min(width, result[Dimensions::W]); ++x) {
        // Make the rows y, y + height, ... and the columns x, x + width, ... of the result.
        Shape part = result;
        part[Dimensions::N] = std::min(maxBatch, result[Dimensions::N] - n);
        part[Dimensions::H] = CountPositions(result[Dimensions::H], y, height);
        part[Dimensions::W] = CountPositions(result[Dimensions::W], x, width);
        // All of them are in the same small image. Before cropping, the first one was at top + y
        // and left + x.
        NNTesseract source =
            FindInSmallImages(top + y, left + x, height, width, result[Dimensions::N]);
        source.n += n;
        Tensor* loaded = Load(builder, part, layer.GetInput(kInput), source);
        parts.push_back({loaded, {.n = n, .h = y, .w = x}});
      }
    }
  }
  Store(builder, result, parts, MakeStrides(height, width));
}

// Replaces a layer that pads an image, and takes it apart into smaller ones, by loads and a
// concatenation to a batch. With blocks of 2 x 2 pixels, for example, there are four small images,
// each of which has every second row and column. A load copies these rows and columns.
void RewriteSpaceToBatch(Rewriter& rewriter, const qir::SpaceToBatchLayer& layer) {
  enum Operand : uint32_t { kInput, kBlock, kPadding };
  const auto block = GetConstantValues<int32_t>(layer.GetInput(kBlock));  // height, width
  // Top, bottom, left, right.
  const auto padding = GetConstantValues<int32_t>(layer.GetInput(kPadding));
  const Shape& result = layer.GetOutput()->shape;
  if (block.empty() || padding.empty() || result.IsDynamic()) return;

  GraphBuilder builder = rewriter.Builder();
  Tensor* image = layer.GetInput(kInput);
  if (llvm::any_of(padding, [](int32_t amount) { return amount != 0; })) {
    Shape padded = image->shape;
    padded[Dimensions::H] += padding[0] + padding[1];
    padded[Dimensions::W] += padding[2] + padding[3];
    // A PadLayer has two numbers for each of the axes N, H, W and C.
    const int32_t paddings[] = {0, 0, padding[0], padding[1], padding[2], padding[3], 0, 0};
    Constant* constant =
        builder.context.CreateConstant<int32_t>({qir::DataType::Int32, {4, 2}}, paddings);
    image = Add<qir::PadLayer>(builder, padded, {image, constant});
  }

  // Each position in a block gives a small image.
  Shape part = result;
  part[Dimensions::N] = image->shape[Dimensions::N];
  builder.Create<qir::ConcatLayer>(
      result, LoadBlockPositions(builder, part, image, block[0], block[1]), /*axis=*/0u);
}

// Replaces a layer that turns pixels into channels by loads and a concatenation. With blocks of 2 x
// 2 pixels, for example, four pixels become one, which has the channels of all four. There is a
// load for each position in a block.
void RewriteSpaceToDepth(Rewriter& rewriter, const qir::SpaceToDepthLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t block = layer.blockSize;
  GraphBuilder builder = rewriter.Builder();
  Shape part = result;
  part[Dimensions::C] /= block * block;
  builder.Create<qir::ConcatLayer>(
      result, LoadBlockPositions(builder, part, layer.GetInput(0), block, block), /*axis=*/3u);
}

// Replaces a layer that turns channels into pixels by loads, which copy a part of the channels, and
// a store, which interleaves them. With blocks of 2 x 2 pixels, for example, each pixel becomes
// four, which share its channels.
//
// The accelerator has a command for some of these layers, which stay as they are. But if the result
// has a single channel, the command writes a layout that no other command can read, so it is only
// used for results of the network.
void RewriteDepthToSpace(Rewriter& rewriter, const qir::DepthToSpaceLayer& layer) {
  const Tensor* output = layer.GetOutput();
  const Shape& result = output->shape;
  const bool isReadByCommands = llvm::any_of(
      output->uses, [](const qir::InputLink& use) { return !use.user->Is<qir::OutputLayer>(); });
  const bool hasReadableLayout = result.Back() != 1 || !isReadByCommands;
  if (hasReadableLayout && rewriter.questions.supportsDepthToSpace(layer)) return;

  // Each position in a block gets its part of the channels.
  Tensor* image = layer.GetInput(0);
  const uint32_t block = layer.blockSize;
  GraphBuilder builder = rewriter.Builder();
  Shape part = image->shape;
  part[Dimensions::C] = result[Dimensions::C];
  std::vector<StoredPart> parts;
  for (uint32_t y = 0; y < block; ++y) {
    for (uint32_t x = 0; x < block; ++x) {
      const NNTesseract offset{.c = (y * block + x) * result[Dimensions::C]};
      parts.push_back({Load(builder, part, image, offset), {.h = y, .w = x}});
    }
  }
  Store(builder, result, parts, MakeStrides(block, block));
}

// Replaces a layer that stacks its operands along a new axis by a concatenation. For that, each
// operand is reshaped, and gets a single element along the new axis.
void RewritePack(Rewriter& rewriter, const qir::PackLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  Dimensions part = result;
  part[layer.axis] = 1;
  GraphBuilder builder = rewriter.Builder();
  std::vector<Tensor*> parts;
  for (Tensor* input : layer.GetInputTensors()) parts.push_back(Reshape(builder, input, part));
  builder.Create<qir::ConcatLayer>(result, parts, layer.axis);
}

// Replaces a layer that reverses the order of rows or columns by a load, which can read them
// backwards. The accelerator can't reverse other axes.
void RewriteReverse(Rewriter& rewriter, const qir::ReverseLayer& layer) {
  constexpr uint32_t kAxes = 1;  // operand
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(kAxes));
  Tensor* input = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const int32_t rank = result.GetRank();
  if (axes.empty() || result.IsDynamic() || rank > 4) return;

  // The load begins with the last row or column. An NNMultiplier has other names than what it
  // counts: `width` counts rows, and `channel` columns.
  const Dimensions dims = NormalizeTo4D(result);
  NNTesseract begin;
  NNMultiplier strides;
  for (int32_t axis : axes) {
    // Loads count axes as if the tensor had four: missing ones are added in front.
    const int32_t axis4D = axis < 0 ? axis + 4 : axis + 4 - rank;
    switch (axis4D) {
      case Dimensions::H:
        begin.h = dims[Dimensions::H] - 1;
        strides.width = -1;
        break;
      case Dimensions::W:
        begin.w = dims[Dimensions::W] - 1;
        strides.channel = -1;
        break;
      default:
        return rewriter.Fail("it reverses more than rows and columns");
    }
  }
  GraphBuilder builder = rewriter.Builder();
  input = Reshape(builder, input, dims);
  Reshape(builder, Load(builder, WithDims(result, dims), input, begin, strides), result);
}

// Replaces a layer that copies a part of a tensor by a load.
void RewriteSlice(Rewriter& rewriter, const qir::SliceLayer& layer) {
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(1));
  if (begin.empty()) return;
  if (begin.size() > 4) return rewriter.Fail(fmt::format("Unsupported rank: {}", begin.size()));

  // Loads have four axes, the last of which are those of the operand.
  uint32_t offset[4] = {};
  llvm::copy(begin, std::end(offset) - begin.size());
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

// Replaces a layer that repeats a tensor along its axes by concatenations.
void RewriteTile(Rewriter& rewriter, const qir::TileLayer& layer) {
  constexpr uint32_t kMultiples = 1;  // operand: how often the tensor is repeated along each axis
  const auto multiples = GetConstantValues<int32_t>(layer.GetInput(kMultiples));
  if (multiples.empty() || layer.GetOutput()->shape.IsDynamic()) return;
  GraphBuilder builder = rewriter.Builder();
  Tensor* tensor = layer.GetInput(0);
  for (uint32_t axis = 0; axis < multiples.size(); ++axis) {
    tensor = TileAlongAxis(builder, tensor, axis, multiples[axis]);
  }

  // A layer that repeats nothing becomes a copy. If it stayed as it is, there would be no command
  // for it.
  if (tensor == layer.GetInput(0)) builder.Create<qir::ReshapeLayer>(tensor->shape, tensor);
}

// Returns every `stride`-th channel of an image, `channels` in all. Loads can't skip channels, but
// columns. So this makes the channels columns first, of an image with a single channel. Its rows
// are the pixels.
static Tensor* TakeEveryNthChannel(GraphBuilder& builder, Tensor* image, uint32_t channels,
                                   int32_t stride) {
  const Dimensions& dims = image->shape;
  const uint32_t batch = dims[Dimensions::N], pixels = dims[Dimensions::H] * dims[Dimensions::W];
  image = Reshape(builder, image, {batch, pixels, dims[Dimensions::C], 1});
  return Load(builder, WithDims(image->shape, {batch, pixels, channels, 1}), image, {},
              MakeStrides(1, stride));
}

// Replaces a layer that copies a part of a tensor, with strides, by loads. Loads can skip rows and
// columns, but not channels.
void RewriteStridedSlice(Rewriter& rewriter, const qir::StridedSliceLayer& layer) {
  enum Operand : uint32_t { kInput, kBegin, kStrides };
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(kBegin));
  const auto strides = GetConstantValues<int32_t>(layer.GetInput(kStrides));
  const Shape& result = layer.GetOutput()->shape;
  const size_t rank = begin.size();
  if (begin.empty() || strides.empty() || result.IsDynamic()) return;
  if (rank > 4) return rewriter.Fail(fmt::format("Unsupported rank: {}", rank));

  // Begin and stride along each of four axes, the last of which are those of the operand.
  uint32_t begin4D[4] = {};
  int32_t strides4D[4] = {1, 1, 1, 1};
  llvm::copy(begin, std::end(begin4D) - rank);
  llvm::copy(strides, std::end(strides4D) - rank);

  // Load the rows and columns, with all channels from the first to the last one that is needed.
  GraphBuilder builder = rewriter.Builder();
  Tensor* source = layer.GetInput(kInput);
  source = Reshape(builder, source, NormalizeTo4D(source->shape));
  Shape part = NormalizeTypeTo4D(result);
  const uint32_t channels = part[Dimensions::C];
  const int32_t channelStride = strides4D[Dimensions::C];
  const bool skipsChannels = channels > 1 && channelStride != 1;
  if (skipsChannels) {
    if (channelStride < 1) return rewriter.Fail("it takes channels backwards");
    part[Dimensions::C] = (channels - 1) * channelStride + 1;
  }

  // An NNMultiplier has the strides of rows, batch and columns, in this order.
  source = Load(builder, part, source, {begin4D[0], begin4D[1], begin4D[2], begin4D[3]},
                {strides4D[Dimensions::H], strides4D[Dimensions::N], strides4D[Dimensions::W]});

  if (skipsChannels) source = TakeEveryNthChannel(builder, source, channels, channelStride);
  Reshape(builder, source, result);
}

// Replaces a transpose that moves the batch by up to two that don't, since the accelerator can only
// transpose height, width and channels. Before the first one, a reshape makes the batch a part of
// the height, and joins other axes. The first transpose brings the axis to the front with which the
// result begins. If the other axes aren't in order then, the second one sorts them.
void RewriteTranspose(Rewriter& rewriter, const qir::TransposeLayer& layer) {
  constexpr uint32_t kOrder = 1;  // operand: which axis of the source each axis of the result is
  const auto order = GetConstantValues<int32_t>(layer.GetInput(kOrder));
  Tensor* source = layer.GetInput(0);
  if (order.size() < 4 || order[0] == 0 || source->shape.IsDynamic()) return;
  if (order.size() > 4) return rewriter.Fail("Unexpected permutation in Transpose");

  const Dimensions& dims = source->shape;
  const uint32_t n = dims[0], h = dims[1], w = dims[2], c = dims[3];
  // How the first transpose brings the height, the width or the channels of the source to the
  // front.
  const struct {
    Dimensions before;               // the extents of the reshaped source
    std::array<int32_t, 4> order;    // of its axes in the result
    Dimensions after;                // the extents of the result, with all axes apart again
    std::array<int32_t, 4> sources;  // which axis of the source each axis of `after` is
  } firstTransposes[] = {{{1, n, h, w * c}, {0, 2, 1, 3}, {h, n, w, c}, {1, 0, 2, 3}},
                         {{1, n * h, w, c}, {0, 2, 1, 3}, {w, n, h, c}, {2, 0, 1, 3}},
                         {{1, n, h * w, c}, {0, 3, 1, 2}, {c, n, h, w}, {3, 0, 1, 2}}};
  const auto& first = firstTransposes[order[0] - 1];
  GraphBuilder builder = rewriter.Builder();
  Tensor* moved = Transpose(builder, Reshape(builder, source, first.before), first.order);
  moved = Reshape(builder, moved, first.after);

  // Find where each axis of the wanted result lies after the first transpose.
  std::array<int32_t, 4> secondOrder;
  for (size_t i = 0; i < 4; ++i) {
    secondOrder[i] = llvm::find(first.sources, order[i]) - first.sources.begin();
  }
  if (!llvm::is_sorted(secondOrder)) Transpose(builder, moved, secondOrder);
}

}  // namespace quiren::zuna
