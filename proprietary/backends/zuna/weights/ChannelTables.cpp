#include "proprietary/backends/zuna/weights/ChannelTables.h"

#include <algorithm>

#include "common/Log.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/weights/ConstantElements.h"

namespace quiren::zuna {
namespace {

// The element-wise stage always shifts by so many bits more than a command says. The number depends
// on the element type, and is larger for products than for sums.
constexpr int32_t kHiddenShift8Bit = 11, kHiddenShift16Bit = 19;
constexpr int32_t kHiddenProductShift8Bit = 19, kHiddenProductShift16Bit = 31;
int32_t GetHiddenShift(qir::DataType type) {
  return qir::GetDataTypeSize(type) == 1 ? kHiddenShift8Bit : kHiddenShift16Bit;
}

// Returns the elements as they are stored, without applying scale or zero point.
template <typename T>
std::vector<T> CopyStoredValues(const qir::Constant& constant) {
  std::vector<T> stored;
  WithElements(constant, [&](auto values) {
    for (const auto& value : values) stored.push_back(static_cast<T>(ToInteger(value)));
  });
  return stored;
}

// Returns value * factor * 2^(-shift), rounded down. Wraps around if that needs more than 64 bits.
int64_t Scale(int64_t value, int64_t factor, int32_t shift) {
  const uint64_t product = static_cast<uint64_t>(value) * static_cast<uint64_t>(factor);
  if (shift < 0) return shift > -64 ? product << -shift : 0;
  return static_cast<int64_t>(product) >> std::min(shift, 63);
}

}  // namespace

std::vector<int32_t> MakeAddends(const qir::ChannelWiseBase& layer) {
  // ChannelWiseAdd adds its second operand, ChannelWiseMulAdd its third.
  const bool multiplies = layer.Is<qir::ChannelWiseMulAddLayer>();
  const qir::Constant& constant = *AsConstant(layer.GetInput(multiplies ? 2 : 1));
  const qir::Shape& input = layer.GetInput(0)->shape;
  const double outputScale = layer.GetOutput()->shape.GetScale();
  const int32_t hiddenShift = GetHiddenShift(input.type);
  const QuantizedMultiplier factor =
      QuantizeMultiplier(constant.shape.GetScale() / outputScale, hiddenShift);

  // The stage shifts the sum by what the first operand needs, so that is taken off the addend's
  // shift.
  int64_t multiplier = factor.multiplier;
  int32_t shift;
  if (multiplies) {
    const double product = double{input.GetScale()} * layer.GetInput(1)->shape.GetScale();
    const int32_t hiddenProductShift =
        hiddenShift == kHiddenShift8Bit ? kHiddenProductShift8Bit : kHiddenProductShift16Bit;
    const int32_t productShift =
        QuantizeMultiplier(product / outputScale, hiddenProductShift).shift;
    shift = factor.shift - productShift + hiddenProductShift;
  } else {
    const int32_t inputShift =
        QuantizeMultiplier(input.GetScale() / outputScale, hiddenShift).shift;
    multiplier <<= 31 - hiddenShift;
    shift = 31 + std::max(0, factor.shift - inputShift);
  }

  const char* warning = multiplies
                            ? "BNMulAdd C2 table entry exceeds its limit."
                            : "Channel-wise addition coefficient table entry exceeds its limit.";
  std::vector<int32_t> addends;
  WithElements(constant, [&](auto values) {
    for (const auto& value : values) {
      const int64_t steps = int64_t{ToInteger(value)} - constant.shape.GetZeroPoint();
      const int64_t addend = Scale(steps, multiplier, shift);
      if (addend != static_cast<int32_t>(addend)) LogWarning("{}", warning);
      addends.push_back(static_cast<int32_t>(addend));
    }
  });
  return addends;
}

std::vector<int8_t> MakeFactors8(const qir::Constant& constant) {
  return CopyStoredValues<int8_t>(constant);
}
std::vector<int16_t> MakeFactors16(const qir::Constant& constant) {
  return CopyStoredValues<int16_t>(constant);
}

std::vector<uint16_t> MakeHalves(const qir::Constant& constant) {
  std::vector<uint16_t> halves;
  WithElements(constant, [&](auto values) {
    for (const auto& value : values) halves.push_back(Float16::FromFloat(float(value)));
  });
  return halves;
}

std::vector<float> GetSlopes(const qir::Shape& type, llvm::ArrayRef<uint8_t> bytes) {
  const auto scales = type.quant.GetScales();
  const auto zeroPoints = type.quant.GetZeroPoints();
  const bool isSymmetric = qir::IsSymmetric(type.type);
  // There is one scale for all slopes, or one for each. The same holds for zero points.
  std::vector<float> slopes;
  WithElements({type.type, bytes}, [&](auto values) {
    for (size_t i = 0; i < values.size(); ++i) {
      if constexpr (std::is_integral_v<typename decltype(values)::value_type>) {
        const int64_t zero = isSymmetric ? 0 : zeroPoints[std::min(i, zeroPoints.size() - 1)];
        slopes.push_back(scales[std::min(i, scales.size() - 1)] * float(values[i] - zero));
      } else {
        slopes.push_back(float(values[i]));
      }
    }
  });
  return slopes;
}

std::vector<float> GetSlopes(const qir::PReluLayer& layer) {
  const qir::Constant& slopes = *AsConstant(layer.GetInput(1));
  return GetSlopes(slopes.shape, Elements(slopes).bytes);
}

SlopeTables MakeSlopeTables(const qir::Shape& input, const qir::Shape& output,
                            llvm::ArrayRef<float> slopes) {
  const float ratio = input.GetScale() / output.GetScale();
  SlopeTables tables;
  for (const float slope : slopes) {
    const auto factor = QuantizeMultiplier(ratio * slope).FitShift(GetHiddenShift(output.type));
    tables.multipliers.push_back(factor.multiplier);
    tables.shifts.push_back(factor.shift);
  }
  return tables;
}

SlopeTables MakeSlopeTables(const qir::PReluLayer& layer) {
  return MakeSlopeTables(layer.GetInput(0)->shape, layer.GetOutput()->shape, GetSlopes(layer));
}

}  // namespace quiren::zuna
