#pragma once

#include <cstdint>
#include <vector>

#include "qir/serialization/StoredFields.h"

namespace quiren {

// Appends values to a byte buffer, in the form that StoredFields.h describes.
class BlockStreamWriter {
 public:
  explicit BlockStreamWriter(std::vector<uint8_t>& out) : out_(&out) {}

  // Writes nothing and only counts, see size().
  BlockStreamWriter() = default;

  // The value's type decides how wide it is stored: pass fields, not expressions.
  template <typename T>
  void Write(const T& value);

  // The pieces, for what no single type describes. Blocks nest.
  void BeginBlock();
  void EndBlock();
  void WriteU8(uint8_t value) { WriteBytes(&value, sizeof(value)); }
  void WriteU16(uint16_t value) { WriteBytes(&value, sizeof(value)); }
  void WriteU32(uint32_t value) { WriteBytes(&value, sizeof(value)); }
  void WriteU64(uint64_t value) { WriteBytes(&value, sizeof(value)); }
  void WriteBytes(const void* data, size_t size);

  // The bytes written so far.
  size_t size() const { return size_; }

 private:
  template <typename T>
  void WritePayload(const T& value);

  std::vector<uint8_t>* out_ = nullptr;
  size_t size_ = 0;
  std::vector<size_t> openBlocks_;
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

// The bytes of one value alone, the payload of a section for example.
template <typename T>
std::vector<uint8_t> ToBytes(const T& value) {
  BlockStreamWriter counter;
  counter.Write(value);
  std::vector<uint8_t> bytes;
  bytes.reserve(counter.size());  // some sections have many megabytes
  BlockStreamWriter(bytes).Write(value);
  return bytes;
}

}  // namespace quiren
