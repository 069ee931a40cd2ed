#include "qir/LayerQueries.h"
#include "qir/derivation/Rules.h"

namespace quiren::qir::derivation {

// The last axes of both operands correspond. Along an axis where an operand has the extent 1 it is
// repeated, so the result has the extent of the other one.
Results Derive(const TwoOperandLayer& layer, Inputs inputs) {
  const bool firstHasMoreAxes = inputs[0].GetRank() >= inputs[1].GetRank();
  Extents out = ToExtents(inputs[firstHasMoreAxes ? 0 : 1]);
  const Dimensions& other = inputs[firstHasMoreAxes ? 1 : 0];
  for (size_t i = 0; i < other.size(); ++i) {
    int64_t& extent = out[out.size() - other.size() + i];
    if (extent != other[i] && extent != 1 && other[i] != 1) {
      Fail("{}: Dimensions of input1 and input2 should be compatible.", layer.GetKindName());
      return std::nullopt;
    }
    if (extent == 1) extent = other[i];
  }
  return MakeResults({out});
}

Results Derive(const ChannelWiseBase& layer, Inputs inputs) {
  const Dimensions &a = inputs[0], &b = inputs[1];
  const bool fits =
      Require(!a.empty(), "input 1 rank should not be 0") &&
      CheckNotDynamicAt(layer, "input 1 last dimensions", a, a.GetRank() - 1) &&
      Require(b.GetRank() <= 1 || IsChannelwise(a, b), "input 2 rank should be 0 or 1") &&
      CheckNotDynamic(layer, "input 2 dimensions", b) &&
      Require(IsChannelwise(a, b), "input 2 size should be equal to input 1 last size or 1.");
  if (!fits) return std::nullopt;
  return MakeResults({ToExtents(a)});
}

Results Derive(const ChannelWiseMulAddLayer& layer, Inputs inputs) {
  const Dimensions &a = inputs[0], &c = inputs[2];
  const bool fits = (IsChannelwise(a, c) || CheckRank(layer, c, 1, "3rd input rank")) &&
                    CheckNotDynamic(layer, "3rd input dimensions", c) &&
                    Require(IsChannelwise(a, c),
                            "3rd input size should be equal to 1 or the last size of 1st input.");
  if (!fits) return std::nullopt;
  return Derive(static_cast<const ChannelWiseBase&>(layer), inputs);
}

Results Derive(const SelectLayer&, Inputs inputs) {
  const bool fits =
      Require(inputs[0] == inputs[1], "dimensions of input 1 and 2 should be the same.") &&
      Require(inputs[0] == inputs[2], "dimensions of input 1 and condition should be the same.");
  if (!fits) return std::nullopt;
  return MakeResults({ToExtents(inputs[0])});
}

Results Derive(const InitOnceLayer&, Inputs inputs) {
  if (!Require(inputs[0] == inputs[1], "dimensions of input 1 and 2 should be the same.")) {
    return std::nullopt;
  }
  return MakeResults({ToExtents(inputs[0])});
}

}  // namespace quiren::qir::derivation
