#include <llvm/ADT/STLExtras.h>

#include <algorithm>
#include <optional>

#include "proprietary/backends/zuna/v1/multicore/Partition.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

// A stretch of commands without signals is long if it has at least this many. If it is long on both
// cores, and begins or ends with a meeting of the cores, they meet once more in the middle.
constexpr uint32_t kLongStretch = 101;

// A signal that a core sends, or its wait for one.
struct Event {
  uint32_t place;    // the position of its command in the code of the core
  uint32_t partner;  // the place of the wait or signal on the other core that belongs to it
  bool isSignal;
};
using Events = std::vector<Event>;

// Returns whether `a` comes before `b` on the same core. A command waits before it sends a signal.
bool ComesBefore(const Event& a, const Event& b) {
  return std::pair(a.place, a.isSignal) < std::pair(b.place, b.isSignal);
}

// Returns where each core sends signals to the other one and waits for them, in the order of its
// commands.
std::array<Events, 2> FindEvents(const Partition& partition) {
  std::array<Events, 2> events;
  for (uint32_t core = 0; core < 2; ++core) {
    // The first signal of a core ends the first wait of the other one, and so on.
    for (const auto [signal, wait] :
         llvm::zip(partition[core].signals.set_bits(), partition[1 - core].waits.set_bits())) {
      events[core].push_back({.place = signal, .partner = wait, .isSignal = true});
      events[1 - core].push_back({.place = wait, .partner = signal, .isSignal = false});
    }
  }
  for (Events& list : events) llvm::sort(list, ComesBefore);
  return events;
}

// The two events by which a core meets the other one: it sends a signal that it has come this far,
// and waits until the other core has come, too.
struct Meeting {
  uint32_t begin;  // the place of the first event
  uint32_t end;    // the place of the second event
  const Event *signal, *wait;
};
// Returns the meeting that event `i` of a core and the next one make, or std::nullopt if they make
// none. At a meeting, the core sends a signal and waits for one. The command that waits must be the
// one that sends the signal, or one of the two commands behind it.
std::optional<Meeting> GetMeeting(const Events& events, size_t i) {
  if (i + 1 >= events.size()) return std::nullopt;
  const Event &first = events[i], &second = events[i + 1];
  const uint32_t distance = second.place - first.place;
  if (first.isSignal == second.isSignal || distance > (first.isSignal ? 2 : 0)) return std::nullopt;
  if (first.isSignal) return Meeting{first.place, second.place, &first, &second};
  return Meeting{first.place, second.place, &second, &first};
}

// Return the meeting that the first two or the last two events make, or std::nullopt when they make
// none. There must be at least two events.
std::optional<Meeting> GetFirstMeeting(const Events& events) { return GetMeeting(events, 0); }
std::optional<Meeting> GetLastMeeting(const Events& events) {
  return GetMeeting(events, events.size() - 2);
}

// Returns whether meeting `a` of one core and meeting `b` of the other one belong together: each
// core waits for the signal that the other one sends there.
bool IsSameMeeting(const Meeting& a, const Meeting& b) {
  return a.signal->partner == b.wait->place && b.signal->partner == a.wait->place;
}

// The commands of one core from a meeting to the next one.
struct Stretch {
  Meeting begin, end;

  uint32_t GetMiddle() const { return (begin.begin + end.begin) / 2; }
};
// Returns the long stretches between two meetings that have no other signals between them.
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

// Returns whether there are many commands on both cores.
bool AreLong(uint32_t commands0, uint32_t commands1) {
  return commands0 >= kLongStretch && commands1 >= kLongStretch;
}

using Places = std::array<uint32_t, 2>;  // a place on each core

// Each of these three functions looks for a part of the code in which both cores run many commands
// without signals: before the first meeting, behind the last one, or between two. Returns its
// middle, or std::nullopt if there is no such part.
std::optional<Places> FindMiddleBeforeMeetings(const std::array<Events, 2>& events) {
  const auto first0 = GetFirstMeeting(events[0]), first1 = GetFirstMeeting(events[1]);
  if (!first0 || !first1 || !AreLong(first0->begin, first1->begin)) return std::nullopt;
  return {{first0->begin / 2, first1->begin / 2}};
}
std::optional<Places> FindMiddleBehindMeetings(const std::array<Events, 2>& events, uint32_t size0,
                                               uint32_t size1) {
  const auto last0 = GetLastMeeting(events[0]), last1 = GetLastMeeting(events[1]);
  if (!last0 || !last1 || !AreLong(size0 - last0->end, size1 - last1->end)) return std::nullopt;
  return {{(last0->end + size0) / 2, (last1->end + size1) / 2}};
}
std::optional<Places> FindMiddleBetweenMeetings(const std::array<Events, 2>& events) {
  const std::vector<Stretch> stretches1 = FindLongStretches(events[1]);
  for (const Stretch& a : FindLongStretches(events[0])) {
    for (const Stretch& b : stretches1) {
      const bool haveSameMeetings = IsSameMeeting(a.begin, b.begin) && IsSameMeeting(a.end, b.end);
      if (haveSameMeetings) return {{a.GetMiddle(), b.GetMiddle()}};
    }
  }
  return std::nullopt;
}

// Returns the middle of a long stretch of commands without signals that begins or ends with a
// meeting, or std::nullopt if there is none. At a meeting, each core waits until the other one has
// come as far.
std::optional<Places> FindMiddleOfLongStretch(const Partition& partition) {
  const std::array<Events, 2> events = FindEvents(partition);
  if (events[0].size() < 2 || events[1].size() < 2) return std::nullopt;
  auto middle = FindMiddleBeforeMeetings(events);
  if (!middle) middle = FindMiddleBehindMeetings(events, partition[0].size(), partition[1].size());
  if (!middle) middle = FindMiddleBetweenMeetings(events);
  return middle;
}

// Lets the command at this place send a signal to the other core, and the next one wait for a
// signal from there. If two commands run together, the first one sends the signal, and the command
// behind both of them waits.
void AddMeeting(const CommandStream& stream, Core& core, uint32_t place) {
  const bool isSecondOfTwo = !stream.StartsGroup(core.commands[place]);
  const uint32_t sender = isSecondOfTwo ? place - 1 : place;
  const uint32_t next = sender + stream.GroupSize(core.commands[sender]);
  core.signals.set(sender);
  core.waits.set(next);
}

}  // namespace

// Lets two cores also meet in the middle of each long stretch without signals that begins or ends
// with a meeting, until no such stretch has more than 100 commands on both cores. The closer
// together the cores stay, the more tensors can share memory.
void InsertRendezvous(const CommandStream& stream, Partition& partition) {
  while (const auto middle = FindMiddleOfLongStretch(partition)) {
    for (uint32_t core = 0; core < 2; ++core) AddMeeting(stream, partition[core], (*middle)[core]);
  }
}

}  // namespace quiren::zuna::V1_X::multicore
