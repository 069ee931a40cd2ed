#include <algorithm>

#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// Kinds that take a part of a tensor, or put something around it.

namespace quiren::qir::validation {
namespace {

// Operand 1 says where to begin.
bool CheckSlice(const SliceFamilyBase& layer) {
  const Shape &input = In(layer), &out = Out(layer);
  if (!Require(input.GetRank() == out.GetRank(), kOutputShapeDiffers) ||
      !CheckOutputTypeMatchesInput(layer) ||
      !CheckInt32Vector(In(layer, 1), input.GetRank(), "Rank of the begin should be 1.",
                        "Type of the begin should be int32.",
                        "Begin output size should be equal to rank of input shape.") ||
      !CheckHasValues(layer, 1, input.GetRank())) {
    return false;
  }
  const auto begin = GetValues(layer, 1);
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    if (begin[i] < 0 || static_cast<uint32_t>(begin[i]) >= input[i]) {
      return Fail("Invalid begin[{}] : {}", i, begin[i]);
    }
  }
  return true;
}

bool HasPaddedExtents(const PadBase& layer) {
  const Dimensions &input = In(layer), &out = Out(layer);
  const auto paddings = GetValues(layer, 1);
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    const int64_t extent = int64_t{input[i]} + paddings[2 * i] + paddings[2 * i + 1];
    if (input[i] != kDynamic && out[i] != kDynamic && out[i] != extent) return false;
  }
  return true;
}

// Operand 1 holds how much goes before and behind each axis.
bool CheckPad(const PadBase& layer) {
  const Shape &input = In(layer), &paddings = In(layer, 1);
  return CheckOutputTypeMatchesInput(layer) &&
         Require(input.GetRank() == Out(layer).GetRank(), kOutputShapeDiffers) &&
         CheckSameQuantization(input, Out(layer)) &&
         Require(paddings.type == DataType::Int32, "The data type of paddings should be Int32") &&
         Require(paddings.dims() == Dimensions{input.GetRank(), 2}, "Invalid paddings") &&
         CheckHasValues(layer, 1, 2 * input.GetRank()) &&
         Require(llvm::all_of(GetValues(layer, 1), [](int32_t padding) { return padding >= 0; }),
                 "Paddings must be non-negative") &&
         Require(HasPaddedExtents(layer), kOutputShapeDiffers);
}

}  // namespace

bool Check(const SliceLayer& layer) {
  const Dimensions &input = In(layer), &out = Out(layer);
  if (!CheckSlice(layer) ||
      !Require(In(layer, 2).GetRank() == 1, "Rank of the slice size should be 1.") ||
      !Require(In(layer, 2).type == DataType::Int32, "Type of the slice size should be int32.") ||
      !CheckHasValues(layer, 2, input.GetRank())) {
    return false;
  }
  const auto begin = GetValues(layer, 1), sizes = GetValues(layer, 2);
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    const int64_t rest = input[i] == kDynamic ? kDynamic : int64_t{input[i]} - begin[i];
    const int64_t size = sizes[i] == -1 ? rest : sizes[i];
    if (size != out[i]) {
      return Fail("The offset of slice size axis {} should be equal to output size: {}, now got {}",
                  i, out[i], size);
    }
  }
  return true;
}

bool Check(const StridedSliceLayer& layer) {
  return CheckSlice(layer) &&
         CheckInt32Vector(In(layer, 2), In(layer).GetRank(), "Stride should be a 1-D tensor.",
                          "The data type of stride should be Int32.", kInputShapesDiffer);
}

bool Check(const PadBase& layer) { return CheckPad(layer); }

bool Check(const MirrorPadLayer& layer) {
  if (!CheckPad(layer)) return false;
  const bool reflect = layer.mode == MirrorPadMode::kReflect;
  const auto paddings = GetValues(layer, 1);
  for (uint32_t i = 0; i < In(layer).GetRank(); ++i) {
    // Reflection leaves out the edge itself.
    const int64_t most = int64_t{In(layer)[i]} - reflect;
    if (std::max(paddings[2 * i], paddings[2 * i + 1]) > most) {
      return Fail("{}", reflect ? "Reflect paddings must be less than the dimension size"
                                : "Symmetric paddings must be less equal than the dimension size");
    }
  }
  return true;
}

bool Check(const PadLayer& layer) {
  if (!CheckPad(layer)) return false;
  if (!AsConstant(layer.GetInput(2))) return true;
  const Shape &input = In(layer), &value = In(layer, 2);
  return Require(value.GetNumElements64() == 1, "Pad value should be a scalar") &&
         Require(value.type == input.type,
                 "The data type of pad value must have the same type as input.") &&
         Require(!input.IsQuantized() || value.quant == input.quant,
                 "The scale and offset of pad value should be the same as in input.");
}

}  // namespace quiren::qir::validation
