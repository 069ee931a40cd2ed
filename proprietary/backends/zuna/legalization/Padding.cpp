#include "proprietary/backends/zuna/legalization/Padding.h"

#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/legalization/Rearrangement.h"

namespace quiren::zuna {

using qir::Shape;
using qir::Tensor;

namespace {

// Replaces a padding layer by concatenations: along one axis after the other, the tensor is joined
// with what is added on both sides. `makeSide` returns the tensor to add on one side, or nullptr if
// there can't be one. Its parameters are the shape of that tensor, the tensor to pad, the axis, and
// whether the side is in front.
template <typename F>
void PadAxisByAxis(Rewriter& rewriter, const qir::PadBase& layer, F makeSide) {
  constexpr uint32_t kAmounts = 1;  // operand: two numbers for each axis, in front and behind
  const auto amounts = qir::GetConstantValues<int32_t>(layer.GetInput(kAmounts));
  Tensor* tensor = layer.GetInput(0);
  if (amounts.empty() || tensor->shape.IsDynamic()) return;

  qir::GraphBuilder builder = rewriter.Builder();
  for (uint32_t axis = 0; axis < tensor->shape.size(); ++axis) {
    // Up to three parts: what is added in front, the tensor, and what is added behind.
    llvm::SmallVector<Tensor*, 3> parts{tensor};
    const uint32_t amountInFront = amounts[2 * axis], amountBehind = amounts[2 * axis + 1];
    for (bool isInFront : {true, false}) {
      const uint32_t amount = isInFront ? amountInFront : amountBehind;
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

// Replaces a layer that pads with a constant value, or with zeros if it names no value. A layer
// whose value is computed by the network stays as it is.
void RewritePad(Rewriter& rewriter, const qir::PadLayer& layer) {
  constexpr uint32_t kValue = 2;  // operand, which can be left out
  const Tensor* value = layer.GetInput(kValue);
  const qir::Constant* constant = AsConstant(value);
  const bool hasValue = value && !value->IsInvalid();
  if (hasValue && !constant) return;

  // Both sides of all axes are filled with the same value.
  const auto makeSide = [&](qir::GraphBuilder& builder, const Shape& side, Tensor* /*padded*/,
                            uint32_t /*axis*/, bool /*isInFront*/) {
    if (constant) return ExpandConstant(builder.context, side, *constant);
    const int32_t storedZero = IsAsymmetric(side.type) ? side.GetZeroPoint() : 0;
    return builder.context.CreateFilledConstant(side, storedZero);
  };
  PadAxisByAxis(rewriter, layer, makeSide);
}

// Pads with a mirror image of the rows and columns at the edge. Loads make it, since they can read
// rows and columns backwards.
void RewriteMirrorPad(Rewriter& rewriter, const qir::MirrorPadLayer& layer) {
  // kReflect doesn't repeat the element at the edge: ABC becomes CBABCBA. kSymmetric does:
  // CBAABCCBA.
  const uint32_t skipped = layer.mode == qir::MirrorPadMode::kReflect ? 1 : 0;
  const auto mirrorSide = [skipped](qir::GraphBuilder& builder, const Shape& side, Tensor* tensor,
                                    uint32_t axis, bool isInFront) -> Tensor* {
    // The load reads backwards from `start` on. In front, it ends with the first element of the
    // tensor. Behind, it begins with the last one. For kReflect, it leaves out this element: in
    // front of ABC, it begins with C and ends with B.
    const uint32_t lastInFront = skipped + side[axis] - 1;
    const uint32_t lastOfTensor = tensor->shape[axis] - 1;
    const uint32_t start = isInFront ? lastInFront : lastOfTensor - skipped;

    // Loads count axes as if the tensor had four: missing ones are added in front.
    const uint32_t axis4D = 4 - tensor->shape.GetRank() + axis;
    if (axis4D == qir::Dimensions::H) {
      return Load(builder, side, tensor, {.h = start}, MakeStrides(-1, 1));
    }
    if (axis4D == qir::Dimensions::W) {
      return Load(builder, side, tensor, {.w = start}, MakeStrides(1, -1));
    }
    return nullptr;  // loads can't read the batch or the channels backwards
  };
  PadAxisByAxis(rewriter, layer, mirrorSide);
}

}  // namespace quiren::zuna
