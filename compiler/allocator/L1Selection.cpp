#include "compiler/allocator/L1Selection.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "compiler/allocator/Coloring.h"

namespace quiren::compiler {
namespace {

// The numbers of the objects that belong to a subgraph, and their values in a list.
template <typename T>
std::vector<T> Pick(const std::vector<T>& values, std::span<const uint32_t> nodes) {
  std::vector<T> picked;
  picked.reserve(nodes.size());
  for (uint32_t node : nodes) picked.push_back(values[node]);
  return picked;
}

// Finds the L1 set of objects that depend on each other. Those that go to L1 get an end.
class ComponentSearch {
 public:
  ComponentSearch(const L1Request& request, std::span<const uint32_t> nodes)
      : request_(request), graph_(request.graph.Subgraph(nodes)), ends_(nodes.size()) {
    for (uint32_t node : nodes) {
      sizes_.push_back(request.sizes[node]);
      preferred_.push_back(request.preferred[node]);
      proposal_.push_back({request.ids[node], request.sizes[node], false});
    }
  }

  // Where each object ends in L1; 0 for one that doesn't go there.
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
  double GetCost(std::span<const ProposedObject> proposal, uint64_t weight) const {
    constexpr uint64_t kMaxWeight = std::numeric_limits<uint32_t>::max();
    const double cost = request_.cost(proposal, std::min(weight, kMaxWeight));
    return std::isnan(cost) ? std::numeric_limits<double>::max() : cost;
  }

  void Take(std::span<const uint32_t> nodes, std::span<const uint64_t> ends) {
    for (size_t i = 0; i < nodes.size(); ++i) ends_[nodes[i]] = ends[i];
  }

  // Takes the objects in the order of their own costs, as many as fit together.
  void SearchFast() {
    std::vector<double> costs;
    for (ProposedObject object : proposal_) {
      object.inL1 = true;
      costs.push_back(GetCost({&object, 1}, 1));
    }
    std::vector<uint32_t> order(graph_.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(),
                     [&](uint32_t a, uint32_t b) { return costs[a] < costs[b]; });

    size_t fitting = 0;
    size_t tooMany = order.size() + 1;
    for (size_t count = order.size(); fitting + 1 < tooMany; count = (fitting + tooMany) / 2) {
      std::vector<uint32_t> nodes(order.begin(), order.begin() + count);
      std::sort(nodes.begin(), nodes.end());
      const Coloring coloring =
          ColorBuffers(graph_.Subgraph(nodes), Pick(sizes_, nodes), request_.base);
      if (coloring.peak > request_.limit) {
        tooMany = count;
        continue;
      }
      fitting = count;
      std::fill(ends_.begin(), ends_.end(), 0);
      Take(nodes, coloring.ends);
    }
  }

  // Starts with all objects and takes out one after the other, that whose loss costs least, until
  // the rest fits.
  void SearchExhaustively() {
    std::vector<uint32_t> nodes(graph_.size());
    std::iota(nodes.begin(), nodes.end(), 0);
    for (ProposedObject& object : proposal_) object.inL1 = true;
    while (true) {
      const AdjacencyGraph graph = graph_.Subgraph(nodes);
      const std::vector<uint64_t> sizes = Pick(sizes_, nodes);
      Coloring coloring = ColorBuffers(graph, sizes, request_.base);
      // A new layout may be lower, but in a large network it isn't worth its time for every object.
      for (size_t left = 1 + nodes.size() / 100; left > 0 && coloring.peak > request_.limit;
           --left) {
        const uint32_t evicted = ChooseEviction(nodes, graph, sizes, coloring);
        proposal_[nodes[evicted]].inL1 = false;
        coloring.ends = SinkWithout(evicted, graph, sizes, request_.base, coloring);
        coloring.peak = std::ranges::max(coloring.ends);
      }
      if (coloring.peak <= request_.limit) return Take(nodes, coloring.ends);
      std::erase_if(nodes, [&](uint32_t node) { return !proposal_[node].inL1; });
    }
  }

  // Tries each of the objects that hold up the highest one, and that one itself.
  uint32_t ChooseEviction(std::span<const uint32_t> nodes, const AdjacencyGraph& graph,
                          std::span<const uint64_t> sizes, const Coloring& coloring) {
    // Of two neighbours in the way at most one is preferred, so that there is always one to take.
    std::vector<uint32_t> evictions = FindPeakAndSupport(graph, coloring);
    std::erase_if(evictions, [&](uint32_t n) { return preferred_[nodes[n]]; });
    std::stable_sort(evictions.begin(), evictions.end(),
                     [&](uint32_t a, uint32_t b) { return sizes[a] > sizes[b]; });
    evictions.resize(CountTriedEvictions(evictions.size(), request_.coverage));

    std::vector<uint64_t> peaks;
    for (uint32_t node : evictions) {
      peaks.push_back(std::ranges::max(SinkWithout(node, graph, sizes, request_.base, coloring)));
    }
    const bool anyFits = std::ranges::min(peaks) <= request_.limit;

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

  // Puts what is left above its highest neighbour where there is room.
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
  std::vector<uint64_t> ends_;
};

}  // namespace

size_t CountTriedEvictions(size_t count, float coverage) {
  constexpr size_t kShortList = 100;
  if (count < kShortList) return count;
  const float share = std::clamp(coverage, 0.0f, 1.0f) * static_cast<float>(count);
  return std::max<size_t>(1, static_cast<size_t>(share));
}

std::vector<std::optional<uint64_t>> SelectL1(L1Request request) {
  std::vector<std::optional<uint64_t>> starts(request.sizes.size());
  const uint64_t room = request.limit > request.base ? request.limit - request.base : 0;
  std::vector<uint32_t> fitting;
  for (uint32_t node = 0; node < request.graph.size(); ++node) {
    if (!request.excluded[node] && request.sizes[node] != 0 && request.sizes[node] <= room) {
      fitting.push_back(node);
    }
  }

  const AdjacencyGraph graph = request.graph.Subgraph(fitting);
  for (uint32_t arc = 0; arc < graph.ArcCount(); ++arc) {
    if (!request.preferred[fitting[graph.Head(arc)]] ||
        !request.preferred[fitting[graph.Tail(arc)]]) {
      continue;
    }
    request.preferred.assign(request.preferred.size(), false);  // they can't all have their way
    break;
  }
  for (std::vector<uint32_t>& component : graph.ConnectedComponents()) {
    for (uint32_t& node : component) node = fitting[node];
    const std::vector<uint64_t> ends = ComponentSearch(request, component).Run();
    for (size_t i = 0; i < component.size(); ++i) {
      if (ends[i] != 0) starts[component[i]] = ends[i] - request.sizes[component[i]];
    }
  }
  return starts;
}

}  // namespace quiren::compiler
