#include "proprietary/backends/zuna/v3/passes/FlowDispatch.h"

#include <algorithm>
#include <numeric>
#include <random>

namespace quiren::zuna::V3_0 {
namespace {

// The time that the search assumes for each flow, and for results that go from one core to another.
// Only their ratio decides which candidate is the fittest. But other numbers of the same ratio let
// the search draw other survivors, so that it may find another result.
constexpr uint32_t kFlowTime = 4;
constexpr uint32_t kTransferTime = 10;

constexpr double kSufficientFitness = 10000;  // ends the search
constexpr double kMutationRate = 0.05;
constexpr uint32_t kMaxCandidates = 10000, kMaxGenerations = 1000;
constexpr int kPartnersPerCandidate = 3, kChildrenPerPair = 2;

// Fitness and probabilities are multiplied with this where the search needs integers.
constexpr uint64_t kFixedPointOne = 1 << 20;

struct DispatchCandidate {
  std::vector<uint32_t> order;  // in which the flows run
  FlowCores cores;
  double fitness = 0;  // as ScoreCandidate returns it
};
using Population = std::vector<DispatchCandidate>;

bool IsLessFit(const DispatchCandidate& a, const DispatchCandidate& b) {
  return a.fitness < b.fitness;
}

class GeneticSearch {
 public:
  GeneticSearch(const Precedence& flows, const std::vector<uint32_t>& freeFlows, uint32_t numCores)
      : flows_(flows), freeFlows_(freeFlows), numCores_(numCores) {}

  FlowCores Run(const FlowCores& cores, const DispatchSearch& search) {
    const uint32_t count = std::clamp(search.population, 1u, kMaxCandidates);
    const uint32_t numSurvivors = std::clamp(search.population / 2, 1u, count);

    // The first candidates have the same cores, but run the flows in different orders.
    Population population(count);
    for (DispatchCandidate& candidate : population) {
      candidate.cores = cores;
      candidate.order = flows_.Sort([this](size_t numReady) { return Draw(numReady); });
    }

    DispatchCandidate best = Score(population);
    const uint32_t generations = std::min(search.generations, kMaxGenerations);
    for (uint32_t i = 0; i < generations && best.fitness < kSufficientFitness; ++i) {
      population = SelectSurvivors(std::move(population), numSurvivors);
      AddChildren(population);
      for (DispatchCandidate& candidate : population) {
        if (Draw(kFixedPointOne) < kMutationRate * kFixedPointOne) MutateCandidate(candidate);
      }
      DispatchCandidate fittest = Score(population);
      if (IsLessFit(best, fittest)) best = std::move(fittest);
    }
    return best.cores;
  }

 private:
  // Returns a random number below the limit. All numbers are equally likely. The distributions of
  // the standard library aren't used, since each implementation of it draws other numbers.
  uint64_t Draw(uint64_t limit) {
    // Of the 2^64 values, the last 2^64 % limit would make small numbers more likely.
    const uint64_t numExcluded = (UINT64_MAX % limit + 1) % limit;
    uint64_t value;
    do {
      value = random_();
    } while (value > UINT64_MAX - numExcluded);
    return value % limit;
  }

  // Computes the fitness of all candidates, and returns a copy of the fittest one.
  DispatchCandidate Score(Population& population) {
    for (DispatchCandidate& candidate : population) {
      candidate.fitness = ScoreCandidate(flows_, candidate.order, candidate.cores, numCores_);
    }
    return *std::max_element(population.begin(), population.end(), IsLessFit);
  }

  // Returns `count` of the candidates: the fittest one, and others by chance. The probability of
  // each is proportional to its fitness.
  Population SelectSurvivors(Population population, size_t count) {
    std::vector<uint64_t> weights;
    uint64_t sum = 0;
    for (const DispatchCandidate& candidate : population) {
      weights.push_back(static_cast<uint64_t>(candidate.fitness * kFixedPointOne) + 1);
      sum += weights.back();
    }
    const size_t fittest =
        std::max_element(population.begin(), population.end(), IsLessFit) - population.begin();

    Population survivors;
    for (size_t chosen = fittest;;) {
      survivors.push_back(std::move(population[chosen]));
      sum -= std::exchange(weights[chosen], 0);
      if (survivors.size() == count) return survivors;
      uint64_t rest = Draw(sum);
      for (chosen = 0; rest >= weights[chosen]; ++chosen) rest -= weights[chosen];
    }
  }

