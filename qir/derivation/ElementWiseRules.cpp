#include "qir/LayerQueries.h"
#include "qir/derivation/Rules.h"

namespace quiren::qir::derivation {

// Returns the extents of the result of a layer that combines two tensors element by element. The
// last axes of both correspond. An operand with the extent 1 along an axis is repeated there, so
// the result has the extent of the other operand.
ResultExtents DeriveExtents(const TwoOperandLayer& layer, InputExtents inputs) {
  const bool firstHasMoreAxes = inputs[0].GetRank() >= inputs[1].GetRank();
  Extents out = ToExtents(inputs[firstHasMoreAxes ? 0 : 1]);
  const Dimensions& other = inputs[firstHasMoreAxes ? 1 : 0];
  const size_t missingAxes = out.size() - other.size();

  // Along each axis that both operands have, their extents must be equal, or one of the two extents
  // must be 1.
  for (size_t i = 0; i < other.size(); ++i) {
    const uint32_t otherExtent = other[i];
    int64_t& extent = out[missingAxes + i];
    if (extent != otherExtent && extent != 1 && otherExtent != 1) {
      Fail("{}: Dimensions of input1 and input2 should be compatible.", layer.GetKindName());
      return std::nullopt;
    }
    if (extent == 1) extent = otherExtent;
  }
  return MakeResults({out});
}

// Returns the extents of the result of a channel-wise layer, which are those of the first operand.
// The layer combines each of its channels with a number from the second operand.
ResultExtents DeriveExtents(const ChannelWiseBase& layer, InputExtents inputs) {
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

// Returns the extents of the result, which are those of the first operand, as for all channel-wise
// layers. Returns std::nullopt if an operand doesn't fit: the third one, for example, must have a
// single number, or one for each channel.
ResultExtents DeriveExtents(const ChannelWiseMulAddLayer& layer, InputExtents inputs) {
  const Dimensions &a = inputs[0], &c = inputs[2];
  const bool fits = (IsChannelwise(a, c) || CheckRank(layer, c, 1, "3rd input rank")) &&
                    CheckNotDynamic(layer, "3rd input dimensions", c) &&
                    Require(IsChannelwise(a, c),
                            "3rd input size should be equal to 1 or the last size of 1st input.");
  if (!fits) return std::nullopt;
  return DeriveExtents(static_cast<const ChannelWiseBase&>(layer), inputs);
}

ResultExtents DeriveExtents(const SelectLayer&, InputExtents inputs) {
  const bool fits =
      Require(inputs[0] == inputs[1], "dimensions of input 1 and 2 should be the same.") &&
      Require(inputs[0] == inputs[2], "dimensions of input 1 and condition should be the same.");
  if (!fits) return std::nullopt;
  return MakeResults({ToExtents(inputs[0])});
}

ResultExtents DeriveExtents(const InitOnceLayer&, InputExtents inputs) {
  if (!Require(inputs[0] == inputs[1], "dimensions of input 1 and 2 should be the same.")) {
    return std::nullopt;
  }
  return MakeResults({ToExtents(inputs[0])});
}

}  // namespace quiren::qir::derivation
