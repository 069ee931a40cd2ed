#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <cstdint>
#include <optional>

#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

// What a buffer of this size takes of the DSP's local memory.
constexpr uint64_t AlignBuffer(uint64_t size) { return (size + 63) / 64 * 64; }

// The two banks of memory in the DSP, through which data passes tile by tile. Some operations keep
// a tile in the smaller bank or spread it over "smaller" and "larger", others count the banks by
// their index: which of the two is the smaller one depends on the chip.
class LocalMemory {
 public:
  struct Bank {
    uint8_t index = 0;
    uint32_t size = 0;
  };

  // `isContiguous`: a buffer may begin in one bank and end in the other.
  LocalMemory(uint32_t bank0, uint32_t bank1, bool isContiguous)
      : banks_{{0, bank0}, {1, bank1}}, isContiguous_(isContiguous) {}

  // Bank 0, when they are equal.
  const Bank& GetSmaller() const { return banks_[banks_[1].size < banks_[0].size]; }
  const Bank& GetLarger() const { return banks_[banks_[1].size >= banks_[0].size]; }
  const Bank& GetBank(uint32_t index) const { return banks_[index]; }

  // What AssignBanks may use.
  BanksInfo GetCapacity() const;

 private:
  Bank banks_[2];
  bool isContiguous_;
};

enum BanksMode : uint32_t { kContiguousBanks = 1, kSplitBanks = 2 };

// Finds a place for every buffer of a tile: one behind the other where the capacity's mode is
// kContiguousBanks, else the largest first, each in bank 0 if it has room. Sizes are aligned, and 0
// for a buffer that isn't needed; bit i of the result's `bankAssignments` belongs to the i-th.
// Nothing when they don't fit.
std::optional<BanksInfo> AssignBanks(llvm::ArrayRef<uint64_t> sizes, const BanksInfo& capacity);

// Prefers separate banks, whatever the mode says.
std::optional<BanksInfo> AssignBanksSplitFirst(llvm::ArrayRef<uint64_t> sizes,
                                               const BanksInfo& capacity);

}  // namespace quiren::vpu
