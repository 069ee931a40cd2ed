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

// An object of an emission.
using Member = std::pair<uint32_t, uint64_t>;  // the emission's position and the object's id

// Objects that carry one tensor form a group, which the allocator sees as one object.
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
  using IOEntries = std::vector<dla::IOEntry>;

  const dla::ObjectDecl* Find(const Member& member) const {
    return emissions_[member.first]->objects.Find(member.second);
  }

  // One group for each tensor that goes from one emission to another. It may go by several links:
  // to another emission as it is, and to a third one that converts it.
  bool GroupSharedObjects() {
    std::map<uint64_t, std::vector<Member>> membersOf;
    std::map<Member, std::vector<uint64_t>> linksOf;
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      const auto add = [&](uint64_t link, uint64_t id) {
        membersOf[link].push_back({i, id});
        linksOf[{i, id}].push_back(link);
      };
      for (const auto& [link, entries] : emissions_[i]->ioMaps.mInputMap) {
        if (!dla::IsTransitLink(link)) continue;
        for (const dla::IOEntry& entry : entries) {
          if (!entry.IsUnread()) add(link, entry.mId);
        }
        readers_[link].push_back(i);
      }
      for (const auto& [link, entries] : emissions_[i]->ioMaps.mOutputMap) {
        if (!dla::IsTransitLink(link) || entries.empty()) continue;
        add(link, entries.front().mId);
        writers_.emplace(link, i);
      }
    }

    for (const auto& [member, links] : linksOf) {
      if (Find(member)) continue;
      LogError("Step {} passes on object {}, which it did not declare", member.first,
               member.second);
      return false;
    }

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

  void GroupOtherObjects() {
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      for (const auto& [id, object] : emissions_[i]->objects) {
        if (object.kind == dla::ObjectKind::kConstant) continue;
        if (groupOf_.emplace(Member{i, id}, groups_.size()).second) groups_.push_back({{i, id}});
      }
    }
  }

  void DeclareGroups() {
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
      dla::ObjectDecl object = *Find(groups_[group].front());
      object.kind = inputs.count(group)    ? dla::ObjectKind::kInput
                    : outputs.count(group) ? dla::ObjectKind::kOutput
                                           : dla::ObjectKind::kTemporary;
      uint64_t traffic = 0;
      for (const Member& member : groups_[group]) {
        object.size = std::max(object.size, Find(member)->size);
        traffic += GetTraffic(member);
      }
      objects_.Insert(group, std::move(object));
      traffic_.push_back(traffic);
    }
  }

  uint64_t GetTraffic(const Member& member) const {
    const auto& sizes = emissions_[member.first]->schedule.objectSizes;
    if (!sizes) return Find(member)->size;
    const auto it = sizes->find(member.second);
    return it == sizes->end() ? 0 : it->second;
  }

  // The sequences of all emissions side by side, with groups in place of objects.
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
      const uint32_t first = order_.sequences().size();
      firstSequence_.push_back(first);
      for (const OrderGraph::Sequence& sequence : order.sequences()) {
        const uint32_t index = order_.AddSequence();
        for (const OrderGraph::Step& step : sequence) {
          OrderGraph::Step& copy = order_.AppendInSequence(index);
          copy.inputs = toGroups(step.inputs);
          copy.outputs = toGroups(step.outputs);
        }
      }
      for (const OrderGraph::Sequence& sequence : order.sequences()) {
        for (const OrderGraph::Step& step : sequence) {
          for (const OrderGraph::Key& next : order.Successors(step.key)) {
            if (next.sequence == step.key.sequence) continue;
            order_.Order({step.key.position, first + step.key.sequence},
                         {next.position, first + next.sequence});
          }
        }
      }
    }
    firstSequence_.push_back(order_.sequences().size());
  }

  void OrderEmissions() {
    if (options_.sequenceOrdering) {
      for (const auto& [link, writer] : writers_) {
        for (uint32_t reader : readers_[link]) OrderEmissions(writer, reader);
      }
      return;
    }
    // Emissions may overlap: a step waits only for those that write what it reads.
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

  // The reader starts after the writer has ended.
  void OrderEmissions(uint32_t writer, uint32_t reader) {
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

  bool Allocate() {
    MemoryHints wishes;
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      if (!emissions_[i]->memoryHints) continue;
      for (const auto& [id, hint] : *emissions_[i]->memoryHints) {
        const auto group = groupOf_.find({i, id});
        if (group != groupOf_.end()) wishes.emplace(group->second, hint);
      }
    }
    const CostFunction cost = [this](std::span<const ProposedObject> proposal, uint32_t weight) {
      uint64_t bytes[2] = {};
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
  std::map<Member, uint64_t> groupOf_;
  std::map<uint64_t, uint32_t> writers_;  // emissions by link
  std::map<uint64_t, std::vector<uint32_t>> readers_;

  dla::ObjectDeclTable objects_;   // by group
  std::vector<uint64_t> traffic_;  // by group
  OrderGraph order_;
  std::vector<uint32_t> firstSequence_;  // of each emission, and the end
};

}  // namespace

bool PlaceGlobally(const CompilerOptions& options, std::span<EmissionProgress* const> emissions) {
  return GlobalPlacement(options, emissions).Run();
}

}  // namespace quiren::compiler
