#include "host/zuna/Order.h"

#include <ranges>

namespace quiren::host::zuna {
namespace {

// Returns whether it matters which of two accesses comes first.
bool Conflict(const MemoryAccess& a, const MemoryAccess& b) {
  return (a.writes || b.writes) && Overlap(a.memory, b.memory);
}

std::string_view GetName(const MemoryAccess& access) { return zuna1::InfoOf(access.address).name; }

// Refuses a group that overwrites its own input, because it may not have read all of it yet. Only
// if each element is written where it was read, that does no harm.
void CompareWithEachOther(const Command& command, std::span<const MemoryAccess> accesses) {
  const MemoryAccess& output = accesses.back();
  for (const MemoryAccess& input : accesses.first(accesses.size() - 1)) {
    if (input.memory != output.memory && Overlap(input.memory, output.memory)) {
      command.Refuse(output.address, fmt::format("this overwrites what {} reads", GetName(input)));
    }
  }
}

// Calls f(number of the chunk) for each chunk of memory that a tensor touches.
template <class F>
void ForEachChunk(const TensorMemory& memory, F f) {
  constexpr int kChunkBits = 14;
  constexpr int64_t kEndOfMemory = int64_t{1} << 32;
  const MemoryRange range = GetSpannedRange(memory);
  const int64_t first = std::max<int64_t>(range.begin, 0) >> kChunkBits;
  const int64_t last = (std::min(range.end, kEndOfMemory) - 1) >> kChunkBits;
  for (int64_t chunk = first; chunk <= last; ++chunk) f(chunk);
}

}  // namespace

void Order::AccessList::Add(const MemoryAccess& access) {
  ForEachChunk(access.memory, [&](int64_t chunk) { byChunk_[chunk].push_back(accesses_.size()); });
  accesses_.push_back(access);
}

const MemoryAccess* Order::AccessList::FindConflict(const MemoryAccess& later, size_t first) const {
  const MemoryAccess* conflict = nullptr;
  ForEachChunk(later.memory, [&](int64_t chunk) {
    const auto found = byChunk_.find(chunk);
    if (conflict || found == byChunk_.end()) return;
    for (const size_t i : std::views::reverse(found->second)) {
      if (i < first) break;
      if (Conflict(accesses_[i], later)) conflict = &accesses_[i];
    }
  });
  return conflict;
}

void Order::CountSignals(uint32_t core, const zuna1::CommandRecord& first) {
  cores_[core];
  ForEachCore(first.Get(Field::signals), [&](uint32_t other) { ++channels_[{core, other}].sent; });
  ForEachCore(first.Get(Field::waits), [&](uint32_t other) { ++channels_[{other, core}].awaited; });
}

void Order::CheckSignals(uint32_t core, const Command& first) const {
  ForEachCore(first[Field::waits], [&](uint32_t other) {
    const Channel& channel = channels_.at({other, core});
    if (channel.taken == channel.sent) {
      first.Refuse(Field::waits, fmt::format("core {} sends {} signals", other, channel.sent));
    }
  });
  ForEachCore(first[Field::signals], [&](uint32_t other) {
    const Channel& channel = channels_.at({core, other});
    if (channel.taken + channel.waiting.size() == channel.awaited) {
      first.Refuse(Field::signals,
                   fmt::format("core {} waits for {} signals", other, channel.awaited));
    }
  });
}

void Order::AddGroup(uint32_t core, const Command& first, const Command* second) {
  Core& self = cores_[core];
  ForEachCore(first[Field::waits], [&](uint32_t sender) {
    Channel& channel = channels_.at({sender, core});
    for (const auto& [other, ended] : channel.waiting.front()) {
      self.others[other] = std::max(self.others[other], ended);
    }
    channel.waiting.pop_front();
    ++channel.taken;
  });

  const Command& last = second ? *second : first;
  std::vector<MemoryAccess> accesses = GetAccesses(first, /*isSecond=*/false);
  if (second) {
    std::ranges::copy(GetAccesses(*second, /*isSecond=*/true), std::back_inserter(accesses));
  }
  CompareWithEachOther(last, accesses);
  for (const MemoryAccess& access : accesses) CompareWithRunning(core, first, access);

  self.nextDepends = last[Field::nextDepends];
  if (cores_.size() > 1) {
    for (const MemoryAccess& access : accesses) self.accesses.Add(access);
  }
  self.previous = std::move(accesses);
  ForEachCore(first[Field::signals], [&](uint32_t receiver) {
    Progress progress = self.others;
    progress[core] = self.accesses.size();
    channels_[{core, receiver}].waiting.push_back(std::move(progress));
  });
}

void Order::CompareWithRunning(uint32_t core, const Command& first, const MemoryAccess& access) {
  Core& self = cores_[core];
  // The accelerator only waits for the previous group if both say so.
  if (!self.nextDepends || !first[Field::depends]) {
    for (const MemoryAccess& previous : self.previous) {
      if (!Conflict(previous, access)) continue;
      first.Refuse(Field::depends, fmt::format("{} is the same memory as {} of the group before",
                                               GetName(access), GetName(previous)));
    }
  }
  for (const auto& [otherCore, other] : cores_) {
    if (otherCore == core) continue;
    const auto* conflict = other.accesses.FindConflict(access, self.others[otherCore]);
    if (!conflict) continue;
    first.Refuse(Field::waits, fmt::format("core {} may still use {}, the same memory as {}",
                                           otherCore, GetName(*conflict), GetName(access)));
  }
}

}  // namespace quiren::host::zuna
