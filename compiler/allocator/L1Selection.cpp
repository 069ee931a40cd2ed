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

// Chooses the objects for L1 among the nodes of one component: a part of the request's graph that
// no edge joins to the rest. Here the nodes of the component are numbered from 0.
class ComponentSearch {
 public:
  ComponentSearch(const L1Request& request, std::span<const uint32_t> nodes)
      : request_(request), graph_(request.graph.Subgraph(nodes)), ends_(nodes.size()) {
    for (uint32_t node : nodes) {
      sizes_.push_back(request.sizes[node]);
      preferred_.push_back(request.preferred[node]);
      proposal_.push_back({request.ids[node], request.sizes[node], /*inL1=*/false});
    }
  }

  // Returns for each object the offset where it ends in L1, or 0 if it doesn't go there.
  std::vector<uint64_t> Run() {
    if (request_.exhaustive) {
      SearchExhaustively();
    } else {
      SearchFast();
    }
    FillGaps();
    return std::move(ends_);
  }

 private:
  // See CostFunction. A cost that isn't a number counts as the highest one.
  double GetCost(std::span<const ProposedObject> proposal, uint64_t weight) const {
    constexpr uint64_t kMaxWeight = std::numeric_limits<uint32_t>::max();
    const double cost = request_.cost(proposal, std::min(weight, kMaxWeight));
    return std::isnan(cost) ? std::numeric_limits<double>::max() : cost;
  }

  // Accepts a layout: nodes[i] ends at ends[i].
  void SetEnds(std::span<const uint32_t> nodes, std::span<const uint64_t> ends) {
    for (size_t i = 0; i < nodes.size(); ++i) ends_[nodes[i]] = ends[i];
  }

  // Sorts the objects by what each costs alone, and takes as many from the beginning as fit
  // together.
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

    // Try all of them first. If they don't fit, a binary search finds how many do.
    size_t fitting = 0;
    size_t tooMany = cheapestFirst.size() + 1;
    for (size_t count = cheapestFirst.size(); fitting + 1 < tooMany;
         count = (fitting + tooMany) / 2) {
      std::vector<uint32_t> nodes(cheapestFirst.begin(), cheapestFirst.begin() + count);
      std::sort(nodes.begin(), nodes.end());
      const Coloring coloring =
          ColorBuffers(graph_.Subgraph(nodes), Pick(sizes_, nodes), request_.base);
      if (coloring.peak > request_.limit) {
        tooMany = count;
        continue;
      }
      fitting = count;
      std::fill(ends_.begin(), ends_.end(), 0);
      SetEnds(nodes, coloring.ends);
    }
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
      // After each object that is taken out, a new layout might be lower than the old one with a
      // gap. But layouts take time: there is one for each hundredth of the objects.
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

  // Returns the node of `graph` that should leave L1: the one whose loss costs least, if possible
  // among those without which the rest fits. `graph` has those objects of the component that
  // `nodes` lists.
  uint32_t ChooseEviction(std::span<const uint32_t> nodes, const AdjacencyGraph& graph,
                          std::span<const uint64_t> sizes, const Coloring& coloring) {
    // Only the highest object, and those that hold it up, can lower the peak. Something is always
    // left when the preferred ones are gone: each object fits alone, so there are at least two
    // neighbours here, and SelectL1 has seen to it that no two neighbours are preferred.
    std::vector<uint32_t> evictions = FindPeakAndSupport(graph, coloring);
    std::erase_if(evictions, [&](uint32_t node) { return preferred_[nodes[node]]; });
    std::stable_sort(evictions.begin(), evictions.end(),
                     [&](uint32_t a, uint32_t b) { return sizes[a] > sizes[b]; });
    evictions.resize(CountTriedEvictions(evictions.size(), request_.coverage));

    std::vector<uint64_t> peaks;
    for (uint32_t node : evictions) {
      peaks.push_back(std::ranges::max(SinkWithout(node, graph, sizes, request_.base, coloring)));
    }
    const bool anyFits = std::ranges::min(peaks) <= request_.limit;

    // If taking out one object isn't enough, the weight makes lower layouts cheaper.
    std::optional<uint32_t> best;
    double bestCost = 0;
    for (size_t i = 0; i < evictions.size(); ++i) {
      if (anyFits && peaks[i] > request_.limit) continue;
      bool& inL1 = proposal_[nodes[evictions[i]]].inL1;
      inL1 = false;
      const double cost = GetCost(proposal_, anyFits ? 1 : peaks[i] - request_.base);
      inL1 = true;
      if (!best || cost < bestCost) {
        bestCost = cost;
        best = evictions[i];
      }
    }
    return *best;
  }

  // Gives objects that were left out a place above their highest neighbour, if there is room.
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
  std::vector<uint64_t> ends_;  // the result: see Run
};

}  // namespace

size_t CountTriedEvictions(size_t count, float coverage) {
  constexpr size_t kMany = 100;
  if (count < kMany) return count;
  const float share = std::clamp(coverage, 0.0f, 1.0f) * static_cast<float>(count);
  return std::max<size_t>(1, static_cast<size_t>(share));
}

std::vector<std::optional<uint64_t>> SelectL1(L1Request request) {
  std::vector<std::optional<uint64_t>> starts(request.sizes.size());

  // Only objects that fit into L1 alone are candidates.
  const uint64_t room = request.limit > request.base ? request.limit - request.base : 0;
  std::vector<uint32_t> fitting;
  for (uint32_t node = 0; node < request.graph.size(); ++node) {
    if (!request.excluded[node] && request.sizes[node] != 0 && request.sizes[node] <= room) {
      fitting.push_back(node);
    }
  }

  // If two preferred objects are in use at the same time, no object is preferred: the two may not
  // fit together, and the exhaustive search would find none to take out.
  const AdjacencyGraph graph = request.graph.Subgraph(fitting);
  for (uint32_t arc = 0; arc < graph.ArcCount(); ++arc) {
    if (!request.preferred[fitting[graph.Head(arc)]] ||
        !request.preferred[fitting[graph.Tail(arc)]]) {
      continue;
    }
    request.preferred.assign(request.preferred.size(), false);
    break;
  }

  // Objects of different components are never in use at the same time, so each component has all of
  // L1.
  for (std::vector<uint32_t>& component : graph.ConnectedComponents()) {
    for (uint32_t& node : component) node = fitting[node];  // as numbered in the request
    const std::vector<uint64_t> ends = ComponentSearch(request, component).Run();
    for (size_t i = 0; i < component.size(); ++i) {
      if (ends[i] != 0) starts[component[i]] = ends[i] - request.sizes[component[i]];
    }
  }
  return starts;
}

}  // namespace quiren::compiler
