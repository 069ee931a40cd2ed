#pragma once

#include "common/Log.h"
#include "qir/Layers.h"

// What the rules of many kinds have in common. A check that fails writes a WARNING and answers
// false, so that rules joined by && run in their order and end at the first that doesn't hold:
//
//   return CheckOutputTypeMatchesInput(layer) &&
//          Require(In(layer, 1).GetRank() <= 1, "Rank of axis should be 0 or 1.");

namespace quiren::qir::validation {

inline constexpr char kInputType[] = "input type is invalid";
inline constexpr char kInputRank[] = "input rank is invalid";
inline constexpr char kOutputType[] = "output type is invalid";
inline constexpr char kOutputRank[] = "output rank is invalid";
inline constexpr char kInputTypesDiffer[] = "input types are incompatible with each other";
inline constexpr char kInputShapesDiffer[] = "input shapes are incompatible with each other";
inline constexpr char kOutputTypeDiffers[] = "output type is incompatible with inputs";
inline constexpr char kOutputShapeDiffers[] = "output shape is incompatible with inputs";

// What an operand or a result is. An operand that is left out is a scalar of type Invalid.
const Shape& In(const Layer& layer, uint32_t i = 0);
const Shape& Out(const Layer& layer, uint32_t i = 0);

template <typename... Args>
bool Fail(fmt::format_string<Args...> format, Args&&... args) {
  LogWarning(format, std::forward<Args>(args)...);
  return false;
}
inline bool Require(bool holds, const char* warning) { return holds || Fail("{}", warning); }

// 0, which no tensor has, beyond the last.
inline uint32_t GetExtent(const Dimensions& dims, uint32_t i) {
  return i < dims.GetRank() ? dims[i] : 0;
}
inline bool DimsBothDynamicOrEqual(const Dimensions& a, uint32_t i, const Dimensions& b,
                                   uint32_t j) {
  return i < a.GetRank() && j < b.GetRank() && a[i] == b[j];
}
inline bool IsMultiple(uint64_t value, uint64_t divisor) {
  return divisor != 0 && value % divisor == 0;
}
Dimensions WithoutAxis(const Dimensions& dims, uint32_t axis);
// Of 0, 1, ...
bool IsPermutation(llvm::ArrayRef<int32_t> values);

// The pitch has room for a picture of these extents, four at least.
bool PitchCovers(const Pitch& pitch, const Dimensions& dims);

// The same but for symmetric against asymmetric quantisation.
inline bool IsTypeCompatible(const BasicShape& a, const BasicShape& b) {
  return BaseType(a.type) == BaseType(b.type) && a.IsQuantized() == b.IsQuantized();
}

// For kinds that take or give any number.
bool CheckHasInputs(const Layer& layer);
bool CheckHasOutputs(const Layer& layer);

bool CheckOutputTypeMatchesInput(const Layer& layer, uint32_t input = 0);
bool CheckOutputShapeMatchesInput(const Layer& layer);
bool CheckSameQuantization(const Shape& input, const Shape& output);
bool CheckRanks(const Layer& layer, uint32_t input, uint32_t output);

// A one-dimensional Int32 operand of this many elements; what to say when it is something else.
bool CheckInt32Vector(const Shape& shape, uint32_t size, const char* rankWarning,
                      const char* typeWarning, const char* sizeWarning);

inline llvm::ArrayRef<int32_t> GetValues(const Layer& layer, uint32_t input) {
  return GetConstantValues<int32_t>(layer.GetInput(input));
}
// The operand is a constant with this many values at least.
bool CheckHasValues(const Layer& layer, uint32_t input, size_t count);

// `side`: "input" or "output".
bool CheckPitch(const char* side, const Pitch& pitch, const Dimensions& dims);

}  // namespace quiren::qir::validation
