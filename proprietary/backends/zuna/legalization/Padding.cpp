#include "proprietary/backends/zuna/legalization/Padding.h"

#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/legalization/Rearrangement.h"

namespace quiren::zuna {

using qir::Shape;
using qir::Tensor;

namespace {

// Pads the layer's operand on both sides of each axis. `makeSide` returns the tensor that is added
// on one side, or nullptr if there can't be one. Its parameters are the shape of that tensor, the
// tensor to pad, the axis, and whether the side is in front.
template <typename F>
void PadAxisByAxis(Rewriter& rewriter, const qir::PadBase& layer, F makeSide) {
  const auto amounts = qir::GetConstantValues<int32_t>(layer.GetInput(1));
  Tensor* tensor = layer.GetInput(0);
  if (amounts.empty() || tensor->shape.IsDynamic()) return;
  qir::GraphBuilder builder = rewriter.Builder();
  for (uint32_t axis = 0; axis < tensor->shape.size(); ++axis) {
    llvm::SmallVector<Tensor*, 3> parts{tensor};
    for (bool isInFront : {true, false}) {
      const uint32_t amount = amounts[2 * axis + !isInFront];  // two for each axis
      if (amount == 0) continue;
      Shape side = tensor->shape;
      side[axis] = amount;
      Tensor* part = makeSide(builder, side, tensor, axis, isInFront);
      if (!part) return rewriter.Fail("there is nothing that it could pad with");
      parts.insert(isInFront ? parts.begin() : parts.end(), part);
    }
    tensor = Concat(builder, parts, axis);
  }
  // A layer that adds nothing becomes a copy. If it stayed as it is, there would be no command for
  // it.
  if (tensor == layer.GetInput(0)) builder.Create<qir::ReshapeLayer>(tensor->shape, tensor);
}

}  // namespace

void RewritePad(Rewriter& rewriter, const qir::PadLayer& layer) {
  const Tensor* value = layer.GetInput(2);
  const qir::Constant* constant = AsConstant(value);
  if (value && !value->IsInvalid() && !constant) return;  // the network computes the value
  PadAxisByAxis(rewriter, layer,
                [&](qir::GraphBuilder& builder, const Shape& side, Tensor*, uint32_t, bool) {
                  return constant ? ExpandConstant(builder.context, side, *constant)
                                  : builder.context.CreateFilledConstant(
                                        side, IsAsymmetric(side.type) ? side.GetZeroPoint() : 0);
                });
}

// Loads can read rows and columns backwards, which mirrors them.
void RewriteMirrorPad(Rewriter& rewriter, const qir::MirrorPadLayer& layer) {
  // kReflect doesn't repeat the element at the edge: ABC becomes CBABCBA. kSymmetric does:
  // CBAABCCBA.
  const uint32_t skipsEdge = layer.mode == qir::MirrorPadMode::kReflect;
  PadAxisByAxis(rewriter, layer,
                [&](qir::GraphBuilder& builder, const Shape& side, Tensor* tensor, uint32_t axis,
                    bool isInFront) -> Tensor* {
                  const uint32_t extent = tensor->shape[axis];
                  // The load begins with the element in front of `end`, and goes backwards.
                  const uint32_t end = isInFront ? side[axis] + skipsEdge : extent - skipsEdge;
                  switch (axis + 4 - tensor->shape.GetRank()) {
                    case qir::Dimensions::H:
                      return Load(builder, side, tensor, {.h = end - 1}, Steps(-1, 1));
                    case qir::Dimensions::W:
                      return Load(builder, side, tensor, {.w = end - 1}, Steps(1, -1));
                    default:
                      return nullptr;
                  }
                });
}

}  // namespace quiren::zuna
