#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace quiren::test {

using Bytes = std::vector<uint8_t>;

// Any part of a stored network, to be changed and stored again. What lies in it is found by the
// lengths alone that StoredFields.h puts before each value, so new records need nothing here.
struct StoredValue {
  explicit StoredValue(std::span<const uint8_t> stored) {
    // Before the parts there may be a count, or the number of a kind or version.
    for (const size_t size : {sizeof(uint64_t), size_t{0}, size_t{1}, size_t{2}, size_t{4}}) {
      if (ReadParts(stored, size, sizeof(uint32_t)) || ReadParts(stored, size, sizeof(uint64_t))) {
        return;
      }
    }
    bytes.assign(stored.begin(), stored.end());
  }

  void Write(Bytes& out) const {
    if (hasCount) {
      out.resize(out.size() + sizeof(uint64_t));
      const uint64_t count = parts.size() / entrySize;
      std::memcpy(&out.back() + 1 - sizeof(count), &count, sizeof(count));
    }
    out.insert(out.end(), bytes.begin(), bytes.end());
    for (const StoredValue& part : parts) {
      const size_t start = out.size() + lengthSize;
      out.resize(start);
      part.Write(out);
      const uint64_t length = out.size() - start;
      std::memcpy(&out[start - lengthSize], &length, lengthSize);
    }
  }

  // The value and all that lie in it, which get the number of their place.
  void Collect(std::vector<StoredValue*>& values) {
    values.push_back(this);
    for (size_t i = 0; i < parts.size(); ++i) {
      parts[i].place = 31 * (place + 1) + (entrySize ? i % entrySize : i);
      parts[i].Collect(values);
    }
  }

  Bytes bytes;  // all of a value without parts, else what stands before them
  std::vector<StoredValue> parts;
  size_t lengthSize = 0;  // of the length before each part
  size_t entrySize = 0;   // of a list, in parts: 2 for a map
  bool hasCount = false;
  uint32_t place = 0;  // the same for all entries of a list, and in other networks

 private:
  static uint64_t ReadNumber(std::span<const uint8_t> stored, size_t size) {
    uint64_t number = 0;
    std::memcpy(&number, stored.data(), size);
    return number;
  }

  // False when what follows the first bytes isn't parts to the very end.
  bool ReadParts(std::span<const uint8_t> stored, size_t start, size_t sizeOfLength) {
    std::vector<std::span<const uint8_t>> found;
    for (size_t at = start; at < stored.size();) {
      const auto rest = stored.subspan(at);
      if (rest.size() <= sizeOfLength) return false;
      const uint64_t length = ReadNumber(rest, sizeOfLength);
      if (length == 0 || length > rest.size() - sizeOfLength) return false;
      found.push_back(rest.subspan(sizeOfLength, length));
      at += sizeOfLength + length;
    }
    if (found.empty()) return false;
    if (start == sizeof(uint64_t)) {
      const uint64_t count = ReadNumber(stored, start);
      if (count == 0 || found.size() % count != 0 || found.size() / count > 2) return false;
      hasCount = true;
      entrySize = found.size() / count;
    } else {
      bytes.assign(stored.begin(), stored.begin() + start);
      // Those of a graph's layers go on to the end.
      if (start == 0 && sizeOfLength == sizeof(uint64_t)) entrySize = 1;
    }
    parts = std::vector<StoredValue>(found.begin(), found.end());
    lengthSize = sizeOfLength;
    return true;
  }
};

}  // namespace quiren::test
