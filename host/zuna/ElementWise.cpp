#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Activation;
using zuna1::Function;

// The accelerator scales an integer by a multiplication and a shift to the right. Returns by how
// many bits it shifts, in addition to the shift in the command.
int GetFixedShift(Type type) { return type.IsWide() ? 19 : 11; }

// Returns the factor that the fields `multiplier` and `shift` stand for, divided by
// 2^`furtherShift`. Half-precision numbers aren't scaled: their factor is 1.
double GetFactor(const Command& command, Type type, Field multiplier, Field shift,
                 int furtherShift = 0) {
  if (type.IsHalf()) return 1;
  const int64_t wholeShift = command[shift] + GetFixedShift(type) + furtherShift;
  return std::ldexp(static_cast<double>(command[multiplier]), -static_cast<int>(wholeShift));
}

// Returns what the element-wise operation adds to each channel.
std::vector<double> ReadAddends(const Command& command, Type type, uint32_t channels) {
  if (!command[Field::hasAddends]) command.Refuse(Field::hasAddends, "the function needs them");
  const uint64_t skipped = command.CountSkippedEntries();
  std::vector<double> addends(channels);
  if (type.IsHalf()) {
    const auto halves = command.ReadTable<uint16_t>(Field::addendsAddress, channels, skipped);
    std::ranges::transform(halves, addends.begin(), Float16::ToFloat);
  } else {
    const auto table = command.ReadTable<int32_t>(Field::addendsAddress, channels, skipped);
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

  // If the activation comes first, the first operand is its result, and has the zero point of that.
  const float firstZero = type.DecodeZeroPoint(
      command[command[Field::activatesFirst] ? Field::activationZeroPoint : Field::firstZeroPoint]);
  const float secondZero = command[Field::hasOneScale]
                               ? firstZero
                               : type.DecodeZeroPoint(command[Field::secondZeroPoint]);

  // The shift of the first operand applies to the second operand and to the addends, too.
  const double scale = GetFactor(command, type, Field::firstMultiplier, Field::firstShift);
  // Products of two operands are shifted by 12 or 8 bits more.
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

  const OperationParameters operation = {
      function,    firstZero,         secondZero,
      scale,       secondScale,       function == Function::kSquare ? scale : productScale,
      isExchanged, std::move(addends)};
  const std::optional<Tensor> combined = Combine(
      operation, input, second, result, result.DecodeZeroPoint(command[Field::functionZeroPoint]));
  if (!combined) command.Refuse(Field::function, "there is no such function");
  return *combined;
}

namespace {

// Returns the factors by which a PReLU multiplies negative numbers, one for each channel.
std::vector<double> ReadSlopes(const Command& command, Type type, uint32_t channels) {
  const auto halfToDouble = [](int64_t bits) { return double{Float16::ToFloat(bits)}; };
  if (!command[Field::perChannelSlopes]) {
    return std::vector<double>(
        channels, type.IsHalf()
                      ? halfToDouble(command[Field::negativeMultiplier])
                      : GetFactor(command, type, Field::negativeMultiplier, Field::negativeShift));
  }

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
    case Activation::kClamp:
    case Activation::kClampToo:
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
  // If an element-wise operation follows, the result is one of its operands. The second operand has
  // a zero point of its own.
  const bool isSecondOperand = isFirst && command[Field::function] && command[Field::exchanged];
  const std::optional<Tensor> activated =
      Activate(activation, input, result,
               result.DecodeZeroPoint(
                   command[isSecondOperand ? Field::secondZeroPoint : Field::activationZeroPoint]));
  if (!activated) {
    command.Refuse(Field::activation, "there is no such function, or integers need a table for it");
  }
  return *activated;
}

}  // namespace quiren::host::zuna
