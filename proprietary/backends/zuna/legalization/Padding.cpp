#include "proprietary/backends/zuna/legalization/Padding.h"

#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/legalization/Rearrangement.h"

namespace quiren::zuna {

using qir::Shape;
using qir::Tensor;

namespace {

// Pads a tensor on both sides of an axis. `makeSide` returns the tensor to add on one side, or
// nullptr if there can't be one. PadAxis then returns nullptr, too.
template <typename F>
Tensor* PadAxis(qir::GraphBuilder& builder, Tensor* tensor, uint32_t axis, uint32_t amountInFront,
                uint32_t amountBehind, F makeSide) {
  llvm::SmallVector<Tensor*, 3> parts{tensor};
  for (bool isInFront : {true, false}) {
    Shape side = tensor->shape;
    side[axis] = isInFront ? amountInFront : amountBehind;
    if (side[axis] == 0) continue;
    Tensor* part = makeSide(builder, side, tensor, axis, isInFront);
    if (!part) return nullptr;
    parts.insert(isInFront ? parts.begin() : parts.end(), part);
  }
  return Concat(builder, parts, axis);
}

// Replaces a padding layer by concatenations, one for each padded axis. `makeSide` returns the
// tensor to add on one side of an axis, or nullptr if there can't be one.
template <typename F>
void PadAxisByAxis(Rewriter& rewriter, const qir::PadBase& layer, F makeSide) {
  constexpr uint32_t kAmounts = 1;  // operand: two numbers for each axis, in front and behind
  const auto amounts = qir::GetConstantValues<int32_t>(layer.GetInput(kAmounts));
  Tensor* const input = layer.GetInput(0);
  if (amounts.empty() || input->shape.IsDynamic()) return;

  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* padded = input;
  for (uint32_t axis = 0; axis < input->shape.size(); ++axis) {
    padded = PadAxis(builder, padded, axis, amounts[2 * axis], amounts[2 * axis + 1], makeSide);
    if (!padded) return rewriter.Fail("there is nothing that it could pad with");
  }
  // The rewriter replaces the result of the padding layer by that of the last new layer. If no axis
  // was padded, there is no new layer yet, so add one that copies the input.
  const bool isUnpadded = padded == input;
  if (isUnpadded) builder.Create<qir::ReshapeLayer>(input->shape, input);
}

}  // namespace

// Replaces a layer that pads with a constant value, or with zeros if it names no value:
// concatenations add constants to its input. A layer whose value is computed by the network stays
// as it is.
void RewritePad(Rewriter& rewriter, const qir::PadLayer& layer) {
  constexpr uint32_t kValue = 2;  // operand, which can be left out
  const Tensor* value = layer.GetInput(kValue);
  const qir::Constant* constant = AsConstant(value);
  const bool isLeftOut = !value || value->IsInvalid();
  const bool isComputed = !isLeftOut && !constant;
  if (isComputed) return;

  // PadAxisByAxis calls this for each side that it pads. Returns a constant of the shape `side`.
  // The arguments behind it, such as the axis, only matter to RewriteMirrorPad.
  const auto fillSide = [&](qir::GraphBuilder& builder, const Shape& side, auto...) {
    if (constant) return ExpandConstant(builder.context, side, *constant);
    // Types with a zero point store the number 0 as that.
    const int32_t storedZero = IsAsymmetric(side.type) ? side.GetZeroPoint() : 0;
    return builder.context.CreateFilledConstant(side, storedZero);
  };
  PadAxisByAxis(rewriter, layer, fillSide);
}

// Returns the first element that a load reads to make one side of a mirrored axis. It reads
// `sideExtent` elements backwards. For example, an axis ABC gets two elements on each side like
// this:
//   kReflect: CB ABC BA. In front, the load begins with C, and behind with B.
//   kSymmetric: BA ABC CB. In front, it begins with B, and behind with C.
static uint32_t FindMirrorStart(qir::MirrorPadMode mode, uint32_t extent, uint32_t sideExtent,
                                bool isInFront) {
  // kReflect doesn't repeat the element at the edge.
  const uint32_t skipped = mode == qir::MirrorPadMode::kReflect ? 1 : 0;
  const uint32_t lastElement = extent - 1;
  return isInFront ? skipped + sideExtent - 1 : lastElement - skipped;
}

// Replaces a layer that pads with a mirror image of the rows and columns at the edge. Loads make
// this image, by reading rows or columns backwards.
void RewriteMirrorPad(Rewriter& rewriter, const qir::MirrorPadLayer& layer) {
  // Returns the mirror image to add to `tensor` on one side of `axis`. Its shape is `mirrorShape`.
  const auto mirrorSide = [&layer](qir::GraphBuilder& builder, const Shape& mirrorShape,
                                   Tensor* tensor, uint32_t axis, bool isInFront) -> Tensor* {
    const uint32_t start =
        FindMirrorStart(layer.mode, tensor->shape[axis], mirrorShape[axis], isInFront);
    switch (GetAxisIn4D(axis, tensor->shape.GetRank())) {
      case qir::Dimensions::H:
        return Load(builder, mirrorShape, tensor, {.h = start},
                    MakeStrides(/*rows=*/-1, /*columns=*/1));
      case qir::Dimensions::W:
        return Load(builder, mirrorShape, tensor, {.w = start},
                    MakeStrides(/*rows=*/1, /*columns=*/-1));
      default:
        return nullptr;  // loads can read neither the batch nor the channels backwards
    }
  };
  PadAxisByAxis(rewriter, layer, mirrorSide);
}

}  // namespace quiren::zuna
