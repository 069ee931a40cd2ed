#include "qir/derivation/Checks.h"

#include <algorithm>

namespace quiren::qir::derivation {
namespace {

// Larger than any extent, but small enough for a few such numbers to be added without overflowing.
constexpr int64_t kTooLarge = int64_t{1} << 60;

// Returns `holds`, the result of comparing `value` with `other`. If it is false, logs an ERROR with
// both numbers. `relation` is the relation that they should have, such as "equal to", and
// `opposite` the one that they have instead, such as "!=".
bool ReportComparison(bool holds, const Layer& layer, std::string_view name, int64_t value,
                      std::string_view relation, std::string_view opposite, int64_t other,
                      std::string_view otherName) {
  if (holds) return true;
  const std::string otherText = otherName.empty() ? std::to_string(other) : std::string(otherName);
  return Fail("{}: {} should be {} {}, got {} {} {}.", layer.GetKindName(), name, relation,
              otherText, value, opposite, other);
}

}  // namespace

int64_t Multiply(int64_t a, int64_t b) {
  int64_t product;
  return __builtin_mul_overflow(a, b, &product) ? kTooLarge : std::min(product, kTooLarge);
}

int64_t CountElements(const Dimensions& dims) {
  return std::min<uint64_t>(dims.GetNumElements64().value_or(kTooLarge), kTooLarge);
}

bool CheckEqual(const Layer& layer, std::string_view name, int64_t value, int64_t other,
                std::string_view otherName) {
  return ReportComparison(value == other, layer, name, value, "equal to", "!=", other, otherName);
}
bool CheckGreater(const Layer& layer, std::string_view name, int64_t value, int64_t other,
                  std::string_view otherName) {
  return ReportComparison(value > other, layer, name, value, "greater than", "<=", other,
                          otherName);
}
bool CheckSmaller(const Layer& layer, std::string_view name, int64_t value, int64_t other,
                  std::string_view otherName) {
  return ReportComparison(value < other, layer, name, value, "smaller than", ">=", other,
                          otherName);
}
bool AtLeast(const Layer& layer, std::string_view name, int64_t value, int64_t other,
             std::string_view otherName) {
  return ReportComparison(value >= other, layer, name, value, "greater than or equal to", "<",
                          other, otherName);
}

bool CheckNoneNegative(const Layer& layer, std::string_view name, llvm::ArrayRef<int32_t> values) {
  return llvm::all_of(values, [&](int32_t value) { return AtLeast(layer, name, value, 0); });
}
bool CheckAllPositive(const Layer& layer, std::string_view name, llvm::ArrayRef<int32_t> values) {
  return llvm::all_of(values, [&](int32_t value) { return CheckGreater(layer, name, value, 0); });
}

bool CheckMultiple(const Layer& layer, std::string_view name, int64_t value, int64_t divisor) {
  if (divisor == 0) return Fail("{}: {} divides by 0.", layer.GetKindName(), name);
  return CheckEqual(layer, name, value % divisor, 0);
}

bool CheckRank(const Layer& layer, const Dimensions& dims, uint32_t rank, std::string_view name) {
  return CheckEqual(layer, name, dims.GetRank(), rank);
}

bool CheckNotDynamic(const Layer& layer, std::string_view name, const Dimensions& dims) {
  return !dims.IsDynamic() || Fail("{}: {} should not be dynamic.", layer.GetKindName(), name);
}

// Returns false, and logs an error, if one of the extents from `first` to `last` is dynamic.
bool CheckNotDynamicAt(const Layer& layer, std::string_view name, const Dimensions& dims,
                       uint32_t first, uint32_t last) {
  for (uint32_t i = first; i <= last; ++i) {
    if (dims[i] == kDynamic) {
      return Fail("{}: {}[{}] should not be dynamic.", layer.GetKindName(), name, i);
    }
  }
  return true;
}

bool CheckHasValues(const Layer& layer, std::string_view name, llvm::ArrayRef<int32_t> values,
                    size_t count) {
  return (!values.empty() && values.size() >= count) ||
         Fail("{}: shape derivation without const {} is unsupported.", layer.GetKindName(), name);
}

}  // namespace quiren::qir::derivation
