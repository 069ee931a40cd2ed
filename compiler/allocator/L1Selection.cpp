#include "compiler/allocator/L1Selection.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "compiler/allocator/Coloring.h"

namespace quiren::compiler {
namespace {

// Returns the values that belong to some nodes, in the order of `nodes`.
template <typename T>
std::vector<T> Pick(const std::vector<T>& values, std::span<const uint32_t> nodes) {
  std::vector<T> picked;
  picked.reserve(nodes.size());
  for (uint32_t node : nodes) picked.push_back(values[node]);
  return picked;
}

// Chooses which objects of one component lie in L1. Objects of different components are never in
// use at the same time, so each component is searched by itself. `nodes` are the objects of the
// component, as nodes of `request.graph`. This class numbers them from 0.
class ComponentSearch {
 public:
  ComponentSearch(const L1Request& request, std::span<const uint32_t> nodes, uint64_t& workLeft)
      : request_(request),
        graph_(request.graph.Subgraph(nodes)),
        ends_(nodes.size()),
        workLeft_(workLeft) {
    for (uint32_t node : nodes) {
      sizes_.push_back(request.sizes[node]);
      preferred_.push_back(request.preferred[node]);
      proposal_.push_back({request.ids[node], request.sizes[node], /*inL1=*/false});
    }
  }

  // Returns for each object the offset where it starts in L1, or std::nullopt if it doesn't go
  // there.
  std::vector<std::optional<uint64_t>> FindStarts() {
    if (request_.exhaustive) {
      SearchExhaustively();
    } else {
      SearchFast();
    }
    FillGaps();

    std::vector<std::optional<uint64_t>> starts(ends_.size());
    for (size_t node = 0; node < ends_.size(); ++node) {
      const bool isInL1 = ends_[node] != 0;
      if (isInL1) starts[node] = ends_[node] - sizes_[node];
    }
    return starts;
  }

 private:
  // Returns what it costs to divide the objects between L1 and ordinary memory as `proposal` says:
  // see CostFunction. A cost that isn't a number counts as the highest one.
  double GetCost(std::span<const ProposedObject> proposal, uint64_t weight) const {
    constexpr uint64_t kMaxWeight = std::numeric_limits<uint32_t>::max();
    const double cost = request_.cost(proposal, std::min(weight, kMaxWeight));
    return std::isnan(cost) ? std::numeric_limits<double>::max() : cost;
  }

  // Returns what the present proposal costs if one more object leaves L1.
  double GetCostWithout(uint32_t object, uint64_t weight) {
    proposal_[object].inL1 = false;
    const double cost = GetCost(proposal_, weight);
    proposal_[object].inL1 = true;
    return cost;
  }

  // Makes a layout the result of the search: the object nodes[i] ends at the offset ends[i].
  void SetEnds(std::span<const uint32_t> nodes, std::span<const uint64_t> ends) {
    for (size_t i = 0; i < nodes.size(); ++i) ends_[nodes[i]] = ends[i];
  }

  // Asks `request_.cost` for the cost of each object as if it were the only one, and in L1. Then
  // puts the cheapest objects into L1, as many as fit together.
  void SearchFast() {
    std::vector<double> costs;
    for (ProposedObject object : proposal_) {
      object.inL1 = true;
      costs.push_back(GetCost({&object, 1}, /*weight=*/1));
    }
    std::vector<uint32_t> cheapestFirst(graph_.size());
    std::iota(cheapestFirst.begin(), cheapestFirst.end(), 0);
    std::stable_sort(cheapestFirst.begin(), cheapestFirst.end(),
                     [&](uint32_t a, uint32_t b) { return costs[a] < costs[b]; });

    // Try to put all objects into L1. If they don't fit, a binary search finds out how many of the
    // cheapest objects do.
    if (PlaceOnly(cheapestFirst)) return;
    size_t fitting = 0;
    size_t tooMany = cheapestFirst.size();
    while (fitting + 1 < tooMany) {
      const size_t count = (fitting + tooMany) / 2;
      if (PlaceOnly({cheapestFirst.begin(), cheapestFirst.begin() + count})) {
        fitting = count;
      } else {
        tooMany = count;
      }
    }
  }

  // Lays out the objects `nodes` in L1, without any other object. If they fit, stores this layout
  // in `ends_` and returns true. Otherwise returns false, and leaves `ends_` unchanged.
  bool PlaceOnly(std::vector<uint32_t> nodes) {
    std::sort(nodes.begin(), nodes.end());
    const Coloring coloring =
        ColorBuffers(graph_.Subgraph(nodes), Pick(sizes_, nodes), request_.base);
    if (coloring.peak > request_.limit) return false;
    std::fill(ends_.begin(), ends_.end(), 0);
    SetEnds(nodes, coloring.ends);
    return true;
  }

