#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "common/SlotBitmap.h"

namespace quiren::util {

// Pages [begin, end), counted through all banks.
struct PageSpan {
  uint32_t begin;
  uint32_t end;
  bool operator==(const PageSpan&) const = default;
};

// Hands out runs of pages in a pool that is cut into consecutive banks. A request continues in the
// bank where the last one ended, if it can; it may run on into the banks that follow, and from the
// last bank on to the first. For accelerators that keep their commands in such memory: none that
// has a backend here does.
class BankedPageAllocator {
 public:
  BankedPageAllocator(uint32_t page_size, std::span<const uint32_t> bank_sizes);

  // The id of the new allocation, or nothing when no place holds it.
  std::optional<int32_t> Allocate(uint32_t bytes);

  struct Probe {
    uint32_t banks;  // how many banks the run would touch; 0 when it cannot start there
    uint32_t left;   // pages that stay free in the last of them
  };
  Probe ProbeRun(uint32_t pages, int32_t bank) const;

  uint32_t TotalFreePages() const;
  // -1 behind the end of the pool.
  int32_t BankOfPage(uint32_t page) const;
  static bool AnyBankDisabled(std::span<const SlotBitmap> banks);
  // A span that ends before it begins runs on from the last bank to the first.
  std::vector<PageSpan> SplitAtBankBoundaries(PageSpan span) const;

  enum class Edge { kBegin, kEnd };
  std::vector<uint32_t> GetSpanEdges(int32_t id, Edge edge) const;

  // Open to the owner, who closes banks (SlotBitmap::usable) and moves allocations.
  std::vector<SlotBitmap> banks;
  std::map<int32_t, std::vector<PageSpan>> allocations;
  int32_t current_bank = -1;  // where the next request continues, -1 for nowhere

 private:
  std::optional<int32_t> ChooseBank(uint32_t pages) const;
  std::vector<PageSpan> Walk(uint32_t pages, int32_t bank) const;

  uint32_t page_size_;
  int32_t next_id_ = 0;
  std::vector<uint32_t> starts_;  // first page of each bank, then the page behind the last
};

}  // namespace quiren::util
