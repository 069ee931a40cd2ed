#pragma once

#include "qir/validation/Checks.h"

// The checks and calculations that the rules for deriving shapes consist of. A function called
// Check... logs an ERROR and returns false if the check fails.

namespace quiren::qir::derivation {

using namespace operands;

// Extents while they are computed. They have 64 bits, so that they can't overflow. In the end,
// DeriveOutputShapes refuses extents that are negative or too large for a tensor.
using Extents = llvm::SmallVector<int64_t, 5>;
// The extents of each result of a layer, or std::nullopt if they can't be derived.
using ResultExtents = std::optional<llvm::SmallVector<Extents, 4>>;
// The extents of each operand of a layer.
using InputExtents = llvm::ArrayRef<Dimensions>;

inline Extents ToExtents(const Dimensions& dims) { return Extents(dims.begin(), dims.end()); }
inline ResultExtents MakeResults(std::initializer_list<Extents> results) {
  return ResultExtents(std::in_place, results);
}

// Returns the product of `a` and `b`, but at most 2^60, which is too large for an extent. Treats
// kDynamic like any other number.
int64_t Multiply(int64_t a, int64_t b);
// Returns the number of a tensor's elements, but at most 2^60. Also returns 2^60 if an extent is
// dynamic.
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
inline ResultExtents RefuseToDerive(const Layer& layer) {
  Fail("{} shape derivation is not supported.", layer.GetKindName());
  return std::nullopt;
}

// Compare `value` with `other`: it must be equal, greater, smaller, or at least as large. In the
// error, `name` and `otherName` tell what these numbers are: "Conv2DLayer: input channel should be
// equal to weight channel, got 3 != 4." Without `otherName`, the error has the number `other` in
// its place.
bool CheckEqual(const Layer& layer, std::string_view name, int64_t value, int64_t other,
                std::string_view otherName = {});
bool CheckGreater(const Layer& layer, std::string_view name, int64_t value, int64_t other,
                  std::string_view otherName = {});
bool CheckSmaller(const Layer& layer, std::string_view name, int64_t value, int64_t other,
                  std::string_view otherName = {});
bool AtLeast(const Layer& layer, std::string_view name, int64_t value, int64_t other,
             std::string_view otherName = {});
// CheckNoneNegative checks that none of `values` is negative, and CheckAllPositive that all of them
// are greater than 0. In the error, `name` tells what the values are.
bool CheckNoneNegative(const Layer& layer, std::string_view name, llvm::ArrayRef<int32_t> values);
bool CheckAllPositive(const Layer& layer, std::string_view name, llvm::ArrayRef<int32_t> values);
// `value` must be a multiple of `divisor`. `name` describes both: "input channel % weight channel".
bool CheckMultiple(const Layer& layer, std::string_view name, int64_t value, int64_t divisor);

bool CheckRank(const Layer& layer, const Dimensions& dims, uint32_t rank,
               std::string_view name = "input rank");
// Checks that no extent is dynamic.
bool CheckNotDynamic(const Layer& layer, std::string_view name, const Dimensions& dims);
// Check that the extents from `first` to `last`, or the extent `i`, aren't dynamic. The caller must
// have checked that `dims` has so many extents.
bool CheckNotDynamicAt(const Layer& layer, std::string_view name, const Dimensions& dims,
                       uint32_t first, uint32_t last);
inline bool CheckNotDynamicAt(const Layer& layer, std::string_view name, const Dimensions& dims,
                              uint32_t i) {
  return CheckNotDynamicAt(layer, name, dims, i, i);
}

using validation::GetInt32Values;
using validation::HasAxis;

// Checks that `values` holds at least `count` elements, and at least one. They are the elements of
// a constant operand, which the error calls `name`. The array is empty if the operand isn't
// constant, or if the graph was read from a file, where constants are stored without their data.
bool CheckHasValues(const Layer& layer, std::string_view name, llvm::ArrayRef<int32_t> values,
                    size_t count = 1);

}  // namespace quiren::qir::derivation
