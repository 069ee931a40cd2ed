#pragma once

#include <llvm/ADT/SmallVector.h>

#include <array>

#include "qir/DataType.h"
#include "qir/Dimensions.h"
#include "qir/Parameters.h"
#include "qir/serialization/StoredFields.h"

// Defines in which form values of some qir/ types, such as DataType and Dimensions, are stored in a
// network. For such a type T, the fields of StoredAs<T> are stored in place of the T.
namespace quiren::stored {

template <>
struct StoredAs<qir::DataType> {
  StoredAs() = default;
  explicit StoredAs(qir::DataType type) : mValue(static_cast<uint8_t>(type)) {}
  explicit operator qir::DataType() const { return static_cast<qir::DataType>(mValue); }

  uint8_t mValue = 0;
  QUIREN_STORED(mValue)
};

template <>
struct StoredAs<qir::Dimensions> {
  StoredAs() = default;
  explicit StoredAs(const qir::Dimensions& dims) : mDims(dims.begin(), dims.end()) {}
  explicit operator qir::Dimensions() const { return qir::Dimensions(mDims); }

  llvm::SmallVector<uint32_t, 5> mDims;
  QUIREN_STORED(mDims)
};

template <>
struct StoredAs<qir::IOLink> {
  StoredAs() = default;
  explicit StoredAs(qir::IOLink link) : mValue(link.GetKey()) {}
  explicit operator qir::IOLink() const { return qir::IOLink::FromKey(mValue); }

  uint64_t mValue = 0;
  QUIREN_STORED(mValue)
};

// Stores a T that consists of 32-bit words, such as an NNSize, as a record with a field for each
// word.
template <typename T>
struct Words {
  std::array<uint32_t, sizeof(T) / sizeof(uint32_t)> words = {};

  auto StoredFields() {
    return std::apply([](auto&... word) { return std::tie(word...); }, words);
  }
  auto StoredFields() const {
    return std::apply([](auto&... word) { return std::tie(word...); }, words);
  }
  static constexpr std::string_view kStoredNames{};  // BinaryReader reports them without names
};

template <typename T>
concept WordRecord =
    std::same_as<T, NNSize> || std::same_as<T, NNPadding> || std::same_as<T, NNSize3D> ||
    std::same_as<T, NNPadding3D> || std::same_as<T, NNTesseract> || std::same_as<T, NNMultiplier>;

template <WordRecord T>
struct StoredAs<T> : Words<T> {
  StoredAs() = default;
  explicit StoredAs(const T& record) : Words<T>{std::bit_cast<decltype(this->words)>(record)} {}
  explicit operator T() const { return std::bit_cast<T>(this->words); }
};

template <>
struct StoredAs<qir::Pitch> {
  StoredAs() = default;
  explicit StoredAs(const qir::Pitch& pitch)
      : extents{std::bit_cast<decltype(extents.words)>(pitch)} {}
  explicit operator qir::Pitch() const { return std::bit_cast<qir::Pitch>(extents.words); }

  Words<qir::Pitch> extents;
  QUIREN_STORED(extents)
};

}  // namespace quiren::stored
