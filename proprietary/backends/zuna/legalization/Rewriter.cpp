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

Tensor* Transpose(qir::GraphBuilder& builder, Tensor* tensor, llvm::ArrayRef<int32_t> order) {
  Dimensions dims;
  for (int32_t axis : order) dims.push_back(tensor->shape[axis]);
  Tensor* permutation =
      builder.context.CreateConstant({qir::DataType::Int32, {dims.GetRank()}}, order);
  return Add<qir::TransposeLayer>(builder, WithDims(tensor->shape, dims), {tensor, permutation});
}

Tensor* Store(qir::GraphBuilder& builder, const Shape& whole, llvm::ArrayRef<StoredPart> parts,
              const NNMultiplier& steps) {
  std::vector<Tensor*> tensors;
  std::vector<NNTesseract> offsets;
  for (const StoredPart& part : parts) {
    tensors.push_back(part.tensor);
    offsets.push_back(part.offset);
  }
  return Add<qir::StoreLayer>(builder, whole, tensors, std::move(offsets),
                              std::vector<NNMultiplier>(parts.size(), steps));
}

bool SplitBatch(Rewriter& rewriter, Tensor* input, const Shape& result,
                llvm::function_ref<Tensor*(qir::GraphBuilder&, const Shape&, Tensor*)> make) {
  const uint32_t most = GetMaxBatch(rewriter.target);
  if (input->shape.IsDynamic() || input->shape[0] <= most) return false;
  qir::GraphBuilder builder = rewriter.Builder();
  std::vector<Tensor*> parts;
  for (uint32_t first = 0; first < input->shape[0]; first += most) {
    Shape from = input->shape, to = result;
    from[0] = to[0] = std::min(most, input->shape[0] - first);
    parts.push_back(make(builder, to, Load(builder, from, input, {.n = first})));
  }
  builder.Create<qir::ConcatLayer>(result, parts, 0u);
  return true;
}

}  // namespace quiren::zuna
