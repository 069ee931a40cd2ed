#include "proprietary/backends/vpu/LocalMemory.h"

#include <llvm/ADT/STLExtras.h>
#include <llvm/ADT/Sequence.h>

#include <algorithm>

namespace quiren::vpu {
namespace {

// Places the buffers one behind the other, as if both banks were one. The result tells which
// buffers begin in bank 1. Returns std::nullopt if the buffers don't fit. At least one byte must
// stay free behind the last buffer.
std::optional<BanksInfo> AssignContiguously(llvm::ArrayRef<uint64_t> sizes,
                                            const BanksInfo& capacity) {
  const uint64_t memorySize = uint64_t{capacity.bank0total} + capacity.bank1total;
  BanksInfo result{.banksMode = kContiguousBanks};
  uint64_t offset = 0;  // of the next buffer
  for (size_t i = 0; i < sizes.size(); ++i) {
    if (sizes[i] == 0) continue;  // the command doesn't need this buffer
    const uint64_t freeBytes = memorySize - offset;
    if (sizes[i] >= freeBytes) return std::nullopt;
    if (offset >= capacity.bank0total) result.bankAssignments |= 1u << i;
    offset += sizes[i];
  }
  // With kContiguousBanks, `bank0total` has the bytes that are used in both banks together, and
  // `bank1total` stays 0.
  result.bank0total = static_cast<uint32_t>(offset);
  return result;
}

// Places each buffer completely in one of the banks. The largest buffer comes first, and each goes
// to bank 0 if there is room for it. The result tells which buffers lie in bank 1. Returns
// std::nullopt if the buffers don't fit.
std::optional<BanksInfo> AssignSeparately(llvm::ArrayRef<uint64_t> sizes,
                                          const BanksInfo& capacity) {
  const auto indices = llvm::seq<uint32_t>(0, sizes.size());
  llvm::SmallVector<uint32_t, 12> largestFirst(indices.begin(), indices.end());
  llvm::stable_sort(largestFirst, [&](uint32_t a, uint32_t b) { return sizes[a] > sizes[b]; });

  BanksInfo result{.banksMode = kSplitBanks};
  for (const uint32_t i : largestFirst) {
    if (sizes[i] <= capacity.bank0total - result.bank0total) {
      result.bank0total += sizes[i];
    } else if (sizes[i] <= capacity.bank1total - result.bank1total) {
      result.bank1total += sizes[i];
      result.bankAssignments |= 1u << i;
    } else {
      return std::nullopt;
    }
  }
  return result;
}

}  // namespace

BanksInfo LocalMemory::GetCapacity() const {
  return {.banksMode = isContiguous_ ? kContiguousBanks : kSplitBanks,
          .bankAssignments = 2,  // the number of banks
          .bank0total = banks_[0].size,
          .bank1total = banks_[1].size};
}

std::optional<BanksInfo> AssignBanks(llvm::ArrayRef<uint64_t> sizes, const BanksInfo& capacity) {
  return capacity.banksMode == kSplitBanks ? AssignSeparately(sizes, capacity)
                                           : AssignContiguously(sizes, capacity);
}

std::optional<BanksInfo> AssignBanksSplitFirst(llvm::ArrayRef<uint64_t> sizes,
                                               const BanksInfo& capacity) {
  const auto result = AssignSeparately(sizes, capacity);
  return result || capacity.banksMode == kSplitBanks ? result : AssignContiguously(sizes, capacity);
}

}  // namespace quiren::vpu
