#include "common/BankedPageAllocator.h"

#include <algorithm>

namespace quiren::util {
namespace {

// Returns whether a run of pages should rather begin in `bank` than in `best_bank`, the best one so
// far. The two probes say how many banks the run would span from there, and how many pages would
// stay free in the last one.
bool IsBetter(const SlotBitmap& bank, const BankedPageAllocator::Probe& probe,
              const SlotBitmap& best_bank, const BankedPageAllocator::Probe& best_probe) {
  // The fewer banks the run spans, the better.
  if (probe.banks != best_probe.banks) return probe.banks < best_probe.banks;

  // A run that fits into one bank goes where the fewest pages are free.
  if (probe.banks == 1) return bank.free() < best_bank.free();

  // If the run has to span several banks, `bank` never replaces a `best_bank` that is partly used.
  const bool is_best_partly_used = best_bank.free() < best_bank.size();
  if (is_best_partly_used) return false;

  // All pages of `best_bank` are free here. Prefer `bank` if the run would leave fewer free pages
  // in the last bank that it spans.
  return probe.left < best_probe.left;
}

}  // namespace

BankedPageAllocator::BankedPageAllocator(uint32_t page_size, std::span<const uint32_t> bank_sizes)
    : page_size_(page_size), starts_{0} {
  for (uint32_t size : bank_sizes) {
    banks.emplace_back(size);
    starts_.push_back(starts_.back() + size);
  }
}

// Allocates a run of pages for `bytes` bytes and returns its id. The run begins in `current_bank`,
// where the previous allocation ended, if there is room from there on. Otherwise it begins in the
// bank that ChooseBank returns. Returns std::nullopt if there is no room, or if the pages that the
// run would take in its first bank aren't consecutive.
std::optional<int32_t> BankedPageAllocator::Allocate(uint32_t bytes) {
  // For 0 bytes, `bytes - 1` wraps around to the largest number. `pages` then is more than any pool
  // has, so the request is refused.
  const uint32_t pages = (bytes - 1) / page_size_ + 1;

  const bool can_begin_in_current_bank = ProbeRun(pages, current_bank).banks != 0;
  const std::optional<int32_t> bank = can_begin_in_current_bank ? current_bank : ChooseBank(pages);
  if (!bank) return std::nullopt;

  const std::vector<PageSpan> spans = FindSpans(pages, *bank);
  if (spans.empty()) return std::nullopt;

  for (const PageSpan& span : spans) {
    current_bank = BankOfPage(span.begin);
    banks[current_bank].ReserveRange(span.begin - starts_[current_bank], span.end - span.begin);
  }
  allocations.emplace(next_id_, spans);
  return next_id_++;
}

// Returns how many banks a run of `pages` pages would span if it began in `bank`, and how many free
// pages it would leave in the last of them. Returns {0, 0} if there is no room for the run from
// `bank` on, but doesn't check whether the free pages of `bank` are consecutive.
BankedPageAllocator::Probe BankedPageAllocator::ProbeRun(uint32_t pages, int32_t bank) const {
  const auto count = static_cast<int32_t>(banks.size());
  if (bank < 0 || bank >= count || banks[bank].free() == 0) return {0, 0};
  for (int32_t i = 0; i < count; ++i) {
    const SlotBitmap& next = banks[(bank + i) % count];  // after the last bank comes the first
    // A run may continue only into a bank that is completely free.
    if (i > 0 && next.free() != next.size()) break;
    if (pages <= next.free()) return {static_cast<uint32_t>(i + 1), next.free() - pages};
    pages -= next.free();
  }
  return {0, 0};
}

// Returns the bank in which a run of `pages` pages should begin, or std::nullopt if it fits
// nowhere. The best bank is one from which the run spans as few banks as possible. IsBetter
// compares two banks.
std::optional<int32_t> BankedPageAllocator::ChooseBank(uint32_t pages) const {
  if (TotalFreePages() < pages) return std::nullopt;
  std::optional<int32_t> best;
  Probe best_probe = {};
  for (int32_t bank = 0; bank < static_cast<int32_t>(banks.size()); ++bank) {
    const Probe probe = ProbeRun(pages, bank);
    const bool can_begin_here = probe.banks != 0;
    if (!can_begin_here) continue;
    if (!best || IsBetter(banks[bank], probe, banks[*best], best_probe)) {
      best = bank;
      best_probe = probe;
    }
  }
  return best;
}

// Returns the pages that a run of `pages` pages takes if it begins in `bank`, as one span for each
// bank. Call ProbeRun first, to make sure that there is room. Returns an empty list if the run
// would take pages of `bank` that aren't consecutive.
std::vector<PageSpan> BankedPageAllocator::FindSpans(uint32_t pages, int32_t bank) const {
  std::vector<PageSpan> spans;
  // Take the free pages of one bank after the other. After the last bank, go on with the first one.
  for (; pages > 0; bank = (bank + 1) % static_cast<int32_t>(banks.size())) {
    const uint32_t taken = std::min(pages, banks[bank].free());
    if (taken == 0) continue;
    const uint32_t first = banks[bank].FirstFree();
    if (!banks[bank].IsRangeFree(first, taken)) return {};
    spans.push_back({starts_[bank] + first, starts_[bank] + first + taken});
    pages -= taken;
  }
  return spans;
}

uint32_t BankedPageAllocator::TotalFreePages() const {
  uint32_t pages = 0;
  for (const SlotBitmap& bank : banks) pages += bank.free();
  return pages;
}

int32_t BankedPageAllocator::BankOfPage(uint32_t page) const {
  const auto next_start = std::upper_bound(starts_.begin(), starts_.end(), page);
  return next_start == starts_.end() ? -1 : static_cast<int32_t>(next_start - starts_.begin()) - 1;
}

bool BankedPageAllocator::AnyBankDisabled(std::span<const SlotBitmap> banks) {
  return std::any_of(banks.begin(), banks.end(), [](const auto& bank) { return !bank.usable; });
}

// Cuts `span` where a bank ends and the next one begins, and returns the pieces in their order.
std::vector<PageSpan> BankedPageAllocator::SplitAtBankBoundaries(PageSpan span) const {
  // A span that ends before it begins continues from the last bank into the first. Split its part
  // up to the end of the pool and its part from the start of the pool separately.
  if (span.begin > span.end) {
    std::vector<PageSpan> pieces = SplitAtBankBoundaries({span.begin, starts_.back()});
    for (const PageSpan& piece : SplitAtBankBoundaries({0, span.end})) pieces.push_back(piece);
    return pieces;
  }

  std::vector<PageSpan> pieces;
  for (uint32_t start : starts_) {
    if (span.begin < start && start < span.end) {
      pieces.push_back({span.begin, start});
      span.begin = start;
    }
  }
  pieces.push_back(span);
  return pieces;
}

std::vector<uint32_t> BankedPageAllocator::GetSpanEdges(int32_t id, Edge edge) const {
  std::vector<uint32_t> edges;
  const auto it = allocations.find(id);
  if (it == allocations.end()) return edges;
  for (const PageSpan& span : it->second) {
    edges.push_back(edge == Edge::kBegin ? span.begin : span.end);
  }
  return edges;
}

}  // namespace quiren::util
