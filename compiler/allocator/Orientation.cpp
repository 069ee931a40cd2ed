#include "compiler/allocator/Orientation.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <utility>

namespace quiren::compiler {
namespace {

// Orients the edges of a graph one after the other. What decides is forks: two edges that meet in a
// buffer while their other ends are no neighbours. In a transitive orientation both of these lie
// above the buffer, or both below it.
//
// The edges of a buffer are bits, from its lowest to its highest neighbour, so that forks are found
// 64 at a time. Neighbours mostly have close numbers.
class Orienter {
 public:
  explicit Orienter(const AdjacencyGraph& graph) : graph_(graph), rows_(graph.size()) {
    size_t wordCount = 0;
    for (uint32_t buffer = 0; buffer < graph.size(); ++buffer) {
      const std::span<const uint32_t> neighbors = graph.Neighbors(buffer);
      if (neighbors.empty()) continue;
      rows_[buffer] = {neighbors.front() / 64, neighbors.back() / 64 + 1, wordCount};
      wordCount += rows_[buffer].end - rows_[buffer].begin;
    }
    words_.resize(wordCount);
    for (uint32_t buffer = 0; buffer < graph.size(); ++buffer) {
      for (uint32_t neighbor : graph.Neighbors(buffer)) {
        WordOf(buffer, neighbor).undecided |= Bit(neighbor);
      }
    }
  }

  // Orients one edge freely, then all that it forces through forks, a class of edges, and goes on
  // with an edge that is left; the edges of finished classes are gone from the graph. False when a
  // class contradicts itself: then there is no transitive orientation.
  bool OrientTransitively() {
    for (uint32_t buffer = 0; buffer < graph_.size(); ++buffer) {
      for (uint32_t neighbor : graph_.Neighbors(buffer)) {
        if (!IsUndecided(buffer, neighbor)) continue;
        Set(buffer, neighbor, true);
        for (size_t i = 0; i < decided_.size(); ++i) {
          const Edge edge = decided_[i];
          if (!ForceForks(edge.low, edge.high, true) || !ForceForks(edge.high, edge.low, false)) {
            return false;
          }
        }
        for (const Edge& edge : decided_) {
          WordOf(edge.low, edge.high).decided &= ~Bit(edge.high);
          WordOf(edge.high, edge.low).decided &= ~Bit(edge.low);
        }
        decided_.clear();
      }
    }
    return true;
  }

  bool OrientGreedily() {
    for (uint32_t buffer = 0; buffer < graph_.size(); ++buffer) {
      for (uint32_t neighbor : graph_.Neighbors(buffer)) {
        Choose(buffer, neighbor);
        while (!decided_.empty()) {
          if (work_ > kMaxWork) return false;
          const Edge edge = decided_.back();
          decided_.pop_back();
          ChooseForks(edge.low, edge.high);
          ChooseForks(edge.high, edge.low);
        }
      }
    }
    return true;
  }

  Orientation TakeResult() const {
    Orientation above(graph_.ArcCount());
    for (uint32_t arc = 0; arc < graph_.ArcCount(); ++arc) {
      above[arc] = IsAbove(graph_.Head(arc), graph_.Tail(arc)) ? 1 : -1;
    }
    return above;
  }

 private:
  // Words to look at before an attempt is given up: large dense graphs would take for ever.
  static constexpr uint64_t kMaxWork = 100'000'000;

  struct Edge {
    uint32_t low;
    uint32_t high;
  };
  // Edges to 64 neighbours. One in neither of the first two is gone.
  struct Word {
    uint64_t undecided = 0;
    uint64_t decided = 0;
    uint64_t above = 0;  // the neighbours that lie above
  };
  struct Row {
    uint32_t begin = 0;  // neighbours from 64 * begin
    uint32_t end = 0;
    size_t offset = 0;
  };

  static uint64_t Bit(uint32_t buffer) { return uint64_t{1} << buffer % 64; }
  Word& WordOf(uint32_t buffer, uint32_t neighbor) {
    return words_[rows_[buffer].offset + neighbor / 64 - rows_[buffer].begin];
  }
  const Word& WordOf(uint32_t buffer, uint32_t neighbor) const {
    return const_cast<Orienter*>(this)->WordOf(buffer, neighbor);
  }
  bool IsUndecided(uint32_t buffer, uint32_t neighbor) const {
    return WordOf(buffer, neighbor).undecided & Bit(neighbor);
  }
  bool IsAbove(uint32_t high, uint32_t low) const { return WordOf(low, high).above & Bit(high); }

  void Set(uint32_t buffer, uint32_t neighbor, bool isAbove) {
    const Edge edge = isAbove ? Edge{buffer, neighbor} : Edge{neighbor, buffer};
    WordOf(edge.low, edge.high).above |= Bit(edge.high);
    for (const auto& [a, b] : {std::pair(buffer, neighbor), std::pair(neighbor, buffer)}) {
      WordOf(a, b).undecided &= ~Bit(b);
      WordOf(a, b).decided |= Bit(b);
    }
    decided_.push_back(edge);
  }

