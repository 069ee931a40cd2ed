#include "proprietary/backends/zuna/legalization/Padding.h"

#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/legalization/Rearrangement.h"

namespace quiren::zuna {

using qir::Shape;
using qir::Tensor;

namespace {

// The padding on one side of an axis.
struct Side {
  Shape shape;     // of the padding
  Tensor* tensor;  // the one that gets the padding
  uint32_t axis;
  bool isInFront;  // whether the padding comes before the tensor
};

// Pads a tensor on both sides of an axis. `makePadding` returns the padding for one side, or
// nullptr if it can't make it. PadAxis then returns nullptr, too.
template <typename F>
Tensor* PadAxis(qir::GraphBuilder& builder, Tensor* tensor, uint32_t axis, uint32_t amountInFront,
                uint32_t amountBehind, F makePadding) {
  llvm::SmallVector<Tensor*, 3> parts{tensor};
  for (bool isInFront : {true, false}) {
    Side side{.shape = tensor->shape, .tensor = tensor, .axis = axis, .isInFront = isInFront};
    side.shape[axis] = isInFront ? amountInFront : amountBehind;
    if (side.shape[axis] == 0) continue;
    Tensor* padding = makePadding(builder, side);
    if (!padding) return nullptr;
    parts.insert(isInFront ? parts.begin() : parts.end(), padding);
  }
  return Concat(builder, parts, axis);
}

// Replaces a padding layer by concatenations, one for each padded axis. `makePadding` returns the
// padding for one side of an axis. If it returns nullptr, reports that the layer can't run.
template <typename F>
void PadAxisByAxis(Rewriter& rewriter, const qir::PadBase& layer, F makePadding) {
  constexpr uint32_t kAmounts = 1;  // operand: two numbers for each axis, in front and behind
  const auto amounts = qir::GetConstantValues<int32_t>(layer.GetInput(kAmounts));
  Tensor* const input = layer.GetInput(0);
  if (amounts.empty() || input->shape.IsDynamic()) return;

  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* padded = input;
  for (uint32_t axis = 0; axis < input->shape.size(); ++axis) {
    padded = PadAxis(builder, padded, axis, amounts[2 * axis], amounts[2 * axis + 1], makePadding);
    if (!padded) return rewriter.Fail("there is nothing that it could pad with");
  }
  // The rewriter replaces the result of the padding layer by that of the last new layer. If no axis
  // was padded, there is no new layer yet, so add one that copies the input.
  const bool isUnpadded = padded == input;
  if (isUnpadded) builder.Create<qir::ReshapeLayer>(input->shape, input);
}

}  // namespace

// Returns a constant of which every element stands for the number 0.
static qir::Constant* MakeZeros(qir::Context& context, const Shape& shape) {
  // In types with a zero point, the zero point stands for the number 0.
  const int32_t storedZero = IsAsymmetric(shape.type) ? shape.GetZeroPoint() : 0;
  return context.CreateFilledConstant(shape, storedZero);
}

// Replaces a layer that pads with a constant value, or with zeros if it names no value, by
// concatenations of its input and constants. A layer whose value is computed by the network stays
// as it is.
void RewritePad(Rewriter& rewriter, const qir::PadLayer& layer) {
  constexpr uint32_t kValue = 2;  // operand, which can be left out
  const Tensor* value = layer.GetInput(kValue);
  const qir::Constant* constant = AsConstant(value);
  const bool isLeftOut = !value || value->IsInvalid();
  const bool isComputed = !isLeftOut && !constant;
  if (isComputed) return;

  // The padding on each side of an axis is a constant. It is filled with the value that the layer
  // names or, if the layer names none, with zeros.
  PadAxisByAxis(rewriter, layer, [&](qir::GraphBuilder& builder, const Side& side) {
    return constant ? ExpandConstant(builder.context, side.shape, *constant)
                    : MakeZeros(builder.context, side.shape);
  });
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

// Adds a load that reads the rows or columns at one edge of a tensor backwards. Returns its result,
// the mirror image with which this side is padded. Returns nullptr for other axes, which loads
// can't read backwards.
static Tensor* MirrorEdge(qir::GraphBuilder& builder, qir::MirrorPadMode mode, const Side& side) {
  const Shape& source = side.tensor->shape;
  const uint32_t start =
      FindMirrorStart(mode, source[side.axis], side.shape[side.axis], side.isInFront);
  switch (GetAxisIn4D(side.axis, source.GetRank())) {
    case qir::Dimensions::H:
      return Load(builder, side.shape, side.tensor, {.h = start},
                  MakeStrides(/*rows=*/-1, /*columns=*/1));
    case qir::Dimensions::W:
      return Load(builder, side.shape, side.tensor, {.w = start},
                  MakeStrides(/*rows=*/1, /*columns=*/-1));
    default:
      return nullptr;
  }
}

// Replaces a layer that pads with a mirror image of the rows and columns at the edge, by
// concatenations of its input and such images.
void RewriteMirrorPad(Rewriter& rewriter, const qir::MirrorPadLayer& layer) {
  // The padding on each side of an axis is the mirror image of the edge there. MirrorEdge makes it
  // by a LoadLayer, which can only mirror rows and columns. For other axes, MirrorEdge returns
  // nullptr, and PadAxisByAxis reports that the layer can't run.
  PadAxisByAxis(rewriter, layer, [&](qir::GraphBuilder& builder, const Side& side) {
    return MirrorEdge(builder, layer.mode, side);
  });
}

}  // namespace quiren::zuna
