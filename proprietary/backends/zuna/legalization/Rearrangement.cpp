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

// Every `block`-th pixel from (y, x) on, for each pixel of a block, row by row.
std::vector<Tensor*> LoadPhases(GraphBuilder& builder, const Shape& part, Tensor* image,
                                uint32_t height, uint32_t width) {
  std::vector<Tensor*> phases;
  for (uint32_t y = 0; y < height; ++y) {
    for (uint32_t x = 0; x < width; ++x) {
      phases.push_back(Load(builder, part, image, {.h = y, .w = x}, Steps(height, width)));
    }
  }
  return phases;
}

// One tensor for each result, from there on along the axis. A single element can lose its axis.
void LoadResults(Rewriter& rewriter, const qir::Layer& layer, uint32_t axis, bool keepsAxis) {
  Tensor* input = layer.GetInput(0);
  const size_t rank = input->shape.GetRank();
  if (rank > 4) return rewriter.Fail(fmt::format("Unsupported rank: {}", rank));
  GraphBuilder builder = rewriter.Builder();
  std::array<uint32_t, 4> offset = {};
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
  std::vector<Tensor*> parts;
  for (; count != 0; count >>= 1) {
    if (count & 1) parts.push_back(tensor);
    if (count > 1) tensor = Concat(builder, {tensor, tensor}, axis);
  }
  return Concat(builder, parts, axis);
}

void RewriteBatchToSpace(Rewriter& rewriter, const qir::BatchToSpaceLayer& layer) {
  const auto block = GetConstantValues<int32_t>(layer.GetInput(1));
  const auto crops = GetConstantValues<int32_t>(layer.GetInput(2));
  const Shape& result = layer.GetOutput()->shape;
  if (block.empty() || crops.empty() || result.IsDynamic()) return;
  if (llvm::any_of(crops, [](int32_t crop) { return crop < 0; })) return;
  const uint32_t height = block[0], width = block[1], top = crops[0], left = crops[2];

  const uint32_t mostPictures = GetMaxBatch(rewriter.target);
  GraphBuilder builder = rewriter.Builder();
  std::vector<StoredPart> parts;
  for (uint32_t n = 0; n < result[0]; n += mostPictures) {
    for (uint32_t i = 0; i < std::min(height, result[1]); ++i) {
      for (uint32_t j = 0; j < std::min(width, result[2]); ++j) {
        Shape part = result;
        part[0] = std::min(mostPictures, result[0] - n);
        part[1] = (result[1] - i - 1) / height + 1;
        part[2] = (result[2] - j - 1) / width + 1;
        const uint32_t phase = (top + i) % height * width + (left + j) % width;
        const NNTesseract offset{phase * result[0] + n, (top + i) / height, (left + j) / width, 0};
        parts.push_back({Load(builder, part, layer.GetInput(0), offset), {n, i, j, 0}});
      }
    }
  }
  Store(builder, result, parts, Steps(height, width));
}

void RewriteSpaceToBatch(Rewriter& rewriter, const qir::SpaceToBatchLayer& layer) {
  const auto block = GetConstantValues<int32_t>(layer.GetInput(1));
  const auto around = GetConstantValues<int32_t>(layer.GetInput(2));
  const Shape& result = layer.GetOutput()->shape;
  if (block.empty() || around.empty() || result.IsDynamic()) return;

  GraphBuilder builder = rewriter.Builder();
  Tensor* image = layer.GetInput(0);
  if (llvm::any_of(around, [](int32_t padding) { return padding != 0; })) {
    Shape padded = image->shape;
    padded[1] += around[0] + around[1];
    padded[2] += around[2] + around[3];
    const int32_t paddings[] = {0, 0, around[0], around[1], around[2], around[3], 0, 0};
    Constant* constant =
        builder.context.CreateConstant<int32_t>({qir::DataType::Int32, {4, 2}}, paddings);
    image = Add<qir::PadLayer>(builder, padded, {image, constant});
  }
  Shape part = result;
  part[0] = image->shape[0];
  builder.Create<qir::ConcatLayer>(result, LoadPhases(builder, part, image, block[0], block[1]),
                                   0u);
}

void RewriteSpaceToDepth(Rewriter& rewriter, const qir::SpaceToDepthLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t block = layer.blockSize;
  GraphBuilder builder = rewriter.Builder();
  Shape part = result;
  part[3] /= block * block;
  builder.Create<qir::ConcatLayer>(result,
                                   LoadPhases(builder, part, layer.GetInput(0), block, block), 3u);
}

