#include "proprietary/backends/zuna/weights/LookupTable.h"

#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

using Function = float (*)(float);

// Returns the function whose results the accelerator looks up in a table for this kind of layer, or
// nullptr if there is no such table.
Function GetFunction(qir::LayerKind kind) {
  switch (kind) {
    case qir::LayerKind::SigmoidLayer:
      return [](float x) { return 1 / (1 + std::exp(-x)); };
    case qir::LayerKind::TanhLayer:
      return [](float x) { return std::tanh(x); };
    case qir::LayerKind::EluLayer:
      return [](float x) { return x < 0 ? std::exp(x) - 1 : x; };
    case qir::LayerKind::ExpLayer:
      return [](float x) { return std::exp(x); };
    case qir::LayerKind::HardSwishLayer:
      return [](float x) {
        return x <= -3 ? 0 : x >= 3 ? x : static_cast<float>((x + 3.0) * x / 6);
      };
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
// Returns the lowest and the highest value of an 8-bit or 16-bit integer type.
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

// To interpolate, the accelerator needs the difference between an entry and the next one. Puts it
// into the upper 16 bits of each entry. The lower 16 bits keep the entry itself.
void AddDifferences(std::vector<int32_t>& table, int32_t entryAfterLast) {
  for (size_t i = 0; i < table.size(); ++i) {
    const int32_t next = i + 1 < table.size() ? table[i + 1] : entryAfterLast;
    const uint32_t difference = std::clamp(next - table[i], -32768, 32767);
    table[i] = static_cast<int32_t>(difference << 16 | (table[i] & 0xFFFF));
  }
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

// Returns the table in which the accelerator looks up the results of a function such as a sigmoid,
// for integers. 8-bit input has an entry for each value. 16-bit input has one for every 256th
// value, and the accelerator interpolates between two entries. `alpha` is the parameter of an ELU,
// which multiplies its negative results.
std::vector<int32_t> MakeLookupTable(qir::LayerKind kind, const qir::Shape& input,
                                     const qir::Shape& output, float alpha) {
  const Function function = GetFunction(kind);
  const Range inputRange = GetRange(input.type), outputRange = GetRange(output.type);

  const bool is16Bit = qir::GetDataTypeSize(input.type) != 1;
  const int32_t valuesPerEntry = is16Bit ? 256 : 1;

  // Returns the result for entry `i`, as the output stores it.
  const auto computeEntry = [&](int32_t i) {
    const int32_t storedInput = inputRange.low + i * valuesPerEntry;
    const auto x = static_cast<float>(storedInput - input.GetZeroPoint());
    float y = function(input.GetScale() * x);
    if (kind == qir::LayerKind::EluLayer && y < 0) y *= alpha;

    // Convert the real result to an integer with the output's scale and zero point.
    const int64_t aboveZero = SaturatingCast<int32_t>(std::round(y / output.GetScale()));
    const int64_t storedOutput = aboveZero + output.GetZeroPoint();
    return static_cast<int32_t>(
        std::clamp<int64_t>(storedOutput, outputRange.low, outputRange.high));
  };

  constexpr int32_t kEntries = 256;
  std::vector<int32_t> table(kEntries);
  for (int32_t i = 0; i < kEntries; ++i) table[i] = computeEntry(i);

  if (is16Bit) {
    AddDifferences(table, /*entryAfterLast=*/computeEntry(kEntries));
  } else if (input.type == qir::DataType::Int8Asymmetric) {
    // For this type, the accelerator takes the stored byte as an unsigned index, so 0 to 127 come
    // before -128 to -1.
    std::rotate(table.begin(), table.begin() + 128, table.end());
  }
  return table;
}

}  // namespace quiren::zuna
