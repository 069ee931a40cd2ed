#include "compiler/allocator/GlobalPlacement.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "common/Log.h"
#include "compiler/allocator/IntervalColoringAllocator.h"

namespace quiren::compiler {
namespace {

// An object of one emission: the emission's position in `emissions_`, and the object's id.
using Member = std::pair<uint32_t, uint64_t>;

// Objects of different emissions that hold the same tensor form a group. So does any other object
// alone, unless it is a constant. IntervalColoringAllocator places the groups, each as if it were a
// single object.
//
// Emissions name the tensors that they pass on by links. A link leads from the emission that writes
// the tensor to those that read it, or else from a network input, or to a network output.
class GlobalPlacement {
 public:
  GlobalPlacement(const CompilerOptions& options, std::span<EmissionProgress* const> emissions)
      : options_(options), emissions_(emissions) {}

  bool Run() {
    if (!GroupSharedObjects()) return false;
    GroupOtherObjects();
    DeclareGroups();
    MergeSchedules();
    OrderEmissions();
    return Allocate();
  }

 private:
  // Returns nullptr if the emission has declared no such object.
  const dla::ObjectDecl* FindObject(const Member& member) const {
    return emissions_[member.first]->objects.Find(member.second);
  }

  // Makes a group for each tensor that goes from one emission to another. The tensor may have
  // several links: one to an emission that reads it as it is, and one to an emission that converts
  // it. Returns false if an emission passes on an object that it hasn't declared.
  bool GroupSharedObjects() {
    std::map<uint64_t, std::vector<Member>> membersOf;
    std::map<Member, std::vector<uint64_t>> linksOf;
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      const auto addMember = [&](uint64_t link, uint64_t id) {
        membersOf[link].push_back({i, id});
        linksOf[{i, id}].push_back(link);
      };
      for (const auto& [link, entries] : emissions_[i]->ioMaps.mInputMap) {
        if (!dla::IsTransitLink(link)) continue;
        for (const dla::IOEntry& entry : entries) {
          if (!entry.IsUnread()) addMember(link, entry.mId);
        }
        readers_[link].push_back(i);
      }
      for (const auto& [link, entries] : emissions_[i]->ioMaps.mOutputMap) {
        if (!dla::IsTransitLink(link) || entries.empty()) continue;
        addMember(link, entries.front().mId);
        writers_.emplace(link, i);
      }
    }

    for (const auto& [member, links] : linksOf) {
      if (FindObject(member)) continue;
      LogError("Step {} passes on object {}, which it did not declare", member.first,
               member.second);
      return false;
    }

    // A group has all objects that links connect, directly or through others. It grows while the
    // loop goes through it.
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      for (const auto& [id, object] : emissions_[i]->objects) {
        const Member first = {i, id};
        if (!linksOf.count(first) || groupOf_.count(first)) continue;
        std::vector<Member> group = {first};
        groupOf_[first] = groups_.size();
        for (size_t member = 0; member < group.size(); ++member) {
          for (uint64_t link : linksOf[group[member]]) {
            for (const Member& other : membersOf[link]) {
              if (groupOf_.emplace(other, groups_.size()).second) group.push_back(other);
            }
          }
        }
        groups_.push_back(std::move(group));
      }
    }
    return true;
  }

