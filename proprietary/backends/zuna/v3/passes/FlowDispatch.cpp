#include "proprietary/backends/zuna/v3/passes/FlowDispatch.h"

#include <algorithm>
#include <numeric>
#include <random>

namespace quiren::zuna::V3_0 {
namespace {

// The time that the search assumes for each flow, and for a result that goes from one core to
// another. Which candidate is the fittest depends only on the ratio of these times. But even if
// both are doubled, the search can end with another result: the range of the random numbers in
// SelectSurvivors depends on the candidates' fitness, which changes then.
constexpr uint32_t kFlowTime = 4;
constexpr uint32_t kTransferTime = 10;

constexpr double kSufficientFitness = 10000;  // would end the search, but is never reached
constexpr double kMutationRate = 0.05;
constexpr uint32_t kMaxCandidates = 10000, kMaxGenerations = 1000;
constexpr int kPartnersPerCandidate = 3, kChildrenPerPair = 2;

// Fitness and probabilities are multiplied with this where the search needs integers.
constexpr uint64_t kFixedPointOne = 1 << 20;

// A possible solution of the search.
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

  // Searches for a core for each flow, so that all flows together finish early. Begins with
  // `cores`. In each generation, some candidates survive and get children, and a few are changed.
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
    // Exclude the largest values, so that the number of possible values is a multiple of `limit`.
    // Otherwise, small results would be more likely. `numExcluded` is 2^64 % limit.
    const uint64_t numExcluded = (UINT64_MAX % limit + 1) % limit;
    uint64_t value;
    do {
      value = random_();
    } while (value > UINT64_MAX - numExcluded);
    return value % limit;
  }

  // Returns a random index. The probability of each index is proportional to its weight. `sum` is
  // the sum of all weights.
  size_t DrawByWeight(const std::vector<uint64_t>& weights, uint64_t sum) {
    uint64_t rest = Draw(sum);
    size_t index = 0;
    for (; rest >= weights[index]; ++index) rest -= weights[index];
    return index;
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
    // Each weight is at least 1, so that every candidate has a chance.
    std::vector<uint64_t> weights;
    uint64_t sum = 0;
    for (const DispatchCandidate& candidate : population) {
      weights.push_back(static_cast<uint64_t>(candidate.fitness * kFixedPointOne) + 1);
      sum += weights.back();
    }
    const size_t fittest =
        std::max_element(population.begin(), population.end(), IsLessFit) - population.begin();

    Population survivors;
    const auto take = [&](size_t chosen) {
      survivors.push_back(std::move(population[chosen]));
      // With the weight 0, this candidate can't be chosen again.
      sum -= weights[chosen];
      weights[chosen] = 0;
    };
    take(fittest);
    while (survivors.size() < count) take(DrawByWeight(weights, sum));
    return survivors;
  }

  // Adds children of the fittest candidates. Slightly fewer than half of all candidates count as
  // the fittest. For each of these, partners are drawn from all candidates.
  void AddChildren(Population& population) {
    std::sort(population.begin(), population.end(), IsLessFit);
    const size_t count = population.size();

    // The fittest candidates are now the last ones.
    for (size_t i = count - 1; i > count / 2; --i) {
      for (int j = 0; j < kPartnersPerCandidate; ++j) {
        const size_t partner = Draw(count);
        for (int k = 0; k < kChildrenPerPair; ++k) {
          population.push_back(Cross(population[i], population[partner]));
        }
      }
    }
  }

  // Returns a child of two candidates. The child takes the cores from the fitter parent, and also
  // the order of its first flows, up to a random position. The remaining flows have the order of
  // the less fit parent.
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
      std::vector<bool> hasNeighbour(numCores_);  // by core
      for (const auto* neighbours : {&flows_.GetPredecessors(flow), &flows_.GetSuccessors(flow)}) {
        for (uint32_t neighbour : *neighbours) hasNeighbour[before[neighbour]] = true;
      }
      const bool isAlone =
          std::find(hasNeighbour.begin(), hasNeighbour.end(), true) == hasNeighbour.end();

      // Take one of the possible cores by chance.
      std::vector<uint8_t> possibleCores;
      for (uint32_t core = 0; core < numCores_; ++core) {
        if (isAlone || hasNeighbour[core]) possibleCores.push_back(core);
      }
      candidate.cores[flow] = possibleCores[Draw(possibleCores.size())];
    }
  }

  const Precedence& flows_;
  const std::vector<uint32_t>& freeFlows_;
  const uint32_t numCores_;
  std::mt19937_64 random_{20210426};  // any seed does, but results depend on it
};

// Returns when the core of `flow` has all inputs of the flow. These are the results of the flows
// that must run before it. `flowEnds` tells when they are done.
uint32_t GetTimeOfInputs(uint32_t flow, const Precedence& precedence, const FlowCores& cores,
                         const std::vector<uint32_t>& flowEnds) {
  uint32_t time = 0;
  for (uint32_t source : precedence.GetPredecessors(flow)) {
    const uint32_t transferTime = cores[source] == cores[flow] ? 0 : kTransferTime;
    time = std::max(time, flowEnds[source] + transferTime);
  }
  return time;
}

// Returns when each core is done with its flows. A core runs its flows one after the other, in this
// order, and begins each of them when its inputs are there.
std::vector<uint32_t> SimulateCores(const Precedence& precedence,
                                    const std::vector<uint32_t>& order, const FlowCores& cores,
                                    uint32_t numCores) {
  std::vector<uint32_t> flowEnds(order.size());
  std::vector<uint32_t> coreEnds(numCores);  // when each core is done with its flows so far
  for (uint32_t flow : order) {
    uint32_t& coreEnd = coreEnds[cores[flow]];
    const uint32_t start = std::max(coreEnd, GetTimeOfInputs(flow, precedence, cores, flowEnds));
    flowEnds[flow] = start + kFlowTime;  // an estimate, the same for all flows
    coreEnd = flowEnds[flow];
  }
  return coreEnds;
}

}  // namespace

// Estimates how well the flows, which are the parts of a network, are distributed over the cores.
// The less time they take, and the less time cores are idle, the higher is the score.
double ScoreCandidate(const Precedence& precedence, const std::vector<uint32_t>& order,
                      const FlowCores& cores, uint32_t numCores) {
  const std::vector<uint32_t> coreEnds = SimulateCores(precedence, order, cores, numCores);
  const uint32_t totalTime = *std::max_element(coreEnds.begin(), coreEnds.end());
  const uint32_t busyTime = static_cast<uint32_t>(order.size()) * kFlowTime;  // of all cores
  const uint32_t idleTime = totalTime * numCores - busyTime;
  return 1000.0 / (totalTime + idleTime);
}

FlowCores ImproveDispatch(const Precedence& flows, FlowCores cores,
                          const std::vector<uint32_t>& freeFlows, uint32_t numCores,
                          const DispatchSearch& search) {
  if (search.generations == 0 || flows.size() == 0) return cores;
  return GeneticSearch(flows, freeFlows, numCores).Run(cores, search);
}

}  // namespace quiren::zuna::V3_0
