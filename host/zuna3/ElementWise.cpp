// The element-wise operation and the activation of ZUNA 3.0. Both read their parameters from a
// packet, and let zuna/Functions.h compute.

#include "host/zuna/Functions.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

using zuna::DecodeFactor;
using zuna::GetFactor;
using zuna::GetFixedShift;

// Returns whether the packet has an activation that is applied first. An element-wise operation can
// follow, but needn't. ActivatesOperand only returns true if one follows.
bool ActivatesFirst(const Packet& packet) {
  return HasActivation(packet) && packet.Get(EWE_CFG::func_order);
}

// Return the zero points of the element-wise operation's operands. The first operand is the first
// tensor, or the second tensor if the field large_scale_for_2nd_tensor is set.
//
// Normally, the field act1_add_const holds the zero point of the first operand. But an activation
// can come before the operation, which then reads the activation's result. In that case,
// act1_add_const holds the zero point of the activation's input, and acti_prelu_zp holds that of
// the operation's first operand.
float GetFirstZeroPoint(const Packet& packet, Type type) {
  return type.DecodeZeroPoint(ActivatesFirst(packet) ? packet.Get(EWE_ACT_PRELU::acti_prelu_zp)
                                                     : packet.Get(EWE_REQUANT::act1_add_const));
}
float GetSecondZeroPoint(const Packet& packet, Type type) {
  const auto function = static_cast<ElementWiseFunction>(packet.Get(EWE_CFG::ewe_func));
  if (function == ElementWiseFunction::kLarger || function == ElementWiseFunction::kSmaller) {
    return GetFirstZeroPoint(packet, type);
  }
  return type.DecodeZeroPoint(packet.Get(EWE_REQUANT::act2_add_const));
}

// Returns the zero point of the element-wise operation's result.
float GetResultZeroPoint(const Packet& packet, Type type) {
  return type.DecodeZeroPoint(packet.Get(EWE_REQUANT::add_out_const));
}

// Refuses a result of half precision for an integer operand, and the other way round.
void CheckResultType(const Packet& packet, Type from, Type to) {
  if (from.IsHalf() != to.IsHalf()) {
    Refuse(packet, EWE_CFG::data_out_type, "integers and halves don't become each other");
  }
}

// Returns the first `count` numbers of the table that the command CFLD_BN loads. Its field mul_addr
// has the address of the table in memory. The numbers have the type `type`.
std::vector<float> ReadOperandNumbers(const Tables& tables, Type type, size_t count) {
  std::vector<float> numbers(count);
  if (type.GetSize() == 1) {
    const auto codes = tables.Read<uint8_t>(CFLD_BN::mul_addr, count);
    for (size_t i = 0; i < count; ++i) numbers[i] = type.Decode(codes[i]);
  } else {
    const auto codes = tables.Read<uint16_t>(CFLD_BN::mul_addr, count);
    for (size_t i = 0; i < count; ++i) numbers[i] = type.Decode(codes[i]);
  }
  return numbers;
}

// Returns the second tensor of an element-wise operation that reads it from a table. This tensor
// has one pixel, with a value for each channel of `input`.
Tensor ReadOperandTable(const Packet& packet, const Tables& tables, const Tensor& input) {
  // Two fields of the packet say where on the chip the table lies. Check that the command CFLD_BN,
  // which has loaded the table, says the same.
  tables.CheckPlaceOnChip(packet, EWE_CFG::bn_const_sram_startptr_0, CFLD_BN::sram_startptr_0);
  tables.CheckPlaceOnChip(packet, EWE_CFG::bn_const_sram_startptr_1, CFLD_BN::sram_startptr_1);

  // The accelerator has a copy of the table on the chip. The simulator has no such copy, and reads
  // the table from memory.
  Tensor operand(input.type, {.channels = input.extents.channels});
  const bool hasOneValueForAllChannels = packet.Get(EWE_CFG::bn_1ch_en) != 0;
  if (hasOneValueForAllChannels) {
    const float value = ReadOperandNumbers(tables, input.type, /*count=*/1).front();
    std::ranges::fill(operand.values, value);
  } else {
    operand.values = ReadOperandNumbers(tables, input.type, input.extents.channels);
  }
  return operand;
}