// The accelerator writes one channel in a layout that none of its commands reads.
void RewriteDepthToSpace(Rewriter& rewriter, const qir::DepthToSpaceLayer& layer) {
  const Tensor* output = layer.GetOutput();
  const Shape& result = output->shape;
  const bool isRead = llvm::any_of(
      output->uses, [](const qir::InputLink& use) { return !use.user->Is<qir::OutputLayer>(); });
  if (!(isRead && result.Back() == 1) && rewriter.questions.supportsDepthToSpace(layer)) return;

  Tensor* image = layer.GetInput(0);
  const uint32_t block = layer.blockSize;
  GraphBuilder builder = rewriter.Builder();
  Shape part = image->shape;
  part[3] = result[3];
  std::vector<StoredPart> parts;
  for (uint32_t i = 0; i < block; ++i) {
    for (uint32_t j = 0; j < block; ++j) {
      const NNTesseract offset{.c = (i * block + j) * result[3]};
      parts.push_back({Load(builder, part, image, offset), {0, i, j, 0}});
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

  const Dimensions picture = NormalizeTo4D(result);
  NNTesseract begin;
  NNMultiplier steps;
  for (int32_t axis : axes) {
    switch (axis < 0 ? axis + 4 : axis + 4 - rank) {
      case Dimensions::H:
        begin.h = picture[1] - 1;
        steps.width = -1;
        break;
      case Dimensions::W:
        begin.w = picture[2] - 1;
        steps.channel = -1;
        break;
      default:
        return rewriter.Fail("it reverses more than rows and columns");
    }
  }
  GraphBuilder builder = rewriter.Builder();
  input = Reshape(builder, input, picture);
  Reshape(builder, Load(builder, WithDims(result, picture), input, begin, steps), result);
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
  LoadResults(rewriter, layer, layer.axis, true);
}
void RewriteUnpack(Rewriter& rewriter, const qir::UnpackLayer& layer) {
  LoadResults(rewriter, layer, layer.axis, false);
}

void RewriteTile(Rewriter& rewriter, const qir::TileLayer& layer) {
  const auto multiples = GetConstantValues<int32_t>(layer.GetInput(1));
  if (multiples.empty() || layer.GetOutput()->shape.IsDynamic()) return;
  GraphBuilder builder = rewriter.Builder();
  Tensor* tensor = layer.GetInput(0);
  for (uint32_t axis = 0; axis < multiples.size(); ++axis) {
    tensor = TileAlongAxis(builder, tensor, axis, multiples[axis]);
  }
  if (tensor == layer.GetInput(0)) builder.Create<qir::ReshapeLayer>(tensor->shape, tensor);
}

void RewriteStridedSlice(Rewriter& rewriter, const qir::StridedSliceLayer& layer) {
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(1));
  const auto strides = GetConstantValues<int32_t>(layer.GetInput(2));
  const Shape& result = layer.GetOutput()->shape;
  const size_t rank = begin.size();
  if (begin.empty() || strides.empty() || result.IsDynamic()) return;
  if (rank > 4) return rewriter.Fail(fmt::format("Unsupported rank: {}", rank));

  uint32_t offset[4] = {};
  int32_t steps[4] = {1, 1, 1, 1};
  llvm::copy(begin, std::end(offset) - rank);
  llvm::copy(strides, std::end(steps) - rank);

  GraphBuilder builder = rewriter.Builder();
  Tensor* source = layer.GetInput(0);
  source = Reshape(builder, source, NormalizeTo4D(source->shape));
  Shape part = NormalizeTypeTo4D(result);
  const uint32_t channels = part[3];
  const bool skipsChannels = channels > 1 && steps[3] != 1;
  if (skipsChannels) {
    if (steps[3] < 1) return rewriter.Fail("it takes channels backwards");
    part[3] = (channels - 1) * steps[3] + 1;
  }
  source = Load(builder, part, source, {offset[0], offset[1], offset[2], offset[3]},
                {steps[1], steps[0], steps[2]});
  // No load has steps over channels, but as columns they can be skipped.
  if (skipsChannels) {
    source = Reshape(builder, source, {part[0], part[1] * part[2], part[3], 1});
    source = Load(builder, WithDims(source->shape, {part[0], part[1] * part[2], channels, 1}),
                  source, {}, {1, 1, steps[3]});
  }
  Reshape(builder, source, result);
}

// The accelerator transposes within pictures. To move the batch, other axes are counted as columns
// and channels for the time being.
void RewriteTranspose(Rewriter& rewriter, const qir::TransposeLayer& layer) {
  const auto order = GetConstantValues<int32_t>(layer.GetInput(1));
  Tensor* source = layer.GetInput(0);
  if (order.size() < 4 || order[0] == 0 || source->shape.IsDynamic()) return;
  if (order.size() > 4) return rewriter.Fail("Unexpected permutation in Transpose");

  const Dimensions& dims = source->shape;
  const uint32_t n = dims[0], h = dims[1], w = dims[2], c = dims[3];
  const struct {
    Dimensions before;
    std::array<int32_t, 4> order;
    Dimensions after;
    std::array<int32_t, 4> moved;  // which axis of the source each of `after` is
  } steps[] = {{{1, n, h, w * c}, {0, 2, 1, 3}, {h, n, w, c}, {1, 0, 2, 3}},
               {{1, n * h, w, c}, {0, 2, 1, 3}, {w, n, h, c}, {2, 0, 1, 3}},
               {{1, n, h * w, c}, {0, 3, 1, 2}, {c, n, h, w}, {3, 0, 1, 2}}};
  const auto& step = steps[order[0] - 1];
  GraphBuilder builder = rewriter.Builder();
  Tensor* moved = Transpose(builder, Reshape(builder, source, step.before), step.order);
  moved = Reshape(builder, moved, step.after);

  std::array<int32_t, 4> rest;
  for (size_t i = 0; i < 4; ++i) rest[i] = llvm::find(step.moved, order[i]) - step.moved.begin();
  if (!llvm::is_sorted(rest)) Transpose(builder, moved, rest);
}

}  // namespace quiren::zuna
