// The element-wise operation and the activation of ZUNA 1.5 to 2.1. Both read their parameters from
// a command, and let Functions.h compute.

#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Activation;
using zuna1::Function;

// Returns the factor by which the accelerator scales an integer of type `type`. It multiplies by
// `multiplier`, and shifts to the right by `shift` bits and by a fixed number of further bits.
double DecodeFactor(int64_t multiplier, int64_t shift, Type type) {
  const int fixedShift = type.IsWide() ? 19 : 11;
  return std::ldexp(static_cast<double>(multiplier), -static_cast<int>(shift + fixedShift));
}

// Returns the factor that the fields `multiplier` and `shift` stand for. Numbers in half precision
// aren't scaled, so their factor is 1.
double ReadFactor(const Command& command, Type type, Field multiplier, Field shift) {
  return type.IsHalf() ? 1 : DecodeFactor(command[multiplier], command[shift], type);
}

// Reads the factors by which an element-wise operation multiplies its operands, or their product.
// `type` is the type of the operands.
void ReadScales(const Command& command, Type type, OperationParameters& operation) {
  // Numbers in half precision aren't scaled.
  if (type.IsHalf()) return;
  const double firstFactor = ReadFactor(command, type, Field::firstMultiplier, Field::firstShift);
  operation.firstScale = firstFactor;

  // For a sum of the operands a and b, the accelerator computes
  //   (a * firstMultiplier + b * secondMultiplier / 2^secondShift) / 2^firstShift
  // and shifts by a fixed number of further bits. So both shifts apply to b.
  const int shiftOfSum = static_cast<int>(command[Field::firstShift]);
  const double secondFactor =
      ReadFactor(command, type, Field::secondMultiplier, Field::secondShift);
  operation.secondScale = std::ldexp(secondFactor, -shiftOfSum);

  // A product is multiplied by the first operand's factor, and then shifted to the right by a fixed
  // number of further bits. A square isn't shifted further.
  constexpr int kProductShift8Bit = 8, kProductShift16Bit = 12;
  const int productShift = type.IsWide() ? kProductShift16Bit : kProductShift8Bit;
  const bool isSquare = operation.function == Function::kSquare;
  operation.productScale = isSquare ? firstFactor : std::ldexp(firstFactor, -productShift);
}

// Reads the zero points of the operands, which have the type `type`.
void ReadZeroPoints(const Command& command, Type type, OperationParameters& operation) {
  // If the activation comes first, the first operand is its result, whose zero point is in another
  // field.
  const Field firstZeroPoint =
      command[Field::activatesFirst] ? Field::activationZeroPoint : Field::firstZeroPoint;
  operation.firstZero = type.DecodeZeroPoint(command[firstZeroPoint]);

  // With hasOneScale, both operands have the same zero point.
  operation.secondZero = command[Field::hasOneScale]
                             ? operation.firstZero
                             : type.DecodeZeroPoint(command[Field::secondZeroPoint]);
}

// Returns the table of numbers that functions such as kAddTable add, one for each channel.
std::vector<double> ReadAddends(const Command& command, Type type, uint32_t channels) {
  if (!command[Field::hasAddends]) command.Refuse(Field::hasAddends, "the function needs them");
  // The table can begin with entries for channels that the command skips when it reads its input.
  const uint64_t skipped = command.CountSkippedEntries();
  std::vector<double> addends(channels);
  if (type.IsHalf()) {
    const auto table = command.ReadTable<uint16_t>(Field::addendsAddress, channels, skipped);
    std::ranges::transform(table, addends.begin(), Float16::ToFloat);
  } else {
    // The accelerator adds them before it applies the first operand's shift.
    const int shift = command[Field::firstShift];
    const auto table = command.ReadTable<int32_t>(Field::addendsAddress, channels, skipped);
    std::ranges::transform(table, addends.begin(),
                           [&](int32_t addend) { return std::ldexp(addend, -shift); });
  }
  return addends;
}

}  // namespace

// Applies the command's element-wise operation to `input` and, if it has two operands, to `second`.
// `result` is the type of the result.
Tensor ApplyElementWise(const Command& command, const Tensor& input, const Tensor* second,
                        Type result) {
  // Collect the operation's parameters from the command.
  const Type type = input.type;
  OperationParameters operation = {.function = command.As<Function>(Field::function),
                                   .isExchanged = command[Field::exchanged] != 0};
  ReadZeroPoints(command, type, operation);
  ReadScales(command, type, operation);
  if (operation.function == Function::kAddTable ||
      operation.function == Function::kMultiplyAddTable) {
    operation.addends = ReadAddends(command, type, input.extents.channels);
  }

  // Combine computes all elements of the result. It returns std::nullopt for an unknown function.
  const float resultZero = result.DecodeZeroPoint(command[Field::functionZeroPoint]);
  const std::optional<Tensor> combined = Combine(operation, input, second, result, resultZero);
  if (!combined) command.Refuse(Field::function, "there is no such function");
  return *combined;
}

namespace {

double HalfToDouble(int64_t bits) { return Float16::ToFloat(bits); }

// Reads a table of slopes for a PReLU, one for each channel.
std::vector<double> ReadSlopeTable(const Command& command, Type type, uint32_t channels) {
  if (!command[Field::hasSlopes]) command.Refuse(Field::hasSlopes, "channels need them");
  // The table can begin with entries for channels that the command skips when it reads its input.
  const uint64_t skipped = command.CountSkippedEntries();
  std::vector<double> slopes;
  if (type.IsHalf()) {
    const auto table = command.ReadTable<uint16_t>(Field::slopesAddress, channels, skipped);
    for (const uint16_t slope : table) slopes.push_back(HalfToDouble(slope));
    return slopes;
  }

  // A slope for integers consists of a multiplier and a shift, which are in two tables.
  if (!command[Field::hasSlopeShifts]) command.Refuse(Field::hasSlopeShifts, "channels need them");
  const auto multipliers = command.ReadTable<int32_t>(Field::slopesAddress, channels, skipped);
  const auto shifts = command.ReadTable<int8_t>(Field::slopeShiftsAddress, channels, skipped);
  for (uint32_t i = 0; i < channels; ++i) {
    slopes.push_back(DecodeFactor(multipliers[i], shifts[i], type));
  }
  return slopes;
}

// Returns the slopes of a PReLU, one for each channel: the factors by which it multiplies negative
// numbers.
std::vector<double> ReadSlopes(const Command& command, Type type, uint32_t channels) {
  if (command[Field::perChannelSlopes]) return ReadSlopeTable(command, type, channels);

  // The command itself holds one slope for all channels.
  const double slope =
      type.IsHalf() ? HalfToDouble(command[Field::negativeMultiplier])
                    : ReadFactor(command, type, Field::negativeMultiplier, Field::negativeShift);
  return std::vector<double>(channels, slope);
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
          ReadFactor(command, type, Field::activationMultiplier, Field::activationShift);
      break;
    case Activation::kPReLU:
      activation.scale =
          ReadFactor(command, type, Field::activationMultiplier, Field::activationShift);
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
