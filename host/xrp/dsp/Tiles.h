// Checks whether the DSP could compute an operation tile by tile, as the operation's record says.
//
// The DSP computes in a local memory, which is too small for most tensors. So it cuts an operation
// into tiles: it loads what a tile of the result needs, computes the tile, and stores it. Records
// tell how large the tiles are, and in which bank of the local memory their buffers lie.
//
// The simulator itself needs no tiles, since it computes whole tensors. So a mistake in these
// fields of a record would only show on a chip, if nothing checked them. For each type of
// parameters, there is a function CheckTiles. It throws a Failure unless
//
// - the tiles cover the tensor,
// - everything that a tile reads was loaded for it,
// - all buffers that the DSP needs at the same time fit into local memory.
//
// The text of the Failure names the field of the record, or the buffer, that is wrong.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>

#include "host/xrp/Request.h"
#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

// A number for each axis of a tensor: the extents of the tensor or of a tile, or how many tiles lie
// side by side. The axes have the same order as in records.
enum Axis : size_t { kChannels, kColumns, kRows, kImages };
using Extents = std::array<uint64_t, 4>;

inline Extents ToExtents(const vpu::Dims3& dims, uint64_t images = 1) {
  return {dims.d, dims.w, dims.h, images};
}
inline Extents ToExtents(const vpu::Dims4& dims) { return {dims.d, dims.w, dims.h, dims.n}; }

// Returns the product of the factors, but at most 2^48. That is more than any memory has room for,
// and small enough that sums of such products can't overflow. Throws a Failure if a factor is 0.
template <class... Factors>
uint64_t Multiply(Factors... factors) {
  constexpr uint64_t kLargestProduct = uint64_t{1} << 48;
  return std::min(Count(static_cast<uint64_t>(factors)...), kLargestProduct);
}
// Returns the number of elements.
inline uint64_t GetVolume(const Extents& extents) {
  return Multiply(extents[0], extents[1], extents[2], extents[3]);
}

// Returns `size`, rounded up to a multiple of `unit`.
inline uint64_t Align(uint64_t size, uint64_t unit) { return (size + unit - 1) / unit * unit; }

// ---- Checks of a record's fields ----------------------------------------------------------------
//
// `field` is always the name of the checked field, for the log.

// Returns how many tiles cover a tensor along each axis. The last tile of an axis has what is left,
// so it can be smaller than `tile`. Throws a Failure if `tile` is empty or larger than the tensor.
Extents CountTiles(const char* field, const Extents& tensor, const Extents& tile);
// Returns how many tiles cover a tensor, all axes taken together.
inline uint64_t CountAllTiles(const char* field, const Extents& tensor, const Extents& tile) {
  return GetVolume(CountTiles(field, tensor, tile));
}

// Expects that `tile` is neither empty nor larger than the tensor, as CountTiles does.
inline void ExpectTile(const char* field, const Extents& tensor, const Extents& tile) {
  CountTiles(field, tensor, tile);
}

// Expects that there is only one tile along an axis, because the operation needs the whole axis at
// once. `tileCounts` is the result of CountTiles.
void ExpectWholeAxis(const char* field, size_t axis, const Extents& tileCounts);

// Expect `value` to be `expected`.
void ExpectEqual(const char* field, uint64_t value, uint64_t expected);
void ExpectEqual(const char* field, const Extents& value, const Extents& expected);
// Expect `value` to be large enough. The first function is for numbers of bytes.
void ExpectRoom(const char* field, uint64_t value, uint64_t neededBytes);
void ExpectAtLeast(const char* field, int64_t value, int64_t least);
// Expects that the DSP loads at least as much for a tile as the tile reads.
void ExpectLoaded(const char* field, const Extents& loaded, const Extents& read);

// Some operations cut a tensor into tiles as if it had only one axis. Expects that `tileCount`
// tiles of `tileSize` cover `totalSize`, and that one tile fewer wouldn't. All sizes count
// elements, or all count bytes.
void ExpectCoverage(const char* field, uint64_t tileSize, uint64_t tileCount, uint64_t totalSize);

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

// ---- Local memory -------------------------------------------------------------------------------

// The values of BanksInfo::banksMode. Bank 1 follows bank 0 without a gap. With kAcrossBanks, a
// buffer can begin in bank 0 and end in bank 1. With kSeparateBanks, each buffer lies in one bank.
constexpr uint32_t kAcrossBanks = 1, kSeparateBanks = 2;

// A buffer in local memory. The log calls it by its name. A size of 0 stands for a buffer that the
// operation doesn't need.
struct Buffer {
  const char* name;
  uint64_t size;  // in bytes
};

// The two banks of the DSP's local memory, in which an operation places all buffers that it needs
// at the same time. In each bank, a buffer begins behind the one before, at a multiple of 64 bytes.
class LocalMemory {
 public:
  explicit LocalMemory(const BankSizes& sizes) : sizes_(sizes) {}

  // Places `copies` buffers of the same size in a bank. Throws a Failure if the bank has no room.
  // Many operations need two copies of a tile's buffer: while the DSP computes with one of them, it
  // loads the next tile into the other one, or stores the previous tile from there.
  void Place(size_t bank, const Buffer& buffer, uint64_t copies = 1);
  // Places each buffer in the bank that the record has chosen for it: bit `i` of
  // `info.bankAssignments` is the bank of buffers[i]. So `buffers` must have the order in which the
  // DSP's program for the operation expects them.
  void PlaceAsRecorded(const vpu::BanksInfo& info, std::span<const Buffer> buffers);

  // Checks a field that tells how many bytes of a bank the record reserves for the operation.
  // Expects that all buffers in the bank fit into these bytes, and that the bank has that many.
  void ExpectReserved(const char* field, uint64_t value, size_t bank) const;
  // Expects that the banks are at least as large as the record takes for granted.
  void ExpectBankSizes(const char* field, uint32_t size0, uint32_t size1) const;

  // Returns how many bytes of a bank are used.
  uint64_t GetUsed(size_t bank) const { return used_[bank]; }
  // Returns the number of the smaller bank, or 0 if both have the same size.
  size_t GetSmallerBank() const { return sizes_[1] < sizes_[0]; }

 private:
  static constexpr uint64_t kAlignment = 64;
  const BankSizes sizes_;
  std::array<uint64_t, 2> used_ = {};
};

// ---- Tiles that several operations have in common -----------------------------------------------

// Checks the tiles of an 8-bit operation that writes each tile of the result over the same tile of
// its operand, so that both need only one buffer. `tableSize` is the size of a table that the
// operation reads as well.
template <class Params>
void CheckTilesInPlace(const Params& params, const Call& call, uint64_t tableSize = 0) {
  const Extents tile = ToExtents(params.tile);
  const uint64_t tileCount = CountAllTiles("tile", ToExtents(params.input, params.batch), tile);
  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"tile", GetVolume(tile)}, /*copies=*/tileCount > 1 ? 2 : 1);
  memory.Place(params.bankInd, {"table", tableSize});
  memory.ExpectReserved("memTileSize", params.memTileSize, params.bankInd);
}

// Returns the bank of an operation's second buffer. Some operations have one buffer for the operand
// and one for the result, but their records only name the bank of the first one. If there are
// several tiles, both buffers lie in this bank. If there is only one tile, the second buffer lies
// in the other bank.
inline size_t GetBankOfSecondBuffer(size_t firstBank, uint64_t tileCount) {
  return tileCount > 1 ? firstBank : 1 - firstBank;
}

}  // namespace quiren::host::xrp
