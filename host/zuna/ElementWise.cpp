// The element-wise operation and the activation of ZUNA 1.5 to 2.1. Both read their parameters from
// a command, and let Functions.h compute.

#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Activation;
using zuna1::Function;

// Returns the fixed shift for products of two operands: by how many bits the accelerator shifts
// such a product in addition to the shift in the command. For single operands and their squares,
// see GetFixedShift.
int GetFixedShiftOfProducts(Type type) { return type.IsWide() ? 31 : 19; }

// Returns the factor that the fields `multiplier` and `shift` stand for. Numbers in half precision
// aren't scaled, so their factor is 1.
double ReadFactor(const Command& command, Type type, Field multiplier, Field shift) {
  return type.IsHalf() ? 1 : DecodeFactor(command[multiplier], command[shift], type);
}

// Reads the factors by which an element-wise operation multiplies its operands a and b, or their
// product. `type` is the type of the operands.
void ReadScales(const Command& command, Type type, OperationParameters& operation) {
  // Numbers in half precision aren't scaled.
  if (type.IsHalf()) return;

  const int64_t firstMultiplier = command[Field::firstMultiplier];
  const int64_t secondMultiplier = command[Field::secondMultiplier];
  const int64_t firstShift = command[Field::firstShift];
  // The field secondShift says by how many bits b is shifted further than a.
  const int64_t secondShift = firstShift + command[Field::secondShift];

  // The accelerator always shifts by more bits than the command says: by `fixedShift` more bits for
  // a, b and the square of a, and by even more bits for the product of a and b.
  const int fixedShift = GetFixedShift(type);
  const bool isSquare = operation.function == Function::kSquare;
  const int fixedProductShift = isSquare ? fixedShift : GetFixedShiftOfProducts(type);

  operation.firstScale = GetFactor(firstMultiplier, firstShift + fixedShift);
  operation.secondScale = GetFactor(secondMultiplier, secondShift + fixedShift);
  operation.productScale = GetFactor(firstMultiplier, firstShift + fixedProductShift);
}

// Reads the zero points of the operands, which have the type `type`.
void ReadZeroPoints(const Command& command, Type type, OperationParameters& operation) {
  // Normally, the field firstZeroPoint holds the zero point of the first operand. But if the
  // activation comes before this operation, firstZeroPoint holds the zero point of the activation's
  // input. Then the first operand's zero point is in the field activationZeroPoint.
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
  // If the command skips the first channels of its input, the table can begin with entries for
  // these.
  const uint64_t skipped = command.CountSkippedEntries();
  std::vector<double> addends;
  if (type.IsHalf()) {
    const auto table = command.ReadTable<uint16_t>(Field::addendsAddress, channels, skipped);
    for (const uint16_t bits : table) addends.push_back(Float16::ToFloat(bits));
    return addends;
  }

  // The accelerator adds an integer from the table, and then shifts the sum to the right. So the
  // integer is shifted, too.
  const int shift = command[Field::firstShift];
  const auto table = command.ReadTable<int32_t>(Field::addendsAddress, channels, skipped);
  for (const int32_t addend : table) addends.push_back(std::ldexp(addend, -shift));
  return addends;
}

}  // namespace

// Applies the command's element-wise operation to `input` and, if it has two operands, to `second`.
Tensor ApplyElementWise(const Command& command, const Tensor& input, const Tensor* second,
                        Type resultType) {
  // Collect the operation's parameters from the command.
  const auto function = command.As<Function>(Field::function);
  OperationParameters operation = {.function = function};
  ReadZeroPoints(command, input.type, operation);
  ReadScales(command, input.type, operation);
  // The command can exchange the operands, for example to compute second - input.
  operation.isExchanged = command[Field::exchanged] != 0;
  // These two functions add numbers from a table, one for each channel.
  if (function == Function::kAddTable || function == Function::kMultiplyAddTable) {
    operation.addends = ReadAddends(command, input.type, input.extents.channels);
  }

  // Compute the result. Combine returns std::nullopt for an unknown function.
  const float resultZero = resultType.DecodeZeroPoint(command[Field::functionZeroPoint]);
  const std::optional<Tensor> result = Combine(operation, input, second, resultType, resultZero);
  if (!result) command.Refuse(Field::function, "there is no such function");
  return *result;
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

  // Normally, the field activationZeroPoint holds the zero point of the result. But if an
  // element-wise operation follows and reads the result as its second operand, the field
  // secondZeroPoint holds it.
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
