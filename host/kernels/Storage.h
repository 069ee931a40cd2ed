// Stores operations, tensors and graphs as bytes, and reads them again. For each of these records,
// a function Serialize visits the fields. It writes them if its archive is a Writer, and reads them
// if that is a Reader, so that both always use the same format:
//
//   Store([&](Writer& writer) {      Reader reader(bytes);
//     Serialize(writer, graph);      Serialize(reader, graph);
//   });                              if (reader.failed()) ...
//
// The bytes may be damaged. A Reader fails if there are too few of them, or if Serialize finds an
// impossible value: from then on, the Reader gives every field the default value of the field's
// type, which is mostly 0.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "host/kernels/Network.h"

namespace quiren::kernels {

// Memory from std::malloc, so that callers in C can take it over and free it.
struct StoredBytes {
  struct Free {
    void operator()(std::byte* data) const { std::free(data); }
  };
  std::span<const std::byte> Get() const { return {data.get(), size}; }

  std::unique_ptr<std::byte, Free> data;
  size_t size = 0;
};

// Writes fields one behind the other.
class Writer {
 public:
  static constexpr bool kReads = false;

  // Writes to `memory`, or only counts the bytes if that is nullptr.
  explicit Writer(std::byte* memory = nullptr) : memory_(memory) {}

  template <class T>
  void Field(const T& value) {
    // A type with padding bytes would write memory that was never set.
    static_assert(std::is_floating_point_v<T> || std::has_unique_object_representations_v<T>);
    Put(&value, sizeof value);
  }
  // Writes `size` bytes of data at an offset that is a multiple of 16, so that a Reader can return
  // a pointer to them instead of a copy.
  void Data(const void* data, size_t size);

  // Returns how many bytes were written so far.
  size_t GetSize() const { return size_; }

 private:
  void Put(const void* data, size_t size) {
    if (memory_ && size > 0) std::memcpy(memory_ + size_, data, size);
    size_ += size;
  }

  std::byte* const memory_;
  size_t size_ = 0;
};

// Returns the bytes that walk(writer) writes. Calls it twice, first to count the bytes and then to
// write them, so it must write the same both times.
template <class F>
StoredBytes Store(F&& walk) {
  Writer counter;
  walk(counter);
  StoredBytes bytes;
  bytes.size = counter.GetSize();
  bytes.data.reset(static_cast<std::byte*>(std::malloc(bytes.size)));
  if (!bytes.data) throw std::bad_alloc();
  Writer writer(bytes.data.get());
  walk(writer);
  return bytes;
}

// Reads fields in the order in which a Writer has written them.
class Reader {
 public:
  static constexpr bool kReads = true;

  // `bytes` must stay valid as long as the tensors that are read, since these point to data in
  // them.
  explicit Reader(std::span<const std::byte> bytes) : bytes_(bytes) {}

  template <class T>
  void Field(T& value) {
    static_assert(std::is_trivially_copyable_v<T> && !std::is_same_v<T, bool>);
    if (const std::byte* data = Take(sizeof value)) {
      std::memcpy(static_cast<void*>(&value), data, sizeof value);
    } else {
      value = T();
    }
  }
  void Field(bool& value) {
    uint8_t byte;
    Field(byte);
    value = byte != 0;
  }
  // Returns a pointer to `size` bytes that Writer::Data has written. Fails if fewer bytes are left.
  // Returns nullptr if the reader fails or has failed before.
  const std::byte* Data(size_t size);

  // Returns how many bytes haven't been read yet.
  size_t BytesLeft() const { return bytes_.size() - position_; }
  void Fail() { failed_ = true; }
  bool failed() const { return failed_; }

 private:
  // Returns a pointer to the next `size` bytes, and goes on behind them. Fails if fewer bytes are
  // left. Returns nullptr if the reader fails or has failed before.
  const std::byte* Take(size_t size);

  std::span<const std::byte> bytes_;
  size_t position_ = 0;
  bool failed_ = false;
};

// Reads or writes several fields.
template <class Archive, class... T>
void Fields(Archive& archive, T&... values) {
  (archive.Field(values), ...);
}

// Reads or writes the length of a list, and calls serializeElement to read or write each of its
// elements. An element takes at least `minBytes` bytes. A length for which too few bytes are left
// is refused: it comes from damaged data, and the list could take up all memory.
template <class Archive, class T, class F>
void List(Archive& archive, std::vector<T>& list, size_t minBytes, F&& serializeElement) {
  auto count = static_cast<uint32_t>(list.size());
  archive.Field(count);
  if constexpr (Archive::kReads) {
    if (count > archive.BytesLeft() / minBytes) return archive.Fail();
    list.resize(count);
  }
  for (T& value : list) serializeElement(value);
}
template <class Archive, class T>
void List(Archive& archive, std::vector<T>& list) {
  List(archive, list, sizeof(T), [&](T& value) { archive.Field(value); });
}

// Reads or writes the index of a graph's value, or Graph::kAbsent. It is stored in 32 bits, since
// size_t has another size on 32-bit machines.
template <class Archive>
void ValueIndex(Archive& archive, size_t& value) {
  constexpr uint32_t kStoredAbsent = ~0u;
  auto stored = static_cast<uint32_t>(value);
  archive.Field(stored);
  if constexpr (Archive::kReads) value = stored == kStoredAbsent ? Graph::kAbsent : stored;
}
template <class Archive>
void ValueIndexes(Archive& archive, std::vector<size_t>& values) {
  List(archive, values, sizeof(uint32_t), [&](size_t& value) { ValueIndex(archive, value); });
}

// Read or write a record. `Archive` is Reader or Writer. A Reader fails if the record has an
// unknown Operation::op, a tensor with an impossible type or shape, a value with an unknown role,
// or a node that refers to a value that the graph doesn't have. These functions don't check whether
// an operation or a graph can be computed: Check and FindProblem do.
template <class Archive>
void Serialize(Archive& archive, Operation& operation);
template <class Archive>
void Serialize(Archive& archive, Tensor& tensor);  // all but the tensor's data
template <class Archive>
void Serialize(Archive& archive, Graph& graph);

}  // namespace quiren::kernels