// Returns a tensor with the given extents, in which `tensor` is repeated along each dimension where
// it has only one element. All its other extents must be right already.
Tensor BroadcastTo(const Packet& packet, const Tensor& tensor, const Extents& extents) {
  const Extents& from = tensor.extents;
  const auto fits = [](uint32_t extent, uint32_t result) {
    return extent == result || extent == 1;
  };
  if (!fits(from.batches, extents.batches) || !fits(from.rows, extents.rows) ||
      !fits(from.columns, extents.columns) || !fits(from.channels, extents.channels)) {
    Refuse(packet, EWE_CFG::broadcast_mode,
           fmt::format("the second tensor has {} x {} x {} x {}", from.batches, from.rows,
                       from.columns, from.channels));
  }

  Tensor result(tensor.type, extents);
  float* pixel = result.values.data();
  for (uint32_t n = 0; n < extents.batches; ++n) {
    for (uint32_t r = 0; r < extents.rows; ++r) {
      for (uint32_t c = 0; c < extents.columns; ++c, pixel += extents.channels) {
        // If `tensor` has only one row, r % from.rows is always 0, so this row is repeated. The
        // same goes for batches and columns.
        const uint64_t row = uint64_t{n % from.batches} * from.rows + r % from.rows;
        const float* source = tensor.GetPixel(row * from.columns + c % from.columns);
        if (from.channels == extents.channels) {
          std::copy_n(source, extents.channels, pixel);
        } else {
          std::fill_n(pixel, extents.channels, *source);
        }
      }
    }
  }
  return result;
}

}  // namespace

bool HasOperation(const Packet& packet) {
  return packet.Get(EWE_CFG::ewe_func) || packet.Get(EWE_CFG::ewe_requant_en);
}

bool HasActivation(const Packet& packet) { return packet.Get(EWE_CFG::acti_func) != 0; }

bool ActivatesOperand(const Packet& packet) {
  return ActivatesFirst(packet) && HasOperation(packet);
}

bool HasSecondTensor(const Packet& packet) {
  const auto function = static_cast<ElementWiseFunction>(packet.Get(EWE_CFG::ewe_func));
  return function >= ElementWiseFunction::kAdd && function <= ElementWiseFunction::kSmaller &&
         static_cast<Broadcast>(packet.Get(EWE_CFG::broadcast_mode)) != Broadcast::kTable;
}

// Reads the parameters of the element-wise operation, finds its second tensor, and lets
// zuna::Combine compute.
Tensor Combine(const Packet& packet, const Tables& tables, const Tensor& input,
               const Tensor* second, Type result) {
  const Type type = input.type;
  CheckResultType(packet, type, result);
  const auto function = static_cast<ElementWiseFunction>(packet.Get(EWE_CFG::ewe_func));
  if (function != ElementWiseFunction::kNone && function < ElementWiseFunction::kAbs) {
    Refuse(packet, EWE_CFG::ewe_func, "there is no such function");
  }

  // Integers can be scaled. The scales are factors, which the packet holds as multipliers and
  // shifts.
  zuna::OperationParameters operation = {static_cast<zuna1::Function>(function)};
  operation.firstZero = GetFirstZeroPoint(packet, type);
  operation.secondZero = GetSecondZeroPoint(packet, type);
  operation.isExchanged = packet.Get(EWE_CFG::large_scale_for_2nd_tensor);
  if (!type.IsHalf() && packet.Get(EWE_CFG::ewe_requant_en)) {
    const int64_t multiplier = packet.Get(EWE_REQUANT::act1_mul_const);
    const int64_t shift = packet.Get(EWE_REQUANT::act1_shift_const);
    // Each factor is multiplier / 2^bits. The number of bits is the shift in the packet plus a
    // fixed shift: GetFixedShift(result) for an operand, and kProductShift for a product. For the
    // second operand, the shift in the packet is act2_shift_const + `shift`.
    constexpr int kProductShift = 31;
    operation.firstScale = GetFactor(multiplier, shift + GetFixedShift(result));
    operation.secondScale =
        GetFactor(packet.Get(EWE_REQUANT::act2_mul_const),
                  packet.Get(EWE_REQUANT::act2_shift_const) + shift + GetFixedShift(result));
    operation.productScale = GetFactor(multiplier, shift + kProductShift);
  }

  // The tensor that zuna::Combine gets in place of `second`. It is a copy of `second` that is
  // broadcast to the extents of `input`, or a table with a value for each channel. If neither is
  // needed, `replacement` stays std::nullopt, and zuna::Combine gets `second` itself.
  std::optional<Tensor> replacement;
  if (HasSecondTensor(packet)) {
    if (!second->type.StoresLike(type)) {
      Refuse(packet, EWE_CFG::act2_rsbuf_startaddr, "the tensors have different types");
    }
    if (second->extents != input.extents) replacement = BroadcastTo(packet, *second, input.extents);
  } else if (function >= ElementWiseFunction::kAdd && function <= ElementWiseFunction::kSmaller) {
    replacement = ReadOperandTable(packet, tables, input);
  } else if (operation.isExchanged) {
    Refuse(packet, EWE_CFG::large_scale_for_2nd_tensor, "there is one tensor");
  }

  const std::optional<Tensor> combined =
      zuna::Combine(operation, input, replacement ? &*replacement : second, result,
                    GetResultZeroPoint(packet, result));
  if (!combined) Refuse(packet, EWE_CFG::ewe_func, "there is no such function");
  return *combined;
}

