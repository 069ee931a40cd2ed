#pragma once

#include <bit>
#include <concepts>
#include <memory>
#include <string_view>
#include <tuple>
#include <type_traits>

// Lists the fields of a struct that are stored, in their stored order. BlockStreamWriter and
// BinaryReader both go through this list:
//
//   struct Point {
//     int32_t x, y;
//     QUIREN_STORED(x, y)
//   };
#define QUIREN_STORED(...)                                    \
  auto StoredFields() { return std::tie(__VA_ARGS__); }       \
  auto StoredFields() const { return std::tie(__VA_ARGS__); } \
  static constexpr std::string_view kStoredNames = #__VA_ARGS__;

namespace quiren::stored {

static_assert(std::endian::native == std::endian::little, "stored numbers are copied as they lie");

// The kinds of values that can be stored. Each value is stored as a block: the length of its
// contents in bytes as a u32, then the contents. For each kind, the contents are:
//
//   Number          the number
//   Record          a block for each field
//   OwningPointer   a block for what it points to (it must not be nullptr)
//   Map             a u64 count, then a block for each key and one for its value
//   Sequence        a u64 count, then all elements: numbers back to back, any others as blocks
template <typename T>
concept Number = std::is_arithmetic_v<T> || std::is_enum_v<T>;

template <typename T>
concept Record = requires(T& record) { record.StoredFields(); };

// Tells how to store a type T that has no QUIREN_STORED line itself, such as qir::Dimensions.
// StoredAs<T> is a Record, whose fields are stored in place of the T. It is constructed from a T
// and converts back to it. StoredTypes.h has the specialisations.
template <typename T>
struct StoredAs;

// True for types that StoredAs has a specialisation for.
template <typename T>
concept Converted = requires { sizeof(StoredAs<T>); };

template <typename T>
concept OwningPointer = std::same_as<T, std::unique_ptr<typename T::element_type>>;

template <typename T>
concept Map = requires { typename T::mapped_type; };

template <typename T>
concept Sequence = !Map<T> && requires(T& sequence) {
  typename T::value_type;
  sequence.data();
  sequence.size();
};

}  // namespace quiren::stored
