#include "proprietary/backends/zuna/weights/ChannelTables.h"

#include <algorithm>

#include "common/Log.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/weights/ConstantElements.h"

namespace quiren::zuna {
namespace {

// The element-wise stage multiplies integers by a fixed-point factor, and shifts the product to the
// right. It always shifts by this many bits more than a command says.
int32_t GetHiddenShift(qir::DataType type) { return qir::GetDataTypeSize(type) == 1 ? 11 : 19; }
// The same for the product of two operands, which has more bits.
int32_t GetHiddenProductShift(qir::DataType type) {
  return qir::GetDataTypeSize(type) == 1 ? 19 : 31;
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

// Operands of channel-wise layers. The last one of a layer that adds holds the addends.
enum Operand : uint32_t { kInput, kSecond, kThird };

// The factor multiplier * 2^(-shift), by which the elements of a constant are multiplied to get the
// addends. It brings them to the scale of the result. The accelerator shifts the sums to the right
// afterwards, so the factor also shifts the addends as far to the left.
struct AddendFactor {
  int64_t multiplier;
  int32_t shift;
};

// Returns the factor by which the elements of a ChannelWiseAdd's constant are multiplied to get its
// addends. The accelerator shifts the sums by the smaller one of two shifts: those that bring the
// input and the addends to the scale of the result.
AddendFactor GetFactorForAdd(const qir::ChannelWiseBase& layer) {
  constexpr int32_t kFractionBits = 31;  // of a multiplier
  const qir::Shape &input = layer.GetInput(kInput)->shape,
                   &addends = layer.GetInput(kSecond)->shape;

  const double outputScale = layer.GetOutput()->shape.GetScale();
  const int32_t hiddenShift = GetHiddenShift(input.type);
  const auto ofInput = QuantizeMultiplier(input.GetScale() / outputScale, hiddenShift);
  const auto ofAddends = QuantizeMultiplier(addends.GetScale() / outputScale, hiddenShift);

  // The accelerator shifts the sums by less than the addends need, if the input needs a smaller
  // shift. This is the difference.
  const int32_t missingShift = std::max(0, ofAddends.shift - ofInput.shift);
  // The factor is ofAddends.multiplier * 2^(-hiddenShift - missingShift). Here, multiplier and
  // shift are both given with kFractionBits in place of the hidden shift.
  return {int64_t{ofAddends.multiplier} << (kFractionBits - hiddenShift),
          kFractionBits + missingShift};
}

// Returns the factor by which the elements of a ChannelWiseMulAdd's last constant are multiplied to
// get its addends. The accelerator shifts the sums as far as is needed to bring the product of the
// first two operands to the scale of the result.
AddendFactor GetFactorForMulAdd(const qir::ChannelWiseBase& layer) {
  const qir::Shape &input = layer.GetInput(kInput)->shape,
                   &factors = layer.GetInput(kSecond)->shape,
                   &addends = layer.GetInput(kThird)->shape;

  const double outputScale = layer.GetOutput()->shape.GetScale();
  const double productScale = double{input.GetScale()} * factors.GetScale();
  const int32_t hiddenProductShift = GetHiddenProductShift(input.type);
  const auto ofProduct = QuantizeMultiplier(productScale / outputScale, hiddenProductShift);
  const auto ofAddends =
      QuantizeMultiplier(addends.GetScale() / outputScale, GetHiddenShift(input.type));

  // The accelerator shifts the product by the hidden shift before it adds, and by the rest
  // afterwards.
  const int32_t shiftOfSums = ofProduct.shift - hiddenProductShift;
  return {ofAddends.multiplier, ofAddends.shift - shiftOfSums};
}

}  // namespace

// Returns what an integer ChannelWiseAdd or ChannelWiseMulAdd adds to each channel. For an element
// x, the accelerator computes ((x * factor >> hidden shift) + addend) >> shift. The addend has the
// scale of the result, but is larger by 2^shift, since the last shift applies to it, too.
std::vector<int32_t> MakeAddends(const qir::ChannelWiseBase& layer) {
  const bool multiplies = layer.Is<qir::ChannelWiseMulAddLayer>();
  const qir::Constant& constant = *AsConstant(layer.GetInput(multiplies ? kThird : kSecond));
  const AddendFactor factor = multiplies ? GetFactorForMulAdd(layer) : GetFactorForAdd(layer);
  const char* warning = multiplies
                            ? "BNMulAdd C2 table entry exceeds its limit."
                            : "Channel-wise addition coefficient table entry exceeds its limit.";

  std::vector<int32_t> addends;
  WithElements(constant, [&](auto values) {
    for (const auto& value : values) {
      // Without its zero point, an element is proportional to the number that it stands for.
      const int64_t aboveZero = int64_t{ToInteger(value)} - constant.shape.GetZeroPoint();
      const int64_t addend = Scale(aboveZero, factor.multiplier, factor.shift);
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

std::vector<uint16_t> MakeHalfPrecisionTable(const qir::Constant& constant) {
  std::vector<uint16_t> numbers;
  WithElements(constant, [&](auto values) {
    for (const auto& value : values) numbers.push_back(Float16::FromFloat(float(value)));
  });
  return numbers;
}

// Returns the slopes of a PReLU as real numbers: one for all channels, or one for each. A PReLU
// multiplies negative numbers by its slope. `type` and `bytes` are those of the constant that holds
// the slopes.
std::vector<float> GetSlopes(const qir::Shape& type, llvm::ArrayRef<uint8_t> bytes) {
  const auto scales = type.quant.GetScales();
  const auto zeroPoints = type.quant.GetZeroPoints();
  const bool isSymmetric = qir::IsSymmetric(type.type);

  std::vector<float> slopes;
  WithElements({type.type, bytes}, [&](auto values) {
    constexpr bool kIsInteger = std::is_integral_v<typename decltype(values)::value_type>;
    for (size_t i = 0; i < values.size(); ++i) {
      if constexpr (kIsInteger) {
        // There is one scale for all slopes, or one for each. The same holds for zero points.
        const float scale = scales[std::min(i, scales.size() - 1)];
        const int64_t zero = isSymmetric ? 0 : zeroPoints[std::min(i, zeroPoints.size() - 1)];
        slopes.push_back(scale * float(values[i] - zero));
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

// Returns the factors for negative numbers in a PReLU with an integer result. Each is slope * input
// scale / output scale, in fixed point: as a multiplier and a shift to the right.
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
