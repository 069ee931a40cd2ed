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
      positions.push_back(Load(builder, part, image, {.h = y, .w = x}, Steps(height, width)));
    }
  }
  return positions;
}

// Cuts the operand into the layer's results, one after the other along `axis`. If `keepsAxis` is
// false, each result is a single element along that axis, and doesn't have the axis.
void LoadResults(Rewriter& rewriter, const qir::Layer& layer, uint32_t axis, bool keepsAxis) {
  Tensor* input = layer.GetInput(0);
  const size_t rank = input->shape.GetRank();
  if (rank > 4) return rewriter.Fail(fmt::format("Unsupported rank: {}", rank));
  GraphBuilder builder = rewriter.Builder();
  std::array<uint32_t, 4> offset = {};  // of four axes, the last of which are those of the operand
  for (const qir::OpResult& result : layer.GetOutputs()) {
    Shape part = input->shape;
    part[axis] = keepsAxis ? result.shape[axis] : 1;
    Tensor* loaded = Load(builder, part, input, {offset[0], offset[1], offset[2], offset[3]});
    rewriter.expansion->results.push_back(Reshape(builder, loaded, result.shape));
    offset[4 - rank + axis] += part[axis];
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

Tensor* TileAlongAxis(GraphBuilder& builder, Tensor* tensor, uint32_t axis, uint32_t count) {
  // Double the tensor again and again, and join the powers of two of which `count` consists.
  std::vector<Tensor*> parts;
  for (; count != 0; count >>= 1) {
    if (count & 1) parts.push_back(tensor);
    if (count > 1) tensor = Concat(builder, {tensor, tensor}, axis);
  }
  return Concat(builder, parts, axis);
}

// Each image of the operand's batch holds the pixels that all blocks of a result image have at one
// position. Loads each of them without the cropped pixels, and interleaves them by a store.
void RewriteBatchToSpace(Rewriter& rewriter, const qir::BatchToSpaceLayer& layer) {
  const auto block = GetConstantValues<int32_t>(layer.GetInput(1));
  const auto crops = GetConstantValues<int32_t>(layer.GetInput(2));
  const Shape& result = layer.GetOutput()->shape;
  if (block.empty() || crops.empty() || result.IsDynamic()) return;
  if (llvm::any_of(crops, [](int32_t crop) { return crop < 0; })) return;
  const uint32_t height = block[0], width = block[1], top = crops[0], left = crops[2];

  const uint32_t maxBatch = GetMaxBatch(rewriter.target);
  GraphBuilder builder = rewriter.Builder();
  std::vector<StoredPart> parts;
  for (uint32_t n = 0; n < result[Dimensions::N]; n += maxBatch) {
    for (uint32_t y = 0; y < std::min(height, result[Dimensions::H]); ++y) {
      for (uint32_t x = 0; x < std::min(width, result[Dimensions::W]); ++x) {
        Shape part = result;
        part[Dimensions::N] = std::min(maxBatch, result[Dimensions::N] - n);
        part[Dimensions::H] = (result[Dimensions::H] - y - 1) / height + 1;
        part[Dimensions::W] = (result[Dimensions::W] - x - 1) / width + 1;
        const uint32_t positionInBlock = (top + y) % height * width + (left + x) % width;
        const NNTesseract offset{positionInBlock * result[Dimensions::N] + n, (top + y) / height,
                                 (left + x) / width, 0};
        parts.push_back({Load(builder, part, layer.GetInput(0), offset), {n, y, x, 0}});
      }
    }
  }
  Store(builder, result, parts, Steps(height, width));
}

void RewriteSpaceToBatch(Rewriter& rewriter, const qir::SpaceToBatchLayer& layer) {
  const auto block = GetConstantValues<int32_t>(layer.GetInput(1));
  const auto padding = GetConstantValues<int32_t>(layer.GetInput(2));  // top, bottom, left, right
  const Shape& result = layer.GetOutput()->shape;
  if (block.empty() || padding.empty() || result.IsDynamic()) return;

  GraphBuilder builder = rewriter.Builder();
  Tensor* image = layer.GetInput(0);
  if (llvm::any_of(padding, [](int32_t amount) { return amount != 0; })) {
    Shape padded = image->shape;
    padded[Dimensions::H] += padding[0] + padding[1];
    padded[Dimensions::W] += padding[2] + padding[3];
    const int32_t paddings[] = {0, 0, padding[0], padding[1], padding[2], padding[3], 0, 0};
    Constant* constant =
        builder.context.CreateConstant<int32_t>({qir::DataType::Int32, {4, 2}}, paddings);
    image = Add<qir::PadLayer>(builder, padded, {image, constant});
  }
  Shape part = result;
  part[Dimensions::N] = image->shape[Dimensions::N];
  builder.Create<qir::ConcatLayer>(
      result, LoadBlockPositions(builder, part, image, block[0], block[1]), /*axis=*/0u);
}

void RewriteSpaceToDepth(Rewriter& rewriter, const qir::SpaceToDepthLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t block = layer.blockSize;
  GraphBuilder builder = rewriter.Builder();
  Shape part = result;
  part[Dimensions::C] /= block * block;
  builder.Create<qir::ConcatLayer>(
      result, LoadBlockPositions(builder, part, layer.GetInput(0), block, block), /*axis=*/3u);
}

// The accelerator has a command for some of these layers. But if the result has a single channel,
// the command writes a layout that no other command can read, so it is only used for results of the
// network.
void RewriteDepthToSpace(Rewriter& rewriter, const qir::DepthToSpaceLayer& layer) {
  const Tensor* output = layer.GetOutput();
  const Shape& result = output->shape;
  const bool isReadByCommands = llvm::any_of(
      output->uses, [](const qir::InputLink& use) { return !use.user->Is<qir::OutputLayer>(); });
  if (!(isReadByCommands && result.Back() == 1) && rewriter.questions.supportsDepthToSpace(layer)) {
    return;
  }

  Tensor* image = layer.GetInput(0);
  const uint32_t block = layer.blockSize;
  GraphBuilder builder = rewriter.Builder();
  Shape part = image->shape;
  part[Dimensions::C] = result[Dimensions::C];
  std::vector<StoredPart> parts;
  for (uint32_t y = 0; y < block; ++y) {
    for (uint32_t x = 0; x < block; ++x) {
      const NNTesseract offset{.c = (y * block + x) * result[Dimensions::C]};
      parts.push_back({Load(builder, part, image, offset), {0, y, x, 0}});
    }
  }
  Store(builder, result, parts, Steps(block, block));
}

void RewritePack(Rewriter& rewriter, const qir::PackLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  Dimensions part = result;
  part[layer.axis] = 1;
  GraphBuilder builder = rewriter.Builder();
  std::vector<Tensor*> parts;
  for (Tensor* input : layer.GetInputTensors()) parts.push_back(Reshape(builder, input, part));
  builder.Create<qir::ConcatLayer>(result, parts, layer.axis);
}

void RewriteReverse(Rewriter& rewriter, const qir::ReverseLayer& layer) {
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(1));
  Tensor* input = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const int32_t rank = result.GetRank();
  if (axes.empty() || result.IsDynamic() || rank > 4) return;

  // A load can begin with the last row or column, and go backwards. `steps` has the fields that
  // Steps explains: `width` counts rows, and `channel` columns.
  const Dimensions dims = NormalizeTo4D(result);
  NNTesseract begin;
  NNMultiplier steps;
  for (int32_t axis : axes) {
    switch (axis < 0 ? axis + 4 : axis + 4 - rank) {
      case Dimensions::H:
        begin.h = dims[Dimensions::H] - 1;
        steps.width = -1;
        break;
      case Dimensions::W:
        begin.w = dims[Dimensions::W] - 1;
        steps.channel = -1;
        break;
      default:
        return rewriter.Fail("it reverses more than rows and columns");
    }
  }
  GraphBuilder builder = rewriter.Builder();
  input = Reshape(builder, input, dims);
  Reshape(builder, Load(builder, WithDims(result, dims), input, begin, steps), result);
}

void RewriteSlice(Rewriter& rewriter, const qir::SliceLayer& layer) {
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(1));
  if (begin.empty()) return;
  if (begin.size() > 4) return rewriter.Fail(fmt::format("Unsupported rank: {}", begin.size()));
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

void RewriteTile(Rewriter& rewriter, const qir::TileLayer& layer) {
  const auto multiples = GetConstantValues<int32_t>(layer.GetInput(1));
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

void RewriteStridedSlice(Rewriter& rewriter, const qir::StridedSliceLayer& layer) {
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(1));
  const auto strides = GetConstantValues<int32_t>(layer.GetInput(2));
  const Shape& result = layer.GetOutput()->shape;
  const size_t rank = begin.size();
  if (begin.empty() || strides.empty() || result.IsDynamic()) return;
  if (rank > 4) return rewriter.Fail(fmt::format("Unsupported rank: {}", rank));

  // Begin and stride along each of four axes, the last of which are those of the operand.
  uint32_t offset[4] = {};
  int32_t steps[4] = {1, 1, 1, 1};
  llvm::copy(begin, std::end(offset) - rank);
  llvm::copy(strides, std::end(steps) - rank);

  GraphBuilder builder = rewriter.Builder();
  Tensor* source = layer.GetInput(0);
  source = Reshape(builder, source, NormalizeTo4D(source->shape));
  Shape part = NormalizeTypeTo4D(result);
  const uint32_t channels = part[Dimensions::C];
  const int32_t channelStep = steps[Dimensions::C];
  const bool skipsChannels = channels > 1 && channelStep != 1;
  if (skipsChannels) {
    if (channelStep < 1) return rewriter.Fail("it takes channels backwards");
    part[Dimensions::C] = (channels - 1) * channelStep + 1;
  }
  source = Load(builder, part, source, {offset[0], offset[1], offset[2], offset[3]},
                {steps[Dimensions::H], steps[Dimensions::N], steps[Dimensions::W]});

  // A load can't skip channels. So a first one has loaded them all, and now they are reshaped to
  // columns, which a second load can skip.
  if (skipsChannels) {
    const uint32_t batch = part[Dimensions::N], pixels = part[Dimensions::H] * part[Dimensions::W];
    source = Reshape(builder, source, {batch, pixels, part[Dimensions::C], 1});
    source = Load(builder, WithDims(source->shape, {batch, pixels, channels, 1}), source, {},
                  {1, 1, channelStep});
  }
  Reshape(builder, source, result);
}

// The accelerator can transpose height, width and channels, but not the batch. For a transpose that
// moves the batch, the tensor is reshaped so that its batch becomes the height, and other axes are
// joined. It can then be transposed. That brings the axis that the result has first to the front. A
// second transpose brings the other axes into their order, if they aren't yet.
void RewriteTranspose(Rewriter& rewriter, const qir::TransposeLayer& layer) {
  const auto order = GetConstantValues<int32_t>(layer.GetInput(1));
  Tensor* source = layer.GetInput(0);
  if (order.size() < 4 || order[0] == 0 || source->shape.IsDynamic()) return;
  if (order.size() > 4) return rewriter.Fail("Unexpected permutation in Transpose");

  const Dimensions& dims = source->shape;
  const uint32_t n = dims[0], h = dims[1], w = dims[2], c = dims[3];
  const struct {
    Dimensions before;             // the extents for the first transpose
    std::array<int32_t, 4> order;  // the first transpose
    Dimensions after;              // the extents of its result, with all axes apart again
    std::array<int32_t, 4> moved;  // which axis of the source each axis of `after` is
  } steps[] = {{{1, n, h, w * c}, {0, 2, 1, 3}, {h, n, w, c}, {1, 0, 2, 3}},
               {{1, n * h, w, c}, {0, 2, 1, 3}, {w, n, h, c}, {2, 0, 1, 3}},
               {{1, n, h * w, c}, {0, 3, 1, 2}, {c, n, h, w}, {3, 0, 1, 2}}};
  const auto& step = steps[order[0] - 1];  // order[0] is the axis that comes first
  GraphBuilder builder = rewriter.Builder();
  Tensor* moved = Transpose(builder, Reshape(builder, source, step.before), step.order);
  moved = Reshape(builder, moved, step.after);

  std::array<int32_t, 4> restOrder;
  for (size_t i = 0; i < 4; ++i) {
    restOrder[i] = llvm::find(step.moved, order[i]) - step.moved.begin();
  }
  if (!llvm::is_sorted(restOrder)) Transpose(builder, moved, restOrder);
}

}  // namespace quiren::zuna
