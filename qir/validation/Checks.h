#pragma once

#include "common/Log.h"
#include "qir/Layers.h"
#include "qir/Operands.h"

// This file has the checks that the rules for many kinds of layers share. A function called
// Check... logs a WARNING and returns false if the check fails. A rule joins its checks by &&, so
// that the first one that fails is the only one that logs:
//
//   return CheckOutputTypeMatchesInput(layer) &&
//          Require(InputShape(layer, 1).GetRank() <= 1, "Rank of axis should be 0 or 1.");

namespace quiren::qir::validation {

using namespace operands;

// Warnings that many rules use.
inline constexpr char kInputType[] = "input type is invalid";
inline constexpr char kInputRank[] = "input rank is invalid";
inline constexpr char kOutputType[] = "output type is invalid";
inline constexpr char kOutputRank[] = "output rank is invalid";
inline constexpr char kInputTypesDiffer[] = "input types are incompatible with each other";
inline constexpr char kInputShapesDiffer[] = "input shapes are incompatible with each other";
inline constexpr char kOutputTypeDiffers[] = "output type is incompatible with inputs";
inline constexpr char kOutputShapeDiffers[] = "output shape is incompatible with inputs";

// Return the shape of an operand or a result. An operand that is nullptr has the shape of a
// scalar of the type Invalid.
const Shape& InputShape(const Layer& layer, uint32_t i = 0);
const Shape& OutputShape(const Layer& layer, uint32_t i = 0);

// Logs a WARNING and returns false.
template <typename... Args>
bool Fail(fmt::format_string<Args...> format, Args&&... args) {
  LogWarning(format, std::forward<Args>(args)...);
  return false;
}
// Returns `holds`. Logs the warning if it is false.
inline bool Require(bool holds, const char* warning) { return holds || Fail("{}", warning); }

// Returns the extent along an axis, or 0 if there is no such axis. Valid extents aren't 0.
inline uint32_t GetExtent(const Dimensions& dims, uint32_t axis) {
  return axis < dims.GetRank() ? dims[axis] : 0;
}
// Returns true if the extent `i` of `a` and the extent `j` of `b` exist and are equal or both
// dynamic.
inline bool DimsBothDynamicOrEqual(const Dimensions& a, uint32_t i, const Dimensions& b,
                                   uint32_t j) {
  return i < a.GetRank() && j < b.GetRank() && a[i] == b[j];
}
inline bool IsMultiple(uint64_t value, uint64_t divisor) {
  return divisor != 0 && value % divisor == 0;
}
// Returns all extents except the one along `axis`.
Dimensions WithoutAxis(const Dimensions& dims, uint32_t axis);
// Returns true if `values` holds each number from 0 to its size - 1 once.
bool IsPermutation(llvm::ArrayRef<int32_t> values);
// Returns true if a tensor with this rank has the axis. A negative axis counts from the end: -1 is
// the last one.
inline bool HasAxis(int64_t rank, int32_t axis) { return -rank <= axis && axis < rank; }

// Returns true if the pitch has room for an image with the extents `dims`, of which there must be
// four or more.
bool PitchCovers(const Pitch& pitch, const Dimensions& dims);

// Returns true if the base types are equal, and both shapes are quantised or none is.
inline bool IsTypeCompatible(const BasicShape& a, const BasicShape& b) {
  return BaseType(a.type) == BaseType(b.type) && a.IsQuantized() == b.IsQuantized();
}

// Check that a layer has at least one input, or at least one result. These checks are for kinds of
// layers that can have any number of inputs or results.
bool CheckHasInputs(const Layer& layer);
bool CheckHasOutputs(const Layer& layer);

// Checks that result 0 has the same type as the operand `input`, as IsTypeCompatible compares them.
bool CheckOutputTypeMatchesInput(const Layer& layer, uint32_t input = 0);
// Checks that result 0 has the extents of operand 0.
bool CheckOutputShapeMatchesInput(const Layer& layer);
bool CheckSameQuantization(const Shape& input, const Shape& output);
// Checks that operand 0 and result 0 have these ranks.
bool CheckRanks(const Layer& layer, uint32_t inputRank, uint32_t outputRank);

// Checks that an operand with the shape `shape` has one axis, the type Int32 and `size` elements.
// For each of these conditions there is a warning.
bool CheckInt32Vector(const Shape& shape, uint32_t size, const char* rankWarning,
                      const char* typeWarning, const char* sizeWarning);

inline llvm::ArrayRef<int32_t> GetInt32Values(const Layer& layer, uint32_t input) {
  return GetConstantValues<int32_t>(layer.GetInput(input));
}
// Checks that the operand `input` is a constant with at least `count` values of 32 bits each.
bool CheckHasValues(const Layer& layer, uint32_t input, size_t count);

// Checks that the pitch has room for an image with the extents `dims`. `side` is "input" or
// "output", for the warning.
bool CheckPitch(const char* side, const Pitch& pitch, const Dimensions& dims);

}  // namespace quiren::qir::validation
