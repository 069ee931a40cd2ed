#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Activation;
using zuna1::Function;

// Integers are multiplied, then shifted right by as much as the command says and their width asks
// for.
double GetFactor(const Command& command, Type type, Field multiplier, Field shift, int more = 0) {
  if (type.IsHalf()) return 1;
  const int64_t shifted = command[shift] + (type.IsWide() ? 19 : 11) + more;
  return std::ldexp(static_cast<double>(command[multiplier]), -static_cast<int>(shifted));
}

std::vector<double> ReadAddends(const Command& command, Type type, uint32_t channels) {
  if (!command[Field::hasAddends]) command.Refuse(Field::hasAddends, "the function needs them");
  const uint64_t unused = command.CountUnusedEntries();
  std::vector<double> addends(channels);
  if (type.IsHalf()) {
    const auto halves = command.ReadTable<uint16_t>(Field::addendsAddress, channels, unused);
    std::ranges::transform(halves, addends.begin(), Float16::ToFloat);
  } else {
    const auto table = command.ReadTable<int32_t>(Field::addendsAddress, channels, unused);
    std::ranges::copy(table, addends.begin());
  }
  return addends;
}

}  // namespace

Tensor Combine(const Command& command, const Tensor& input, const Tensor* second, Type result) {
  const Type type = input.type;
  const uint32_t channels = input.extents.channels;
  const auto function = command.As<Function>(Field::function);
  const bool isExchanged = command[Field::exchanged];
  const float firstZero = type.DecodeZeroPoint(
      command[command[Field::activatesFirst] ? Field::activationZeroPoint : Field::firstZeroPoint]);
  const float secondZero = command[Field::hasOneScale]
                               ? firstZero
                               : type.DecodeZeroPoint(command[Field::secondZeroPoint]);
  const double scale = GetFactor(command, type, Field::firstMultiplier, Field::firstShift);
  const double productScale =
      GetFactor(command, type, Field::firstMultiplier, Field::firstShift, type.IsWide() ? 12 : 8);
  const int shift = type.IsHalf() ? 0 : command[Field::firstShift];
  const double secondScale =
      std::ldexp(GetFactor(command, type, Field::secondMultiplier, Field::secondShift), -shift);

  std::vector<double> addends(channels);
  if (function == Function::kAddTable || function == Function::kMultiplyAddTable) {
    addends = ReadAddends(command, type, channels);
    for (double& addend : addends) addend = std::ldexp(addend, -shift);
  }

  const OperationNumbers numbers = {
      function,    firstZero,         secondZero,
      scale,       secondScale,       function == Function::kSquare ? scale : productScale,
      isExchanged, std::move(addends)};
  const std::optional<Tensor> combined = Combine(
      numbers, input, second, result, result.DecodeZeroPoint(command[Field::functionZeroPoint]));
  if (!combined) command.Refuse(Field::function, "there is no such function");
  return *combined;
}

namespace {

// Below 0, one a channel.
std::vector<double> ReadSlopes(const Command& command, Type type, uint32_t channels) {
  const auto ofHalf = [](int64_t bits) { return double{Float16::ToFloat(bits)}; };
  if (!command[Field::perChannelSlopes]) {
    return std::vector<double>(
        channels, type.IsHalf()
                      ? ofHalf(command[Field::negativeMultiplier])
                      : GetFactor(command, type, Field::negativeMultiplier, Field::negativeShift));
  }
  if (!command[Field::hasSlopes]) command.Refuse(Field::hasSlopes, "channels need them");
  const uint64_t unused = command.CountUnusedEntries();
  std::vector<double> slopes;
  if (type.IsHalf()) {
    const auto table = command.ReadTable<uint16_t>(Field::slopesAddress, channels, unused);
    for (const uint16_t slope : table) slopes.push_back(ofHalf(slope));
    return slopes;
  }
  if (!command[Field::hasSlopeShifts]) command.Refuse(Field::hasSlopeShifts, "channels need them");
  const auto multipliers = command.ReadTable<int32_t>(Field::slopesAddress, channels, unused);
  const auto shifts = command.ReadTable<int8_t>(Field::slopeShiftsAddress, channels, unused);
  for (uint32_t i = 0; i < channels; ++i) {
    slopes.push_back(
        std::ldexp(double{1} * multipliers[i], -shifts[i] - (type.IsWide() ? 19 : 11)));
  }
  return slopes;
}

}  // namespace

Tensor Activate(const Command& command, const Tensor& input, Type result) {
  const Type type = input.type;
  if (command[Field::hasLookup]) {
    if (type.IsHalf()) command.Refuse(Field::hasLookup, "functions of halves need no table");
    return LookUp(command.ReadTable<uint32_t>(Field::lookupAddress, 256), input, result);
  }

  const bool isFirst = command[Field::activatesFirst];
  ActivationNumbers numbers = {command.As<Activation>(Field::activation)};
  numbers.zeroPoint =
      type.DecodeZeroPoint(command[isFirst ? Field::firstZeroPoint : Field::functionZeroPoint]);
  numbers.low = type.Decode(command[Field::low]);
  numbers.high = type.Decode(command[Field::high]);
  switch (numbers.function) {
    case Activation::kElu:
      numbers.slopes = {Float16::ToFloat(command[Field::negativeMultiplier])};
      break;
    case Activation::kClamp:
    case Activation::kClampToo:
    case Activation::kReLU:
      if (type.IsHalf() && numbers.function == Activation::kReLU) break;
      if (!(numbers.low <= numbers.high)) {
        command.Refuse(Field::low, "it lies above the upper bound");
      }
      if (!command[Field::rescalesClamped]) break;
      numbers.scale = GetFactor(command, type, Field::activationMultiplier, Field::activationShift);
      break;
    case Activation::kPReLU:
      numbers.scale = GetFactor(command, type, Field::activationMultiplier, Field::activationShift);
      numbers.slopes = ReadSlopes(command, type, input.extents.channels);
      break;
    default:
      break;
  }
  // It becomes an operand of the function that follows.
  const bool isSecondOperand = isFirst && command[Field::function] && command[Field::exchanged];
  const std::optional<Tensor> activated =
      Activate(numbers, input, result,
               result.DecodeZeroPoint(
                   command[isSecondOperand ? Field::secondZeroPoint : Field::activationZeroPoint]));
  if (!activated) {
    command.Refuse(Field::activation, "there is no such function, or integers need a table for it");
  }
  return *activated;
}

}  // namespace quiren::host::zuna
