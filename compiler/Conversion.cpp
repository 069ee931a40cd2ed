#include "compiler/Conversion.h"

#include "common/Log.h"
#include "qir/GraphBuilder.h"
#include "qir/Layers.h"

namespace quiren::compiler {

TensorLayout GetLayout(qir::DataType type, const qir::Dimensions& dims,
                       const qir::Dimensions& strides) {
  if (strides.size() >= 3 && strides[0] && strides[1] && strides[2]) {
    return {type, {strides[1] / strides[0], strides[2] / strides[1], strides[0]}};
  }
  const auto view = qir::TryNormalizeTo4D(dims);
  if (!view) return {type, {}};
  return {type, {(*view)[2], (*view)[1], (*view)[3]}};
}

uint64_t MakeTransitLink(uint64_t tensorId) {
  return qir::IOLink(static_cast<uint32_t>(tensorId), static_cast<uint32_t>(tensorId >> 32),
                     /*frontend=*/false)
      .GetKey();
}

std::optional<uint64_t> AddConversion(qir::Graph& graph, const qir::Dimensions& dims,
                                      uint64_t inputLink, const TensorLayout& from,
                                      const TensorLayout& to, std::optional<uint64_t> outputLink) {
  const auto view = qir::TryNormalizeTo4D(dims);
  // The converter holds the pitches of both sides: it takes no open extent but the batch.
  const bool fits =
      !dims.IsDynamic() || !llvm::is_contained(dims.extents().drop_front(), qir::kDynamic);
  if (!view || !fits) {
    LogError("A tensor of shape {} can't be converted between targets", dims);
    return std::nullopt;
  }
  qir::GraphBuilder builder(graph);
  qir::Tensor* tensor =
      graph.AddInput(qir::Shape(from.type, *view, 1.0f), qir::IOLink::FromKey(inputLink));
  const qir::Shape result(to.type, *view, 1.0f);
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
