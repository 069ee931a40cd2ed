// The element-wise operation and the activation of ZUNA 3.0. Both read their parameters from a
// packet, and let zuna/Functions.h compute.

#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

// Returns the factor by which the accelerator scales an integer. It multiplies by `multiplier`, and
// shifts the product to the right by `shift` bits.
double GetFactor(int64_t multiplier, int64_t shift) {
  return std::ldexp(static_cast<double>(multiplier), -static_cast<int>(shift));
}

// Returns by how many bits the accelerator always shifts when it scales integers, except for
// products. Commands only hold how many more there are. `result` is the type of the result.
int GetFixedShift(Type result) { return result.IsWide() ? 19 : 11; }

// Returns whether the packet has an activation that comes first. It can also be the only function.
bool ActivatesFirst(const Packet& packet) {
  return HasActivation(packet) && packet.Get(EWE_CFG::func_order);
}

// Return the zero points of the first and the second operand of the element-wise operation.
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

// Returns a second operand that is a table. It becomes a tensor of one pixel, with a value for each
// channel of `input`. The table can also hold a single value for all channels.
Tensor ReadOperandTable(const Packet& packet, const Tables& tables, const Tensor& input) {
  // The command CFLD_BN has loaded the table to the chip. The engine must look for it in the same
  // place, which two fields describe.
  tables.CheckPlaceOnChip(packet, EWE_CFG::bn_const_sram_startptr_0, CFLD_BN::sram_startptr_0);
  tables.CheckPlaceOnChip(packet, EWE_CFG::bn_const_sram_startptr_1, CFLD_BN::sram_startptr_1);

  Tensor table(input.type, {1, 1, 1, input.extents.channels});
  const bool hasOneValue = packet.Get(EWE_CFG::bn_1ch_en) != 0;
  const size_t count = hasOneValue ? 1 : table.values.size();
  const auto decode = [&](const auto& codes) {
    std::ranges::transform(codes, table.values.begin(),
                           [&](uint32_t code) { return input.type.Decode(code); });
  };
  // The field mul_addr has the table's address in memory.
  if (input.type.GetSize() == 1) {
    decode(tables.Read<uint8_t>(CFLD_BN::mul_addr, count));
  } else {
    decode(tables.Read<uint16_t>(CFLD_BN::mul_addr, count));
  }
  if (hasOneValue) std::ranges::fill(table.values, table.values.front());
  return table;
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
        // Where `tensor` has an extent of 1, the remainder is always 0, which repeats the element.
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

// Reads the parameters of the element-wise operation, finds its second operand, and lets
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
    // The shift of the first operand also applies to the second operand and to products. Products
    // are always shifted by kProductShift in addition, and not by GetFixedShift.
    constexpr int kProductShift = 31;
    operation.firstScale = GetFactor(multiplier, shift + GetFixedShift(result));
    operation.secondScale =
        GetFactor(packet.Get(EWE_REQUANT::act2_mul_const),
                  packet.Get(EWE_REQUANT::act2_shift_const) + shift + GetFixedShift(result));
    operation.productScale = GetFactor(multiplier, shift + kProductShift);
  }

  // The second operand, unless that is `second` itself: `second` broadcast to the extents of
  // `input`, or a table with a value for each channel.
  std::optional<Tensor> other;
  if (HasSecondTensor(packet)) {
    if (!second->type.StoresLike(type)) {
      Refuse(packet, EWE_CFG::act2_rsbuf_startaddr, "the tensors have different types");
    }
    if (second->extents != input.extents) other = BroadcastTo(packet, *second, input.extents);
  } else if (function >= ElementWiseFunction::kAdd && function <= ElementWiseFunction::kSmaller) {
    other = ReadOperandTable(packet, tables, input);
  } else if (operation.isExchanged) {
    Refuse(packet, EWE_CFG::large_scale_for_2nd_tensor, "there is one tensor");
  }

  const std::optional<Tensor> combined = zuna::Combine(operation, input, other ? &*other : second,
                                                       result, GetResultZeroPoint(packet, result));
  if (!combined) Refuse(packet, EWE_CFG::ewe_func, "there is no such function");
  return *combined;
}

