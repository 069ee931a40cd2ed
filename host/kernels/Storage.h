// The stored form of operations, tensors and graphs. Each record lists its fields once, for writing
// and for reading:
//
//   Store([&](Writer& writer) {    Reader reader(bytes);
//     Walk(writer, graph);         Walk(reader, graph);
//   });                            if (reader.failed()) ...
//
// A reader trusts nothing: what doesn't fit fails it, and from then on everything is zero.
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

// Memory that a caller in C could free.
struct StoredBytes {
  struct Free {
    void operator()(std::byte* data) const { std::free(data); }
  };
  std::span<const std::byte> Get() const { return {data.get(), size}; }

  std::unique_ptr<std::byte, Free> data;
  size_t size = 0;
};

class Writer {
 public:
  static constexpr bool kReads = false;

  // Without memory it only counts.
  explicit Writer(std::byte* memory = nullptr) : memory_(memory) {}

  // Without gaps, or they would hold whatever was there.
  template <class T>
  void Field(const T& value) {
    static_assert(std::is_floating_point_v<T> || std::has_unique_object_representations_v<T>);
    Put(&value, sizeof value);
  }
  // Aligned, so that it can be used where it lies.
  void Data(const void* data, size_t size);

  size_t GetSize() const { return size_; }

 private:
  void Put(const void* data, size_t size) {
    if (memory_ && size > 0) std::memcpy(memory_ + size_, data, size);
    size_ += size;
  }

  std::byte* const memory_;
  size_t size_ = 0;
};

// What walk(writer) writes, twice the same.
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

class Reader {
 public:
  static constexpr bool kReads = true;

  // Data stays in the bytes.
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
  // Null when there aren't so many.
  const std::byte* Data(size_t size);

  size_t Left() const { return bytes_.size() - position_; }
  void Fail() { failed_ = true; }
  bool failed() const { return failed_; }

 private:
  const std::byte* Take(size_t size);

  std::span<const std::byte> bytes_;
  size_t position_ = 0;
  bool failed_ = false;
};

template <class Archive, class... T>
void Fields(Archive& archive, T&... values) {
  (archive.Field(values), ...);
}

// Each element takes `least` bytes or more, so there can't be more of them than that allows.
template <class Archive, class T, class F>
void List(Archive& archive, std::vector<T>& list, size_t least, F&& element) {
  auto count = static_cast<uint32_t>(list.size());
  archive.Field(count);
  if constexpr (Archive::kReads) {
    if (count > archive.Left() / least) return archive.Fail();
    list.resize(count);
  }
  for (T& value : list) element(value);
}
template <class Archive, class T>
void List(Archive& archive, std::vector<T>& list) {
  List(archive, list, sizeof(T), [&](T& value) { archive.Field(value); });
}

// The index of a value, or Graph::kAbsent: 32 bits on every machine.
template <class Archive>
void Link(Archive& archive, size_t& value) {
  constexpr uint32_t kAbsent = ~0u;
  auto link = static_cast<uint32_t>(value);
  archive.Field(link);
  if constexpr (Archive::kReads) value = link == kAbsent ? Graph::kAbsent : link;
}
template <class Archive>
void Links(Archive& archive, std::vector<size_t>& values) {
  List(archive, values, sizeof(uint32_t), [&](size_t& value) { Link(archive, value); });
}

// For both archives. What comes out of a reader is an operation that there is, a tensor of possible
// extents, and a graph whose nodes refer to its values; Check and FindProblem say the rest.
template <class Archive>
void Walk(Archive& archive, Operation& operation);
template <class Archive>
void Walk(Archive& archive, Tensor& tensor);  // all but its data
template <class Archive>
void Walk(Archive& archive, Graph& graph);

}  // namespace quiren::kernels
