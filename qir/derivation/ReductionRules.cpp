#include "qir/derivation/Rules.h"

namespace quiren::qir::derivation {
namespace {

// The result of a soft-max is as large as its input.
ResultExtents DeriveSoftMax(const Layer& layer, uint32_t axis, const Dimensions& input) {
  if (!CheckSmaller(layer, "axis", axis, input.GetRank(), "input rank")) return std::nullopt;
  return MakeResults({ToExtents(input)});
}

}  // namespace

ResultExtents DeriveExtents(const SoftMaxLayer& layer, InputExtents inputs) {
  return DeriveSoftMax(layer, layer.axis, inputs[0]);
}
ResultExtents DeriveExtents(const LogSoftMaxLayer& layer, InputExtents inputs) {
  return DeriveSoftMax(layer, layer.axis, inputs[0]);
}

// The result holds positions along `axis`, and doesn't have this axis itself.
ResultExtents DeriveExtents(const ArgMinMaxBase& layer, InputExtents inputs) {
  Extents out = ToExtents(inputs[0]);
  if (!CheckGreater(layer, "input rank", out.size(), layer.axis, "axis")) return std::nullopt;
  out.erase(out.begin() + layer.axis);
  return MakeResults({out});
}

// Returns the extents of the result of a layer such as MeanLayer, which reduces its input to one
// element along some axes. With `keepDims` the result still has these axes, with the extent 1.
ResultExtents DeriveExtents(const ReduceBase& layer, InputExtents inputs) {
  constexpr int64_t kRemoved = -1;  // stands for the extent of an axis that is removed in the end
  Extents out = ToExtents(inputs[0]);
  const auto axes = GetInt32Values(layer, kAxes);
  if (!CheckHasValues(layer, "axis", axes)) return std::nullopt;
  for (int32_t axis : axes) {
    if (axis < 0 || static_cast<uint32_t>(axis) >= out.size()) {
      Fail("{}: axis and input shape doesn't match.", layer.GetKindName());
      return std::nullopt;
    }
    out[axis] = layer.keepDims ? 1 : kRemoved;
  }
  llvm::erase(out, kRemoved);
  return MakeResults({out});
}

// Returns the extents of the two results of a TopKLayer: the `k` largest elements along the last
// axis, and their positions.
ResultExtents DeriveExtents(const TopKLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  Extents out = ToExtents(input);
  const auto k = GetInt32Values(layer, kCount);
  const bool fits = CheckGreater(layer, "input rank", out.size(), 0) &&
                    CheckHasValues(layer, "k", k) && CheckGreater(layer, "k", k[0], 0) &&
                    CheckNotDynamicAt(layer, "input dimensions", input, out.size() - 1) &&
                    AtLeast(layer, "last dimension of input", out.back(), k[0], "k");
  if (!fits) return std::nullopt;
  out.back() = k[0];
  return MakeResults({out, out});
}

// Returns the extents of the result of an L2NormLayer, which are those of the input. Only checks
// that no axis lies behind the last one of the input.
ResultExtents DeriveExtents(const L2NormLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  for (int32_t axis : GetInt32Values(layer, kAxes)) {
    if (!CheckGreater(layer, "input rank", input.GetRank(), axis, "axis")) return std::nullopt;
  }
  return MakeResults({ToExtents(input)});
}

ResultExtents DeriveExtents(const InstanceNormLayer& layer, InputExtents inputs) {
  if (!Require(!layer.perChannel || inputs[1].Back() == inputs[0].Back(),
               "When PerChannel, last size should be the same.")) {
    return std::nullopt;
  }
  return MakeResults({ToExtents(inputs[0])});
}

// Returns the extents of the result of a LayerNormLayer, which are those of the input. Most of the
// function checks `gamma`, the factors by which the normalised elements are multiplied.
ResultExtents DeriveExtents(const LayerNormLayer& layer, InputExtents inputs) {
  const Dimensions &input = inputs[0], &gamma = inputs[kGamma];
  const int64_t rank = input.GetRank();
  if (!Require(HasAxis(rank, layer.beginNormAxis), "beginNormAxis should be in [-rank, rank)") ||
      !Require(HasAxis(rank, layer.beginParamsAxis),
               "beginParamsAxis should be in [-rank, rank)")) {
    return std::nullopt;
  }

  // The axes of `gamma` correspond to the input's axes from `first` up to but not including `end`.
  // So the input must have at least `end` axes.
  const int64_t first = layer.beginParamsAxis + (layer.beginParamsAxis < 0 ? rank : 0);
  const int64_t end = first + gamma.GetRank();
  if (!AtLeast(layer, "input rank", rank, end, "beginParamsAxis + gamma rank")) return std::nullopt;

  // Each extent of `gamma` must equal that of the corresponding axis of the input.
  for (uint32_t i = 0; i < gamma.GetRank(); ++i) {
    const uint32_t inputExtent = input[first + i];
    if (!CheckEqual(layer, "gamma dimensions[i]", gamma[i], inputExtent,
                    "input dimensions[beginParamsAxis + i]")) {
      return std::nullopt;
    }
  }
  return MakeResults({ToExtents(input)});
}

}  // namespace quiren::qir::derivation
