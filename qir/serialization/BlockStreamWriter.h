#pragma once

#include <cstdint>
#include <vector>

#include "qir/serialization/StoredFields.h"

namespace quiren {

// Appends values to a byte buffer, in the form that StoredFields.h describes.
class BlockStreamWriter {
 public:
  explicit BlockStreamWriter(std::vector<uint8_t>& out) : out_(&out) {}

  // Creates a writer that only counts the bytes, which size() returns.
  BlockStreamWriter() = default;

  // Writes a value as a block. A number is stored as wide as its type: pass a field of a record,
  // and not an expression, which can have a wider type.
  template <typename T>
  void Write(const T& value);

  // Write single parts of data that no C++ type describes as a whole. For example, a stored tensor
  // has a number for its kind, and what follows depends on that. Blocks can contain other blocks.
  void BeginBlock();
  void EndBlock();
  void WriteU8(uint8_t value) { WriteBytes(&value, sizeof(value)); }
  void WriteU16(uint16_t value) { WriteBytes(&value, sizeof(value)); }
  void WriteU32(uint32_t value) { WriteBytes(&value, sizeof(value)); }
  void WriteU64(uint64_t value) { WriteBytes(&value, sizeof(value)); }
  void WriteBytes(const void* data, size_t size);

  // Returns how many bytes have been written so far.
  size_t size() const { return size_; }

 private:
  template <typename T>
  void WritePayload(const T& value);

  std::vector<uint8_t>* out_ = nullptr;  // nullptr to count only
  size_t size_ = 0;
  std::vector<size_t> openBlocks_;  // where the contents of each block begin, the innermost last
};

template <typename T>
void BlockStreamWriter::Write(const T& value) {
  BeginBlock();
  WritePayload(value);
  EndBlock();
}

template <typename T>
void BlockStreamWriter::WritePayload(const T& value) {
  if constexpr (stored::Converted<T>) {
    WritePayload(stored::StoredAs<T>(value));
  } else if constexpr (stored::Number<T>) {
    WriteBytes(&value, sizeof(value));
  } else if constexpr (stored::Record<T>) {
    std::apply([this](const auto&... field) { (this->Write(field), ...); }, value.StoredFields());
  } else if constexpr (stored::OwningPointer<T>) {
    Write(*value);
  } else if constexpr (stored::Map<T>) {
    WriteU64(value.size());
    for (const auto& [key, mapped] : value) {
      Write(key);
      Write(mapped);
    }
  } else {
    static_assert(stored::Sequence<T>, "give the type a QUIREN_STORED line");
    WriteU64(value.size());
    if constexpr (stored::Number<typename T::value_type>) {
      WriteBytes(value.data(), value.size() * sizeof(typename T::value_type));
    } else {
      for (const auto& element : value) Write(element);
    }
  }
}

// Returns the stored form of a single value, for example for a section. FromBytes reads it.
template <typename T>
std::vector<uint8_t> ToBytes(const T& value) {
  BlockStreamWriter counter;
  counter.Write(value);
  std::vector<uint8_t> bytes;
  bytes.reserve(counter.size());  // some values have many megabytes, which shouldn't be moved
  BlockStreamWriter(bytes).Write(value);
  return bytes;
}

}  // namespace quiren
