#include "compiler/Conversion.h"

#include "common/Log.h"
#include "qir/GraphBuilder.h"
#include "qir/Layers.h"

namespace quiren::compiler {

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

// Adds the conversion of a tensor to `graph`, from the element type and padding `from` to those of
// `to`: an input, the layers that convert it, and an output. A link is a number by which the
// runtime brings a tensor from one graph to another, so `inputLink` tells where the tensor comes
// from.
//
// Returns the link of the output, by which readers find the converted tensor. That is `outputLink`,
// or a new link if there is none. Returns std::nullopt if the tensor can't be converted.
std::optional<uint64_t> AddConversion(qir::Graph& graph, const qir::Dimensions& dims,
                                      uint64_t inputLink, const TensorLayout& from,
                                      const TensorLayout& to, std::optional<uint64_t> outputLink) {
  const auto nhwc = qir::TryNormalizeTo4D(dims);
  // A RelayoutLayer stores the padded width, height and channels of both layouts as numbers, so
  // these extents must be known now. Only the batch, which comes first in `dims`, may be dynamic.
  const bool hasKnownPitches =
      !dims.IsDynamic() || !llvm::is_contained(dims.extents().drop_front(), qir::kDynamic);
  if (!nhwc || !hasKnownPitches) {
    LogError("A tensor of shape {} can't be converted between targets", dims);
    return std::nullopt;
  }

  // Add the input, a CastLayer if the element type changes, and a RelayoutLayer, which changes the
  // padding. Targets that convert tensors don't look at the scale, so any will do.
  qir::GraphBuilder builder(graph);
  qir::Tensor* tensor =
      graph.AddInput(qir::Shape(from.type, *nhwc, /*scale=*/1), qir::IOLink::FromKey(inputLink));
  const qir::Shape result(to.type, *nhwc, /*scale=*/1);
  if (from.type != to.type) {
    tensor = builder.Create<qir::CastLayer>({result}, {tensor})->GetOutput();
  }
  tensor =
      builder.Create<qir::RelayoutLayer>({result}, {tensor}, from.pitch, to.pitch)->GetOutput();

  if (!outputLink) outputLink = MakeTransitLink(tensor->GetId());
  graph.AddOutput(tensor, qir::IOLink::FromKey(*outputLink));
  return *outputLink;
}

}  // namespace quiren::compiler
