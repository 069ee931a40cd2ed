#include "qir/LayerQueries.h"
#include "qir/derivation/Rules.h"

namespace quiren::qir::derivation {

// An operand is repeated along the axes where it has one element; they are aligned at the last.
Results Derive(const TwoOperandLayer& layer, Inputs in) {
  const bool isLonger = in[0].GetRank() >= in[1].GetRank();
  Extents out = Wide(in[isLonger ? 0 : 1]);
  const Dimensions& other = in[isLonger ? 1 : 0];
  for (size_t i = 0; i < other.size(); ++i) {
    int64_t& extent = out[out.size() - other.size() + i];
    if (extent != other[i] && extent != 1 && other[i] != 1) {
      Fail("{}: Dimensions of input1 and input2 should be compatible.", layer.GetKindName());
      return std::nullopt;
    }
    if (extent == 1) extent = other[i];
  }
  return Answer({out});
}

Results Derive(const ChannelWiseBase& layer, Inputs in) {
  const Dimensions &a = in[0], &b = in[1];
  const bool fits =
      Require(!a.empty(), "input 1 rank should not be 0") &&
      FixedAt(layer, "input 1 last dimensions", a, a.GetRank() - 1) &&
      Require(b.GetRank() <= 1 || IsChannelwise(a, b), "input 2 rank should be 0 or 1") &&
      Fixed(layer, "input 2 dimensions", b) &&
      Require(IsChannelwise(a, b), "input 2 size should be equal to input 1 last size or 1.");
  if (!fits) return std::nullopt;
  return Answer({Wide(a)});
}

Results Derive(const ChannelWiseMulAddLayer& layer, Inputs in) {
  const Dimensions &a = in[0], &c = in[2];
  const bool fits = (IsChannelwise(a, c) || HasRank(layer, c, 1, "3rd input rank")) &&
                    Fixed(layer, "3rd input dimensions", c) &&
                    Require(IsChannelwise(a, c),
                            "3rd input size should be equal to 1 or the last size of 1st input.");
  if (!fits) return std::nullopt;
  return Derive(static_cast<const ChannelWiseBase&>(layer), in);
}

Results Derive(const SelectLayer&, Inputs in) {
  const bool fits =
      Require(in[0] == in[1], "dimensions of input 1 and 2 should be the same.") &&
      Require(in[0] == in[2], "dimensions of input 1 and condition should be the same.");
  if (!fits) return std::nullopt;
  return Answer({Wide(in[0])});
}

Results Derive(const InitOnceLayer&, Inputs in) {
  if (!Require(in[0] == in[1], "dimensions of input 1 and 2 should be the same.")) {
    return std::nullopt;
  }
  return Answer({Wide(in[0])});
}

}  // namespace quiren::qir::derivation
