#include <algorithm>

#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// Layers that take a part of a tensor or add elements around it.

namespace quiren::qir::validation {
namespace {

// Checks what SliceLayer and StridedSliceLayer have in common, such as the position where the slice
// begins.
bool CheckSlice(const SliceFamilyBase& layer) {
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  if (!Require(input.GetRank() == out.GetRank(), kOutputShapeDiffers) ||
      !CheckOutputTypeMatchesInput(layer) ||
      !CheckInt32Vector(InputShape(layer, kBegin), input.GetRank(),
                        "Rank of the begin should be 1.", "Type of the begin should be int32.",
                        "Begin output size should be equal to rank of input shape.") ||
      !CheckHasValues(layer, kBegin, input.GetRank())) {
    return false;
  }
  const auto begin = GetInt32Values(layer, kBegin);
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    if (begin[i] < 0 || static_cast<uint32_t>(begin[i]) >= input[i]) {
      return Fail("Invalid begin[{}] : {}", i, begin[i]);
    }
  }
  return true;
}

// Returns true if the result is as large as input and paddings together. Dynamic extents are
// skipped.
bool HasPaddedExtents(const PadBase& layer) {
  const Dimensions &input = InputShape(layer), &out = OutputShape(layer);
  const auto paddings = GetInt32Values(layer, kPaddings);
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    const int64_t extent = int64_t{input[i]} + paddings[2 * i] + paddings[2 * i + 1];
    if (input[i] != kDynamic && out[i] != kDynamic && out[i] != extent) return false;
  }
  return true;
}

// Checks what all kinds of PadBase have in common.
bool CheckPad(const PadBase& layer) {
  const Shape &input = InputShape(layer), &paddings = InputShape(layer, kPaddings);
  return CheckOutputTypeMatchesInput(layer) &&
         Require(input.GetRank() == OutputShape(layer).GetRank(), kOutputShapeDiffers) &&
         CheckSameQuantization(input, OutputShape(layer)) &&
         Require(paddings.type == DataType::Int32, "The data type of paddings should be Int32") &&
         Require(paddings.dims() == Dimensions{input.GetRank(), 2}, "Invalid paddings") &&
         CheckHasValues(layer, kPaddings, 2 * input.GetRank()) &&
         Require(llvm::all_of(GetInt32Values(layer, kPaddings),
                              [](int32_t padding) { return padding >= 0; }),
                 "Paddings must be non-negative") &&
         Require(HasPaddedExtents(layer), kOutputShapeDiffers);
}

}  // namespace

bool Check(const SliceLayer& layer) {
  const Dimensions &input = InputShape(layer), &out = OutputShape(layer);
  if (!CheckSlice(layer) ||
      !Require(InputShape(layer, kSliceSize).GetRank() == 1,
               "Rank of the slice size should be 1.") ||
      !Require(InputShape(layer, kSliceSize).type == DataType::Int32,
               "Type of the slice size should be int32.") ||
      !CheckHasValues(layer, kSliceSize, input.GetRank())) {
    return false;
  }
  const auto begin = GetInt32Values(layer, kBegin), sizes = GetInt32Values(layer, kSliceSize);
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    const int64_t rest = input[i] == kDynamic ? kDynamic : int64_t{input[i]} - begin[i];
    const int64_t size = sizes[i] == -1 ? rest : sizes[i];  // -1 takes all up to the end
    if (size != out[i]) {
      return Fail("The offset of slice size axis {} should be equal to output size: {}, now got {}",
                  i, out[i], size);
    }
  }
  return true;
}

bool Check(const StridedSliceLayer& layer) {
  return CheckSlice(layer) &&
         CheckInt32Vector(InputShape(layer, kSliceStride), InputShape(layer).GetRank(),
                          "Stride should be a 1-D tensor.",
                          "The data type of stride should be Int32.", kInputShapesDiffer);
}

bool Check(const PadBase& layer) { return CheckPad(layer); }

bool Check(const MirrorPadLayer& layer) {
  if (!CheckPad(layer)) return false;
  const bool reflect = layer.mode == MirrorPadMode::kReflect;
  const auto paddings = GetInt32Values(layer, kPaddings);
  for (uint32_t i = 0; i < InputShape(layer).GetRank(); ++i) {
    // Reflection doesn't repeat the element at the edge, so there is one less to fill the padding.
    const int64_t maxPadding = int64_t{InputShape(layer)[i]} - reflect;
    if (std::max(paddings[2 * i], paddings[2 * i + 1]) > maxPadding) {
      return Fail("{}", reflect ? "Reflect paddings must be less than the dimension size"
                                : "Symmetric paddings must be less equal than the dimension size");
    }
  }
  return true;
}

bool Check(const PadLayer& layer) {
  if (!CheckPad(layer)) return false;
  if (!AsConstant(layer.GetInput(kPadValue))) return true;
  const Shape &input = InputShape(layer), &value = InputShape(layer, kPadValue);
  return Require(value.GetNumElements64() == 1, "Pad value should be a scalar") &&
         Require(value.type == input.type,
                 "The data type of pad value must have the same type as input.") &&
         Require(!input.IsQuantized() || value.quant == input.quant,
                 "The scale and offset of pad value should be the same as in input.");
}

}  // namespace quiren::qir::validation