namespace {

// Returns the factors by which a PReLU multiplies negative numbers, one for each channel. `type` is
// the type of its input, and `result` that of its result.
std::vector<double> ReadSlopes(const Packet& packet, const Tables& tables, Type type, Type result,
                               uint32_t channels) {
  // For integers, a slope is stored as a multiplier and a shift to the right. The accelerator adds
  // a fixed number of bits to this shift.
  const auto getIntegerSlope = [&](int64_t multiplier, int64_t shift) {
    return GetFactor(multiplier, shift + GetFixedShift(result));
  };

  // The packet itself can hold one slope for all channels.
  const bool hasSlopePerChannel = packet.Get(EWE_CFG::prelu_const_channelwise_en) != 0;
  if (!hasSlopePerChannel) {
    const int64_t bitsOrMultiplier = packet.Get(EWE_ACT_PRELU::neg_mul_const);
    const double slope =
        type.IsHalf()
            ? Float16::ToFloat(bitsOrMultiplier)
            : getIntegerSlope(bitsOrMultiplier, packet.Get(EWE_ACT_PRELU::neg_shift_const));
    return std::vector<double>(channels, slope);
  }

  // Otherwise there are tables, which were loaded to the chip before. Check that the packet looks
  // for them in the same place.
  tables.CheckPlaceOnChip(packet, EWE_ACT_PRELU::sram_startptr_0, CFLD_PRELU::sram_startptr_0);
  tables.CheckPlaceOnChip(packet, EWE_ACT_PRELU::sram_startptr_1, CFLD_PRELU::sram_startptr_1);
  std::vector<double> slopes(channels);
  if (type.IsHalf()) {
    const auto halves = tables.Read<uint16_t>(CFLD_PRELU::mul_addr, channels);
    for (uint32_t i = 0; i < channels; ++i) slopes[i] = Float16::ToFloat(halves[i]);
  } else {
    const auto multipliers = tables.Read<int32_t>(CFLD_PRELU::mul_addr, channels);
    const auto shifts = tables.Read<int8_t>(CFLD_PRELU::shift_addr, channels);
    for (uint32_t i = 0; i < channels; ++i) slopes[i] = getIntegerSlope(multipliers[i], shifts[i]);
  }
  return slopes;
}

// Returns whether the accelerator looks the activation up in a table for numbers of `type`. That is
// the case for functions of integers that aren't made of straight lines, such as tanh.
bool IsLookedUp(ActivationFunction function, Type type) {
  using enum ActivationFunction;
  if (type.IsHalf()) return false;
  return function == kSigmoid || function == kTanh || function == kExp || function == kElu ||
         function == kReciprocal || function == kSquareRoot;
}

bool IsClamp(ActivationFunction function) {
  using enum ActivationFunction;
  return function == kClampReLU1 || function == kClampReLU6 || function == kReLU;
}

}  // namespace

Tensor Activate(const Packet& packet, const Tables& tables, const Tensor& input, Type result) {
  const Type type = input.type;
  CheckResultType(packet, type, result);
  const auto function = static_cast<ActivationFunction>(packet.Get(EWE_CFG::acti_func));
  if (!packet.Get(EWE_CFG::func_order) && !HasOperation(packet)) {
    Refuse(packet, EWE_CFG::func_order, "there is no other operation");
  }
  if (IsLookedUp(function, type)) {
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
    // The result is an operand of the element-wise operation, and has the zero point of this
    // operand.
    zeroPoint = packet.Get(EWE_CFG::large_scale_for_2nd_tensor) ? GetSecondZeroPoint(packet, result)
                                                                : GetFirstZeroPoint(packet, result);
  }

  const auto getScale = [&] {
    return type.IsHalf()
               ? 1
               : GetFactor(packet.Get(EWE_ACT_PRELU::pos_mul_const),
                           packet.Get(EWE_ACT_PRELU::pos_shift_const) + GetFixedShift(result));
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
      // The result has the scale and the zero point of the input. So the stored numbers are clamped
      // as they are.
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
