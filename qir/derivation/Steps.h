#pragma once

#include "qir/validation/Checks.h"

// The checks and calculations that the rules for deriving shapes consist of. A function called
// Check... logs an ERROR and returns false if the check fails.

namespace quiren::qir::derivation {

using namespace operands;

// Extents during the calculation. They have 64 bits, so that they can't overflow.
// DeriveOutputShapes refuses extents that are negative or too large for a tensor.
using Extents = llvm::SmallVector<int64_t, 5>;
// The extents of each result of a layer, or std::nullopt if they can't be derived.
using Results = std::optional<llvm::SmallVector<Extents, 4>>;
// The extents of each operand of a layer.
using Inputs = llvm::ArrayRef<Dimensions>;

inline Extents ToExtents(const Dimensions& dims) { return Extents(dims.begin(), dims.end()); }
inline Results MakeResults(std::initializer_list<Extents> results) {
  return Results(std::in_place, results);
}

// Return a product and a number of elements. Instead of overflowing they return a number that is
// too large for an extent.
int64_t Multiply(int64_t a, int64_t b);
int64_t CountElements(const Dimensions& dims);

// Logs an ERROR and returns false.
template <typename... Args>
bool Fail(fmt::format_string<Args...> format, Args&&... args) {
  LogError(format, std::forward<Args>(args)...);
  return false;
}
// Returns `holds`. Logs the error if it is false.
inline bool Require(bool holds, const char* error) { return holds || Fail("{}", error); }
// Logs that results of this kind of layer can't be derived, and returns std::nullopt.
inline Results RefuseToDerive(const Layer& layer) {
  Fail("{} shape derivation is not supported.", layer.GetKindName());
  return std::nullopt;
}

// Compare `value` with `other`. `name` and `otherName` say in the error what they are:
// "Conv2DLayer: input channel should be equal to weight channel, got 3 != 4." Without `otherName`,
// the error has the number `other` in its place.
bool CheckEqual(const Layer& layer, std::string_view name, int64_t value, int64_t other,
                std::string_view otherName = {});
bool CheckGreater(const Layer& layer, std::string_view name, int64_t value, int64_t other,
                  std::string_view otherName = {});
bool CheckSmaller(const Layer& layer, std::string_view name, int64_t value, int64_t other,
                  std::string_view otherName = {});
bool AtLeast(const Layer& layer, std::string_view name, int64_t value, int64_t other,
             std::string_view otherName = {});
// `value` must be a multiple of `divisor`. `name` describes both: "input channel % weight channel".
bool CheckMultiple(const Layer& layer, std::string_view name, int64_t value, int64_t divisor);

bool CheckRank(const Layer& layer, const Dimensions& dims, uint32_t rank,
               std::string_view name = "input rank");
// No extent may be dynamic.
bool CheckNotDynamic(const Layer& layer, std::string_view name, const Dimensions& dims);
// The extents from `first` to `last`, or the extent `i`, mustn't be dynamic. The rule has to check
// the rank before.
bool CheckNotDynamicAt(const Layer& layer, std::string_view name, const Dimensions& dims,
                       uint32_t first, uint32_t last);
inline bool CheckNotDynamicAt(const Layer& layer, std::string_view name, const Dimensions& dims,
                              uint32_t i) {
  return CheckNotDynamicAt(layer, name, dims, i, i);
}

using validation::GetInt32Values;
// The constant called `name` must have `count` values or more, and at least one. It has none if the
// graph was read from a file, where constants are stored without their data.
bool CheckHasValues(const Layer& layer, std::string_view name, llvm::ArrayRef<int32_t> values,
                    size_t count = 1);

}  // namespace quiren::qir::derivation
