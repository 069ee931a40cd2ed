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

// Places the memory objects of all emissions; see PlaceGlobally. An emission is the work of a
// backend on one step of the network.
//
// If one step writes a tensor and others read it, each of these steps has an object of its own for
// the tensor. These objects form a group, and get the same place. Any other object forms a group by
// itself, except for constants, which aren't placed here. IntervalColoringAllocator places each
// group as if it were a single object.
//
// The steps name such a tensor by a number, its link. A tensor can have several links. The inputs
// and outputs of the network have links, too.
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

  // A link is a number that stands for a tensor that passes from one step of the network to others.
  // Each of these steps has a memory object of its own for the tensor. A tensor can have several
  // links.
  struct Links {
    void Add(uint64_t link, const Member& member) {
      membersOf[link].push_back(member);
      linksOf[member].push_back(link);
    }

    std::map<uint64_t, std::vector<Member>> membersOf;  // by link: the objects of its tensor
    std::map<Member, std::vector<uint64_t>> linksOf;    // by object: the links of its tensor
  };

  // Finds the memory objects that emissions pass on to others. An emission is the work of a backend
  // on one step of the network. Emissions name a tensor that passes between them by a number, its
  // link. Also records which emissions read and write the tensor of each link.
  Links CollectLinks() {
    Links links;
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      for (const auto& [link, entries] : emissions_[i]->ioMaps.mInputMap) {
        if (!dla::IsTransitLink(link)) continue;
        for (const dla::IOEntry& entry : entries) {
          if (!entry.IsUnread()) links.Add(link, {i, entry.mId});
        }
        readers_[link].push_back(i);
      }
      for (const auto& [link, entries] : emissions_[i]->ioMaps.mOutputMap) {
        if (!dla::IsTransitLink(link) || entries.empty()) continue;
        links.Add(link, {i, entries.front().mId});
        writers_.emplace(link, i);
      }
    }
    return links;
  }

  // Makes a group for each tensor that passes from one step of the network to others. Each of these
  // steps has a memory object of its own for the tensor. The group consists of these objects, so
  // that they get the same place. Returns false if a step hasn't declared its object.
  bool GroupSharedObjects() {
    const Links links = CollectLinks();

    // Check that each object with a link was declared.
    for (const auto& [member, ownLinks] : links.linksOf) {
      if (FindObject(member)) continue;
      LogError("Step {} passes on object {}, which it did not declare", member.first,
               member.second);
      return false;
    }

    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      for (const auto& [id, object] : emissions_[i]->objects) {
        const Member member = {i, id};
        const bool hasLink = links.linksOf.contains(member);
        const bool hasGroup = groupOf_.contains(member);
        if (hasLink && !hasGroup) AddGroup(member, links);
      }
    }
    return true;
  }

  // Makes a group of `first` and all other objects that hold the same tensor. Objects with a common
  // link hold the same tensor. E.g. if objects A and B have one link in common, and B and C another
  // one, all three form a group.
  void AddGroup(const Member& first, const Links& links) {
    const uint64_t newGroup = groups_.size();
    groupOf_[first] = newGroup;
    std::vector<Member> members = {first};
    for (size_t i = 0; i < members.size(); ++i) {  // the list grows meanwhile
      for (uint64_t link : links.linksOf.at(members[i])) {
        for (const Member& other : links.membersOf.at(link)) {
          const bool isNew = groupOf_.emplace(other, newGroup).second;
          if (isNew) members.push_back(other);
        }
      }
    }
    groups_.push_back(std::move(members));
  }

  // Puts each object that has no group yet into a group of its own, since the allocator places
  // whole groups. Leaves out constants: their backends place them.
  void GroupOtherObjects() {
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      for (const auto& [id, object] : emissions_[i]->objects) {
        if (object.kind == dla::ObjectKind::kConstant) continue;
        if (groupOf_.emplace(Member{i, id}, groups_.size()).second) groups_.push_back({{i, id}});
      }
    }
  }

  // Describes each group to the allocator as a single object, with the size of its largest member.
  void DeclareGroups() {
    std::set<uint64_t> inputs, outputs;  // groups that hold inputs or outputs of the network
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      AddNetworkGroups(i, emissions_[i]->ioMaps.mInputMap, inputs);
      AddNetworkGroups(i, emissions_[i]->ioMaps.mOutputMap, outputs);
    }

    // The allocator lets only temporary objects share memory, so it must know which groups are
    // inputs or outputs of the network.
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

  // `map` lists the memory objects for the inputs of one step of the network, or for its outputs.
  // Finds the inputs or outputs that belong to the whole network, and adds the groups of their
  // objects to `groups`.
  void AddNetworkGroups(uint32_t emission, const dla::IOOpndMap& map,
                        std::set<uint64_t>& groups) const {
    for (const auto& [link, entries] : map) {
      if (dla::IsTransitLink(link) || entries.empty()) continue;
      const auto group = groupOf_.find({emission, entries.front().mId});
      if (group != groupOf_.end()) groups.insert(group->second);
    }
  }

  // Returns how many bytes the emission's commands move from and to the object. If the backend
  // hasn't set `objectSizes`, returns the object's size.
  uint64_t GetTraffic(const Member& member) const {
    const auto& sizes = emissions_[member.first]->schedule.objectSizes;
    if (!sizes) return FindObject(member)->size;
    const auto it = sizes->find(member.second);
    return it == sizes->end() ? 0 : it->second;
  }

  // Copies the commands of all emissions into `order_`. A command lists the objects that it reads
  // and writes. Its copy lists the groups of these objects instead, since the allocator places
  // whole groups.
  void MergeSchedules() {
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      firstSequence_.push_back(order_.sequences().size());
      CopySequences(i);
      CopyConstraints(i);
    }
    firstSequence_.push_back(order_.sequences().size());
  }

  // Copies the commands of an emission to `order_`. An emission is the work of a backend on one
  // step of the network. Its commands form sequences: those of a sequence run one after the other.
  void CopySequences(uint32_t emission) {
    for (const OrderGraph::Sequence& sequence : emissions_[emission]->schedule.order.sequences()) {
      const uint32_t index = order_.AddSequence();
      for (const OrderGraph::Command& command : sequence) {
        OrderGraph::Command& copy = order_.AppendInSequence(index);
        copy.inputs = GetGroups(emission, command.inputs);
        copy.outputs = GetGroups(emission, command.outputs);
      }
    }
  }

  // Returns the groups of an emission's objects. Leaves out objects without a group.
  std::vector<uint64_t> GetGroups(uint32_t emission, const std::vector<uint64_t>& ids) const {
    std::vector<uint64_t> groups;
    for (uint64_t id : ids) {
      const auto group = groupOf_.find({emission, id});
      if (group != groupOf_.end()) groups.push_back(group->second);
    }
    return groups;
  }

  // `order_` has copies of the emission's commands. If a command has to run before a command of
  // another sequence, this function demands the same of their copies.
  void CopyConstraints(uint32_t emission) {
    const OrderGraph& schedule = emissions_[emission]->schedule.order;
    const uint32_t firstSequence = firstSequence_[emission];  // in `order_`
    for (const OrderGraph::Sequence& sequence : schedule.sequences()) {
      for (const OrderGraph::Command& command : sequence) {
        for (const OrderGraph::Key& next : schedule.Successors(command.key)) {
          // The commands of a sequence run one after the other in any case.
          if (next.sequence == command.key.sequence) continue;
          order_.Order({command.key.position, firstSequence + command.key.sequence},
                       {next.position, firstSequence + next.sequence});
        }
      }
    }
  }

  // Adds to `order_` that a tensor is written before another emission reads it. With the option
  // `sequenceOrdering`, the emission that reads the tensor only starts when the emission that
  // writes it has ended.
  void OrderEmissions() {
    if (options_.sequenceOrdering) {
      for (const auto& [link, writer] : writers_) {
        for (uint32_t reader : readers_[link]) RunInTurn(writer, reader);
      }
      return;
    }

    // Without `sequenceOrdering`, steps of the network may run at the same time. So a command
    // doesn't wait for a whole other step, but only for the commands that write what it reads.
    std::vector<std::vector<OrderGraph::Key>> writers(groups_.size());
    for (const OrderGraph::Sequence& sequence : order_.sequences()) {
      for (const OrderGraph::Command& command : sequence) {
        for (uint64_t group : command.outputs) writers[group].push_back(command.key);
      }
    }
    for (const OrderGraph::Sequence& sequence : order_.sequences()) {
      for (const OrderGraph::Command& command : sequence) {
        for (uint64_t group : command.inputs) {
          for (const OrderGraph::Key& writer : writers[group]) {
            if (writer.sequence != command.key.sequence) order_.Order(writer, command.key);
          }
        }
      }
    }
  }

  // Lets all commands of the emission `reader` wait until the emission `writer` has ended.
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

  // Places the groups of objects in memory, and gives each emission hints that tell where its
  // objects lie. Returns false if an emission has no object to place.
  bool Allocate() {
    const MemoryHints wishes = CollectWishes();

    // The allocator calls this function to compare proposals. A byte that commands move from or to
    // ordinary memory costs more than one from or to L1.
    const CostFunction cost = [this](std::span<const ProposedObject> proposal, uint32_t weight) {
      uint64_t bytesInL1 = 0, otherBytes = 0;
      for (const ProposedObject& group : proposal) {
        (group.inL1 ? bytesInL1 : otherBytes) += traffic_[group.id];
      }
      return GetTransferCost(bytesInL1, otherBytes, weight);
    };
    const AllocationResult result = IntervalColoringAllocator({.options = options_,
                                                               .objects = objects_,
                                                               .schedule = order_,
                                                               .hints = &wishes,
                                                               .cost = cost,
                                                               .alignment = 128})
                                        .Allocate();
    return SetHints(result);
  }

  // Returns hints that tell the allocator where backends want some groups to lie. A backend can set
  // `memoryHints` for single objects. The hint for an object becomes the hint for its group. If
  // several objects of a group have hints, the first hint counts.
  MemoryHints CollectWishes() const {
    MemoryHints wishes;
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      if (!emissions_[i]->memoryHints) continue;
      for (const auto& [id, hint] : *emissions_[i]->memoryHints) {
        const auto group = groupOf_.find({i, id});
        if (group != groupOf_.end()) wishes.emplace(group->second, hint);
      }
    }
    return wishes;
  }

  // Tells the backends where the allocator has placed their memory objects. `result` has a place
  // for each group of objects. Each object of the group gets a hint with this place, in the
  // `memoryHints` of the emission that it belongs to. Returns false, and sets no hints, if an
  // emission has no object in any group of `result`.
  bool SetHints(const AllocationResult& result) {
    std::vector<MemoryHints> hints(emissions_.size());
    for (const auto& [group, entry] : result.objects) {
      MemoryHint hint;
      hint.addressGroup = dla::AddressGroup::kNone;
      hint.affinity = result.buffers[entry.bufferId].memoryAffinity;
      // In L1, the place is fixed. In other memory, the backend chooses it.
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
  std::map<Member, uint64_t> groupOf_;    // positions in `groups_`
  std::map<uint64_t, uint32_t> writers_;  // by link: the emission that writes the tensor
  std::map<uint64_t, std::vector<uint32_t>> readers_;  // by link: the emissions that read it

  // The input for the allocator. `objects_` has one object for each group. The object's id is the
  // group's position in `groups_`.
  dla::ObjectDeclTable objects_;
  std::vector<uint64_t> traffic_;  // by group: how many bytes commands move from and to it
  OrderGraph order_;               // the commands of all emissions
  // For each emission, the position of its first sequence in `order_`. One more element at the end
  // has the number of all sequences.
  std::vector<uint32_t> firstSequence_;
};

}  // namespace

bool PlaceGlobally(const CompilerOptions& options, std::span<EmissionProgress* const> emissions) {
  return GlobalPlacement(options, emissions).Run();
}

}  // namespace quiren::compiler
