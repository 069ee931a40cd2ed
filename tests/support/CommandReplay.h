#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::test {

// A range of memory that a command reads or writes.
struct MemoryAccess {
  zuna1::Field field;  // holds the address
  uint32_t size;
  bool writes;
};

// Checks that code for ZUNA which was split over two cores gives the results that it gives on one,
// whichever core is faster. No command runs. Instead, the signals between the cores tell which
// commands of one core must have ended when a command of the other one starts. All commands must
// have their final addresses.
//
// A group is a sequence of commands that run together, on the same core.
class CommandReplay {
 public:
  using Commands = std::span<const zuna1::CommandRecord>;
  // The field where the test stores each command's position in the code for one core. Splitting the
  // code doesn't change this field.
  static constexpr zuna1::Field kTag = zuna1::Field::firstMultiplier;

  // `code` is the code for one core, and `accesses` has an element for each of its commands.
  CommandReplay(Commands code, std::span<const std::vector<MemoryAccess>> accesses)
      : code_(code), accesses_(accesses) {}

  struct Range {
    uint32_t address, size;
  };
  // Returns the first thing that goes wrong, or an empty text. `outputs` are read when both cores
  // have ended.
  std::string Run(std::array<Commands, 2> cores, std::span<const Range> outputs) {
    groups_.clear();
    order_ = {};
    for (uint32_t core = 0; core < 2; ++core) {
      if (const std::string fault = ReadGroups(core, cores[core]); !fault.empty()) return fault;
    }
    size_t groupCount = 0;
    for (size_t i = 0; i < code_.size(); ++i) groupCount += StartsGroup(code_, i);
    if (groups_.size() != groupCount) return "commands are missing";
    if (const std::string fault = TakeSignals(); !fault.empty()) return fault;

    // Check whether each command, and the caller at the end, reads the right data.
    std::vector<const Access*> writes;
    for (const auto& [first, group] : groups_) {
      for (const Access& access : group.accesses) {
        if (access.writes) writes.push_back(&access);
      }
    }
    for (const auto& [first, group] : groups_) {
      for (const Access& access : group.accesses) {
        if (access.writes) continue;
        if (const std::string fault = CheckRead(access, writes); !fault.empty()) return fault;
      }
    }
    for (const Range& output : outputs) {
      const Access end{.group = nullptr,
                       .oldAddress = output.address,
                       .newAddress = output.address,
                       .size = output.size,
                       .writes = false};
      if (const std::string fault = CheckRead(end, writes); !fault.empty()) return fault;
    }
    return "";
  }

 private:
  struct Group;
  struct Access {
    const Group* group;   // nullptr for outputs, which are read when both cores have ended
    uint32_t oldAddress;  // the address in the code for one core
    uint32_t newAddress;  // the address in the code for two cores
    uint32_t size;
    bool writes;
  };
  struct Group {
    size_t first;  // the position of its first command in the code for one core
    uint32_t core;
    uint32_t place;       // its number among the groups of its core
    bool signals, waits;  // sends the other core a signal, waits for one from there
    bool depends;         // on the group before it on its core
    uint32_t ended = 0;   // how many groups of the other core have certainly ended at its start
    std::vector<Access> accesses;
  };

  static bool StartsGroup(Commands commands, size_t i) {
    return i == 0 || commands[i - 1].Get(zuna1::Field::endsGroup);
  }

  // Adds the groups of a core to `groups_` and `order_`. Returns what is wrong with the core's
  // commands, or an empty text.
  std::string ReadGroups(uint32_t core, Commands commands) {
    using zuna1::Field;
    Group* group = nullptr;
    for (size_t i = 0; i < commands.size(); ++i) {
      const zuna1::CommandRecord& command = commands[i];
      const size_t source = command.Get(kTag);  // its position in the code for one core
      const std::string name = fmt::format("command {} on core {}", source, core);
      const bool startsGroup = StartsGroup(commands, i);
      if (command.Get(Field::number) != static_cast<int64_t>(i) + 1) return name + ": number";
      if (startsGroup != StartsGroup(code_, source)) return name + " isn't in its group";
      if (startsGroup) {
        const auto [it, isNew] = groups_.try_emplace(source);
        if (!isNew) return name + " runs twice";
        group = &it->second;
        const uint32_t otherCore = 1 - core;  // also its bit in the fields `signals` and `waits`
        *group = {.first = source,
                  .core = core,
                  .place = static_cast<uint32_t>(order_[core].size()),
                  .signals = command.Get(Field::signals) >> otherCore == 1,
                  .waits = command.Get(Field::waits) >> otherCore == 1,
                  .depends = command.Get(Field::depends) == 1,
                  .ended = 0,
                  .accesses = {}};
        order_[core].push_back(group);
      } else if (source != group->first + 1 || !command.Get(Field::depends)) {
        // A group has at most two commands, and the second one depends on the first.
        return name + " isn't in its group";
      }
      const bool nextDepends = i + 1 < commands.size() && commands[i + 1].Get(Field::depends);
      if (command.Get(Field::nextDepends) != nextDepends) return name + ": nextDepends";
      for (const MemoryAccess& access : accesses_[source]) {
        const auto getAddress = [&](const zuna1::CommandRecord& record) {
          return static_cast<uint32_t>(record.Get(access.field));
        };
        group->accesses.push_back(
            {group, getAddress(code_[source]), getAddress(command), access.size, access.writes});
      }
    }

    // A group can start before the previous one has ended, unless it is marked to depend on it. So
    // expect this mark where one of the two groups writes to memory that the other one uses.
    for (size_t i = 1; i < order_[core].size(); ++i) {
      const Group &a = *order_[core][i - 1], &b = *order_[core][i];
      if (!b.depends && HaveConflict(a, b)) {
        return fmt::format("command {} isn't marked to depend on {}", b.first, a.first);
      }
    }
    return "";
  }

