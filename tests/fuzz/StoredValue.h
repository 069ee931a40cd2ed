#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace quiren::test {

using Bytes = std::vector<uint8_t>;

// A stored network, or any value in it, such as a list or a number. The fuzzer changes such values,
// and stores them again.
//
// StoredFields.h tells how values are stored: each one comes after its length in bytes. By these
// lengths alone, a StoredValue finds the values in it, which are its parts. So it needs no change
// if there are new kinds of records.
struct StoredValue {
  explicit StoredValue(std::span<const uint8_t> stored) {
    // Before the parts, there can be a count of 8 bytes, or the number of a kind or version, with
    // 1, 2 or 4 bytes. The length of a part has 4 or 8 bytes. Take the first combination that fits.
    for (const size_t size : {sizeof(uint64_t), size_t{0}, size_t{1}, size_t{2}, size_t{4}}) {
      if (ReadParts(stored, size, sizeof(uint32_t)) || ReadParts(stored, size, sizeof(uint64_t))) {
        return;
      }
    }
    bytes.assign(stored.begin(), stored.end());
  }

  // Appends the value to `out` as it is stored, with the right count and lengths.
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

  // Appends to `values` this value and all values in it, at any depth. Also sets the `place` of the
  // values in it.
  void Collect(std::vector<StoredValue*>& values) {
    values.push_back(this);
    for (size_t i = 0; i < parts.size(); ++i) {
      parts[i].place = 31 * (place + 1) + (entrySize ? i % entrySize : i);
      parts[i].Collect(values);
    }
  }

  // The whole value if it has no parts. Otherwise the number of a kind or version before the parts,
  // if there is one.
  Bytes bytes;
  std::vector<StoredValue> parts;
  size_t lengthSize = 0;  // how many bytes the length before each part has
  // How many parts an entry has if the value is a list or a map: 1, or 2 for a key and its value.
  // Otherwise 0.
  size_t entrySize = 0;
  bool hasCount = false;  // whether the number of entries is stored before the parts
  // Tells where in a network the value belongs, for instance in the type of a tensor. It is the
  // same for all entries of a list, and for the same field of another network.
  uint32_t place = 0;

 private:
  // Returns the number in the first `size` bytes.
  static uint64_t ReadNumber(std::span<const uint8_t> stored, size_t size) {
    uint64_t number = 0;
    std::memcpy(&number, stored.data(), size);
    return number;
  }

  // Finds the parts, which begin at the position `start`. Each comes after its length, a number of
  // `sizeOfLength` bytes. Returns false, and changes nothing, if the rest of `stored` doesn't
  // consist of such parts.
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

    // A list or a map begins with the number of its entries. An entry has one or two parts.
    if (start == sizeof(uint64_t)) {
      const uint64_t count = ReadNumber(stored, start);
      if (count == 0 || found.size() % count != 0 || found.size() / count > 2) return false;
      hasCount = true;
      entrySize = found.size() / count;
    } else {
      bytes.assign(stored.begin(), stored.begin() + start);
      // The tensors and the layers of a stored graph are lists without a count.
      if (start == 0 && sizeOfLength == sizeof(uint64_t)) entrySize = 1;
    }
    parts = std::vector<StoredValue>(found.begin(), found.end());
    lengthSize = sizeOfLength;
    return true;
  }
};

}  // namespace quiren::test
