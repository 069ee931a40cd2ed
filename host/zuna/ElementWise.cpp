#include <cmath>

#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Activation;
using zuna1::Function;

// Calls compute(pixel, its index, results) for each pixel, and rounds the results.
template <class F>
Tensor ForEachPixel(const Tensor& input, Type type, float zeroPoint, F compute) {
  Tensor result(type, input.extents);
  const Rounding round(type, zeroPoint);
  std::vector<double> numbers(input.extents.channels);
  for (uint64_t i = 0; i < input.extents.CountPixels(); ++i) {
    compute(input.GetPixel(i), i, numbers.data());
    round(numbers, result.GetPixel(i));
  }
  return result;
}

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

  const auto apply = [&](auto f) {
    const auto compute = [&](const float* a, uint64_t pixel, double* results) {
      const float* b = a;
      if (second) b = second->GetPixel(second->extents.CountPixels() == 1 ? 0 : pixel);
      if (isExchanged) std::swap(a, b);
      for (uint32_t i = 0; i < channels; ++i) {
        results[i] = f(double{a[i] - firstZero}, double{b[i] - secondZero}, addends[i]);
      }
    };
    return ForEachPixel(input, result, result.DecodeZeroPoint(command[Field::functionZeroPoint]),
                        compute);
  };
  switch (function) {
    case Function::kAddTable:
      return apply([=](double a, double, double addend) { return a * scale + addend; });
    case Function::kMultiplyTable:
    case Function::kMultiply:
      return apply([=](double a, double b, double) { return a * b * productScale; });
    case Function::kMultiplyAddTable:
      return apply(
          [=](double a, double b, double addend) { return a * b * productScale + addend; });
    case Function::kAbs:
      return apply([=](double a, double, double) { return std::abs(a) * scale; });
    case Function::kAdd:
      return apply([=](double a, double b, double) { return a * scale + b * secondScale; });
    case Function::kSubtract:
      return apply([=](double a, double b, double) { return a * scale - b * secondScale; });
    case Function::kSubtractFrom:
      return apply([=](double a, double b, double) { return b * secondScale - a * scale; });
    case Function::kLarger:
      return apply([=](double a, double b, double) { return std::max(a, b) * scale; });
    case Function::kSmaller:
      return apply([=](double a, double b, double) { return std::min(a, b) * scale; });
    case Function::kNegate:
      return apply([=](double a, double, double) { return -a * scale; });
    case Function::kSquare:
      return apply([=](double a, double, double) { return a * a * scale; });
    default:
      command.Refuse(Field::function, "there is no such function");
  }
}

namespace {

// Tables of integers give codes, zero point and all.
Tensor LookUp(const Command& command, const Tensor& input, Type result) {
  const std::vector<uint32_t> table = command.ReadTable<uint32_t>(Field::lookupAddress, 256);
  const uint32_t channels = input.extents.channels;
  const Type type = input.type;
  if (type.IsWide()) {
    return ForEachPixel(input, result, 0, [&](const float* x, uint64_t, double* results) {
      for (uint32_t i = 0; i < channels; ++i) {
        const int32_t code = static_cast<int32_t>(x[i]) + 32768;
        const uint32_t entry = table[code >> 8 & 255];
        const int32_t value = static_cast<int16_t>(entry), step = static_cast<int16_t>(entry >> 16);
        results[i] = value + step * (code & 255) / 256.0;
      }
    });
  }
  const int32_t first = type.dataClass == zuna1::DataClass::kSymmetric8 ? 128 : 0;
  return ForEachPixel(input, result, 0, [&](const float* x, uint64_t, double* results) {
    for (uint32_t i = 0; i < channels; ++i) {
      results[i] = result.Decode(table[(static_cast<int32_t>(x[i]) + first) & 255]);
    }
  });
}

struct Slopes {
  std::vector<double> above, below;  // 0
};

Slopes ReadSlopes(const Command& command, Type type, uint32_t channels) {
  Slopes slopes;
  slopes.above.assign(
      channels, GetFactor(command, type, Field::activationMultiplier, Field::activationShift));
  const auto ofHalf = [](int64_t bits) { return double{Float16::ToFloat(bits)}; };
  if (!command[Field::perChannelSlopes]) {
    slopes.below.assign(
        channels, type.IsHalf()
                      ? ofHalf(command[Field::negativeMultiplier])
                      : GetFactor(command, type, Field::negativeMultiplier, Field::negativeShift));
    return slopes;
  }
  if (!command[Field::hasSlopes]) command.Refuse(Field::hasSlopes, "channels need them");
  const uint64_t unused = command.CountUnusedEntries();
  if (type.IsHalf()) {
    const auto table = command.ReadTable<uint16_t>(Field::slopesAddress, channels, unused);
    for (const uint16_t slope : table) slopes.below.push_back(ofHalf(slope));
    return slopes;
  }
  if (!command[Field::hasSlopeShifts]) command.Refuse(Field::hasSlopeShifts, "channels need them");
  const auto multipliers = command.ReadTable<int32_t>(Field::slopesAddress, channels, unused);
  const auto shifts = command.ReadTable<int8_t>(Field::slopeShiftsAddress, channels, unused);
  for (uint32_t i = 0; i < channels; ++i) {
    slopes.below.push_back(
        std::ldexp(double{1} * multipliers[i], -shifts[i] - (type.IsWide() ? 19 : 11)));
  }
  return slopes;
}

}  // namespace

