#include <gmock/gmock.h>

#include "proprietary/backends/vpu/LocalMemory.h"

namespace quiren::vpu {
namespace {

using Fields = std::array<uint32_t, 4>;

std::optional<Fields> GetFields(const std::optional<BanksInfo>& info) {
  if (!info) return std::nullopt;
  return Fields{info->banksMode, info->bankAssignments, info->bank0total, info->bank1total};
}

TEST(VpuLocalMemoryTest, KnowsTheSmallerAndTheLargerBank) {
  const LocalMemory memory(300, 200, true);
  EXPECT_EQ(memory.GetSmallerBank().index, 1);
  EXPECT_EQ(memory.GetLargerBank().size, 300u);
  EXPECT_EQ(GetFields(memory.GetCapacity()), (Fields{1, 2, 300, 200}));
  EXPECT_EQ(LocalMemory(200, 200, true).GetSmallerBank().index, 0);
  EXPECT_EQ(LocalMemory(200, 200, true).GetLargerBank().index, 1);
}

TEST(VpuLocalMemoryTest, SeparateBanksTakeTheLargestBufferFirst) {
  const BanksInfo capacity = LocalMemory(128, 128, false).GetCapacity();
  EXPECT_EQ(GetFields(AssignBanks({64, 128, 64}, capacity)), (Fields{2, 0b101, 128, 128}));
  EXPECT_EQ(GetFields(AssignBanks({64, 0, 64}, capacity)), (Fields{2, 0, 128, 0}));
  EXPECT_EQ(AssignBanks({64, 128, 128}, capacity), std::nullopt);
}

TEST(VpuLocalMemoryTest, ContiguousBanksStayClearOfTheEnd) {
  const BanksInfo capacity = LocalMemory(128, 128, true).GetCapacity();
  EXPECT_EQ(GetFields(AssignBanks({64, 128, 0, 32}, capacity)), (Fields{1, 0b1000, 224, 0}));
  EXPECT_EQ(AssignBanks({64, 128, 64}, capacity), std::nullopt);
  EXPECT_EQ(AssignBanks({uint64_t{1} << 40}, capacity), std::nullopt);

  EXPECT_EQ(GetFields(AssignBanksSplitFirst({64, 128, 64}, capacity)),
            (Fields{2, 0b101, 128, 128}));
  EXPECT_EQ(GetFields(AssignBanksSplitFirst({192}, capacity)), (Fields{1, 0, 192, 0}));
}

}  // namespace
}  // namespace quiren::vpu
