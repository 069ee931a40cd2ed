#include "proprietary/backends/zuna/legalization/Padding.h"

#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/legalization/Rearrangement.h"

namespace quiren::zuna {

using qir::Shape;
using qir::Tensor;

namespace {

// `make` answers what goes on one side of a tensor: it gets its type, the tensor, the axis and
// whether it goes in front. Null when there is no such thing.
template <typename F>
void PadAxisByAxis(Rewriter& rewriter, const qir::PadBase& layer, F make) {
  const auto amounts = qir::GetConstantValues<int32_t>(layer.GetInput(1));
  Tensor* tensor = layer.GetInput(0);
  if (amounts.empty() || tensor->shape.IsDynamic()) return;
  qir::GraphBuilder builder = rewriter.Builder();
  for (uint32_t axis = 0; axis < tensor->shape.size(); ++axis) {
    llvm::SmallVector<Tensor*, 3> parts{tensor};
    for (bool isInFront : {true, false}) {
      const uint32_t amount = amounts[2 * axis + !isInFront];
      if (amount == 0) continue;
      Shape side = tensor->shape;
      side[axis] = amount;
      Tensor* part = make(builder, side, tensor, axis, isInFront);
      if (!part) return rewriter.Fail("there is nothing that it could pad with");
      parts.insert(isInFront ? parts.begin() : parts.end(), part);
    }
    tensor = Concat(builder, parts, axis);
  }
  if (tensor == layer.GetInput(0)) builder.Create<qir::ReshapeLayer>(tensor->shape, tensor);
}

}  // namespace

void RewritePad(Rewriter& rewriter, const qir::PadLayer& layer) {
  const Tensor* value = layer.GetInput(2);
  const qir::Constant* constant = AsConstant(value);
  if (value && !value->IsInvalid() && !constant) return;  // computed
  PadAxisByAxis(rewriter, layer,
                [&](qir::GraphBuilder& builder, const Shape& side, Tensor*, uint32_t, bool) {
                  return constant ? ExpandConstant(builder.context, side, *constant)
                                  : builder.context.CreateFilledConstant(
                                        side, IsAsymmetric(side.type) ? side.GetZeroPoint() : 0);
                });
}

// Rows and columns can be read backwards.
void RewriteMirrorPad(Rewriter& rewriter, const qir::MirrorPadLayer& layer) {
  const uint32_t skipsEdge = layer.mode == qir::MirrorPadMode::kReflect;
  PadAxisByAxis(rewriter, layer,
                [&](qir::GraphBuilder& builder, const Shape& side, Tensor* tensor, uint32_t axis,
                    bool isInFront) -> Tensor* {
                  const uint32_t extent = tensor->shape[axis];
                  const uint32_t last = isInFront ? side[axis] + skipsEdge : extent - skipsEdge;
                  switch (axis + 4 - tensor->shape.GetRank()) {
                    case qir::Dimensions::H:
                      return Load(builder, side, tensor, {.h = last - 1}, Steps(-1, 1));
                    case qir::Dimensions::W:
                      return Load(builder, side, tensor, {.w = last - 1}, Steps(1, -1));
                    default:
                      return nullptr;
                  }
                });
}

}  // namespace quiren::zuna