  // Calls visit(first, word, forks) for each word of edges of `buffer` with some that make a fork
  // with that to `neighbor`; `first` is the neighbour of the lowest bit.
  template <typename Visit>
  void VisitForks(uint32_t buffer, uint32_t neighbor, Visit visit) {
    const Row row = rows_[buffer];
    const Row other = rows_[neighbor];
    work_ += row.end - row.begin;
    for (uint32_t i = row.begin; i < row.end; ++i) {
      const Word& word = words_[row.offset + i - row.begin];
      uint64_t forks = word.undecided | word.decided;
      if (i >= other.begin && i < other.end) {
        const Word& common = words_[other.offset + i - other.begin];
        forks &= ~(common.undecided | common.decided);
      }
      if (i == neighbor / 64) forks &= ~Bit(neighbor);
      if (forks) visit(64 * i, word, forks);
    }
  }

  // The neighbour lies above (or below) the buffer, and so must all that make a fork with it.
  bool ForceForks(uint32_t buffer, uint32_t neighbor, bool isAbove) {
    bool agree = work_ <= kMaxWork;
    VisitForks(buffer, neighbor, [&](uint32_t first, const Word& word, uint64_t forks) {
      if (forks & word.decided & (isAbove ? ~word.above : word.above)) agree = false;
      for (uint64_t left = forks & word.undecided; left; left &= left - 1) {
        Set(buffer, first + std::countr_zero(left), isAbove);
      }
    });
    return agree;
  }

  void ChooseForks(uint32_t buffer, uint32_t neighbor) {
    std::vector<uint32_t> forks;
    VisitForks(buffer, neighbor, [&](uint32_t first, const Word& word, uint64_t bits) {
      for (uint64_t left = bits & word.undecided; left; left &= left - 1) {
        forks.push_back(first + std::countr_zero(left));
      }
    });
    for (uint32_t fork : forks) Choose(buffer, fork);
  }

  void Choose(uint32_t buffer, uint32_t neighbor) {
    if (!IsUndecided(buffer, neighbor)) return;
    if (LeadsUp(buffer, neighbor)) return Set(buffer, neighbor, true);
    if (LeadsUp(neighbor, buffer)) return Set(buffer, neighbor, false);
    Set(buffer, neighbor, CountForksAbove(buffer, neighbor) > CountForksAbove(neighbor, buffer));
  }

  // Those above less those below.
  int CountForksAbove(uint32_t buffer, uint32_t neighbor) {
    int count = 0;
    VisitForks(buffer, neighbor, [&](uint32_t, const Word& word, uint64_t forks) {
      count += std::popcount(forks & word.decided & word.above);
      count -= std::popcount(forks & word.decided & ~word.above);
    });
    return count;
  }

  // Whether decided edges lead up from one buffer to the other. They rarely lead far: where the
  // orientation is transitive, all buffers on the way are neighbours.
  bool LeadsUp(uint32_t low, uint32_t high) {
    reached_.assign(graph_.size() / 64 + 1, 0);
    pending_.assign(1, low);
    while (!pending_.empty()) {
      const Row row = rows_[pending_.back()];
      pending_.pop_back();
      work_ += row.end - row.begin;
      for (uint32_t i = row.begin; i < row.end; ++i) {
        uint64_t news = words_[row.offset + i - row.begin].above & ~reached_[i];
        reached_[i] |= news;
        for (; news; news &= news - 1) pending_.push_back(64 * i + std::countr_zero(news));
      }
      if (reached_[high / 64] & Bit(high)) return true;
    }
    return false;
  }

  const AdjacencyGraph& graph_;
  std::vector<Row> rows_;
  std::vector<Word> words_;
  std::vector<Edge> decided_;  // and not followed up yet
  uint64_t work_ = 0;
  std::vector<uint64_t> reached_;
  std::vector<uint32_t> pending_;
};

}  // namespace

std::optional<Orientation> OrientTransitively(const AdjacencyGraph& graph) {
  Orienter orienter(graph);
  if (!orienter.OrientTransitively()) return std::nullopt;
  return orienter.TakeResult();
}

std::optional<Orientation> OrientGreedily(const AdjacencyGraph& graph) {
  Orienter orienter(graph);
  if (!orienter.OrientGreedily()) return std::nullopt;
  return orienter.TakeResult();
}

Orientation OrientBySize(const AdjacencyGraph& graph, std::span<const uint64_t> sizes) {
  std::vector<uint32_t> order(graph.size());
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(),
                   [&](uint32_t a, uint32_t b) { return sizes[a] > sizes[b]; });

  constexpr uint64_t kNowhere = ~uint64_t{0};
  std::vector<uint64_t> starts(graph.size(), kNowhere);
  std::vector<uint32_t> placed;
  for (uint32_t buffer : order) {
    placed.clear();
    for (uint32_t neighbor : graph.Neighbors(buffer)) {
      if (starts[neighbor] != kNowhere) placed.push_back(neighbor);
    }
    std::sort(placed.begin(), placed.end(),
              [&](uint32_t a, uint32_t b) { return starts[a] < starts[b]; });
    uint64_t start = 0;
    for (uint32_t neighbor : placed) {
      if (starts[neighbor] >= start + sizes[buffer]) break;
      start = std::max(start, starts[neighbor] + sizes[neighbor]);
    }
    starts[buffer] = start;
  }

  Orientation above(graph.ArcCount());
  for (uint32_t arc = 0; arc < graph.ArcCount(); ++arc) {
    const uint32_t tail = graph.Tail(arc);
    const uint32_t head = graph.Head(arc);
    above[arc] = std::pair(starts[tail], tail) < std::pair(starts[head], head) ? 1 : -1;
  }
  return above;
}

}  // namespace quiren::compiler
