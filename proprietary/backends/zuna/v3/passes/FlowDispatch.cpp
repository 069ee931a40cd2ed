#include "proprietary/backends/zuna/v3/passes/FlowDispatch.h"

#include <algorithm>
#include <numeric>
#include <random>

namespace quiren::zuna::V3_0 {
namespace {

constexpr uint32_t kDuration = 4;   // of every flow
constexpr uint32_t kTransfer = 10;  // from one core to another
constexpr double kBestFitness = 10000;
constexpr double kMutationRate = 0.05;
constexpr uint32_t kMostCandidates = 10000, kMostGenerations = 1000;
constexpr int kPartners = 3, kChildren = 2;  // of each pair

struct DispatchCandidate {
  std::vector<uint32_t> order;
  FlowCores cores;
  double fitness = 0;
};
using Population = std::vector<DispatchCandidate>;

bool IsLess(const DispatchCandidate& a, const DispatchCandidate& b) {
  return a.fitness < b.fitness;
}

class GeneticSearch {
 public:
  GeneticSearch(const Precedence& flows, const std::vector<uint32_t>& freeFlows, uint32_t numCores)
      : flows_(flows), freeFlows_(freeFlows), numCores_(numCores) {}

  FlowCores Run(const FlowCores& cores, const DispatchSearch& search) {
    const uint32_t count = std::clamp(search.population, 1u, kMostCandidates);
    const uint32_t survivors = std::clamp(search.population / 2, 1u, count);
    Population population(count);
    for (DispatchCandidate& candidate : population) {
      candidate.cores = cores;
      candidate.order = flows_.Sort([this](size_t numReady) { return Draw(numReady); });
    }
    DispatchCandidate best = Score(population);
    const uint32_t generations = std::min(search.generations, kMostGenerations);
    for (uint32_t i = 0; i < generations && best.fitness < kBestFitness; ++i) {
      population = SelectSurvivors(std::move(population), survivors);
      AddChildren(population);
      for (DispatchCandidate& candidate : population) {
        if (Draw(1 << 20) < kMutationRate * (1 << 20)) MutateCandidate(candidate);
      }
      DispatchCandidate next = Score(population);
      if (IsLess(best, next)) best = std::move(next);
    }
    return best.cores;
  }

 private:
  // A number below the limit. What the standard library draws depends on who wrote it.
  uint64_t Draw(uint64_t limit) {
    const uint64_t rest = (UINT64_MAX % limit + 1) % limit;
    uint64_t value;
    do {
      value = random_();
    } while (value > UINT64_MAX - rest);
    return value % limit;
  }

  // Returns a copy of the best one.
  DispatchCandidate Score(Population& population) {
    for (DispatchCandidate& candidate : population) {
      candidate.fitness = ScoreCandidate(flows_, candidate.order, candidate.cores, numCores_);
    }
    return *std::max_element(population.begin(), population.end(), IsLess);
  }

  // The fitter the likelier, and the best one always.
  Population SelectSurvivors(Population population, size_t count) {
    std::vector<uint64_t> weights;
    uint64_t sum = 0;
    for (const DispatchCandidate& candidate : population) {
      weights.push_back(static_cast<uint64_t>(candidate.fitness * (1 << 20)) + 1);
      sum += weights.back();
    }
    const size_t best =
        std::max_element(population.begin(), population.end(), IsLess) - population.begin();
    Population survivors;
    for (size_t chosen = best;;) {
      survivors.push_back(std::move(population[chosen]));
      sum -= std::exchange(weights[chosen], 0);
      if (survivors.size() == count) return survivors;
      uint64_t rest = Draw(sum);
      for (chosen = 0; rest >= weights[chosen]; ++chosen) rest -= weights[chosen];
    }
  }

  // The fitter half has them, each with partners from all.
  void AddChildren(Population& population) {
    std::sort(population.begin(), population.end(), IsLess);
    const size_t count = population.size();
    for (size_t i = count - 1; i > count / 2; --i) {
      for (int j = 0; j < kPartners; ++j) {
        const size_t partner = Draw(count);
        for (int k = 0; k < kChildren; ++k) {
          population.push_back(Cross(population[i], population[partner]));
        }
      }
    }
  }

  // Begins in the order of the fitter one, and goes on in that of the other one.
  DispatchCandidate Cross(const DispatchCandidate& a, const DispatchCandidate& b) {
    DispatchCandidate child = IsLess(a, b) ? b : a;
    const auto cut = child.order.begin() + Draw(child.order.size());
    std::vector<bool> isPlaced(child.order.size());
    std::for_each(child.order.begin(), cut, [&](uint32_t flow) { isPlaced[flow] = true; });
    const std::vector<uint32_t>& other = IsLess(a, b) ? a.order : b.order;
    std::copy_if(other.begin(), other.end(), cut, [&](uint32_t flow) { return !isPlaced[flow]; });
    return child;
  }

  // Each free flow moves to the core of one of its neighbours.
  void MutateCandidate(DispatchCandidate& candidate) {
    const FlowCores before = candidate.cores;
    for (uint32_t flow : freeFlows_) {
      std::vector<bool> isNear(numCores_);
      for (const auto* neighbours : {&flows_.GetPredecessors(flow), &flows_.GetSuccessors(flow)}) {
        for (uint32_t neighbour : *neighbours) isNear[before[neighbour]] = true;
      }
      size_t count = std::count(isNear.begin(), isNear.end(), true);
      if (count == 0) {
        isNear.flip();
        count = numCores_;
      }
      size_t rest = Draw(count);
      for (uint8_t core = 0;; ++core) {
        if (!isNear[core] || rest-- != 0) continue;
        candidate.cores[flow] = core;
        break;
      }
    }
  }

  const Precedence& flows_;
  const std::vector<uint32_t>& freeFlows_;
  const uint32_t numCores_;
  std::mt19937_64 random_{20210426};
};

}  // namespace

double ScoreCandidate(const Precedence& flows, const std::vector<uint32_t>& order,
                      const FlowCores& cores, uint32_t numCores) {
  std::vector<uint32_t> ends(numCores), finished(order.size());
  uint32_t idle = 0;
  for (uint32_t flow : order) {
    uint32_t& end = ends[cores[flow]];
    uint32_t start = end;
    for (uint32_t before : flows.GetPredecessors(flow)) {
      start = std::max(start, finished[before] + (cores[before] == cores[flow] ? 0 : kTransfer));
    }
    idle += start - end;
    end = finished[flow] = start + kDuration;
  }
  const uint32_t total = *std::max_element(ends.begin(), ends.end());
  for (uint32_t end : ends) idle += total - end;
  return 1000.0 / (total + idle);
}

FlowCores ImproveDispatch(const Precedence& flows, FlowCores cores,
                          const std::vector<uint32_t>& freeFlows, uint32_t numCores,
                          const DispatchSearch& search) {
  if (search.generations == 0 || flows.size() == 0) return cores;
  return GeneticSearch(flows, freeFlows, numCores).Run(cores, search);
}

}  // namespace quiren::zuna::V3_0
