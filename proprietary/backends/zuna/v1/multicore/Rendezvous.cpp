#include <llvm/ADT/STLExtras.h>

#include <algorithm>
#include <optional>

#include "proprietary/backends/zuna/v1/multicore/Partition.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

// At a meeting, each core sends a signal to the other core, and waits for the other core's signal.
// InsertRendezvous adds a meeting in the middle of a part of the code if both cores run at least
// this many commands there without signals. Such a part lies before the first meeting, between two
// meetings, or behind the last one.
constexpr uint32_t kLongStretch = 101;

// A signal that a core sends, or its wait for one.
struct Event {
  uint32_t place;  // the position of its command in the code of the core
  // A position in the code of the other core: for a signal, where the other core waits for it, and
  // for a wait, where the other core sends the signal.
  uint32_t partner;
  bool isSignal;
};
using Events = std::vector<Event>;

// Returns whether `a` comes before `b` on the same core. If one command has both a wait and a
// signal, the wait comes first.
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
// At a meeting, a core sends a signal to the other core, and waits for a signal from the other
// core. Returns the meeting if `events[i]` and `events[i + 1]` are such a signal and wait, and
// std::nullopt otherwise. The command that waits must be the one that sends the signal, or one of
// the two commands behind it.
std::optional<Meeting> GetMeeting(const Events& events, size_t i) {
  if (i + 1 >= events.size()) return std::nullopt;
  const Event &first = events[i], &second = events[i + 1];
  const uint32_t distance = second.place - first.place;
  if (first.isSignal == second.isSignal || distance > (first.isSignal ? 2 : 0)) return std::nullopt;
  if (first.isSignal) return Meeting{first.place, second.place, &first, &second};
  return Meeting{first.place, second.place, &second, &first};
}

// Return the meeting that the first two or the last two elements of `events` form: a signal to the
// other core, and a wait for its signal. Return std::nullopt if these two elements aren't a
// meeting. `events` must have at least two elements.
std::optional<Meeting> GetFirstMeeting(const Events& events) { return GetMeeting(events, 0); }
std::optional<Meeting> GetLastMeeting(const Events& events) {
  return GetMeeting(events, events.size() - 2);
}

// Returns whether meeting `a` of one core and meeting `b` of the other one belong together: each
// core waits for the signal that the other one sends there.
bool IsSameMeeting(const Meeting& a, const Meeting& b) {
  return a.signal->partner == b.wait->place && b.signal->partner == a.wait->place;
}

// The commands that one core runs from one meeting to the next. At a meeting, the cores wait for
// each other.
struct Stretch {
  Meeting begin, end;

  uint32_t GetMiddle() const { return (begin.begin + end.begin) / 2; }
};
// At a meeting, the cores wait for each other. Returns the parts of a core's code from one meeting
// to the next that have at least kLongStretch commands, and no other signals or waits in between.
std::vector<Stretch> FindLongStretches(const Events& events) {
  std::vector<Stretch> stretches;
  // A meeting consists of two events: a signal and a wait. So if one meeting begins with event `i`,
  // the next one can begin with event `i + 2`.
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

// At a meeting, the cores wait for each other. These three functions look for a part of the code in
// which both cores run many commands without signals: before the first meeting, behind the last
// meeting, or between two meetings. Each function returns the middle of this part for both cores,
// or std::nullopt if there is no such part.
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

// Returns a place on each core where another meeting should be added, or std::nullopt if there are
// no such places. At a meeting, the cores wait for each other. The places are in the middle of a
// part of the code in which both cores run many commands without signals. This part lies before the
// first meeting, behind the last one, or between two meetings.
std::optional<Places> FindMiddleOfLongStretch(const Partition& partition) {
  const std::array<Events, 2> events = FindEvents(partition);
  if (events[0].size() < 2 || events[1].size() < 2) return std::nullopt;
  auto middle = FindMiddleBeforeMeetings(events);
  if (!middle) middle = FindMiddleBehindMeetings(events, partition[0].size(), partition[1].size());
  if (!middle) middle = FindMiddleBetweenMeetings(events);
  return middle;
}

// Lets `core` meet the other core: the command at `place` sends the other core a signal, and the
// next command waits for a signal from the other core. If the command at `place` runs together with
// another one, the first of these two sends the signal, and the command behind both of them waits.
void AddMeeting(const CommandStream& stream, Core& core, uint32_t place) {
  const bool isSecondOfTwo = !stream.StartsGroup(core.commands[place]);
  const uint32_t sender = isSecondOfTwo ? place - 1 : place;
  const uint32_t next = sender + stream.GroupSize(core.commands[sender]);
  core.signals.set(sender);
  core.waits.set(next);
}

}  // namespace

// At a meeting, the cores wait for each other. This function looks for parts of the code in which
// both cores run more than 100 commands without signals: before the first meeting, between two
// meetings, or behind the last one. It adds a meeting in the middle of such a part, and repeats
// this until none is left. The closer together the cores stay, the more tensors can share memory.
void InsertRendezvous(const CommandStream& stream, Partition& partition) {
  while (const auto middle = FindMiddleOfLongStretch(partition)) {
    for (uint32_t core = 0; core < 2; ++core) AddMeeting(stream, partition[core], (*middle)[core]);
  }
}

}  // namespace quiren::zuna::V1_X::multicore
