#include "proprietary/backends/zuna/weights/LookupTable.h"

#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

using Function = float (*)(float);

// Returns nullptr for layers that the accelerator computes without a table.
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
      return [](float x) { return 1 / (x + 0x1p-23f); };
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

}  // namespace

bool IsLookedUp(const qir::Layer& layer) {
  return GetFunction(layer.GetKind()) && !qir::IsFloat(layer.GetOutput()->shape.type);
}

std::vector<int32_t> MakeLookupTable(const qir::Layer& layer) {
  const auto* elu = layer.As<qir::EluLayer>();
  return MakeLookupTable(layer.GetKind(), layer.GetInput(0)->shape, layer.GetOutput()->shape,
                         elu ? elu->alpha : 1);
}

std::vector<int32_t> MakeLookupTable(qir::LayerKind kind, const qir::Shape& input,
                                     const qir::Shape& output, float alpha) {
  const Function function = GetFunction(kind);
  const Range from = GetRange(input.type), to = GetRange(output.type);
  const bool is16Bit = qir::GetDataTypeSize(input.type) != 1;
  const int32_t valuesPerEntry = is16Bit ? 256 : 1;
  // Returns the quantised result for entry `i`.
  const auto compute = [&](int32_t i) {
    const int32_t value = from.low + i * valuesPerEntry;
    const auto x = static_cast<float>(value - input.GetZeroPoint());
    float y = function(input.GetScale() * x);
    if (kind == qir::LayerKind::EluLayer && y < 0) y *= alpha;
    const int64_t steps = SaturatingCast<int32_t>(std::round(y / output.GetScale()));
    const int64_t result = steps + output.GetZeroPoint();
    return static_cast<int32_t>(std::clamp<int64_t>(result, to.low, to.high));
  };

  constexpr int32_t kEntries = 256;
  std::vector<int32_t> table(kEntries);
  for (int32_t i = 0; i < kEntries; ++i) table[i] = compute(i);
  if (is16Bit) {
    for (int32_t i = 0; i < kEntries; ++i) {
      const int32_t next = i + 1 < kEntries ? table[i + 1] : compute(kEntries);
      const uint32_t difference = std::clamp(next - table[i], -32768, 32767);
      table[i] = static_cast<int32_t>(difference << 16 | (table[i] & 0xFFFF));
    }
  } else if (input.type == qir::DataType::Int8Asymmetric) {
    // The accelerator takes the stored byte as an unsigned index, so 0 to 127 come before -128 to
    // -1.
    std::rotate(table.begin(), table.begin() + 128, table.end());
  }
  return table;
}

}  // namespace quiren::zuna