  // Makes a group for each object that doesn't leave its emission. Constants have none: their
  // backends place them.
  void GroupOtherObjects() {
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      for (const auto& [id, object] : emissions_[i]->objects) {
        if (object.kind == dla::ObjectKind::kConstant) continue;
        if (groupOf_.emplace(Member{i, id}, groups_.size()).second) groups_.push_back({{i, id}});
      }
    }
  }

  // Describes each group to the allocator as one object, which is as large as the group's largest.
  void DeclareGroups() {
    // Returns the groups that hold the network's inputs, or its outputs.
    const auto findNetworkGroups = [this](dla::IOOpndMap dla::IOOpndToTensorMap::*map) {
      std::set<uint64_t> groups;
      for (uint32_t i = 0; i < emissions_.size(); ++i) {
        for (const auto& [link, entries] : emissions_[i]->ioMaps.*map) {
          if (dla::IsTransitLink(link) || entries.empty()) continue;
          const auto group = groupOf_.find({i, entries.front().mId});
          if (group != groupOf_.end()) groups.insert(group->second);
        }
      }
      return groups;
    };
    const std::set<uint64_t> inputs = findNetworkGroups(&dla::IOOpndToTensorMap::mInputMap);
    const std::set<uint64_t> outputs = findNetworkGroups(&dla::IOOpndToTensorMap::mOutputMap);

    for (uint64_t group = 0; group < groups_.size(); ++group) {
      dla::ObjectDecl object = *FindObject(groups_[group].front());
      object.kind = inputs.count(group)    ? dla::ObjectKind::kInput
                    : outputs.count(group) ? dla::ObjectKind::kOutput
                                           : dla::ObjectKind::kTemporary;
      uint64_t traffic = 0;
      for (const Member& member : groups_[group]) {
        object.size = std::max(object.size, FindObject(member)->size);
        traffic += GetTraffic(member);
      }
      objects_.Insert(group, std::move(object));
      traffic_.push_back(traffic);
    }
  }

  // Returns how many bytes the emission's commands move from and to the object. If the backend
  // doesn't know, that is the object's size.
  uint64_t GetTraffic(const Member& member) const {
    const auto& sizes = emissions_[member.first]->schedule.objectSizes;
    if (!sizes) return FindObject(member)->size;
    const auto it = sizes->find(member.second);
    return it == sizes->end() ? 0 : it->second;
  }

  // Copies the schedules of all emissions into `order_`, as sequences that run side by side, with
  // groups in place of objects.
  void MergeSchedules() {
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      const auto toGroups = [&](const std::vector<uint64_t>& ids) {
        std::vector<uint64_t> groups;
        for (uint64_t id : ids) {
          const auto group = groupOf_.find({i, id});
          if (group != groupOf_.end()) groups.push_back(group->second);
        }
        return groups;
      };

      const OrderGraph& order = emissions_[i]->schedule.order;
      const uint32_t firstSequence = order_.sequences().size();
      firstSequence_.push_back(firstSequence);
      for (const OrderGraph::Sequence& sequence : order.sequences()) {
        const uint32_t index = order_.AddSequence();
        for (const OrderGraph::Step& step : sequence) {
          OrderGraph::Step& copy = order_.AppendInSequence(index);
          copy.inputs = toGroups(step.inputs);
          copy.outputs = toGroups(step.outputs);
        }
      }

      // Steps of different sequences stay in order, too.
      for (const OrderGraph::Sequence& sequence : order.sequences()) {
        for (const OrderGraph::Step& step : sequence) {
          for (const OrderGraph::Key& next : order.Successors(step.key)) {
            if (next.sequence == step.key.sequence) continue;
            order_.Order({step.key.position, firstSequence + step.key.sequence},
                         {next.position, firstSequence + next.sequence});
          }
        }
      }
    }
    firstSequence_.push_back(order_.sequences().size());
  }

  // Adds to `order_` what steps of one emission must wait for in others.
  void OrderEmissions() {
    if (options_.sequenceOrdering) {
      for (const auto& [link, writer] : writers_) {
        for (uint32_t reader : readers_[link]) RunInTurn(writer, reader);
      }
      return;
    }

    // Emissions may run at the same time: a step only waits for the steps that write what it reads.
    std::vector<std::vector<OrderGraph::Key>> writers(groups_.size());
    for (const OrderGraph::Sequence& sequence : order_.sequences()) {
      for (const OrderGraph::Step& step : sequence) {
        for (uint64_t group : step.outputs) writers[group].push_back(step.key);
      }
    }
    for (const OrderGraph::Sequence& sequence : order_.sequences()) {
      for (const OrderGraph::Step& step : sequence) {
        for (uint64_t group : step.inputs) {
          for (const OrderGraph::Key& writer : writers[group]) {
            if (writer.sequence != step.key.sequence) order_.Order(writer, step.key);
          }
        }
      }
    }
  }

  // Lets all steps of the emission `reader` wait until the emission `writer` has ended.
  void RunInTurn(uint32_t writer, uint32_t reader) {
    for (uint32_t i = firstSequence_[writer]; i < firstSequence_[writer + 1]; ++i) {
      for (uint32_t j = firstSequence_[reader]; j < firstSequence_[reader + 1]; ++j) {
        const OrderGraph::Sequence& before = order_.sequences()[i];
        const OrderGraph::Sequence& after = order_.sequences()[j];
        if (!before.empty() && !after.empty()) {
          order_.Order(before.back().key, after.front().key);
        }
      }
    }
  }

  // Places the groups, and gives each emission the hints for its objects. Returns false if an
  // emission has no object.
  bool Allocate() {
    // Hints that emissions came with are wishes. If a group has several, the first one counts.
    MemoryHints wishes;
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      if (!emissions_[i]->memoryHints) continue;
      for (const auto& [id, hint] : *emissions_[i]->memoryHints) {
        const auto group = groupOf_.find({i, id});
        if (group != groupOf_.end()) wishes.emplace(group->second, hint);
      }
    }

    const CostFunction cost = [this](std::span<const ProposedObject> proposal, uint32_t weight) {
      uint64_t bytes[2] = {};  // in ordinary memory, and in L1
      for (const ProposedObject& group : proposal) bytes[group.inL1] += traffic_[group.id];
      return GetTransferCost(bytes[true], bytes[false], weight);
    };
    const AllocationResult result = IntervalColoringAllocator({.options = options_,
                                                               .objects = objects_,
                                                               .schedule = order_,
                                                               .hints = &wishes,
                                                               .cost = cost,
                                                               .alignment = 128})
                                        .Allocate();

    // All members of a group get the same hint.
    std::vector<MemoryHints> hints(emissions_.size());
    for (const auto& [group, entry] : result.objects) {
      MemoryHint hint;
      hint.addressGroup = dla::AddressGroup::kNone;
      hint.affinity = result.buffers[entry.bufferId].memoryAffinity;
      if (hint.affinity == dla::MemoryAffinity::kL1) {
        hint.offset = entry.offsetInBuffer;
        hint.size = entry.objSize;
      }
      for (const auto& [emission, id] : groups_[group]) hints[emission].emplace(id, hint);
    }

    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      if (!hints[i].empty()) continue;
      LogError("Step {} has nothing to work on", i);
      return false;
    }
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      emissions_[i]->memoryHints = std::move(hints[i]);
    }
    return true;
  }

  const CompilerOptions& options_;
  const std::span<EmissionProgress* const> emissions_;

  std::vector<std::vector<Member>> groups_;
  std::map<Member, uint64_t> groupOf_;  // positions in `groups_`
  // By link: the emission that writes the tensor, and those that read it.
  std::map<uint64_t, uint32_t> writers_;
  std::map<uint64_t, std::vector<uint32_t>> readers_;

  // What the allocator gets. A group's position in `groups_` is the id of its object.
  dla::ObjectDeclTable objects_;
  std::vector<uint64_t> traffic_;  // by group: the bytes that steps move from and to it
  OrderGraph order_;
  std::vector<uint32_t> firstSequence_;  // by emission: its first one in `order_`; then the end
};

}  // namespace

bool PlaceGlobally(const CompilerOptions& options, std::span<EmissionProgress* const> emissions) {
  return GlobalPlacement(options, emissions).Run();
}

}  // namespace quiren::compiler
