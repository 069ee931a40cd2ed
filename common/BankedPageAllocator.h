#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "common/SlotBitmap.h"

namespace quiren::util {

// The pages from `begin` up to but not including `end`. Their numbers go on from bank to bank: if
// the first bank has pages 0 to 7, the second one begins with page 8.
struct PageSpan {
  uint32_t begin;
  uint32_t end;
  bool operator==(const PageSpan&) const = default;
};

// Allocates runs of pages from a pool that is divided into banks. It is meant for an accelerator
// that keeps its commands in such a pool. So far, only tests use it.
//
// An allocation begins in the bank where the previous one ended, if there is room from there on. It
// may continue into the next banks if these are completely free. After the last bank comes the
// first. The pages that an allocation takes in one bank are consecutive.
class BankedPageAllocator {
 public:
  BankedPageAllocator(uint32_t page_size, std::span<const uint32_t> bank_sizes);

  // Returns the id of the new allocation, or std::nullopt if there is no room. To choose the bank
  // in which the allocation begins, this function only counts free pages. If the pages to take in
  // this bank aren't consecutive, it also returns std::nullopt, and tries no other bank.
  std::optional<int32_t> Allocate(uint32_t bytes);

  struct Probe {
    uint32_t banks;  // how many banks the run would span, or 0 if it can't begin in `bank`
    uint32_t left;   // how many pages would stay free in the last of these banks
  };
  // Returns how many banks a run of `pages` pages would span if it began in `bank`, and how many
  // pages would stay free in the last one. Doesn't check whether the free pages of `bank` are
  // consecutive.
  Probe ProbeRun(uint32_t pages, int32_t bank) const;

  uint32_t TotalFreePages() const;
  // Returns the bank that the page lies in, or -1 if the pool has no such page.
  int32_t BankOfPage(uint32_t page) const;
  // Whether one of these banks is out of use.
  static bool AnyBankDisabled(std::span<const SlotBitmap> banks);
  // Cuts `span` where a bank ends and the next one begins, and returns the pieces in their order. A
  // span whose `end` is less than its `begin` continues from the last bank into the first.
  std::vector<PageSpan> SplitAtBankBoundaries(PageSpan span) const;

  enum class Edge { kBegin, kEnd };
  // Returns the first page of each span of the allocation, or, for kEnd, the page after each span.
  // Returns an empty list if there is no allocation `id`.
  std::vector<uint32_t> GetSpanEdges(int32_t id, Edge edge) const;

  // These members are public so that the owner of the pool can take banks out of use, by clearing
  // SlotBitmap::usable, and can release allocations, which this class has no function for.
  std::vector<SlotBitmap> banks;
  std::map<int32_t, std::vector<PageSpan>> allocations;  // by id
  int32_t current_bank = -1;  // the bank where the last allocation ended, -1 before the first one

 private:
  // Returns the bank in which a run of `pages` pages should begin, or std::nullopt if it fits
  // nowhere. Chooses a bank from which the run spans as few banks as possible.
  std::optional<int32_t> ChooseBank(uint32_t pages) const;
  // Returns the pages that a run of `pages` pages takes if it begins in `bank`, as one span for
  // each bank. Call ProbeRun first, to make sure that there is room. Returns an empty list if the
  // run would take pages of `bank` that aren't consecutive.
  std::vector<PageSpan> FindSpans(uint32_t pages, int32_t bank) const;

  uint32_t page_size_;
  int32_t next_id_ = 0;
  std::vector<uint32_t> starts_;  // the first page of each bank, then the number of all pages
};

}  // namespace quiren::util