  // Begins with all objects in L1, and takes out one after the other until the rest fits: each time
  // the object whose loss costs least.
  void SearchExhaustively() {
    std::vector<uint32_t> nodes(graph_.size());
    std::iota(nodes.begin(), nodes.end(), 0);
    for (ProposedObject& object : proposal_) object.inL1 = true;

    while (true) {
      const AdjacencyGraph graph = graph_.Subgraph(nodes);
      const std::vector<uint64_t> sizes = Pick(sizes_, nodes);
      Coloring coloring = ColorBuffers(graph, sizes, request_.base);
      // When an object is taken out, objects above it can sink into the gap. ColorBuffers might
      // find a lower layout, but takes more time. So ColorBuffers is only called again after
      // `evictionsLeft` objects have been taken out, e.g. after 4 of 300.
      size_t evictionsLeft = 1 + nodes.size() / 100;
      for (; evictionsLeft > 0 && coloring.peak > request_.limit; --evictionsLeft) {
        const uint32_t evicted = ChooseEviction(nodes, graph, sizes, coloring);
        proposal_[nodes[evicted]].inL1 = false;
        coloring.ends = SinkWithout(evicted, graph, sizes, request_.base, coloring);
        coloring.peak = std::ranges::max(coloring.ends);
      }
      if (coloring.peak <= request_.limit) return SetEnds(nodes, coloring.ends);
      std::erase_if(nodes, [&](uint32_t node) { return !proposal_[node].inL1; });
    }
  }

  // Chooses the next object to take out of L1, and returns its node in `graph`. Node i of `graph`
  // is the object `proposal_[nodes[i]]`. FindEvictions returns the objects to choose from. Prefers
  // an object whose removal is enough to make the rest fit into L1. If there are several such
  // objects, or none, chooses the one whose removal costs least.
  uint32_t ChooseEviction(std::span<const uint32_t> nodes, const AdjacencyGraph& graph,
                          std::span<const uint64_t> sizes, const Coloring& coloring) {
    std::vector<uint32_t> evictions = FindEvictions(nodes, graph, sizes, coloring);
    // To try an object, SinkWithout can visit all nodes and edges of `graph`. So only try as many
    // of the largest objects as `workLeft_` allows, but at least one.
    const uint64_t workForEach = uint64_t{graph.size()} + graph.ArcCount();
    evictions.resize(std::clamp<uint64_t>(workLeft_ / workForEach, 1, evictions.size()));
    workLeft_ -= std::min(workLeft_, evictions.size() * workForEach);

    std::vector<uint64_t> peaks;  // how high the layout is without each of them
    for (uint32_t node : evictions) {
      peaks.push_back(std::ranges::max(SinkWithout(node, graph, sizes, request_.base, coloring)));
    }
    const bool anyFits = std::ranges::min(peaks) <= request_.limit;

    // Choose the object whose removal costs least. If `anyFits` is true, skip each object whose
    // removal isn't enough to make the rest fit into L1. If `anyFits` is false, multiply each cost
    // by the number of bytes that the rest would take in L1. This favours removals that leave a
    // small layout.
    std::optional<uint32_t> best;
    double bestCost = 0;
    for (size_t i = 0; i < evictions.size(); ++i) {
      if (anyFits && peaks[i] > request_.limit) continue;
      const uint64_t weight = anyFits ? 1 : peaks[i] - request_.base;
      const double cost = GetCostWithout(nodes[evictions[i]], weight);
      if (!best || cost < bestCost) {
        bestCost = cost;
        best = evictions[i];
      }
    }
    return *best;
  }

