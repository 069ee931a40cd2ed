#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <cstdint>
#include <optional>

#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

// Rounds the size of a buffer up to a multiple of 64 bytes, which it takes of the DSP's local
// memory.
constexpr uint64_t AlignBuffer(uint64_t size) { return (size + 63) / 64 * 64; }

// The two banks of memory inside the DSP. A command copies a tile of its operands there, computes,
// and copies the result back. Some operations use the banks by size (GetSmaller, GetLarger), others
// by index (GetBank). Which index the smaller bank has depends on the chip.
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

  // Banks of the same size count as a smaller bank 0 and a larger bank 1.
  const Bank& GetSmaller() const { return banks_[banks_[1].size < banks_[0].size]; }
  const Bank& GetLarger() const { return banks_[banks_[1].size >= banks_[0].size]; }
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

// Finds a place for every buffer of a tile, in the way that `capacity.banksMode` names. With
// kSplitBanks, the largest buffer comes first, and each goes to bank 0 if it has room there.
//
// `sizes` has the aligned size of each buffer, or 0 for a buffer that the command doesn't need. Bit
// i of the result's `bankAssignments` belongs to sizes[i]. Returns std::nullopt if they don't fit.
std::optional<BanksInfo> AssignBanks(llvm::ArrayRef<uint64_t> sizes, const BanksInfo& capacity);

// Like AssignBanks, but always tries kSplitBanks first.
std::optional<BanksInfo> AssignBanksSplitFirst(llvm::ArrayRef<uint64_t> sizes,
                                               const BanksInfo& capacity);

}  // namespace quiren::vpu
