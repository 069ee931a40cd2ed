#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <optional>
#include <span>
#include <string_view>

#include "qir/serialization/StoredFields.h"

namespace quiren {

// Reads values that BlockStreamWriter wrote.
//
// The bytes may be damaged. If a value needs more bytes than are left, the reader stops, and the
// values behind it keep their contents. A damaged length can't make it allocate much memory.
//
// Read ignores the lengths of blocks, since the type of a value tells what follows.
class BinaryReader {
 public:
  // What a FieldHook returns. The reader only goes on if `valid` and `goOn` are both true.
  struct HookAnswer {
    bool valid;  // false if the value is wrong: the reader's valid() then returns false, too
    bool goOn;   // false to stop after this value without an error
  };
  // A function that the reader calls after each value that is stored as a block, see
  // StoredFields.h. `name` is the name of a record's field, or empty for other values, such as an
  // element of a list.
  using FieldHook = std::function<HookAnswer(std::string_view name, const void* value)>;

  explicit BinaryReader(std::span<const uint8_t> bytes, FieldHook hook = nullptr)
      : rest_(bytes), hook_(std::move(hook)) {}

  // Returns false if there were too few bytes, or if the constructor's `hook` has answered that a
  // value isn't valid.
  bool valid() const { return valid_; }
  // Returns the bytes that haven't been read.
  std::span<const uint8_t> rest() const { return rest_; }

  // Reads into `value`, which must be as its constructor left it. A span of bytes isn't copied, but
  // refers to the reader's bytes.
  template <typename T>
  void Read(T& value) {
    ReadField({}, value);
  }

  // These functions read plain numbers and bytes. They are for stored data whose layout no C++ type
  // describes. In a stored tensor, for example, a number tells the tensor's kind, and the kind
  // decides what follows.
  void SkipFieldHeader() { Read32(); }  // the length of a block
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
  // Reads the number of elements in a list, each of which takes at least `minElementSize` bytes.
  // Fails and returns 0 if the bytes that are left can't hold so many.
  uint64_t ReadCount(size_t minElementSize);

  template <typename T>
  void ReadField(std::string_view name, T& value);
  template <typename T>
  void ReadPayload(T& value);
  void CallHook(std::string_view name, const void* value);
  void Fail() { valid_ = false, stopped_ = true; }

  std::span<const uint8_t> rest_;
  FieldHook hook_;
  bool valid_ = true;
  bool stopped_ = false;  // nothing more is read, because of an error or of the hook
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
  constexpr size_t kMinBlockSize = sizeof(uint32_t);  // the length
  if constexpr (stored::Converted<T>) {
    stored::StoredAs<T> record;
    ReadPayload(record);
    value = T(record);
  } else if constexpr (std::same_as<T, bool>) {
    value = Read8() != 0;
  } else if constexpr (stored::Number<T>) {
    value = ReadRaw<T>();
  } else if constexpr (stored::Record<T>) {
    std::string_view names = T::kStoredNames;  // such as "x, y"
    const auto takeName = [&names] {
      const std::string_view name = names.substr(0, names.find(','));
      names.remove_prefix(std::min(names.size(), name.size() + std::strlen(", ")));
      return name;
    };
    std::apply([&](auto&... field) { (ReadField(takeName(), field), ...); }, value.StoredFields());
  } else if constexpr (stored::OwningPointer<T>) {
    value = std::make_unique<typename T::element_type>();
    ReadField({}, *value);
  } else if constexpr (stored::Map<T>) {
    for (uint64_t i = ReadCount(2 * kMinBlockSize); i > 0 && !stopped_; --i) {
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
    // The list grows element by element, so that a damaged count can't allocate much memory.
    for (uint64_t i = ReadCount(kMinBlockSize); i > 0 && !stopped_; --i) {
      ReadField({}, value.emplace_back());
    }
  }
}

// Returns the value that ToBytes stored, or std::nullopt if there are too few bytes for it. May not
// notice if the bytes hold a value of another type.
template <typename T>
std::optional<T> FromBytes(std::span<const uint8_t> bytes) {
  BinaryReader reader(bytes);
  std::optional<T> value(std::in_place);
  reader.Read(*value);
  if (!reader.valid()) value.reset();
  return value;
}

}  // namespace quiren
