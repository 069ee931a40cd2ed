#include "host/zuna/Order.h"

#include <ranges>

namespace quiren::host::zuna {
namespace {

// Returns whether it matters which of two accesses comes first: one of them writes memory that the
// other one reads or writes.
bool Conflict(const MemoryAccess& a, const MemoryAccess& b) {
  return (a.writes || b.writes) && Overlap(a.memory, b.memory);
}

// Returns the name of the field that holds the address of the tensor.
std::string_view GetName(const MemoryAccess& access) { return zuna1::InfoOf(access.address).name; }

// Refuses a group that overwrites its own input, because it may not have read all of the input yet.
// A group may only write each element exactly where it has read it. `last` is the last command of
// the group, and `accesses` has all accesses of the group.
void CheckOutputAgainstInputs(const Command& last, std::span<const MemoryAccess> accesses) {
  const MemoryAccess& output = accesses.back();  // only the last command writes to memory
  for (const MemoryAccess& input : accesses.first(accesses.size() - 1)) {
    if (input.memory != output.memory && Overlap(input.memory, output.memory)) {
      last.Refuse(output.address, fmt::format("this overwrites what {} reads", GetName(input)));
    }
  }
}

// Calls f(index of the chunk) for each chunk of memory that a tensor touches.
template <class F>
void ForEachChunk(const TensorMemory& memory, F f) {
  constexpr int kChunkBits = 14;  // a chunk has 16 KB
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
  cores_[core];  // creates the core, even if it neither sends nor awaits signals
  ForEachCore(first.Get(Field::signals), [&](uint32_t other) { ++channels_[{core, other}].sent; });
  ForEachCore(first.Get(Field::waits), [&](uint32_t other) { ++channels_[{other, core}].awaited; });
}

void Order::CheckSignals(uint32_t core, const Command& first) const {
  ForEachCore(first[Field::waits], [&](uint32_t other) {
    const Channel& channel = channels_.at({other, core});
    const bool noneIsLeft = channel.taken == channel.sent;
    if (noneIsLeft) {
      first.Refuse(Field::waits, fmt::format("core {} sends {} signals", other, channel.sent));
    }
  });
  ForEachCore(first[Field::signals], [&](uint32_t other) {
    const Channel& channel = channels_.at({core, other});
    const size_t sentSoFar = channel.taken + channel.waiting.size();
    if (sentSoFar == channel.awaited) {
      first.Refuse(Field::signals,
                   fmt::format("core {} waits for {} signals", other, channel.awaited));
    }
  });
}

void Order::AddGroup(uint32_t core, const Command& first, const Command* second) {
  Core& self = cores_[core];

  // Take the signals. With each, the core learns what the sender knew: how many accesses of itself
  // and of other cores have ended.
  ForEachCore(first[Field::waits], [&](uint32_t sender) {
    Channel& channel = channels_.at({sender, core});
    for (const auto& [other, ended] : channel.waiting.front()) {
      self.others[other] = std::max(self.others[other], ended);
    }
    channel.waiting.pop_front();
    ++channel.taken;
  });

  // Compare the memory that the group uses with that of groups that can still be running.
  const Command& last = second ? *second : first;
  std::vector<MemoryAccess> accesses = GetAccesses(first, /*isSecond=*/false);
  if (second) {
    std::ranges::copy(GetAccesses(*second, /*isSecond=*/true), std::back_inserter(accesses));
  }
  CheckOutputAgainstInputs(last, accesses);
  for (const MemoryAccess& access : accesses) CompareWithRunning(core, first, access);

  // Keep what later groups are compared with.
  self.nextDepends = last[Field::nextDepends];
  if (cores_.size() > 1) {
    for (const MemoryAccess& access : accesses) self.accesses.Add(access);
  }
  self.previous = std::move(accesses);

  // Send the signals. They tell that all accesses of this core so far have ended.
  ForEachCore(first[Field::signals], [&](uint32_t receiver) {
    Progress progress = self.others;
    progress[core] = self.accesses.size();
    channels_[{core, receiver}].waiting.push_back(std::move(progress));
  });
}

void Order::CompareWithRunning(uint32_t core, const Command& first, const MemoryAccess& access) {
  Core& self = cores_[core];

  // Compare with the previous group of the same core. The accelerator only waits for it if both
  // groups say so.
  if (!self.nextDepends || !first[Field::depends]) {
    for (const MemoryAccess& previous : self.previous) {
      if (!Conflict(previous, access)) continue;
      first.Refuse(Field::depends, fmt::format("{} is the same memory as {} of the group before",
                                               GetName(access), GetName(previous)));
    }
  }

  // Compare with the groups of other cores. Leave out those of which this core knows from signals
  // that they have ended.
  for (const auto& [otherCore, other] : cores_) {
    if (otherCore == core) continue;
    const size_t ended = self.others[otherCore];
    const MemoryAccess* conflict = other.accesses.FindConflict(access, ended);
    if (!conflict) continue;
    first.Refuse(Field::waits, fmt::format("core {} may still use {}, the same memory as {}",
                                           otherCore, GetName(*conflict), GetName(access)));
  }
}

}  // namespace quiren::host::zuna
