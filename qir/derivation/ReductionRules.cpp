#include "qir/derivation/Rules.h"

namespace quiren::qir::derivation {
namespace {

Results DeriveSoftMax(const Layer& layer, uint32_t axis, const Dimensions& input) {
  if (!CheckSmaller(layer, "axis", axis, input.GetRank(), "input rank")) return std::nullopt;
  return MakeResults({ToExtents(input)});
}

}  // namespace

Results Derive(const SoftMaxLayer& layer, Inputs inputs) {
  return DeriveSoftMax(layer, layer.axis, inputs[0]);
}
Results Derive(const LogSoftMaxLayer& layer, Inputs inputs) {
  return DeriveSoftMax(layer, layer.axis, inputs[0]);
}

Results Derive(const ArgMinMaxBase& layer, Inputs inputs) {
  Extents out = ToExtents(inputs[0]);
  if (!CheckGreater(layer, "input rank", out.size(), layer.axis, "axis")) return std::nullopt;
  out.erase(out.begin() + layer.axis);
  return MakeResults({out});
}

Results Derive(const ReduceBase& layer, Inputs inputs) {
  constexpr int64_t kRemoved = -1;  // marks axes to erase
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

Results Derive(const TopKLayer& layer, Inputs inputs) {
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

Results Derive(const L2NormLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  for (int32_t axis : GetInt32Values(layer, kAxes)) {
    if (!CheckGreater(layer, "input rank", input.GetRank(), axis, "axis")) return std::nullopt;
  }
  return MakeResults({ToExtents(input)});
}

Results Derive(const InstanceNormLayer& layer, Inputs inputs) {
  if (!Require(!layer.perChannel || inputs[1].Back() == inputs[0].Back(),
               "When PerChannel, last size should be the same.")) {
    return std::nullopt;
  }
  return MakeResults({ToExtents(inputs[0])});
}

Results Derive(const LayerNormLayer& layer, Inputs inputs) {
  const Dimensions &input = inputs[0], &gamma = inputs[1];
  const int64_t rank = input.GetRank();
  const auto isAxis = [&](int32_t axis) { return -rank <= axis && axis < rank; };
  if (!Require(isAxis(layer.beginNormAxis), "beginNormAxis should be in [-rank, rank)") ||
      !Require(isAxis(layer.beginParamsAxis), "beginParamsAxis should be in [-rank, rank)")) {
    return std::nullopt;
  }

  // Gamma must have the extents of the input from this axis on.
  const int64_t first = layer.beginParamsAxis + (layer.beginParamsAxis < 0 ? rank : 0);
  if (!AtLeast(layer, "input rank", rank, first + gamma.GetRank(),
               "beginParamsAxis + gamma rank")) {
    return std::nullopt;
  }
  for (uint32_t i = 0; i < gamma.GetRank(); ++i) {
    if (!CheckEqual(layer, "gamma dimensions[i]", gamma[i], input[first + i],
                    "input dimensions[beginParamsAxis + i]")) {
      return std::nullopt;
    }
  }
  return MakeResults({ToExtents(input)});
}

}  // namespace quiren::qir::derivation
