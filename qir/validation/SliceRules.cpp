#include <algorithm>

#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for layers that take a part of a tensor or add elements around it.

namespace quiren::qir::validation {
namespace {

// Checks what SliceLayer and StridedSliceLayer have in common. Both take a part of the input that
// begins at the position `begin[i]` of each axis i.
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

  // The part must begin within the input.
  const auto begin = GetInt32Values(layer, kBegin);
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    if (begin[i] < 0 || static_cast<uint32_t>(begin[i]) >= input[i]) {
      return Fail("Invalid begin[{}] : {}", i, begin[i]);
    }
  }
  return true;
}

// Returns how many elements an axis has from `begin` on, or kDynamic if its extent is dynamic.
int64_t GetSizeToEnd(int64_t begin, uint32_t extent) {
  return extent == kDynamic ? kDynamic : extent - begin;
}

// Returns true if the result is as large as the input and its paddings together, along all axes
// whose extents are known.
bool HasPaddedExtents(const PadBase& layer) {
  const Dimensions &input = InputShape(layer), &out = OutputShape(layer);
  const auto paddings = GetInt32Values(layer, kPaddings);
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    const int64_t before = paddings[2 * i], behind = paddings[2 * i + 1];
    const int64_t paddedExtent = before + input[i] + behind;
    if (input[i] != kDynamic && out[i] != kDynamic && out[i] != paddedExtent) return false;
  }
  return true;
}

// Checks what all layers that pad a tensor have in common. Operand 1 holds two numbers for each
// axis: how many elements are added before and behind the input.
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

// Checks a layer that takes a part of its input. Along each axis, it has `sizes[i]` elements from
// `begin[i]` on, or all that follow if `sizes[i]` is -1.
bool Check(const SliceLayer& layer) {
  const Dimensions &input = InputShape(layer), &out = OutputShape(layer);

  // Check the input, the result and `begin`. The sizes are checked below.
  if (!CheckSlice(layer)) return false;

  const Shape& sizeOperand = InputShape(layer, kSliceSize);
  if (!Require(sizeOperand.GetRank() == 1, "Rank of the slice size should be 1.") ||
      !Require(sizeOperand.type == DataType::Int32, "Type of the slice size should be int32.") ||
      !CheckHasValues(layer, kSliceSize, input.GetRank())) {
    return false;
  }

  // The result must have the extents that `sizes` asks for.
  const auto begin = GetInt32Values(layer, kBegin), sizes = GetInt32Values(layer, kSliceSize);
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    const bool reachesEnd = sizes[i] == -1;
    const int64_t size = reachesEnd ? GetSizeToEnd(begin[i], input[i]) : sizes[i];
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

// Checks a layer that fills the padding with elements of the input in reverse order. So the padding
// on each side of an axis can't have more elements than the input has along this axis.
bool Check(const MirrorPadLayer& layer) {
  if (!CheckPad(layer)) return false;
  const bool reflect = layer.mode == MirrorPadMode::kReflect;
  const auto paddings = GetInt32Values(layer, kPaddings);
  for (uint32_t i = 0; i < InputShape(layer).GetRank(); ++i) {
    // The mode kReflect doesn't repeat the element at the edge. So if the input has 5 elements
    // along this axis, each padding can have at most 4.
    const int64_t maxPadding = int64_t{InputShape(layer)[i]} - reflect;
    if (std::max(paddings[2 * i], paddings[2 * i + 1]) > maxPadding) {
      return Fail("{}", reflect ? "Reflect paddings must be less than the dimension size"
                                : "Symmetric paddings must be less equal than the dimension size");
    }
  }
  return true;
}

// Checks a layer that fills the padding with one value. If an operand holds this value and is
// constant, it must be a single element with the type and the quantisation of the input.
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
