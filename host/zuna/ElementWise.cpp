// The element-wise operation and the activation of ZUNA 1.5 to 2.1. Both read their parameters from
// a command, and let Functions.h compute.

#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Activation;
using zuna1::Function;

// The accelerator scales an integer by a multiplication and a shift to the right. Returns the
// number of bits by which it always shifts. The command only says how many more there are.
int GetFixedShift(Type type) { return type.IsWide() ? 19 : 11; }

// Returns the factor that the fields `multiplier` and `shift` stand for. `furtherShift` is a number
// of bits by which the accelerator shifts to the right in addition. Numbers in half precision
// aren't scaled, so their factor is 1.
double GetFactor(const Command& command, Type type, Field multiplier, Field shift,
                 int furtherShift = 0) {
  if (type.IsHalf()) return 1;
  const int64_t totalShift = command[shift] + GetFixedShift(type) + furtherShift;
  return std::ldexp(static_cast<double>(command[multiplier]), -static_cast<int>(totalShift));
}

// Returns the table of numbers that functions such as kAddTable add, one for each channel.
std::vector<double> ReadAddends(const Command& command, Type type, uint32_t channels) {
  if (!command[Field::hasAddends]) command.Refuse(Field::hasAddends, "the function needs them");
  const uint64_t skipped = command.CountSkippedEntries();
  std::vector<double> addends(channels);
  if (type.IsHalf()) {
    const auto table = command.ReadTable<uint16_t>(Field::addendsAddress, channels, skipped);
    std::ranges::transform(table, addends.begin(), Float16::ToFloat);
  } else {
    const auto table = command.ReadTable<int32_t>(Field::addendsAddress, channels, skipped);
    std::ranges::copy(table, addends.begin());
  }
  return addends;
}

}  // namespace

// Applies the command's element-wise operation to `input` and, if it has two operands, to `second`.
// Reads the scales and zero points of the operands, and the zero point of the result.
Tensor Combine(const Command& command, const Tensor& input, const Tensor* second, Type result) {
  const Type type = input.type;
  const uint32_t channels = input.extents.channels;
  const auto function = command.As<Function>(Field::function);
  const bool isExchanged = command[Field::exchanged];

  // If the activation comes first, the first operand is its result, whose zero point is in another
  // field.
  const float firstZero = type.DecodeZeroPoint(
      command[command[Field::activatesFirst] ? Field::activationZeroPoint : Field::firstZeroPoint]);
  const float secondZero = command[Field::hasOneScale]
                               ? firstZero
                               : type.DecodeZeroPoint(command[Field::secondZeroPoint]);

  // The accelerator shifts whole sums by the first operand's shift. So this shift applies to the
  // second operand and to the addends, too.
  const double scale = GetFactor(command, type, Field::firstMultiplier, Field::firstShift);
  const int furtherShiftOfProducts = type.IsWide() ? 12 : 8;
  const double productScale =
      GetFactor(command, type, Field::firstMultiplier, Field::firstShift, furtherShiftOfProducts);
  const int shift = type.IsHalf() ? 0 : command[Field::firstShift];
  const double secondScale =
      std::ldexp(GetFactor(command, type, Field::secondMultiplier, Field::secondShift), -shift);

  std::vector<double> addends(channels);
  if (function == Function::kAddTable || function == Function::kMultiplyAddTable) {
    addends = ReadAddends(command, type, channels);
    for (double& addend : addends) addend = std::ldexp(addend, -shift);
  }

  // The accelerator shifts products further than other results, but not squares.
  const OperationParameters operation = {
      .function = function,
      .firstZero = firstZero,
      .secondZero = secondZero,
      .firstScale = scale,
      .secondScale = secondScale,
      .productScale = function == Function::kSquare ? scale : productScale,
      .isExchanged = isExchanged,
      .addends = std::move(addends)};
  const float resultZero = result.DecodeZeroPoint(command[Field::functionZeroPoint]);
  const std::optional<Tensor> combined = Combine(operation, input, second, result, resultZero);
  if (!combined) command.Refuse(Field::function, "there is no such function");
  return *combined;
}

