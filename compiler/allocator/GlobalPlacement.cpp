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

// Places the objects of all emissions; see PlaceGlobally.
//
// The objects of a tensor that passes from one emission to others form a group, so that they get
// the same place. Any other object forms a group by itself, but for constants, which aren't placed
// here. IntervalColoringAllocator then places each group as if it were a single object.
//
// Emissions name a tensor that passes between them by a number, its link. A tensor can have several
// links. The inputs and outputs of the network have links, too.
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

  // Lists the objects that hold the tensor of each link, and the links of each object. A link is a
  // number by which emissions name a tensor that passes between them.
  struct Links {
    void Add(uint64_t link, const Member& member) {
      membersOf[link].push_back(member);
      linksOf[member].push_back(link);
    }

    std::map<uint64_t, std::vector<Member>> membersOf;
    std::map<Member, std::vector<uint64_t>> linksOf;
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

  // Makes a group for each tensor that passes from one emission to others. A tensor can have
  // several links, for instance one for the emissions that read it as it is, and one for an
  // emission that converts it. Returns false if an emission reads or writes a linked object that it
  // hasn't declared.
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

  // Makes a group of all objects that hold the same tensor as `first`, in whatever emission. These
  // are the objects that links connect with it, directly or through others.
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

  // Makes a group for each object that its emission doesn't share with others. Constants get no
  // group: their backends place them.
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

  // `map` has the inputs of an emission, or its outputs. Finds those that are inputs or outputs of
  // the whole network, and adds their groups to `groups`.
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

  // Copies the commands of all emissions into `order_`, as sequences that run side by side. Objects
  // that get the same place form a group, and the copies name the groups that they read and write.
  void MergeSchedules() {
    for (uint32_t i = 0; i < emissions_.size(); ++i) {
      firstSequence_.push_back(order_.sequences().size());
      CopySequences(i);
      CopyConstraints(i);
    }
    firstSequence_.push_back(order_.sequences().size());
  }

  // Appends the sequences of an emission to `order_`. A sequence is a list of commands that run one
  // after the other.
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

  // Lets the copied commands of an emission wait for commands of its other sequences, as they did
  // in the emission's own schedule.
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

  // Lets emissions wait for others whose results they read, normally until these have ended.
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

  // Returns where backends want the groups of objects to lie. A backend can have set `memoryHints`,
  // which say that for single objects. If several objects of a group have hints, the first counts.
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

  // Tells each emission where its objects lie. All members of a group get the same hint. Returns
  // false, and changes nothing, if an emission has no object to place.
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

  // What the allocator gets. A group's position in `groups_` is the id of its object.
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
