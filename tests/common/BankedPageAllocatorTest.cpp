#include <gmock/gmock.h>

#include "common/BankedPageAllocator.h"

namespace quiren::util {

void PrintTo(const PageSpan& span, std::ostream* out) {
  *out << "[" << span.begin << ", " << span.end << ")";
}

namespace {

using testing::ElementsAre;

constexpr uint32_t kPageSize = 4096;
// The pages of each bank. The banks begin at pages 0, 16, 48, 64 and 96, and end at page 128.
constexpr uint32_t kBanks[] = {16, 32, 16, 32, 32};

class BankedPages : public testing::Test {
 protected:
  // Allocates a run of `pages` pages. Returns the pages that it got, as a span for each bank, or an
  // empty list if there is no room.
  std::vector<PageSpan> Allocate(uint32_t pages) {
    const auto id = pool.Allocate(pages * kPageSize);
    return id ? pool.allocations[*id] : std::vector<PageSpan>();
  }
  BankedPageAllocator pool{kPageSize, kBanks};
};

TEST_F(BankedPages, ContinuesWhereTheLastRequestEnded) {
  // Bank 1 is the first one with room for 17 pages.
  EXPECT_THAT(Allocate(17), ElementsAre(PageSpan{16, 33}));
  EXPECT_THAT(Allocate(1), ElementsAre(PageSpan{33, 34}));
  // Bank 1 has 14 pages left, up to page 47. The other 6 come from bank 2.
  EXPECT_THAT(Allocate(20), ElementsAre(PageSpan{34, 48}, PageSpan{48, 54}));
  EXPECT_EQ(pool.current_bank, 2);
  EXPECT_EQ(pool.TotalFreePages(), 128u - (17 + 1 + 20));
}

// The run begins in bank 4, the last one, which has room for 32 of the 40 pages. The other 8 come
// from bank 0.
TEST_F(BankedPages, ContinuesInTheFirstBankBehindTheLast) {
  pool.current_bank = 4;

  const auto id = pool.Allocate(40 * kPageSize - 1);  // a part of a page takes all of it
  ASSERT_TRUE(id);
  EXPECT_THAT(pool.GetSpanEdges(*id, BankedPageAllocator::Edge::kBegin), ElementsAre(96, 0));
  EXPECT_THAT(pool.GetSpanEdges(*id, BankedPageAllocator::Edge::kEnd), ElementsAre(128, 8));
  EXPECT_EQ(pool.current_bank, 0);
}

// Banks 1, 3 and 4 have room for the 20 pages. Bank 3 has the fewest free ones: it begins at page
// 64, and its first 10 pages are in use.
TEST_F(BankedPages, PrefersTheFullestBankWithEnoughRoom) {
  pool.banks[3].ReserveRange(/*start=*/0, /*count=*/10);
  EXPECT_THAT(Allocate(20), ElementsAre(PageSpan{74, 94}));
}

// Bank 0 is too small for 17 pages, and bank 1 isn't empty, so the run can't begin in bank 0.
TEST_F(BankedPages, ARunContinuesOnlyInAnEmptyBank) {
  pool.current_bank = 0;
  pool.banks[1].ReserveRange(/*start=*/31, /*count=*/1);
  EXPECT_THAT(Allocate(17), ElementsAre(PageSpan{16, 33}));
  EXPECT_THAT(Allocate(113), ElementsAre());  // only 128 - 1 - 17 = 110 pages are free
}

TEST_F(BankedPages, RefusesARequestWithoutEnoughRoom) {
  EXPECT_EQ(pool.Allocate(0), std::nullopt);
  EXPECT_EQ(pool.Allocate(129 * kPageSize), std::nullopt);  // the pool has 128 pages

  // Banks that are out of use have no room.
  for (auto& bank : pool.banks) bank.usable = false;
  EXPECT_TRUE(BankedPageAllocator::AnyBankDisabled(pool.banks));
  EXPECT_EQ(pool.Allocate(1), std::nullopt);

  // Free pages with a gap between them are not a run. Here, pages 0 to 7 and 9 to 15 are free.
  pool.banks[0].usable = true;
  pool.banks[0].ReserveRange(/*start=*/8, /*count=*/1);
  EXPECT_EQ(pool.Allocate(9 * kPageSize), std::nullopt);
  EXPECT_EQ(pool.TotalFreePages(), 15u);
}

TEST_F(BankedPages, FindsTheBankOfAPageAndSplitsSpansAtBanks) {
  EXPECT_EQ(pool.BankOfPage(16), 1);
  EXPECT_EQ(pool.BankOfPage(127), 4);
  EXPECT_EQ(pool.BankOfPage(128), -1);  // there is no such page

  EXPECT_THAT(pool.SplitAtBankBoundaries({10, 70}),
              ElementsAre(PageSpan{10, 16}, PageSpan{16, 48}, PageSpan{48, 64}, PageSpan{64, 70}));
  // A span that ends before it begins continues from the last bank into the first.
  EXPECT_THAT(pool.SplitAtBankBoundaries({120, 8}),
              ElementsAre(PageSpan{120, 128}, PageSpan{0, 8}));
}

}  // namespace
}  // namespace quiren::util
