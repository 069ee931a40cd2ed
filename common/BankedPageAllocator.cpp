#include "common/BankedPageAllocator.h"

#include <algorithm>

namespace quiren::util {

BankedPageAllocator::BankedPageAllocator(uint32_t page_size, std::span<const uint32_t> bank_sizes)
    : page_size_(page_size), starts_{0} {
  for (uint32_t size : bank_sizes) {
    banks.emplace_back(size);
    starts_.push_back(starts_.back() + size);
  }
}

std::optional<int32_t> BankedPageAllocator::Allocate(uint32_t bytes) {
  // For 0 bytes, the subtraction wraps around. No pool has as many pages as that gives, so the
  // request is refused.
  const uint32_t pages = (bytes - 1) / page_size_ + 1;

  // Continue in the current bank if the run fits there.
  std::optional<int32_t> bank = current_bank;
  if (ProbeRun(pages, current_bank).banks == 0) bank = ChooseBank(pages);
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

BankedPageAllocator::Probe BankedPageAllocator::ProbeRun(uint32_t pages, int32_t bank) const {
  const auto count = static_cast<int32_t>(banks.size());
  if (bank < 0 || bank >= count || banks[bank].free() == 0) return {0, 0};
  for (int32_t i = 0; i < count; ++i) {
    const SlotBitmap& next = banks[(bank + i) % count];
    // A run may continue only into a bank that is completely free.
    if (i > 0 && next.free() != next.size()) break;
    if (pages <= next.free()) return {static_cast<uint32_t>(i + 1), next.free() - pages};
    pages -= next.free();
  }
  return {0, 0};
}

std::optional<int32_t> BankedPageAllocator::ChooseBank(uint32_t pages) const {
  if (TotalFreePages() < pages) return std::nullopt;
  std::optional<int32_t> best;
  Probe best_probe{.banks = INT32_MAX, .left = TotalFreePages()};  // worse than any other
  for (int32_t bank = 0; bank < static_cast<int32_t>(banks.size()); ++bank) {
    const Probe probe = ProbeRun(pages, bank);
    if (probe.banks == 0) continue;
    bool better = probe.banks < best_probe.banks;
    if (probe.banks == best_probe.banks) {
      // A run that fits into one bank goes where the fewest pages are free. A longer one should
      // leave as few free pages as possible in its last bank, but a best bank that is partly used
      // stays.
      const SlotBitmap& best_bank = banks[*best];
      better = probe.banks == 1
                   ? banks[bank].free() < best_bank.free()
                   : best_bank.free() == best_bank.size() && probe.left < best_probe.left;
    }
    if (better) {
      best = bank;
      best_probe = probe;
    }
  }
  return best;
}

std::vector<PageSpan> BankedPageAllocator::FindSpans(uint32_t pages, int32_t bank) const {
  std::vector<PageSpan> spans;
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

std::vector<PageSpan> BankedPageAllocator::SplitAtBankBoundaries(PageSpan span) const {
  // Split a span that continues in the first bank into one up to the end of the pool and one from
  // its start.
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
