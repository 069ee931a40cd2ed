/*
 * Checks the tile sizes and buffer placements of a record by recomputing them and comparing. The
 * free functions keep no state: each returns or throws a Failure through Refuse at the first value
 * that doesn't fit, so code after a check can rely on it. LocalMemory does keep state, the end of
 * the used bytes in each bank. Its buffers must therefore be placed before ExpectReserved can
 * compare a reservation with them.
 */
#include "host/xrp/dsp/Tiles.h"

#include <fmt/format.h>

namespace quiren::host::xrp {
namespace {

constexpr char kAxisNames[] = "dwhn";  // as in the fields of records

// Throws a Failure with this text.
template <class... Args>
[[noreturn]] void Refuse(fmt::format_string<Args...> text, Args&&... args) {
  throw Failure(Code::kInvalidArgument, fmt::format(text, std::forward<Args>(args)...).c_str());
}

}  // namespace

Extents CountTiles(const char* field, const Extents& tensor, const Extents& tile) {
  Extents counts;
  for (size_t axis = 0; axis < tensor.size(); ++axis) {
    const uint64_t extent = tensor[axis];
    // This also keeps the division below from dividing by zero, and refuses a tensor with an empty
    // axis, since no tile size passes for extent 0. So counts are at least 1.
    if (tile[axis] == 0 || tile[axis] > extent) {
      Refuse("{}.{} is {}, but the tensor has {}", field, kAxisNames[axis], tile[axis], extent);
    }
    // Rounds up: extent 10 with tiles of 4 gives (10 + 3) / 4 = 3 tiles, the last with 2 elements.
    counts[axis] = (extent + tile[axis] - 1) / tile[axis];
  }
  return counts;
}

void ExpectWholeAxis(const char* field, size_t axis, const Extents& tileCounts) {
  Require(axis < tileCounts.size(), "there is no such axis");
  if (tileCounts[axis] > 1) Refuse("{}.{} isn't the whole extent", field, kAxisNames[axis]);
}

void ExpectEqual(const char* field, uint64_t value, uint64_t expected) {
  if (value != expected) Refuse("{} is {} instead of {}", field, value, expected);
}

void ExpectEqual(const char* field, const Extents& value, const Extents& expected) {
  for (size_t i = 0; i < value.size(); ++i) {
    if (value[i] == expected[i]) continue;
    Refuse("{}.{} is {} instead of {}", field, kAxisNames[i], value[i], expected[i]);
  }
}

void ExpectRoom(const char* field, uint64_t value, uint64_t neededBytes) {
  if (value < neededBytes) Refuse("{} is {}, but {} bytes are needed", field, value, neededBytes);
}

void ExpectAtLeast(const char* field, int64_t value, int64_t least) {
  if (value < least) Refuse("{} is {}, but must be at least {}", field, value, least);
}

void ExpectLoaded(const char* field, const Extents& loaded, const Extents& read) {
  for (size_t i = 0; i < loaded.size(); ++i) {
    if (read[i] <= loaded[i]) continue;
    Refuse("{}.{} is {}, but a tile reads {}", field, kAxisNames[i], loaded[i], read[i]);
  }
}

void ExpectCoverage(const char* field, uint64_t tileSize, uint64_t tileCount, uint64_t totalSize) {
  // For a total of 10 and tiles of 4, 3 tiles pass: they cover 12, and 12 - 4 = 8 is below 10.
  // With 2 tiles, 8 is too little; with 4, 16 - 4 = 12 already suffices.
  const uint64_t covered = Multiply(tileSize, tileCount);
  const bool hasTooMany = covered - tileSize >= totalSize;  // the last tile would be empty
  if (covered < totalSize || hasTooMany) {
    Refuse("{} is {}, but there are {} tiles for {}", field, tileSize, tileCount, totalSize);
  }
}

void LocalMemory::Place(size_t bank, const Buffer& buffer, uint64_t copies) {
  // Comes before the check of the bank, so a buffer that isn't needed may name any bank.
  if (buffer.size == 0) return;
  Require(bank < sizes_.size(), "there is no such bank");
  for (; copies > 0; --copies) {
    // Only the beginning is aligned: after 100 used bytes, a buffer of 10 begins at 128 and ends
    // at 138. Padding counts once another buffer follows.
    used_[bank] = Align(used_[bank], kAlignment) + buffer.size;
    if (used_[bank] <= sizes_[bank]) continue;
    Refuse("{} ends at byte {} of bank {}, which has {}", buffer.name, used_[bank], bank,
           sizes_[bank]);
  }
}

void LocalMemory::PlaceAsRecorded(const vpu::BanksInfo& info, std::span<const Buffer> buffers) {
  const auto getBank = [&](size_t i) { return info.bankAssignments >> i & 1; };
  if (info.banksMode == kSeparateBanks) {
    for (size_t i = 0; i < buffers.size(); ++i) Place(getBank(i), buffers[i]);
    ExpectRoom("bank0total", info.bank0total, used_[0]);
    ExpectRoom("bank1total", info.bank1total, used_[1]);
    return;
  }

  // Here the two banks count as one memory, in which the buffers lie one behind the other. The bank
  // of a buffer is the one where it begins, and bank0total counts the bytes of both banks.
  ExpectEqual("banksMode", info.banksMode, kAcrossBanks);
  const uint64_t size = uint64_t{sizes_[0]} + sizes_[1];
  uint64_t end = 0;  // of the last buffer
  for (size_t i = 0; i < buffers.size(); ++i) {
    // A skipped buffer still keeps its bit in bankAssignments, since `i` advances.
    if (buffers[i].size == 0) continue;
    const uint64_t begin = Align(end, kAlignment);
    // With banks of 256 bytes, buffers of 100, 200 and 50 begin at 0, 128 and 384, so in banks 0,
    // 0 and 1, although the second ends at 328.
    const uint32_t bank = begin >= sizes_[0] ? 1 : 0;
    if (getBank(i) != bank) Refuse("{} begins in bank {}", buffers[i].name, bank);
    end = begin + buffers[i].size;
    if (end > size) Refuse("{} ends at byte {} of {}", buffers[i].name, end, size);
  }
  // This mode tracks only `end` and leaves used_ as it was, so GetUsed and ExpectReserved don't
  // see these buffers.
  ExpectRoom("bank0total", info.bank0total, end);
}

void LocalMemory::ExpectReserved(const char* field, uint64_t value, size_t bank) const {
  ExpectRoom(field, value, used_[bank]);
  if (value > sizes_[bank])
    Refuse("{} is {}, but bank {} has {}", field, value, bank, sizes_[bank]);
}

void LocalMemory::ExpectBankSizes(const char* field, uint32_t size0, uint32_t size1) const {
  if (size0 <= sizes_[0] && size1 <= sizes_[1]) return;
  Refuse("{} is {} and {}, but the banks have {} and {}", field, size0, size1, sizes_[0],
         sizes_[1]);
}

}  // namespace quiren::host::xrp
