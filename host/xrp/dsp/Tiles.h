// Follows how an operation is scheduled. The DSP computes in a local memory, which is too small for
// most tensors. So it cuts the work into tiles: it loads what a tile needs, computes the tile, and
// stores the result. Records say how large the tiles are, and where they lie in local memory.
//
// The simulator computes whole tensors. So it checks separately whether the DSP could compute them
// tile by tile. There is a function FollowSchedule for each type of parameters. It checks that
//
// - the tiles cover the tensor,
// - all that a tile reads was loaded for it,
// - all that the DSP needs at the same time fits into local memory.
//
// All functions here throw a Failure if something is wrong. It names the field of the record and
// its value.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>

#include "host/xrp/Request.h"
#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

// The extents of a tensor or a tile, or how many tiles there are along each axis. The axes have the
// same order as in records.
enum Axis : size_t { kChannels, kColumns, kRows, kImages };
using Extents = std::array<uint64_t, 4>;

inline Extents ToExtents(const vpu::Dims3& dims, uint64_t images = 1) {
  return {dims.d, dims.w, dims.h, images};
}
inline Extents ToExtents(const vpu::Dims4& dims) { return {dims.d, dims.w, dims.h, dims.n}; }

// Returns the product of numbers, none of which may be 0. A product that no memory has room for
// becomes a certain large number. It is so far from the limits that adding such products can't
// overflow.
template <class... Factors>
uint64_t Multiply(Factors... factors) {
  constexpr uint64_t kTooMuch = uint64_t{1} << 48;
  return std::min(Count(static_cast<uint64_t>(factors)...), kTooMuch);
}
inline uint64_t GetVolume(const Extents& extents) {
  return Multiply(extents[0], extents[1], extents[2], extents[3]);
}

// Returns the next multiple of `unit`.
inline uint64_t Align(uint64_t size, uint64_t unit) { return (size + unit - 1) / unit * unit; }

// Returns how many tiles cover a tensor along each axis. They lie side by side, and the last one
// has the extent that is left. `field` is the name of the field with the extents of a tile.
Extents CountTiles(const char* field, const Extents& tensor, const Extents& tile);
// Returns how many tiles cover a tensor.
inline uint64_t CountAllTiles(const char* field, const Extents& tensor, const Extents& tile) {
  return GetVolume(CountTiles(field, tensor, tile));
}

// Expects that the tiles don't cut an axis, because the operation needs all of it at once.
void ExpectWhole(const char* field, size_t axis, const Extents& tileCounts);

// Expect a field to have a certain value, or at least room for a number of bytes.
void ExpectEqual(const char* field, uint64_t value, uint64_t expected);
void ExpectEqual(const char* field, const Extents& value, const Extents& expected);
void ExpectRoom(const char* field, uint64_t value, uint64_t neededBytes);
void ExpectAtLeast(const char* field, int64_t value, int64_t least);
// Expects that what was loaded for a tile has at least the extents that the tile reads.
void ExpectLoaded(const char* field, const Extents& loaded, const Extents& read);
// Expects that `count` tiles cover `total` elements or bytes, and that none of them is left over.
void ExpectFlatTiles(const char* field, uint64_t tile, uint64_t count, uint64_t total);

// Calls f(first, last) for each tile along an axis of an image, with the indices of its first and
// last element.
constexpr uint64_t kMaxImageExtent = 65535;
template <class F>
void ForEachTile(uint64_t extent, uint64_t tile, F&& f) {
  Require(extent <= kMaxImageExtent, "an image is too large");  // and would take long
  for (uint64_t first = 0; first < extent; first += tile) {
    f(static_cast<int64_t>(first), static_cast<int64_t>(std::min(first + tile, extent) - 1));
  }
}

// The values of BanksInfo::banksMode. Bank 1 follows bank 0 without a gap, so a buffer can begin in
// one and end in the other, unless the record says kSeparateBanks.
constexpr uint32_t kAcrossBanks = 1, kSeparateBanks = 2;

// A buffer in local memory. The log calls it by its name. A size of 0 stands for a buffer that the
// operation doesn't need.
struct Buffer {
  const char* name;
  uint64_t size;
};

// The local memory of the DSP, where an operation places all buffers that it needs at the same
// time. Each begins behind the one before, at a multiple of 64 bytes.
class LocalMemory {
 public:
  explicit LocalMemory(const BankSizes& sizes) : sizes_(sizes) {}

  // Places a buffer in a bank. `copies` is 2 if the DSP loads the next tile, or stores the one
  // before, while it computes.
  void Place(size_t bank, const Buffer& buffer, uint64_t copies = 1);
  // Places buffers as a record distributes them over the banks.
  void Distribute(const vpu::BanksInfo& info, std::span<const Buffer> buffers);

  // Expects that a field, which tells how many bytes of a bank the operation uses, covers all
  // buffers there, and isn't larger than the bank.
  void ExpectTotal(const char* field, uint64_t value, size_t bank) const;
  // Expects that the banks are at least as large as a record says.
  void ExpectSizes(const char* field, uint32_t size0, uint32_t size1) const;

  // Returns how many bytes of a bank are used.
  uint64_t GetUsed(size_t bank) const { return used_[bank]; }
  // Returns the number of the smaller bank, or 0 if both have the same size.
  size_t GetSmallerBank() const { return sizes_[1] < sizes_[0]; }

 private:
  static constexpr uint64_t kAlignment = 64;
  const BankSizes sizes_;
  std::array<uint64_t, 2> used_ = {};
};

// Follows an 8-bit operation that writes each tile over its operand. `tableSize` is the size of a
// table that it needs as well.
template <class Params>
void FollowInPlace(const Params& params, const Call& call, uint64_t tableSize = 0) {
  const Extents tile = ToExtents(params.tile);
  const uint64_t tiles = CountAllTiles("tile", ToExtents(params.input, params.batch), tile);
  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"tile", GetVolume(tile)}, tiles > 1 ? 2 : 1);
  memory.Place(params.bankInd, {"table", tableSize});
  memory.ExpectTotal("memTileSize", params.memTileSize, params.bankInd);
}

// Returns the bank of the second of two buffers, one for the operand and one for the result. Tiles
// lie in the same bank. But if there is only one tile, it can fill both banks.
inline size_t GetOtherBank(size_t bank, uint64_t tiles) { return tiles > 1 ? bank : 1 - bank; }

}  // namespace quiren::host::xrp
