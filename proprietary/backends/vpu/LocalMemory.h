#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <cstdint>
#include <optional>

#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

// Returns how many bytes a buffer of this size takes in the DSP's local memory: a multiple of 64.
constexpr uint64_t AlignBuffer(uint64_t size) { return (size + 63) / 64 * 64; }

// The two banks of memory inside the DSP. A command copies a tile of its operands there, computes,
// and copies the result back. Some operations choose a bank by its size, others by its index. Which
// index the smaller bank has depends on the chip.
class LocalMemory {
 public:
  struct Bank {
    uint8_t index = 0;
    uint32_t size = 0;
  };

  // The banks' sizes are in bytes. `isContiguous` means that bank 1 begins where bank 0 ends, so
  // that a buffer may lie in both.
  LocalMemory(uint32_t bank0, uint32_t bank1, bool isContiguous)
      : banks_{{0, bank0}, {1, bank1}}, isContiguous_(isContiguous) {}

  // If both banks have the same size, GetSmallerBank() returns bank 0, and GetLargerBank() bank 1.
  const Bank& GetSmallerBank() const { return banks_[banks_[1].size < banks_[0].size]; }
  const Bank& GetLargerBank() const { return banks_[banks_[1].size >= banks_[0].size]; }
  const Bank& GetBank(uint32_t index) const { return banks_[index]; }

  // Returns the sizes of the banks in the form that AssignBanks() takes.
  BanksInfo GetCapacity() const;

 private:
  Bank banks_[2];
  bool isContiguous_;
};

// The values of BanksInfo::banksMode.
enum BanksMode : uint32_t {
  kContiguousBanks = 1,  // the buffers lie one behind the other, across both banks
  kSplitBanks = 2,       // each buffer lies in one bank
};

// Finds a place in the two banks for every buffer of a tile, in the way that `capacity.banksMode`
// names. With kSplitBanks, the largest buffer comes first, and each goes to bank 0 if there is room
// for it.
//
// `sizes` has the aligned size of each buffer, or 0 for a buffer that the command doesn't need. Bit
// i of the result's `bankAssignments` belongs to sizes[i]. Returns std::nullopt if the buffers
// don't fit. With kContiguousBanks, at least one byte must stay free.
std::optional<BanksInfo> AssignBanks(llvm::ArrayRef<uint64_t> sizes, const BanksInfo& capacity);

// Tries to place each buffer in one bank, as AssignBanks() does with kSplitBanks. If that fails,
// and `capacity.banksMode` is kContiguousBanks, places the buffers one behind the other.
std::optional<BanksInfo> AssignBanksSplitFirst(llvm::ArrayRef<uint64_t> sizes,
                                               const BanksInfo& capacity);

}  // namespace quiren::vpu
