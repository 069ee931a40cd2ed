#pragma once

#include <llvm/ADT/SmallVector.h>

#include "qir/DataType.h"
#include "qir/Dimensions.h"
#include "qir/serialization/StoredFields.h"

// How the value types of qir/ are stored.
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

}  // namespace quiren::stored