namespace {

// Returns the slope of a PReLU that has one slope for all channels. The packet itself holds it.
double ReadCommonSlope(const Packet& packet, Type inputType, Type resultType) {
  if (inputType.IsHalf()) return Float16::ToFloat(packet.Get(EWE_ACT_PRELU::neg_mul_const));

  // For integers, the slope consists of a multiplier and a shift to the right.
  const int64_t multiplier = packet.Get(EWE_ACT_PRELU::neg_mul_const);
  const int64_t shift = packet.Get(EWE_ACT_PRELU::neg_shift_const);
  return DecodeFactor(multiplier, shift, resultType);
}

// Returns the slopes of a PReLU that has one for each channel. The command CFLD_PRELU has loaded
// them as tables.
std::vector<double> ReadSlopeTables(const Tables& tables, Type inputType, Type resultType,
                                    uint32_t channels) {
  std::vector<double> slopes(channels);
  if (inputType.IsHalf()) {
    const auto halves = tables.Read<uint16_t>(CFLD_PRELU::mul_addr, channels);
    for (uint32_t i = 0; i < channels; ++i) slopes[i] = Float16::ToFloat(halves[i]);
    return slopes;
  }

  // For integers, each slope consists of a multiplier and a shift to the right, in two tables. The
  // accelerator shifts by more bits than `shifts` says. DecodeFactor adds these further bits,
  // whose number depends on the type of the result.
  const auto multipliers = tables.Read<int32_t>(CFLD_PRELU::mul_addr, channels);
  const auto shifts = tables.Read<int8_t>(CFLD_PRELU::shift_addr, channels);
  for (uint32_t i = 0; i < channels; ++i) {
    slopes[i] = DecodeFactor(multipliers[i], shifts[i], resultType);
  }
  return slopes;
}

// Returns the slopes of a PReLU, one for each channel. They are the factors by which it multiplies
// numbers below the zero point.
std::vector<double> ReadSlopes(const Packet& packet, const Tables& tables, Type inputType,
                               Type resultType, uint32_t channels) {
  const bool hasSlopePerChannel = packet.Get(EWE_CFG::prelu_const_channelwise_en) != 0;
  if (!hasSlopePerChannel) {
    const double slope = ReadCommonSlope(packet, inputType, resultType);
    return std::vector<double>(channels, slope);
  }

  // Two fields of the packet say where on the chip the slopes lie. Check that the command
  // CFLD_PRELU, which has loaded them, says the same.
  tables.CheckPlaceOnChip(packet, EWE_ACT_PRELU::sram_startptr_0, CFLD_PRELU::sram_startptr_0);
  tables.CheckPlaceOnChip(packet, EWE_ACT_PRELU::sram_startptr_1, CFLD_PRELU::sram_startptr_1);
  return ReadSlopeTables(tables, inputType, resultType, channels);
}

bool IsClamp(ActivationFunction function) {
  using enum ActivationFunction;
  return function == kClampReLU1 || function == kClampReLU6 || function == kReLU;
}

}  // namespace