Tensor Activate(const Command& command, const Tensor& input, Type result) {
  const Type type = input.type;
  const uint32_t channels = input.extents.channels;
  const auto activation = command.As<Activation>(Field::activation);
  if (command[Field::hasLookup]) {
    if (type.IsHalf()) command.Refuse(Field::hasLookup, "functions of halves need no table");
    return LookUp(command, input, result);
  }

  const bool isFirst = command[Field::activatesFirst];
  const float zeroPoint =
      type.DecodeZeroPoint(command[isFirst ? Field::firstZeroPoint : Field::functionZeroPoint]);
  // It becomes an operand of the function that follows.
  const bool isSecondOperand = isFirst && command[Field::function] && command[Field::exchanged];
  const float resultZeroPoint = result.DecodeZeroPoint(
      command[isSecondOperand ? Field::secondZeroPoint : Field::activationZeroPoint]);

  const auto apply = [&](auto f) {
    const auto compute = [&](const float* x, uint64_t, double* results) {
      for (uint32_t i = 0; i < channels; ++i) results[i] = f(x[i], i);
    };
    return ForEachPixel(input, result, resultZeroPoint, compute);
  };
  const auto applyToHalves = [&](auto f) {
    if (!type.IsHalf()) command.Refuse(Field::activation, "integers need a table for it");
    return apply([f](float x, uint32_t) { return f(x); });
  };
  switch (activation) {
    case Activation::kSigmoid:
      return applyToHalves([](float x) { return 1 / (1 + std::exp(-x)); });
    case Activation::kTanh:
      return applyToHalves([](float x) { return std::tanh(x); });
    case Activation::kExp:
      return applyToHalves([](float x) { return std::exp(x); });
    case Activation::kReciprocal:
      return applyToHalves([](float x) { return 1 / x; });
    case Activation::kSquareRoot:
      return applyToHalves([](float x) { return std::sqrt(x); });
    case Activation::kElu: {
      const float slope = Float16::ToFloat(command[Field::negativeMultiplier]);
      return applyToHalves([=](float x) { return x < 0 ? slope * std::expm1(x) : x; });
    }
    case Activation::kClamp:
    case Activation::kClampToo:
    case Activation::kReLU: {
      if (type.IsHalf() && activation == Activation::kReLU) {
        return applyToHalves([](float x) { return x < 0 ? 0 : x; });
      }
      const float low = type.Decode(command[Field::low]), high = type.Decode(command[Field::high]);
      if (!(low <= high)) command.Refuse(Field::low, "it lies above the upper bound");
      const double scale =
          command[Field::rescalesClamped]
              ? GetFactor(command, type, Field::activationMultiplier, Field::activationShift)
              : 1;
      return apply(
          [=](float x, uint32_t) { return (std::clamp(x, low, high) - zeroPoint) * scale; });
    }
    case Activation::kPReLU: {
      const Slopes slopes = ReadSlopes(command, type, channels);
      return apply([&, zeroPoint](float x, uint32_t i) {
        const double distance = x - zeroPoint;
        return distance * (distance < 0 ? slopes.below[i] : slopes.above[i]);
      });
    }
    default:
      command.Refuse(Field::activation, "there is no such function");
  }
}

}  // namespace quiren::host::zuna
