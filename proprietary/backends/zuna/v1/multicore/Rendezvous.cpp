#include <llvm/ADT/STLExtras.h>

#include <algorithm>
#include <optional>

#include "proprietary/backends/zuna/v1/multicore/Partition.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

// If there are at least this many commands between two meetings of the cores, they meet once more
// in the middle.
constexpr uint32_t kLongStretch = 101;

// A signal that a core sends, or its wait for one.
struct Event {
  uint32_t place;
  uint32_t partner;  // the place of the wait or signal on the other core that belongs to it
  bool isSignal;
};
using Events = std::vector<Event>;

// Returns for each of two cores where it sends signals to the other one, and where it waits for
// signals, in the order of its commands. If a command both waits and sends a signal, the wait comes
// first.
std::array<Events, 2> FindEvents(const Partition& partition) {
  // Each signal ends one wait of the other core: the first signal the first wait, and so on.
  std::array<Events, 2> events;
  for (uint32_t core = 0; core < 2; ++core) {
    const llvm::BitVector& waits = partition[1 - core].waits;
    int wait = waits.find_first();
    for (const uint32_t signal : partition[core].signals.set_bits()) {
      const auto waiting = static_cast<uint32_t>(wait);
      events[core].push_back({signal, waiting, /*isSignal=*/true});
      events[1 - core].push_back({waiting, signal, /*isSignal=*/false});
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

// The two events by which a core meets the other one: it sends a signal that it has come this far,
// and waits until the other core has come, too.
struct Meeting {
  uint32_t begin;  // the place of the first event
  uint32_t end;    // the place of the second event
  const Event *signal, *wait;
};
// Returns the meeting that event `i` and the next one make, or std::nullopt when they make none.
// The wait comes at most two places after the signal, or before it at the same place.
std::optional<Meeting> GetMeeting(const Events& events, size_t i) {
  if (i + 1 >= events.size()) return std::nullopt;
  const Event &first = events[i], &second = events[i + 1];
  const uint32_t distance = second.place - first.place;
  if (first.isSignal == second.isSignal || distance > (first.isSignal ? 2 : 0)) return std::nullopt;
  if (first.isSignal) return Meeting{first.place, second.place, &first, &second};
  return Meeting{first.place, second.place, &second, &first};
}

// Returns whether the two cores have these meetings with each other.
bool IsSameMeeting(const Meeting& a, const Meeting& b) {
  return a.signal->partner == b.wait->place && b.signal->partner == a.wait->place;
}

// The commands of one core from a meeting to the next one.
struct Stretch {
  Meeting begin, end;

  uint32_t GetMiddle() const { return (begin.begin + end.begin) / 2; }
};
// Returns the long stretches between two meetings that follow one another.
std::vector<Stretch> FindLongStretches(const Events& events) {
  std::vector<Stretch> stretches;
  // A meeting takes two events, so the next one can begin two events later.
  for (size_t i = 0; i + 3 < events.size(); ++i) {
    const auto begin = GetMeeting(events, i), end = GetMeeting(events, i + 2);
    if (begin && end && end->begin - begin->begin >= kLongStretch) {
      stretches.push_back({*begin, *end});
    }
  }
  return stretches;
}

// Looks for a long stretch between two meetings that follow one another on both cores. Returns the
// place in its middle for each core, or std::nullopt if there is none.
std::optional<std::array<uint32_t, 2>> FindMiddleBetweenMeetings(const Events& events0,
                                                                 const Events& events1) {
  const std::vector<Stretch> stretches1 = FindLongStretches(events1);
  for (const Stretch& a : FindLongStretches(events0)) {
    for (const Stretch& b : stretches1) {
      const bool haveSameMeetings = IsSameMeeting(a.begin, b.begin) && IsSameMeeting(a.end, b.end);
      if (haveSameMeetings) return {{a.GetMiddle(), b.GetMiddle()}};
    }
  }
  return std::nullopt;
}

// Returns for each core the middle of a long stretch of commands in which the cores don't meet, or
// std::nullopt if there is none. At a meeting, each core waits until the other one has come as far.
// The stretch must be long on both cores. It lies before the first meeting, behind the last one, or
// between two meetings.
std::optional<std::array<uint32_t, 2>> FindMiddleOfLongStretch(const Partition& partition) {
  // The events of the first core, and those of the second one.
  const auto [events0, events1] = FindEvents(partition);
  if (events0.size() < 2 || events1.size() < 2) return std::nullopt;

  // Before the first meeting.
  const auto areLong = [](uint32_t commands0, uint32_t commands1) {
    return commands0 >= kLongStretch && commands1 >= kLongStretch;
  };
  const auto first0 = GetMeeting(events0, 0), first1 = GetMeeting(events1, 0);
  if (first0 && first1 && areLong(first0->begin, first1->begin)) {
    return {{first0->begin / 2, first1->begin / 2}};
  }

  // After the last meeting.
  const auto last0 = GetMeeting(events0, events0.size() - 2);
  const auto last1 = GetMeeting(events1, events1.size() - 2);
  const uint32_t size0 = partition[0].size(), size1 = partition[1].size();
  if (last0 && last1 && areLong(size0 - last0->end, size1 - last1->end)) {
    return {{(last0->end + size0) / 2, (last1->end + size1) / 2}};
  }

  return FindMiddleBetweenMeetings(events0, events1);
}

}  // namespace

// Lets two cores wait for each other in the middle of each long stretch between two meetings, until
// no such stretch has more than 100 commands on both cores. The closer together the cores stay, the
// more tensors can share memory. `partition` says which commands each core runs, and which of them
// send or await signals.
void InsertRendezvous(const CommandStream& stream, Partition& partition) {
  while (const auto middles = FindMiddleOfLongStretch(partition)) {
    for (uint32_t core = 0; core < 2; ++core) {
      Core& own = partition[core];
      // The group in the middle sends a signal when it has ended, and the next group waits for that
      // of the other core. A group is one or two commands that run together.
      uint32_t place = (*middles)[core];
      if (!stream.StartsGroup(own.commands[place])) --place;
      own.signals.set(place);
      own.waits.set(place + stream.GroupSize(own.commands[place]));
    }
  }
}

}  // namespace quiren::zuna::V1_X::multicore
