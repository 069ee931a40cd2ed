#pragma once

#include "qir/validation/Checks.h"

// What the rules are put together from. A step that fails writes an ERROR with the layer's class
// and answers false.

namespace quiren::qir::derivation {

// Extents while they are worked out: nothing wraps. Those that no tensor can have are refused when
// the layer is done.
using Extents = llvm::SmallVector<int64_t, 5>;
using Results = std::optional<llvm::SmallVector<Extents, 4>>;
using Inputs = llvm::ArrayRef<Dimensions>;

inline Extents Wide(const Dimensions& dims) { return Extents(dims.begin(), dims.end()); }
inline Results Answer(std::initializer_list<Extents> results) {
  return Results(std::in_place, results);
}

// Stays at a value beyond every extent instead of overflowing.
int64_t Multiply(int64_t a, int64_t b);
int64_t CountElements(const Dimensions& dims);

template <typename... Args>
bool Fail(fmt::format_string<Args...> format, Args&&... args) {
  LogError(format, std::forward<Args>(args)...);
  return false;
}
inline bool Require(bool holds, const char* error) { return holds || Fail("{}", error); }
// For a kind whose results can't be derived.
inline Results Refuse(const Layer& layer) {
  Fail("{} shape derivation is not supported.", layer.GetKindName());
  return std::nullopt;
}

// "Conv2DLayer: input channel should be equal to weight channel, got 3 != 4." Without a name for
// the other side, its number stands there.
bool Equal(const Layer& layer, std::string_view name, int64_t value, int64_t other,
           std::string_view otherName = {});
bool Greater(const Layer& layer, std::string_view name, int64_t value, int64_t other,
             std::string_view otherName = {});
bool Smaller(const Layer& layer, std::string_view name, int64_t value, int64_t other,
             std::string_view otherName = {});
bool AtLeast(const Layer& layer, std::string_view name, int64_t value, int64_t other,
             std::string_view otherName = {});
// `name` says "a % b".
bool Multiple(const Layer& layer, std::string_view name, int64_t value, int64_t divisor);

bool HasRank(const Layer& layer, const Dimensions& dims, uint32_t rank,
             std::string_view name = "input rank");
bool Fixed(const Layer& layer, std::string_view name, const Dimensions& dims);
// All from `first` to `last`.
bool FixedAt(const Layer& layer, std::string_view name, const Dimensions& dims, uint32_t first,
             uint32_t last);
inline bool FixedAt(const Layer& layer, std::string_view name, const Dimensions& dims, uint32_t i) {
  return FixedAt(layer, name, dims, i, i);
}

using validation::GetValues;
// The constants of stored graphs come without their values.
bool HasValues(const Layer& layer, std::string_view name, llvm::ArrayRef<int32_t> values,
               size_t count = 1);

}  // namespace quiren::qir::derivation
