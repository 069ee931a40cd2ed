#include "host/zuna/Order.h"

namespace quiren::host::zuna {
namespace {

// Returns whether it matters which of two accesses comes first.
bool Conflict(const MemoryAccess& a, const MemoryAccess& b) {
  return (a.writes || b.writes) && Overlap(a.memory, b.memory);
}

// Returns one of the `earlier` accesses that must have ended before one of the `later` ones begins,
// or nullptr if there is none.
const MemoryAccess* FindConflict(std::span<const MemoryAccess> later,
                                 std::span<const MemoryAccess> earlier) {
  for (const MemoryAccess& a : earlier) {
    for (const MemoryAccess& b : later) {
      if (Conflict(a, b)) return &a;
    }
  }
  return nullptr;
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

}  // namespace

void Order::CountSignals(uint32_t core, const zuna1::CommandRecord& first) {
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

  // The accelerator only waits for the previous group if both say so.
  if (!self.nextDepends || !first[Field::depends]) {
    const auto previous = std::span(self.accesses).subspan(self.lastGroup);
    if (const auto* conflict = FindConflict(accesses, previous)) {
      first.Refuse(Field::depends, fmt::format("the group before uses the same memory, at its {}",
                                               GetName(*conflict)));
    }
  }
  for (const auto& [otherCore, other] : cores_) {
    if (otherCore == core) continue;
    const auto running = std::span(other.accesses).subspan(self.others[otherCore]);
    if (const auto* conflict = FindConflict(accesses, running)) {
      first.Refuse(Field::waits, fmt::format("core {} may still use the same memory, at its {}",
                                             otherCore, GetName(*conflict)));
    }
  }

  self.lastGroup = self.accesses.size();
  self.nextDepends = last[Field::nextDepends];
  std::ranges::copy(accesses, std::back_inserter(self.accesses));
  ForEachCore(first[Field::signals], [&](uint32_t receiver) {
    Progress progress = self.others;
    progress[core] = self.accesses.size();
    channels_[{core, receiver}].waiting.push_back(std::move(progress));
  });
}

}  // namespace quiren::host::zuna
