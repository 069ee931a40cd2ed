#include "qir/derivation/Rules.h"

namespace quiren::qir::derivation {
namespace {

Results DeriveSoftMax(const Layer& layer, uint32_t axis, const Dimensions& input) {
  if (!Smaller(layer, "axis", axis, input.GetRank(), "input rank")) return std::nullopt;
  return Answer({Wide(input)});
}

}  // namespace

Results Derive(const SoftMaxLayer& layer, Inputs in) {
  return DeriveSoftMax(layer, layer.axis, in[0]);
}
Results Derive(const LogSoftMaxLayer& layer, Inputs in) {
  return DeriveSoftMax(layer, layer.axis, in[0]);
}

Results Derive(const ArgMinMaxBase& layer, Inputs in) {
  Extents out = Wide(in[0]);
  if (!Greater(layer, "input rank", out.size(), layer.axis, "axis")) return std::nullopt;
  out.erase(out.begin() + layer.axis);
  return Answer({out});
}

Results Derive(const ReduceBase& layer, Inputs in) {
  constexpr int64_t kRemoved = -1;
  Extents out = Wide(in[0]);
  const auto axes = GetValues(layer, 1);
  if (!HasValues(layer, "axis", axes)) return std::nullopt;
  for (int32_t axis : axes) {
    if (axis < 0 || static_cast<uint32_t>(axis) >= out.size()) {
      Fail("{}: axis and input shape doesn't match.", layer.GetKindName());
      return std::nullopt;
    }
    out[axis] = layer.keepDims ? 1 : kRemoved;
  }
  llvm::erase(out, kRemoved);
  return Answer({out});
}

Results Derive(const TopKLayer& layer, Inputs in) {
  Extents out = Wide(in[0]);
  const auto k = GetValues(layer, 1);
  const bool fits = Greater(layer, "input rank", out.size(), 0) && HasValues(layer, "k", k) &&
                    Greater(layer, "k", k[0], 0) &&
                    FixedAt(layer, "input dimensions", in[0], out.size() - 1) &&
                    AtLeast(layer, "last dimension of input", out.back(), k[0], "k");
  if (!fits) return std::nullopt;
  out.back() = k[0];
  return Answer({out, out});
}

Results Derive(const L2NormLayer& layer, Inputs in) {
  for (int32_t axis : GetValues(layer, 1)) {
    if (!Greater(layer, "input rank", in[0].GetRank(), axis, "axis")) return std::nullopt;
  }
  return Answer({Wide(in[0])});
}

Results Derive(const InstanceNormLayer& layer, Inputs in) {
  if (!Require(!layer.perChannel || in[1].Back() == in[0].Back(),
               "When PerChannel, last size should be the same.")) {
    return std::nullopt;
  }
  return Answer({Wide(in[0])});
}

Results Derive(const LayerNormLayer& layer, Inputs in) {
  const Dimensions &input = in[0], &gamma = in[1];
  const int64_t rank = input.GetRank();
  const auto isAxis = [&](int32_t axis) { return -rank <= axis && axis < rank; };
  if (!Require(isAxis(layer.beginNormAxis), "beginNormAxis should be in [-rank, rank)") ||
      !Require(isAxis(layer.beginParamsAxis), "beginParamsAxis should be in [-rank, rank)")) {
    return std::nullopt;
  }
  const int64_t first = layer.beginParamsAxis + (layer.beginParamsAxis < 0 ? rank : 0);
  if (!AtLeast(layer, "input rank", rank, first + gamma.GetRank(),
               "beginParamsAxis + gamma rank")) {
    return std::nullopt;
  }
  for (uint32_t i = 0; i < gamma.GetRank(); ++i) {
    if (!Equal(layer, "gamma dimensions[i]", gamma[i], input[first + i],
               "input dimensions[beginParamsAxis + i]")) {
      return std::nullopt;
    }
  }
  return Answer({Wide(input)});
}

}  // namespace quiren::qir::derivation
