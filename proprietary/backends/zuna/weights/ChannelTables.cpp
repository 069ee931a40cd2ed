#include "proprietary/backends/zuna/weights/ChannelTables.h"

#include <algorithm>

#include "common/Log.h"
#include "proprietary/backends/zuna/HiddenShift.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/weights/ConstantElements.h"

namespace quiren::zuna {
namespace {

// Returns the elements as integers of type T, without applying scale or zero point.
template <typename T>
std::vector<T> CopyStoredValues(const qir::Constant& constant) {
  std::vector<T> stored;
  WithElements(constant, [&](auto values) {
    for (const auto& value : values) stored.push_back(static_cast<T>(ToInteger(value)));
  });
  return stored;
}

// Operands of channel-wise layers. If the layer adds, its last operand holds the addends.
enum Operand : uint32_t { kInput, kSecond, kThird };

// Returns which operand of a ChannelWiseAdd or ChannelWiseMulAdd holds the addends.
Operand GetAddendOperand(const qir::ChannelWiseBase& layer) {
  return layer.Is<qir::ChannelWiseMulAddLayer>() ? kThird : kSecond;
}

// Returns the factor that converts elements of an operand to the scale of the result.
QuantizedMultiplier GetFactorToResult(const qir::ChannelWiseBase& layer, Operand operand) {
  const double resultScale = layer.GetOutput()->shape.GetScale();
  return QuantizeMultiplier(layer.GetInput(operand)->shape.GetScale() / resultScale,
                            GetHiddenShift(layer.GetInput(kInput)->shape.type));
}

// Returns the shift of the factor that converts products of the first two operands to the scale of
// the result.
int32_t GetShiftOfProducts(const qir::ChannelWiseBase& layer) {
  const qir::Shape &input = layer.GetInput(kInput)->shape, &second = layer.GetInput(kSecond)->shape;
  const double productScale = double{input.GetScale()} * second.GetScale();
  const double resultScale = layer.GetOutput()->shape.GetScale();
  return QuantizeMultiplier(productScale / resultScale, GetHiddenShiftOfProduct(input.type)).shift;
}

// Returns by how many bits the accelerator shifts a sum to the right after it has added an addend.
// The hidden shift isn't included, since it comes before the addition.
int32_t GetShiftOfSums(const qir::ChannelWiseBase& layer) {
  const qir::DataType type = layer.GetInput(kInput)->shape.type;
  if (layer.Is<qir::ChannelWiseMulAddLayer>()) {
    return GetShiftOfProducts(layer) - GetHiddenShiftOfProduct(type);
  }
  // The factors of the input and of the addends can have different shifts. The command holds
  // the smaller one.
  const int32_t inputShift = GetFactorToResult(layer, kInput).shift;
  const int32_t addendShift = GetFactorToResult(layer, kSecond).shift;
  return std::min(inputShift, addendShift) - GetHiddenShift(type);
}

// The factor multiplier * 2^(-shift).
struct AddendFactor {
  int64_t multiplier;
  int32_t shift;
};

// Returns the factor that turns the elements of a constant into addends. It converts them to the
// scale of the result, and makes up for the shift to the right that follows the addition.
AddendFactor GetAddendFactor(const qir::ChannelWiseBase& layer) {
  const QuantizedMultiplier toResult = GetFactorToResult(layer, GetAddendOperand(layer));
  const int32_t shiftAfterAddition = GetShiftOfSums(layer);
  const AddendFactor factor{toResult.multiplier, toResult.shift - shiftAfterAddition};
  if (layer.Is<qir::ChannelWiseMulAddLayer>()) return factor;

  // For a ChannelWiseAdd, raise the shift by `extraBits`, to at least 31 bits. The multiplier grows
  // by as many bits, so the factor stays the same. The addends only change if element * multiplier
  // now overflows 64 bits, since the upper bits are lost then.
  // Before, it is at least the hidden shift.
  const int32_t extraBits = 31 - GetHiddenShift(layer.GetInput(kInput)->shape.type);
  return {factor.multiplier << extraBits, factor.shift + extraBits};
}

// Returns value * factor, rounded down. Wraps around if this, or value * factor.multiplier, needs
// more than 64 bits.
int64_t Scale(int64_t value, AddendFactor factor) {
  const uint64_t product = static_cast<uint64_t>(value) * static_cast<uint64_t>(factor.multiplier);
  if (factor.shift < 0) return factor.shift > -64 ? product << -factor.shift : 0;
  return static_cast<int64_t>(product) >> std::min(factor.shift, 63);
}

void WarnAboutLargeAddend(const qir::ChannelWiseBase& layer) {
  LogWarning("{}", layer.Is<qir::ChannelWiseMulAddLayer>()
                       ? "BNMulAdd C2 table entry exceeds its limit."
                       : "Channel-wise addition coefficient table entry exceeds its limit.");
}

}  // namespace

// Returns the integers that the accelerator adds to the channels for a ChannelWiseAdd or
// ChannelWiseMulAdd: the elements of the last operand, in the scale of the sums. Afterwards, the
// accelerator shifts the sums to the right, to the scale of the result.
std::vector<int32_t> MakeAddends(const qir::ChannelWiseBase& layer) {
  const qir::Constant& constant = *AsConstant(layer.GetInput(GetAddendOperand(layer)));
  const AddendFactor toScaleOfSums = GetAddendFactor(layer);
  std::vector<int32_t> addends;
  for (const int64_t element : CopyStoredValues<int32_t>(constant)) {
    const int64_t addend = Scale(element - constant.shape.GetZeroPoint(), toScaleOfSums);
    addends.push_back(static_cast<int32_t>(addend));
    if (addends.back() != addend) WarnAboutLargeAddend(layer);  // it has lost its upper bits
  }
  return addends;
}

std::vector<int8_t> MakeFactors8(const qir::Constant& constant) {
  return CopyStoredValues<int8_t>(constant);
}
std::vector<int16_t> MakeFactors16(const qir::Constant& constant) {
  return CopyStoredValues<int16_t>(constant);
}

std::vector<uint16_t> MakeHalfPrecisionTable(const qir::Constant& constant) {
  std::vector<uint16_t> numbers;
  WithElements(constant, [&](auto values) {
    for (const auto& value : values) numbers.push_back(Float16::FromFloat(float(value)));
  });
  return numbers;
}

// Returns the slope that an integer stands for. There is one scale for all slopes, or one for each
// channel. The same holds for zero points.
static float DequantizeSlope(int64_t stored, const qir::Shape& shape, size_t channel) {
  const auto scales = shape.quant.GetScales();
  const auto zeroPoints = shape.quant.GetZeroPoints();
  const float scale = scales[std::min(channel, scales.size() - 1)];
  if (qir::IsSymmetric(shape.type)) return scale * float(stored);
  return scale * float(stored - zeroPoints[std::min(channel, zeroPoints.size() - 1)]);
}

// Returns the slope of a channel as a float. `element` is the slope as the network's constant
// stores it: as a float or a quantized integer. `shape` is the shape of this constant.
template <typename T>
static float ToSlope(T element, const qir::Shape& shape, size_t channel) {
  if constexpr (std::is_integral_v<T>) {
    return DequantizeSlope(element, shape, channel);
  } else {
    return float(element);
  }
}

// Returns the slopes of a PReLU, which are its factors for negative numbers. `shape` and `bytes`
// are those of the constant that holds them.
std::vector<float> GetSlopes(const qir::Shape& shape, llvm::ArrayRef<uint8_t> bytes) {
  std::vector<float> slopes;
  WithElements({shape.type, bytes}, [&](auto elements) {  // an array of the constant's own type
    for (size_t channel = 0; channel < elements.size(); ++channel) {
      slopes.push_back(ToSlope(elements[channel], shape, channel));
    }
  });
  return slopes;
}

std::vector<float> GetSlopes(const qir::PReluLayer& layer) {
  const qir::Constant& slopes = *AsConstant(layer.GetInput(1));
  return GetSlopes(slopes.shape, Elements(slopes).bytes);
}

// Returns the factors for negative numbers in a PReLU with an integer result. Each is slope * input
// scale / output scale, in fixed point: as a multiplier and a shift to the right. The shift leaves
// out the bits by which the accelerator always shifts, the hidden shift.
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
