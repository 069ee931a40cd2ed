#include <llvm/ADT/STLExtras.h>

#include <algorithm>
#include <optional>

#include "proprietary/backends/zuna/v1/multicore/Partition.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

constexpr uint32_t kFarApart = 101;

struct Event {
  uint32_t place;
  uint32_t partner;  // its place on the other core
  bool isSignal;
};
using Events = std::vector<Event>;

std::array<Events, 2> FindEvents(const Partition& partition) {
  std::array<Events, 2> events;
  for (uint32_t core = 0; core < 2; ++core) {
    const llvm::BitVector& waits = partition[1 - core].waits;
    int wait = waits.find_first();
    for (const uint32_t signal : partition[core].signals.set_bits()) {
      const auto waiting = static_cast<uint32_t>(wait);
      events[core].push_back({signal, waiting, true});
      events[1 - core].push_back({waiting, signal, false});
      wait = waits.find_next(wait);
    }
  }
  for (Events& list : events) {
    llvm::sort(list, [](const Event& a, const Event& b) {
      return std::pair(a.place, a.isSignal) < std::pair(b.place, b.isSignal);
    });
  }
  return events;
}

// Two events by which a core meets the other one: it tells that it has come, and goes on when the
// other one has come, too.
struct Meeting {
  uint32_t begin;  // place of the first event
  uint32_t end;    // and of the second
  const Event *signal, *wait;
};
std::optional<Meeting> GetMeeting(const Events& events, size_t i) {
  if (i + 1 >= events.size()) return std::nullopt;
  const Event &first = events[i], &second = events[i + 1];
  const uint32_t distance = second.place - first.place;
  if (first.isSignal == second.isSignal || distance > (first.isSignal ? 2 : 0)) return std::nullopt;
  if (first.isSignal) return Meeting{first.place, second.place, &first, &second};
  return Meeting{first.place, second.place, &second, &first};
}

bool IsSameMeeting(const Meeting& a, const Meeting& b) {
  return a.signal->partner == b.wait->place && b.signal->partner == a.wait->place;
}

// On each core the middle of a stretch without events that is long on both.
std::optional<std::array<uint32_t, 2>> FindLongStretch(const Partition& partition) {
  const auto [first, second] = FindEvents(partition);
  if (first.size() < 2 || second.size() < 2) return std::nullopt;
  const auto a = GetMeeting(first, 0), b = GetMeeting(second, 0);
  if (a && b && a->begin >= kFarApart && b->begin >= kFarApart) {
    return {{a->begin / 2, b->begin / 2}};
  }
  const auto y = GetMeeting(first, first.size() - 2), z = GetMeeting(second, second.size() - 2);
  const uint32_t firstSize = partition[0].size(), secondSize = partition[1].size();
  if (y && z && firstSize - y->end >= kFarApart && secondSize - z->end >= kFarApart) {
    return {{(y->end + firstSize) / 2, (z->end + secondSize) / 2}};
  }

  struct Stretch {
    Meeting begin, end;
  };
  const auto findStretches = [](const Events& events) {
    std::vector<Stretch> stretches;
    for (size_t i = 0; i + 3 < events.size(); ++i) {
      const auto begin = GetMeeting(events, i), end = GetMeeting(events, i + 2);
      if (begin && end && end->begin - begin->begin >= kFarApart)
        stretches.push_back({*begin, *end});
    }
    return stretches;
  };
  const std::vector<Stretch> others = findStretches(second);
  for (const Stretch& own : findStretches(first)) {
    for (const Stretch& other : others) {
      if (!IsSameMeeting(own.begin, other.begin) || !IsSameMeeting(own.end, other.end)) continue;
      return {{(own.begin.begin + own.end.begin) / 2, (other.begin.begin + other.end.begin) / 2}};
    }
  }
  return std::nullopt;
}

}  // namespace

void InsertRendezvous(const CommandStream& stream, Partition& partition) {
  while (const auto middle = FindLongStretch(partition)) {
    for (uint32_t core = 0; core < 2; ++core) {
      Core& own = partition[core];
      uint32_t place = (*middle)[core];
      if (!stream.StartsGroup(own.commands[place])) --place;
      own.signals.set(place);
      own.waits.set(place + stream.GroupSize(own.commands[place]));
    }
  }
}

}  // namespace quiren::zuna::V1_X::multicore
