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

std::optional<uint64_t> AddConversion(qir::Graph& graph, const qir::Dimensions& dims,
                                      uint64_t inputLink, const TensorLayout& from,
                                      const TensorLayout& to, std::optional<uint64_t> outputLink) {
  const auto nhwc = qir::TryNormalizeTo4D(dims);
  // A RelayoutLayer has the pitches of both layouts, so only the batch may still be unknown.
  const bool hasKnownPitches =
      !dims.IsDynamic() || !llvm::is_contained(dims.extents().drop_front(), qir::kDynamic);
  if (!nhwc || !hasKnownPitches) {
    LogError("A tensor of shape {} can't be converted between targets", dims);
    return std::nullopt;
  }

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
