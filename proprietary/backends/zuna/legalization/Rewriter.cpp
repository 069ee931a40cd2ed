#include "proprietary/backends/zuna/legalization/Rewriter.h"

#include "common/Log.h"
#include "qir/Dump.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Shape;
using qir::Tensor;

void Rewriter::Fail(std::string_view reason) {
  LogError("{} can't run on {}: {}", GetLayerLabel(root), compiler::TargetId::KindName(target),
           reason);
  hasFailed = true;
}

// Returns `count` input channels of a convolution's filter, from `first` on. Copies each part of a
// constant filter only once.
Tensor* Rewriter::SliceFilter(Tensor* filter, uint32_t first, uint32_t count) {
  qir::GraphBuilder builder = Builder();
  // Without constant data, the part is the result of a new layer, which belongs to this visit.
  const qir::Constant* constant = AsConstant(filter);
  if (!constant || !constant->data) return SliceChannels(builder, filter, first, count);

  Tensor*& slice = filterSlices_[{filter, first, count}];
  if (!slice) slice = SliceChannels(builder, filter, first, count);
  return slice;
}

// Adds a transpose. Axis i of its result is axis order[i] of `tensor`.
Tensor* Transpose(qir::GraphBuilder& builder, Tensor* tensor, llvm::ArrayRef<int32_t> order) {
  Dimensions dims;
  for (int32_t axis : order) dims.push_back(tensor->shape[axis]);
  Tensor* permutation =
      builder.context.CreateConstant({qir::DataType::Int32, {dims.GetRank()}}, order);
  return Add<qir::TransposeLayer>(builder, WithDims(tensor->shape, dims), {tensor, permutation});
}

// Adds a layer that puts a tensor of the shape `whole` together from parts, each of which says
// where it begins. With `strides`, the rows and columns of the parts are interleaved.
Tensor* Store(qir::GraphBuilder& builder, const Shape& whole, llvm::ArrayRef<StoredPart> parts,
              const NNMultiplier& strides) {
  std::vector<Tensor*> tensors;
  std::vector<NNTesseract> offsets;
  for (const StoredPart& part : parts) {
    tensors.push_back(part.tensor);
    offsets.push_back(part.offset);
  }
  return Add<qir::StoreLayer>(builder, whole, tensors, std::move(offsets),
                              std::vector<NNMultiplier>(parts.size(), strides));
}

// Cuts a layer whose batch is too large for a command into parts, and concatenates their results.
// Returns false for other layers, and if `input` has a dynamic extent.
bool SplitBatch(Rewriter& rewriter, Tensor* input, const Shape& result,
                llvm::function_ref<Tensor*(qir::GraphBuilder&, const Shape&, Tensor*)> makeLayer) {
  const uint32_t maxBatch = GetMaxBatch(rewriter.target);
  const uint32_t batch = input->shape[Dimensions::N];
  if (input->shape.IsDynamic() || batch <= maxBatch) return false;

  qir::GraphBuilder builder = rewriter.Builder();
  std::vector<Tensor*> parts;
  for (uint32_t firstImage = 0; firstImage < batch; firstImage += maxBatch) {
    Shape inputPart = input->shape, resultPart = result;
    inputPart[Dimensions::N] = resultPart[Dimensions::N] = std::min(maxBatch, batch - firstImage);
    Tensor* images = Load(builder, inputPart, input, {.n = firstImage});
    parts.push_back(makeLayer(builder, resultPart, images));
  }
  builder.Create<qir::ConcatLayer>(result, parts, /*axis=*/0u);
  return true;
}

}  // namespace quiren::zuna
