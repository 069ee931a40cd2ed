#include "proprietary/backends/zuna/weights/LookupTable.h"

#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

// A null function for layers that are computed.
using Function = float (*)(float);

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
  const bool isWide = qir::GetDataTypeSize(input.type) != 1;
  const int32_t step = isWide ? 256 : 1;
  const auto compute = [&](int32_t i) {
    const auto code = static_cast<float>(from.low + i * step - input.GetZeroPoint());
    float y = function(input.GetScale() * code);
    if (kind == qir::LayerKind::EluLayer && y < 0) y *= alpha;
    const int64_t steps = SaturatingCast<int32_t>(std::round(y / output.GetScale()));
    const int64_t result = steps + output.GetZeroPoint();
    return static_cast<int32_t>(std::clamp<int64_t>(result, to.low, to.high));
  };

  std::vector<int32_t> table(256);
  for (int32_t i = 0; i < 256; ++i) table[i] = compute(i);
  if (isWide) {
    for (int32_t i = 0; i < 256; ++i) {
      const int32_t next = i < 255 ? table[i + 1] : compute(256);
      const uint32_t way = std::clamp(next - table[i], -32768, 32767);
      table[i] = static_cast<int32_t>(way << 16 | (table[i] & 0xFFFF));
    }
  } else if (input.type == qir::DataType::Int8Asymmetric) {
    // Found by the byte as it is stored.
    std::rotate(table.begin(), table.begin() + 128, table.end());
  }
  return table;
}

}  // namespace quiren::zuna
