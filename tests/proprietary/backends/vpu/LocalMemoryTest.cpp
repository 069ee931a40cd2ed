#include <gmock/gmock.h>

#include "proprietary/backends/vpu/LocalMemory.h"

namespace quiren::vpu {
namespace {

// The fields of a BanksInfo, which has no operator==: banksMode, bankAssignments, bank0total and
// bank1total. In `bankAssignments`, bit i is set if buffer i begins in bank 1.
using Fields = std::array<uint32_t, 4>;

// The values of banksMode. With kContiguous, a buffer may lie in both banks. AssignBanks() then
// returns the size of all buffers together as bank0total, and 0 as bank1total.
constexpr uint32_t kContiguous = 1, kSplit = 2;

std::optional<Fields> GetFields(const std::optional<BanksInfo>& info) {
  if (!info) return std::nullopt;
  return Fields{info->banksMode, info->bankAssignments, info->bank0total, info->bank1total};
}

TEST(VpuLocalMemoryTest, KnowsTheSmallerAndTheLargerBank) {
  const LocalMemory memory(/*bank0=*/300, /*bank1=*/200, /*isContiguous=*/true);
  EXPECT_EQ(memory.GetSmallerBank().index, 1);
  EXPECT_EQ(memory.GetLargerBank().size, 300u);
  EXPECT_EQ(GetFields(memory.GetCapacity()),
            (Fields{kContiguous, /*number of banks=*/2, 300, 200}));

  // If both have the same size, bank 0 counts as the smaller one.
  const LocalMemory equalBanks(200, 200, /*isContiguous=*/true);
  EXPECT_EQ(equalBanks.GetSmallerBank().index, 0);
  EXPECT_EQ(equalBanks.GetLargerBank().index, 1);
}

TEST(VpuLocalMemoryTest, SeparateBanksTakeTheLargestBufferFirst) {
  const BanksInfo capacity = LocalMemory(128, 128, /*isContiguous=*/false).GetCapacity();

  // The buffer of 128 bytes fills bank 0, so buffers 0 and 2 go to bank 1.
  EXPECT_EQ(GetFields(AssignBanks({64, 128, 64}, capacity)), (Fields{kSplit, 0b101, 128, 128}));

  // All buffers fit into bank 0.
  EXPECT_EQ(GetFields(AssignBanks({64, 0, 64}, capacity)), (Fields{kSplit, 0, 128, 0}));

  // Both banks are full before the buffer of 64 bytes gets its turn.
  EXPECT_EQ(AssignBanks({64, 128, 128}, capacity), std::nullopt);
}

// In contiguous banks, the buffers lie one behind the other, and the last byte must stay free.
TEST(VpuLocalMemoryTest, ContiguousBanksStayClearOfTheEnd) {
  const BanksInfo capacity = LocalMemory(128, 128, /*isContiguous=*/true).GetCapacity();

  // Buffer 1 begins at byte 64 and reaches into bank 1. Only buffer 3 begins there, at byte 192.
  EXPECT_EQ(GetFields(AssignBanks({64, 128, 0, 32}, capacity)),
            (Fields{kContiguous, 0b1000, 64 + 128 + 32, 0}));

  // These buffers would need all 256 bytes.
  EXPECT_EQ(AssignBanks({64, 128, 64}, capacity), std::nullopt);

  // The low 32 bits of this size are 0, but it must not count as 0.
  EXPECT_EQ(AssignBanks({uint64_t{1} << 40}, capacity), std::nullopt);

  // AssignBanksSplitFirst() places each buffer in one bank if possible. A buffer of 192 bytes needs
  // both.
  EXPECT_EQ(GetFields(AssignBanksSplitFirst({64, 128, 64}, capacity)),
            (Fields{kSplit, 0b101, 128, 128}));
  EXPECT_EQ(GetFields(AssignBanksSplitFirst({192}, capacity)), (Fields{kContiguous, 0, 192, 0}));
}

}  // namespace
}  // namespace quiren::vpu