  // Returns the objects among which ChooseEviction chooses the next one to take out of L1, as nodes
  // of `graph`. The largest objects come first. There is always at least one. The parameters are
  // those of ChooseEviction.
  std::vector<uint32_t> FindEvictions(std::span<const uint32_t> nodes, const AdjacencyGraph& graph,
                                      std::span<const uint64_t> sizes,
                                      const Coloring& coloring) const {
    // Find the object that ends at the highest offset, and the objects below it on which its place
    // can depend. The layout only takes less memory if one of these objects is taken out.
    std::vector<uint32_t> evictions = FindPeakAndSupport(graph, coloring);

    // Preferred objects stay in L1, so remove them from `evictions`. At least one object is left.
    // Each object fits into L1 alone, so the highest object only ends beyond L1 if it lies above a
    // neighbour: an object that is in use at the same time. SelectL1 has made sure that two
    // neighbours are never both preferred.
    std::erase_if(evictions, [&](uint32_t node) { return preferred_[nodes[node]]; });

    // If many objects are left, `request_.coverage` can limit the choice to the largest ones, to
    // save time.
    std::stable_sort(evictions.begin(), evictions.end(),
                     [&](uint32_t a, uint32_t b) { return sizes[a] > sizes[b]; });
    evictions.resize(CountTriedEvictions(evictions.size(), request_.coverage));
    return evictions;
  }

  // Adds objects to L1 that the search hasn't chosen. Each one is placed above all objects in L1
  // that are in use at the same time, if there is room above them.
  void FillGaps() {
    for (uint32_t node = 0; node < graph_.size(); ++node) {
      if (ends_[node] != 0) continue;
      uint64_t end = request_.base;
      for (uint32_t neighbor : graph_.Neighbors(node)) end = std::max(end, ends_[neighbor]);
      end += sizes_[node];
      if (end <= request_.limit) ends_[node] = end;
    }
  }

  const L1Request& request_;
  const AdjacencyGraph graph_;
  std::vector<uint64_t> sizes_;
  std::vector<bool> preferred_;
  std::vector<ProposedObject> proposal_;
  std::vector<uint64_t> ends_;  // the result: the offset where each object ends in L1, or 0
  uint64_t& workLeft_;          // for this component and those after it, see L1Request::maxWork
};

}  // namespace

size_t CountTriedEvictions(size_t count, float coverage) {
  constexpr size_t kMany = 100;
  if (count < kMany) return count;
  const float share = std::clamp(coverage, 0.0f, 1.0f) * static_cast<float>(count);
  return std::max<size_t>(1, static_cast<size_t>(share));
}

namespace {

// Returns whether two preferred nodes are neighbours.
bool HasPreferredNeighbors(const AdjacencyGraph& graph, const std::vector<bool>& preferred) {
  for (uint32_t arc = 0; arc < graph.ArcCount(); ++arc) {
    if (preferred[graph.Head(arc)] && preferred[graph.Tail(arc)]) return true;
  }
  return false;
}

// Divides some nodes of a graph into components: no edge joins nodes of different components.
std::vector<std::vector<uint32_t>> FindComponents(const AdjacencyGraph& graph,
                                                  std::span<const uint32_t> nodes) {
  std::vector<std::vector<uint32_t>> components = graph.Subgraph(nodes).ConnectedComponents();
  for (std::vector<uint32_t>& component : components) {
    // The subgraph numbers its nodes from 0. Return the numbers that they have in `graph`.
    for (uint32_t& node : component) node = nodes[node];
  }
  return components;
}

}  // namespace

// Chooses the objects that lie in L1, the fast memory on the chip. Returns where each starts there,
// or std::nullopt for those that lie in ordinary memory. Objects are the nodes of `request.graph`,
// and edges join those that are in use at the same time.
std::vector<std::optional<uint64_t>> SelectL1(L1Request request) {
  // `room` is the size of the free part of L1. Objects larger than `room` can't be candidates.
  const uint64_t room = request.limit > request.base ? request.limit - request.base : 0;
  std::vector<uint32_t> candidates;
  for (uint32_t object = 0; object < request.graph.size(); ++object) {
    const uint64_t size = request.sizes[object];
    if (!request.excluded[object] && size != 0 && size <= room) {
      candidates.push_back(object);
    } else {
      request.preferred[object] = false;  // a preference for L1 can't be met
    }
  }

  // If two preferred objects are in use at the same time, they might not fit into L1 together. So
  // ignore all preferences then.
  if (HasPreferredNeighbors(request.graph, request.preferred)) {
    request.preferred.assign(request.preferred.size(), false);
  }

  // Objects of different components are never in use at the same time, so each component can have
  // all of L1.
  std::vector<std::optional<uint64_t>> starts(request.sizes.size());
  uint64_t workLeft = request.maxWork;
  for (const std::vector<uint32_t>& component : FindComponents(request.graph, candidates)) {
    const std::vector<std::optional<uint64_t>> startsInComponent =
        ComponentSearch(request, component, workLeft).FindStarts();
    for (size_t i = 0; i < component.size(); ++i) starts[component[i]] = startsInComponent[i];
  }
  return starts;
}

}  // namespace quiren::compiler