  // Runs both cores in turns, each until it waits for a signal that hasn't been sent, and sets
  // `ended` for each group. Returns an error if a core never comes to its end.
  std::string TakeSignals() {
    std::array<size_t, 2> next = {0, 0};
    std::array<std::vector<uint32_t>, 2> sent;  // by sender: the groups that have signalled
    std::array<size_t, 2> taken = {0, 0};       // by receiver: how many signals it has used
    std::array<uint32_t, 2> ended = {0, 0};
    for (uint32_t core = 0, idle = 0; idle < 2; core = 1 - core) {
      const size_t begin = next[core];
      for (; next[core] < order_[core].size(); ++next[core]) {
        Group& group = *order_[core][next[core]];
        if (group.waits) {
          if (taken[core] == sent[1 - core].size()) break;  // let the other core go on
          // The signal says that its group has ended, and all groups before it on that core.
          ended[core] = std::max(ended[core], sent[1 - core][taken[core]++] + 1);
        }
        group.ended = ended[core];
        if (group.signals) sent[core].push_back(group.place);
      }
      idle = next[core] == begin ? idle + 1 : 0;
    }
    for (uint32_t core = 0; core < 2; ++core) {
      if (next[core] < order_[core].size()) return fmt::format("core {} waits for ever", core);
    }
    return "";
  }

  // Returns whether group `a` has certainly ended when `b` starts. nullptr stands for the time when
  // both cores have ended.
  static bool IsBefore(const Group* a, const Group* b) {
    if (!b) return true;
    if (!a) return false;
    return a->core == b->core ? a->place < b->place : a->place < b->ended;
  }

  static bool Overlap(uint32_t a, uint32_t aSize, uint32_t b, uint32_t bSize) {
    return a < b + bSize && b < a + aSize;
  }

  // Returns an error unless `read` gets each byte from the same command as on one core.
  std::string CheckRead(const Access& read, const std::vector<const Access*>& writes) const {
    const std::string name =
        read.group ? fmt::format("command {}", read.group->first) : std::string("an output");
    // Find the last writer of each byte, from the reader backwards: `writes` is in the order of the
    // code for one core. `left` are the ranges without a writer so far, in addresses of that code.
    std::vector<Range> left = {{read.oldAddress, read.size}};
    for (auto it = writes.rbegin(); it != writes.rend() && !left.empty(); ++it) {
      const Access& write = **it;
      if (read.group && write.group->first >= read.group->first) continue;
      std::vector<Range> rest;
      for (const Range& range : left) {
        const uint32_t begin = std::max(range.address, write.oldAddress);
        const uint32_t end = std::min(range.address + range.size, write.oldAddress + write.size);
        if (begin >= end) {
          rest.push_back(range);
          continue;
        }
        if (begin > range.address) rest.push_back({range.address, begin - range.address});
        if (end < range.address + range.size) {
          rest.push_back({end, range.address + range.size - end});
        }
        const uint32_t address = read.newAddress + (begin - read.oldAddress);
        if (address != write.newAddress + (begin - write.oldAddress)) {
          return fmt::format("{} doesn't read where command {} writes", name, write.group->first);
        }
        if (!IsBefore(write.group, read.group)) {
          return fmt::format("{} doesn't wait for command {}", name, write.group->first);
        }
        if (const Access* other = FindIntruder(read, &write, {address, end - begin}, writes)) {
          return fmt::format("{} may read what command {} writes", name, other->group->first);
        }
      }
      left = std::move(rest);
    }
    // The other bytes were there from the start. They must stay in place, and no command may
    // overwrite them before they are read.
    for (const Range& range : left) {
      if (read.newAddress != read.oldAddress) return name + " doesn't find its input";
      if (const Access* other = FindIntruder(read, nullptr, range, writes)) {
        return fmt::format("{} may read what command {} writes", name, other->group->first);
      }
    }
    return "";
  }

  // Returns a write that may change `range` between the start of `writer` and the end of `read`, or
  // nullptr if there is none. If the data was there from the start, `writer` is nullptr.
  static const Access* FindIntruder(const Access& read, const Access* writer, Range range,
                                    const std::vector<const Access*>& writes) {
    for (const Access* write : writes) {
      if (write == writer || !Overlap(write->newAddress, write->size, range.address, range.size))
        continue;
      if (writer && IsBefore(write->group, writer->group)) continue;
      if (read.group && IsBefore(read.group, write->group)) continue;
      return write;
    }
    return nullptr;
  }

  // Returns whether one of the groups writes where the other one reads or writes.
  static bool HaveConflict(const Group& a, const Group& b) {
    for (const Access& first : a.accesses) {
      for (const Access& second : b.accesses) {
        if (!first.writes && !second.writes) continue;
        if (Overlap(first.newAddress, first.size, second.newAddress, second.size)) return true;
      }
    }
    return false;
  }

  const Commands code_;
  const std::span<const std::vector<MemoryAccess>> accesses_;
  std::map<size_t, Group> groups_;            // by `first`
  std::array<std::vector<Group*>, 2> order_;  // the groups of each core
};

}  // namespace quiren::test