  // Adds children of the fitter half of the candidates. Their partners can be any candidates.
  void AddChildren(Population& population) {
    std::sort(population.begin(), population.end(), IsLessFit);
    const size_t count = population.size();
    for (size_t i = count - 1; i > count / 2; --i) {
      for (int j = 0; j < kPartnersPerCandidate; ++j) {
        const size_t partner = Draw(count);
        for (int k = 0; k < kChildrenPerPair; ++k) {
          population.push_back(Cross(population[i], population[partner]));
        }
      }
    }
  }

  // Returns a child with the cores of the fitter parent. Up to a random position, its flows are
  // also in the order of that parent. The others follow in the order of the other parent.
  DispatchCandidate Cross(const DispatchCandidate& a, const DispatchCandidate& b) {
    DispatchCandidate child = IsLessFit(a, b) ? b : a;
    const auto cut = child.order.begin() + Draw(child.order.size());
    std::vector<bool> isPlaced(child.order.size());
    std::for_each(child.order.begin(), cut, [&](uint32_t flow) { isPlaced[flow] = true; });
    const std::vector<uint32_t>& otherOrder = IsLessFit(a, b) ? a.order : b.order;
    std::copy_if(otherOrder.begin(), otherOrder.end(), cut,
                 [&](uint32_t flow) { return !isPlaced[flow]; });
    return child;
  }

  // Moves each free flow to the core of one of its neighbours, the flows that it reads from and
  // those that read its results. A flow without neighbours can go to any core.
  void MutateCandidate(DispatchCandidate& candidate) {
    const FlowCores before = candidate.cores;
    for (uint32_t flow : freeFlows_) {
      std::vector<bool> isPossible(numCores_);
      for (const auto* neighbours : {&flows_.GetPredecessors(flow), &flows_.GetSuccessors(flow)}) {
        for (uint32_t neighbour : *neighbours) isPossible[before[neighbour]] = true;
      }
      size_t count = std::count(isPossible.begin(), isPossible.end(), true);
      if (count == 0) {
        isPossible.flip();
        count = numCores_;
      }

      // Take one of the possible cores by chance.
      size_t numSkipped = Draw(count);
      for (uint8_t core = 0;; ++core) {
        if (!isPossible[core] || numSkipped-- != 0) continue;
        candidate.cores[flow] = core;
        break;
      }
    }
  }

  const Precedence& flows_;
  const std::vector<uint32_t>& freeFlows_;
  const uint32_t numCores_;
  std::mt19937_64 random_{20210426};  // any seed does, but results depend on it
};

}  // namespace

double ScoreCandidate(const Precedence& flows, const std::vector<uint32_t>& order,
                      const FlowCores& cores, uint32_t numCores) {
  // When each core is done with the flows that it has run so far, and when each flow is done.
  std::vector<uint32_t> coreEnds(numCores), flowEnds(order.size());
  uint32_t idleTime = 0;  // of all cores
  for (uint32_t flow : order) {
    uint32_t& coreEnd = coreEnds[cores[flow]];
    uint32_t start = coreEnd;
    for (uint32_t before : flows.GetPredecessors(flow)) {
      const uint32_t transferTime = cores[before] == cores[flow] ? 0 : kTransferTime;
      start = std::max(start, flowEnds[before] + transferTime);
    }
    idleTime += start - coreEnd;
    coreEnd = flowEnds[flow] = start + kFlowTime;
  }
  const uint32_t totalTime = *std::max_element(coreEnds.begin(), coreEnds.end());
  for (uint32_t coreEnd : coreEnds) idleTime += totalTime - coreEnd;
  return 1000.0 / (totalTime + idleTime);
}

FlowCores ImproveDispatch(const Precedence& flows, FlowCores cores,
                          const std::vector<uint32_t>& freeFlows, uint32_t numCores,
                          const DispatchSearch& search) {
  if (search.generations == 0 || flows.size() == 0) return cores;
  return GeneticSearch(flows, freeFlows, numCores).Run(cores, search);
}

}  // namespace quiren::zuna::V3_0
