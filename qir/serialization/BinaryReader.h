#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <optional>
#include <span>
#include <string_view>

#include "qir/serialization/StoredFields.h"

namespace quiren {

// Reads back what BlockStreamWriter wrote. The bytes may be anything: a value that would need more
// than are left ends the reading before anything is allocated for it, and what was not read stays
// as it was. Lengths of blocks are skipped, as values are read in their fixed order.
class BinaryReader {
 public:
  // Called with each value that has been read; elements and the outermost value have no name.
  struct HookAnswer {
    bool valid;
    bool goOn;
  };
  using FieldHook = std::function<HookAnswer(std::string_view name, const void* value)>;

  explicit BinaryReader(std::span<const uint8_t> bytes, FieldHook hook = nullptr)
      : rest_(bytes), hook_(std::move(hook)) {}

  // False once the bytes ran out or the hook refused a value.
  bool valid() const { return valid_; }
  std::span<const uint8_t> rest() const { return rest_; }

  // Into a value that is still as its constructor left it. A span of bytes is not copied: it leads
  // into the bytes that are read.
  template <typename T>
  void Read(T& value) {
    ReadField({}, value);
  }

  // The pieces, for what no single type describes.
  void SkipFieldHeader() { Read32(); }
  uint8_t Read8() { return ReadRaw<uint8_t>(); }
  uint16_t Read16() { return ReadRaw<uint16_t>(); }
  uint32_t Read32() { return ReadRaw<uint32_t>(); }
  uint64_t Read64() { return ReadRaw<uint64_t>(); }
  std::span<const uint8_t> ReadBytes(uint64_t size);

 private:
  template <typename T>
  T ReadRaw() {
    T value{};
    if (const auto bytes = ReadBytes(sizeof(T)); !bytes.empty()) {
      std::memcpy(&value, bytes.data(), sizeof(T));
    }
    return value;
  }
  // A count of elements that take so many bytes at least; 0 when there can't be as many.
  uint64_t ReadCount(size_t smallestElement);

  template <typename T>
  void ReadField(std::string_view name, T& value);
  template <typename T>
  void ReadPayload(T& value);
  void CallHook(std::string_view name, const void* value);
  void Fail() { valid_ = false, stopped_ = true; }

  std::span<const uint8_t> rest_;
  FieldHook hook_;
  bool valid_ = true;
  bool stopped_ = false;
};

template <typename T>
void BinaryReader::ReadField(std::string_view name, T& value) {
  if (stopped_) return;
  SkipFieldHeader();
  ReadPayload(value);
  if (!stopped_ && hook_) CallHook(name, &value);
}

template <typename T>
void BinaryReader::ReadPayload(T& value) {
  constexpr size_t kSmallestBlock = sizeof(uint32_t);
  if constexpr (stored::Converted<T>) {
    stored::StoredAs<T> record;
    ReadPayload(record);
    value = T(record);
  } else if constexpr (std::same_as<T, bool>) {
    value = Read8() != 0;
  } else if constexpr (stored::Number<T>) {
    value = ReadRaw<T>();
  } else if constexpr (stored::Record<T>) {
    std::string_view names = T::kStoredNames;
    const auto next = [&names] {
      const std::string_view name = names.substr(0, names.find(','));
      names.remove_prefix(std::min(names.size(), name.size() + std::strlen(", ")));
      return name;
    };
    std::apply([&](auto&... field) { (ReadField(next(), field), ...); }, value.StoredFields());
  } else if constexpr (stored::OwningPointer<T>) {
    value = std::make_unique<typename T::element_type>();
    ReadField({}, *value);
  } else if constexpr (stored::Map<T>) {
    for (uint64_t i = ReadCount(2 * kSmallestBlock); i > 0 && !stopped_; --i) {
      typename T::key_type key{};
      typename T::mapped_type mapped{};
      ReadField({}, key);
      ReadField({}, mapped);
      value.insert_or_assign(std::move(key), std::move(mapped));
    }
  } else if constexpr (std::same_as<T, std::span<const uint8_t>>) {
    value = ReadBytes(Read64());
  } else if constexpr (stored::Number<typename T::value_type>) {
    value.resize(ReadCount(sizeof(typename T::value_type)));
    const auto bytes = ReadBytes(value.size() * sizeof(typename T::value_type));
    if (!bytes.empty()) std::memcpy(value.data(), bytes.data(), bytes.size());
  } else {
    static_assert(stored::Sequence<T>, "give the type a QUIREN_STORED line");
    // Grows with what is really there: a large count alone allocates nothing.
    for (uint64_t i = ReadCount(kSmallestBlock); i > 0 && !stopped_; --i) {
      ReadField({}, value.emplace_back());
    }
  }
}

// The value that ToBytes made the bytes of, or nothing when they don't hold one.
template <typename T>
std::optional<T> FromBytes(std::span<const uint8_t> bytes) {
  BinaryReader reader(bytes);
  std::optional<T> value(std::in_place);
  reader.Read(*value);
  if (!reader.valid()) value.reset();
  return value;
}

}  // namespace quiren
