#include "proprietary/backends/zuna/weights/LookupTable.h"

#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

using Function = float (*)(float);

float HardSwish(float x) {
  if (x <= -3) return 0;
  return x >= 3 ? x : static_cast<float>((x + 3.0) * x / 6);
}

// Returns the function whose results the accelerator looks up in a table for this kind of layer, or
// nullptr if there is no such table.
Function GetFunction(qir::LayerKind kind) {
  switch (kind) {
    case qir::LayerKind::SigmoidLayer:
      return [](float x) { return 1 / (1 + std::exp(-x)); };
    case qir::LayerKind::TanhLayer:
      return [](float x) { return std::tanh(x); };
    case qir::LayerKind::EluLayer:
      return [](float x) { return x < 0 ? std::exp(x) - 1 : x; };  // with an alpha of 1
    case qir::LayerKind::ExpLayer:
      return [](float x) { return std::exp(x); };
    case qir::LayerKind::HardSwishLayer:
      return HardSwish;
    case qir::LayerKind::RecipLayer:
      return [](float x) { return 1 / (x + 0x1p-23f); };  // has a result for 0, too
    case qir::LayerKind::SqrtLayer:
      return [](float x) { return std::sqrt(x); };
    default:
      return nullptr;
  }
}

// The lowest and the highest value of an integer type.
struct Range {
  int32_t low, high;
};
// Returns the lowest and the highest value of Int8, UInt8 or Int16.
Range GetRange(qir::DataType type) {
  switch (qir::BaseType(type)) {
    case qir::DataType::Int8:
      return {-128, 127};
    case qir::DataType::UInt8:
      return {0, 255};
    default:
      return {-32768, 32767};
  }
}

// Returns the real number that the integer `stored` stands for in a tensor of this type.
float ToNumber(int32_t stored, const qir::Shape& type) {
  return type.GetScale() * static_cast<float>(stored - type.GetZeroPoint());
}

// Returns the integer that stands for `number` in a tensor of this type, or the nearest one that
// the type can hold.
int32_t ToStoredInteger(float number, const qir::Shape& type) {
  const int64_t aboveZero = SaturatingCast<int32_t>(std::round(number / type.GetScale()));
  const int64_t stored = aboveZero + type.GetZeroPoint();
  const Range range = GetRange(type.type);
  return static_cast<int32_t>(std::clamp<int64_t>(stored, range.low, range.high));
}

// To interpolate, the accelerator needs the difference between an entry and the next one. Puts it
// into the upper 16 bits of each entry. The lower 16 bits keep the entry itself.
void StoreDifferencesInUpperBits(std::vector<int32_t>& table, int32_t entryAfterLast) {
  for (size_t i = 0; i < table.size(); ++i) {
    const int32_t next = i + 1 < table.size() ? table[i + 1] : entryAfterLast;
    const uint32_t difference = std::clamp(next - table[i], -32768, 32767);
    table[i] = static_cast<int32_t>(difference << 16 | (table[i] & 0xFFFF));
  }
}

// Moves the entries for -128 to -1 behind those for 0 to 127. This is the order of the input's
// bytes as unsigned numbers.
void OrderByUnsignedByte(std::vector<int32_t>& table) {
  std::rotate(table.begin(), table.begin() + 128, table.end());
}

}  // namespace

// Returns whether the accelerator looks up the results of this layer in a table. It does so for
// many functions of integers, such as a sigmoid.
bool IsLookedUp(const qir::Layer& layer) {
  return GetFunction(layer.GetKind()) && !qir::IsFloat(layer.GetOutput()->shape.type);
}

std::vector<int32_t> MakeLookupTable(const qir::Layer& layer) {
  const auto* elu = layer.As<qir::EluLayer>();
  return MakeLookupTable(layer.GetKind(), layer.GetInput(0)->shape, layer.GetOutput()->shape,
                         elu ? elu->alpha : 1);
}

// Returns the table in which the accelerator looks up a function of integers, such as a sigmoid. It
// has the results for all 8-bit integers, or for every 256th 16-bit integer. `alpha` is the factor
// for negative results of an ELU.
std::vector<int32_t> MakeLookupTable(qir::LayerKind kind, const qir::Shape& input,
                                     const qir::Shape& output, float alpha) {
  const Function function = GetFunction(kind);
  const auto getResult = [&](int32_t storedInput) {
    float result = function(ToNumber(storedInput, input));
    if (kind == qir::LayerKind::EluLayer && result < 0) result *= alpha;
    return ToStoredInteger(result, output);
  };

  constexpr int32_t kEntries = 256;
  const bool is16Bit = qir::GetDataTypeSize(input.type) != 1;
  const int32_t step = is16Bit ? 256 : 1;
  const int32_t lowest = GetRange(input.type).low;
  std::vector<int32_t> table;
  for (int32_t i = 0; i < kEntries; ++i) table.push_back(getResult(lowest + i * step));

  if (is16Bit) {
    // The accelerator interpolates between two entries, and needs their difference for that.
    StoreDifferencesInUpperBits(table, /*entryAfterLast=*/getResult(lowest + kEntries * step));
  }
  // The entries are ordered from the lowest input to the highest, except for this type.
  if (input.type == qir::DataType::Int8Asymmetric) OrderByUnsignedByte(table);
  return table;
}

}  // namespace quiren::zuna