namespace {

// Returns the factors by which a PReLU multiplies negative numbers, one for each channel.
std::vector<double> ReadSlopes(const Command& command, Type type, uint32_t channels) {
  const auto halfToDouble = [](int64_t bits) { return double{Float16::ToFloat(bits)}; };

  // The command itself can hold one factor for all channels.
  if (!command[Field::perChannelSlopes]) {
    const double slope =
        type.IsHalf() ? halfToDouble(command[Field::negativeMultiplier])
                      : GetFactor(command, type, Field::negativeMultiplier, Field::negativeShift);
    return std::vector<double>(channels, slope);
  }

  // Otherwise there is a table of factors. Those of integers consist of a multiplier and a shift,
  // which are in two tables.
  if (!command[Field::hasSlopes]) command.Refuse(Field::hasSlopes, "channels need them");
  const uint64_t skipped = command.CountSkippedEntries();
  std::vector<double> slopes;
  if (type.IsHalf()) {
    const auto table = command.ReadTable<uint16_t>(Field::slopesAddress, channels, skipped);
    for (const uint16_t slope : table) slopes.push_back(halfToDouble(slope));
    return slopes;
  }

  if (!command[Field::hasSlopeShifts]) command.Refuse(Field::hasSlopeShifts, "channels need them");
  const auto multipliers = command.ReadTable<int32_t>(Field::slopesAddress, channels, skipped);
  const auto shifts = command.ReadTable<int8_t>(Field::slopeShiftsAddress, channels, skipped);
  for (uint32_t i = 0; i < channels; ++i) {
    slopes.push_back(std::ldexp(double{1} * multipliers[i], -shifts[i] - GetFixedShift(type)));
  }
  return slopes;
}

}  // namespace

// Applies the command's activation function to `input`. Functions such as tanh are looked up in a
// table if `input` has integers.
Tensor Activate(const Command& command, const Tensor& input, Type result) {
  const Type type = input.type;
  if (command[Field::hasLookup]) {
    if (type.IsHalf()) command.Refuse(Field::hasLookup, "functions of halves need no table");
    return LookUp(command.ReadTable<uint32_t>(Field::lookupAddress, kLookupEntries), input, result);
  }

  const bool isFirst = command[Field::activatesFirst];
  ActivationParameters activation = {command.As<Activation>(Field::activation)};
  activation.zeroPoint =
      type.DecodeZeroPoint(command[isFirst ? Field::firstZeroPoint : Field::functionZeroPoint]);
  activation.low = type.Decode(command[Field::low]);
  activation.high = type.Decode(command[Field::high]);
  switch (activation.function) {
    case Activation::kElu:
      activation.slopes = {Float16::ToFloat(command[Field::negativeMultiplier])};
      break;
    case Activation::kClampReLU1:
    case Activation::kClampReLU6:
    case Activation::kReLU:
      if (type.IsHalf() && activation.function == Activation::kReLU) break;
      if (!(activation.low <= activation.high)) {
        command.Refuse(Field::low, "it lies above the upper bound");
      }
      if (!command[Field::rescalesClamped]) break;
      activation.scale =
          GetFactor(command, type, Field::activationMultiplier, Field::activationShift);
      break;
    case Activation::kPReLU:
      activation.scale =
          GetFactor(command, type, Field::activationMultiplier, Field::activationShift);
      activation.slopes = ReadSlopes(command, type, input.extents.channels);
      break;
    default:
      break;
  }

  // If an element-wise operation follows, the result is one of its operands. If that is the second
  // one, another field holds its zero point.
  const bool isSecondOperand = isFirst && command[Field::function] && command[Field::exchanged];
  const float resultZero = result.DecodeZeroPoint(
      command[isSecondOperand ? Field::secondZeroPoint : Field::activationZeroPoint]);
  const std::optional<Tensor> activated = Activate(activation, input, result, resultZero);
  if (!activated) {
    command.Refuse(Field::activation, "there is no such function, or integers need a table for it");
  }
  return *activated;
}

}  // namespace quiren::host::zuna