bool LooksUp(const Packet& packet, Type input) {
  using enum ActivationFunction;
  if (input.IsHalf()) return false;
  const auto function = static_cast<ActivationFunction>(packet.Get(EWE_CFG::acti_func));
  return function == kSigmoid || function == kTanh || function == kExp || function == kElu ||
         function == kReciprocal || function == kSquareRoot;
}

Tensor Activate(const Packet& packet, const Tables& tables, const Tensor& input, Type result) {
  const Type type = input.type;
  CheckResultType(packet, type, result);
  const auto function = static_cast<ActivationFunction>(packet.Get(EWE_CFG::acti_func));
  if (!packet.Get(EWE_CFG::func_order) && !HasOperation(packet)) {
    Refuse(packet, EWE_CFG::func_order, "there is no other operation");
  }
  if (LooksUp(packet, type)) {
    tables.CheckPlaceOnChip(packet, EWE_CFG::lut_sel_0, CFLD_ACT_LUT::lut_sel_0);
    tables.CheckPlaceOnChip(packet, EWE_CFG::lut_sel_1, CFLD_ACT_LUT::lut_sel_1);
    return zuna::LookUp(tables.Read<uint32_t>(CFLD_ACT_LUT::lut_addr, zuna::kLookupEntries), input,
                        result);
  }

  zuna::ActivationParameters activation = {static_cast<zuna1::Activation>(function)};
  activation.zeroPoint = packet.Get(EWE_CFG::func_order)
                             ? type.DecodeZeroPoint(packet.Get(EWE_REQUANT::act1_add_const))
                             : GetResultZeroPoint(packet, type);

  // Find the zero point of the result.
  float zeroPoint = result.DecodeZeroPoint(packet.Get(EWE_ACT_PRELU::acti_prelu_zp));
  if (ActivatesOperand(packet)) {
    // The element-wise operation reads the activation's result as its first operand, or as its
    // second one if large_scale_for_2nd_tensor is set. Use the zero point that the operation
    // subtracts from this operand.
    zeroPoint = packet.Get(EWE_CFG::large_scale_for_2nd_tensor) ? GetSecondZeroPoint(packet, result)
                                                                : GetFirstZeroPoint(packet, result);
  }

  const auto getScale = [&] {
    return type.IsHalf() ? 1
                         : DecodeFactor(packet.Get(EWE_ACT_PRELU::pos_mul_const),
                                        packet.Get(EWE_ACT_PRELU::pos_shift_const), result);
  };
  if (IsClamp(function)) {
    const auto decode = [&](int64_t bits) {
      return type.IsHalf() ? Float16::ToFloat(bits) : static_cast<float>(bits);
    };
    activation.low = decode(packet.Get(EWE_ACT_RELU::acti_relu_min));
    activation.high = decode(packet.Get(EWE_ACT_RELU::acti_relu_max));
    const bool hasBounds = !type.IsHalf() || function != ActivationFunction::kReLU;
    if (hasBounds && !(activation.low <= activation.high)) {
      Refuse(packet, EWE_ACT_RELU::acti_relu_min, "it lies above the upper bound");
    }
    if (packet.Get(EWE_CFG::acti_requant_en)) {
      activation.scale = getScale();
    } else {
      // The stored numbers are only clamped, so the result keeps the scale and the zero point of
      // the input. Pass 0 as both zero points, so that zuna::Activate neither subtracts nor adds
      // one.
      activation.zeroPoint = zeroPoint = 0;
    }
  } else if (function == ActivationFunction::kPReLU) {
    activation.scale = getScale();
    activation.slopes = ReadSlopes(packet, tables, type, result, input.extents.channels);
  } else if (function == ActivationFunction::kElu) {
    activation.slopes = {Float16::ToFloat(packet.Get(EWE_ACT_PRELU::neg_mul_const))};
  }
  const std::optional<Tensor> activated = zuna::Activate(activation, input, result, zeroPoint);
  if (!activated) Refuse(packet, EWE_CFG::acti_func, "there is no such function");
  return *activated;
}

}  // namespace quiren::host::zuna3
