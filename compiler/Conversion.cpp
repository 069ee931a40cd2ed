#include "compiler/Conversion.h"

#include "common/Log.h"
#include "qir/GraphBuilder.h"
#include "qir/Layers.h"

namespace quiren::compiler {
namespace {

// Returns whether all extents are known, except perhaps the first one, the batch.
bool IsKnownButForBatch(const qir::Dimensions& dims) {
  if (!dims.IsDynamic()) return true;  // also a scalar, which has no first extent to drop
  return !llvm::is_contained(dims.extents().drop_front(), qir::kDynamic);
}

// Adds layers that change the element type and the padding of `tensor`. Returns their result.
qir::Tensor* AddConvertingLayers(qir::Graph& graph, qir::Tensor* tensor, const TensorLayout& from,
                                 const TensorLayout& to) {
  qir::GraphBuilder builder(graph);
  const qir::Shape result(to.type, tensor->shape.dims(), /*scale=*/1);
  if (from.type != to.type) {
    tensor = builder.Create<qir::CastLayer>({result}, {tensor})->GetOutput();
  }
  // A RelayoutLayer changes the padding.
  return builder.Create<qir::RelayoutLayer>({result}, {tensor}, from.pitch, to.pitch)->GetOutput();
}

}  // namespace

TensorLayout GetLayout(qir::DataType type, const qir::Dimensions& dims,
                       const qir::Dimensions& strides) {
  if (strides.size() >= 3 && strides[0] && strides[1] && strides[2]) {
    const uint32_t c = strides[0], wc = strides[1], hwc = strides[2];
    return {type, {.w = wc / c, .h = hwc / wc, .c = c}};
  }
  const auto nhwc = qir::TryNormalizeTo4D(dims);
  if (!nhwc) return {type, {}};
  return {type, {.w = (*nhwc)[2], .h = (*nhwc)[1], .c = (*nhwc)[3]}};
}

uint64_t MakeTransitLink(uint64_t tensorId) {
  return qir::IOLink(static_cast<uint32_t>(tensorId), static_cast<uint32_t>(tensorId >> 32),
                     /*frontend=*/false)
      .GetKey();
}

// Adds an input to `graph`, layers that convert it, and an output. Other graphs, or the caller,
// know inputs and outputs by their links, which are numbers. Returns the link of the output:
// `outputLink`, or a new one if that is std::nullopt. Returns std::nullopt if the tensor can't be
// converted.
std::optional<uint64_t> AddConversion(qir::Graph& graph, const qir::Dimensions& dims,
                                      uint64_t inputLink, const TensorLayout& from,
                                      const TensorLayout& to, std::optional<uint64_t> outputLink) {
  // Padding can only be changed if the width, height and channels are known.
  const auto nhwc = qir::TryNormalizeTo4D(dims);
  if (!nhwc || !IsKnownButForBatch(dims)) {
    LogError("A tensor of shape {} can't be converted between targets", dims);
    return std::nullopt;
  }

  // Targets that convert tensors don't look at the scale, so any will do.
  const qir::Shape inputShape(from.type, *nhwc, /*scale=*/1);
  qir::Tensor* input = graph.AddInput(inputShape, qir::IOLink::FromKey(inputLink));
  qir::Tensor* converted = AddConvertingLayers(graph, input, from, to);

  if (!outputLink) outputLink = MakeTransitLink(converted->GetId());
  graph.AddOutput(converted, qir::IOLink::FromKey(*outputLink));
  return *outputLink;
}

}  // namespace quiren::compiler
