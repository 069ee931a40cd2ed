#include "qir/derivation/Steps.h"

#include <algorithm>

namespace quiren::qir::derivation {
namespace {

constexpr int64_t kTooLarge = int64_t{1} << 60;

bool Compare(bool holds, const Layer& layer, std::string_view name, int64_t value,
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

bool Equal(const Layer& layer, std::string_view name, int64_t value, int64_t other,
           std::string_view otherName) {
  return Compare(value == other, layer, name, value, "equal to", "!=", other, otherName);
}
bool Greater(const Layer& layer, std::string_view name, int64_t value, int64_t other,
             std::string_view otherName) {
  return Compare(value > other, layer, name, value, "greater than", "<=", other, otherName);
}
bool Smaller(const Layer& layer, std::string_view name, int64_t value, int64_t other,
             std::string_view otherName) {
  return Compare(value < other, layer, name, value, "smaller than", ">=", other, otherName);
}
bool AtLeast(const Layer& layer, std::string_view name, int64_t value, int64_t other,
             std::string_view otherName) {
  return Compare(value >= other, layer, name, value, "greater than or equal to", "<", other,
                 otherName);
}

bool Multiple(const Layer& layer, std::string_view name, int64_t value, int64_t divisor) {
  if (divisor == 0) return Fail("{}: {} divides by 0.", layer.GetKindName(), name);
  return Equal(layer, name, value % divisor, 0);
}

bool HasRank(const Layer& layer, const Dimensions& dims, uint32_t rank, std::string_view name) {
  return Equal(layer, name, dims.GetRank(), rank);
}

bool Fixed(const Layer& layer, std::string_view name, const Dimensions& dims) {
  return !dims.IsDynamic() || Fail("{}: {} should not be dynamic.", layer.GetKindName(), name);
}

bool FixedAt(const Layer& layer, std::string_view name, const Dimensions& dims, uint32_t first,
             uint32_t last) {
  for (uint32_t i = first; i <= last; ++i) {
    if (dims[i] == kDynamic) {
      return Fail("{}: {}[{}] should not be dynamic.", layer.GetKindName(), name, i);
    }
  }
  return true;
}

bool HasValues(const Layer& layer, std::string_view name, llvm::ArrayRef<int32_t> values,
               size_t count) {
  return (!values.empty() && values.size() >= count) ||
         Fail("{}: shape derivation without const {} is unsupported.", layer.GetKindName(), name);
}

}  // namespace quiren::qir::derivation
