#include "compiler/allocator/Orientation.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <utility>

namespace quiren::compiler {
namespace {

// Orients the edges of a graph one after the other. An edge that has been oriented is called
// decided.
//
// The direction of an edge depends on its forks. The edges A-B and B-C make a fork if A and C
// aren't neighbours. In a transitive orientation, A and C then lie both above B, or both below it,
// so that one edge of a fork decides the direction of the other.
//
// Each object has a row of bits, one for each number from its lowest to its highest neighbour, so
// that 64 edges are tested for forks at once. Rows are short where neighbours have close numbers.
class Orienter {
 public:
  // Makes a row of bits for each object, long enough for all of its neighbours, and marks all edges
  // as undecided.
  explicit Orienter(const AdjacencyGraph& graph) : graph_(graph), rows_(graph.size()) {
    size_t wordCount = 0;
    for (uint32_t object = 0; object < graph.size(); ++object) {
      const std::span<const uint32_t> neighbors = graph.Neighbors(object);
      if (neighbors.empty()) continue;
      rows_[object] = {neighbors.front() / kWordBits, neighbors.back() / kWordBits + 1, wordCount};
      wordCount += rows_[object].end - rows_[object].begin;
    }
    words_.resize(wordCount);
    for (uint32_t object = 0; object < graph.size(); ++object) {
      for (uint32_t neighbor : graph.Neighbors(object)) {
        WordOf(object, neighbor).undecided |= Bit(neighbor);
      }
    }
  }

  // Gives an edge any direction. Then orients all edges whose direction follows from it, directly
  // or through others. Takes these edges out of the graph, and goes on with the next undecided
  // edge. Returns false if an edge would need both directions, so that there is no transitive
  // orientation, or if the search takes too long.
  bool OrientTransitively() {
    for (uint32_t object = 0; object < graph_.size(); ++object) {
      for (uint32_t neighbor : graph_.Neighbors(object)) {
        if (!IsUndecided(object, neighbor)) continue;
        Decide(object, neighbor, /*isAbove=*/true);
        if (!DecideWhatFollows()) return false;
        RemoveDecidedEdges();
      }
    }
    return true;
  }

  // Gives every edge a direction. When an edge has got one, the edges that make a fork with it come
  // next: A-B and B-C make a fork if A and C aren't neighbours. Returns false if that takes too
  // long.
  bool OrientGreedily() {
    for (uint32_t object = 0; object < graph_.size(); ++object) {
      for (uint32_t neighbor : graph_.Neighbors(object)) {
        Choose(object, neighbor);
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

  Orientation GetResult() const {
    Orientation above(graph_.ArcCount());
    for (uint32_t arc = 0; arc < graph_.ArcCount(); ++arc) {
      above[arc] = IsAbove(graph_.Head(arc), graph_.Tail(arc)) ? 1 : -1;
    }
    return above;
  }

 private:
  // The search for an orientation is given up when it has looked at more elements of `words_` than
  // this. In large dense graphs, it would take far too long.
  static constexpr uint64_t kMaxWork = 100'000'000;
  static constexpr uint32_t kWordBits = 64;

  struct Edge {
    uint32_t low;
    uint32_t high;
  };
  // The edges from one object to 64 others with consecutive numbers, a bit for each. An edge is
  // undecided at first, and decided when it has a direction. Both bits are cleared when it is taken
  // out of the graph.
  struct Word {
    uint64_t undecided = 0;
    uint64_t decided = 0;
    // The edges to neighbours that lie above the object in memory. These bits stay set when the
    // edges are taken out of the graph, since GetResult reads them.
    uint64_t above = 0;
  };
  // Where the words of one object are in `words_`. Their bits stand for its edges to the objects
  // with the numbers from 64 * begin to 64 * end - 1.
  struct Row {
    uint32_t begin = 0;
    uint32_t end = 0;
    size_t offset = 0;  // of the first word in `words_`
  };

  static uint64_t Bit(uint32_t object) { return uint64_t{1} << object % kWordBits; }
  // Returns the word with the edge from `object` to `neighbor`.
  Word& WordOf(uint32_t object, uint32_t neighbor) {
    return words_[rows_[object].offset + neighbor / kWordBits - rows_[object].begin];
  }
  const Word& WordOf(uint32_t object, uint32_t neighbor) const {
    return const_cast<Orienter*>(this)->WordOf(object, neighbor);
  }
  bool IsUndecided(uint32_t object, uint32_t neighbor) const {
    return WordOf(object, neighbor).undecided & Bit(neighbor);
  }
  bool IsAbove(uint32_t high, uint32_t low) const { return WordOf(low, high).above & Bit(high); }

  // Orients an edge: `neighbor` lies above `object`, or below it.
  void Decide(uint32_t object, uint32_t neighbor, bool isAbove) {
    const Edge edge = isAbove ? Edge{object, neighbor} : Edge{neighbor, object};
    WordOf(edge.low, edge.high).above |= Bit(edge.high);
    for (const auto& [a, b] : {std::pair(object, neighbor), std::pair(neighbor, object)}) {
      WordOf(a, b).undecided &= ~Bit(b);
      WordOf(a, b).decided |= Bit(b);
    }
    decided_.push_back(edge);
  }

  // Finds the edges of `object` that make a fork with its edge to `neighbor`: they lead to objects
  // that aren't neighbours of `neighbor`. Calls visit(first, word, forks) for each Word with such
  // edges. `forks` has a bit for each of them: bit i is the edge to the object number `first` + i.
  template <typename Visit>
  void VisitForks(uint32_t object, uint32_t neighbor, Visit visit) {
    const Row row = rows_[object];
    const Row neighborRow = rows_[neighbor];
    work_ += row.end - row.begin;
    for (uint32_t i = row.begin; i < row.end; ++i) {
      const Word& word = words_[row.offset + i - row.begin];
      // Take the edges of `object`, but leave out those that lead to neighbours of `neighbor`, and
      // the edge to `neighbor` itself.
      uint64_t forks = word.undecided | word.decided;
      if (i >= neighborRow.begin && i < neighborRow.end) {
        const Word& neighborWord = words_[neighborRow.offset + i - neighborRow.begin];
        forks &= ~(neighborWord.undecided | neighborWord.decided);
      }
      if (i == neighbor / kWordBits) forks &= ~Bit(neighbor);
      if (forks) visit(kWordBits * i, word, forks);
    }
  }

  // Orients all edges whose direction follows from the decided ones, directly or through others.
  // Returns false if an edge would need both directions, or if the search takes too long.
  bool DecideWhatFollows() {
    for (size_t i = 0; i < decided_.size(); ++i) {  // the list grows meanwhile
      const Edge edge = decided_[i];
      if (!ForceForks(edge.low, edge.high, /*isAbove=*/true) ||
          !ForceForks(edge.high, edge.low, /*isAbove=*/false)) {
        return false;
      }
    }
    return true;
  }

  // Takes the decided edges out of the graph, by clearing their bits in Word::decided. Their bits
  // in Word::undecided are clear already, and an edge without either bit is no longer in the graph.
  void RemoveDecidedEdges() {
    for (const Edge& edge : decided_) {
      WordOf(edge.low, edge.high).decided &= ~Bit(edge.high);
      WordOf(edge.high, edge.low).decided &= ~Bit(edge.low);
    }
    decided_.clear();
  }

  // `neighbor` has been put above `object`, or below it if `isAbove` is false. Puts every other
  // neighbour of `object` on the same side if its edge makes a fork with this one. Returns false if
  // one of them already lies on the other side, or if the attempt takes too long.
  bool ForceForks(uint32_t object, uint32_t neighbor, bool isAbove) {
    bool isPossible = work_ <= kMaxWork;
    VisitForks(object, neighbor, [&](uint32_t first, const Word& word, uint64_t forks) {
      if (forks & word.decided & (isAbove ? ~word.above : word.above)) isPossible = false;
      // Each round handles the lowest bit, then clears it.
      for (uint64_t left = forks & word.undecided; left; left &= left - 1) {
        Decide(object, first + std::countr_zero(left), isAbove);
      }
    });
    return isPossible;
  }

  // Orients all undecided edges of `object` that make a fork with its edge to `neighbor`.
  void ChooseForks(uint32_t object, uint32_t neighbor) {
    std::vector<uint32_t> neighbors;
    VisitForks(object, neighbor, [&](uint32_t first, const Word& word, uint64_t forks) {
      for (uint64_t left = forks & word.undecided; left; left &= left - 1) {
        neighbors.push_back(first + std::countr_zero(left));
      }
    });
    for (uint32_t other : neighbors) Choose(object, other);
  }

  // Orients an edge if it is undecided. A path that only leads upwards must never come back to
  // where it started. So if a path already leads from one end up to the other, the edge leads up in
  // the same direction. Otherwise it gets the direction that more of its forks ask for.
  void Choose(uint32_t object, uint32_t neighbor) {
    if (!IsUndecided(object, neighbor)) return;
    if (LeadsUp(object, neighbor)) return Decide(object, neighbor, /*isAbove=*/true);
    if (LeadsUp(neighbor, object)) return Decide(object, neighbor, /*isAbove=*/false);
    Decide(object, neighbor, GetForkBalance(object, neighbor) > GetForkBalance(neighbor, object));
  }

  // Returns how many more neighbours lie above `object` in memory than below it. Only counts those
  // that aren't neighbours of `neighbor`, and whose edge to `object` is decided.
  int GetForkBalance(uint32_t object, uint32_t neighbor) {
    int balance = 0;
    VisitForks(object, neighbor, [&](uint32_t, const Word& word, uint64_t forks) {
      balance += std::popcount(forks & word.decided & word.above);
      balance -= std::popcount(forks & word.decided & ~word.above);
    });
    return balance;
  }

  // Returns whether a path of decided edges leads up from `low` to `high`. The search is short
  // where the orientation is transitive, since all objects above `low` are its neighbours there.
  bool LeadsUp(uint32_t low, uint32_t high) {
    reached_.assign(graph_.size() / kWordBits + 1, 0);
    pending_.assign(1, low);
    while (!pending_.empty()) {
      const Row row = rows_[pending_.back()];
      pending_.pop_back();
      work_ += row.end - row.begin;
      for (uint32_t i = row.begin; i < row.end; ++i) {
        // `added` has the objects that lie directly above this one, and are reached for the first
        // time.
        uint64_t added = words_[row.offset + i - row.begin].above & ~reached_[i];
        reached_[i] |= added;
        for (; added; added &= added - 1) {
          pending_.push_back(kWordBits * i + std::countr_zero(added));
        }
      }
      if (reached_[high / kWordBits] & Bit(high)) return true;
    }
    return false;
  }

  const AdjacencyGraph& graph_;
  std::vector<Row> rows_;  // by object
  std::vector<Word> words_;
  std::vector<Edge> decided_;  // newly decided edges, whose forks come next
  uint64_t work_ = 0;          // how many elements of `words_` the search has looked at

  // For LeadsUp, which would otherwise allocate them in every call.
  std::vector<uint64_t> reached_;  // a bit for each object
  std::vector<uint32_t> pending_;  // reached objects whose edges haven't been followed yet
};

}  // namespace

std::optional<Orientation> OrientTransitively(const AdjacencyGraph& graph) {
  Orienter orienter(graph);
  if (!orienter.OrientTransitively()) return std::nullopt;
  return orienter.GetResult();
}

std::optional<Orientation> OrientGreedily(const AdjacencyGraph& graph) {
  Orienter orienter(graph);
  if (!orienter.OrientGreedily()) return std::nullopt;
  return orienter.GetResult();
}

namespace {

constexpr uint64_t kNowhere = ~uint64_t{0};  // the start of an object without a place

// Returns the lowest offset where an object doesn't overlap its neighbours. Neighbours without a
// place yet don't count.
uint64_t FindLowestGap(const AdjacencyGraph& graph, uint32_t object,
                       std::span<const uint64_t> sizes, std::span<const uint64_t> starts) {
  std::vector<uint32_t> placedNeighbors;
  for (uint32_t neighbor : graph.Neighbors(object)) {
    if (starts[neighbor] != kNowhere) placedNeighbors.push_back(neighbor);
  }
  std::sort(placedNeighbors.begin(), placedNeighbors.end(),
            [&](uint32_t a, uint32_t b) { return starts[a] < starts[b]; });

  // Go up from neighbour to neighbour, until the object fits below the next one.
  uint64_t start = 0;
  for (uint32_t neighbor : placedNeighbors) {
    const bool fitsBelow = start + sizes[object] <= starts[neighbor];
    if (fitsBelow) break;
    start = std::max(start, starts[neighbor] + sizes[neighbor]);
  }
  return start;
}

// Returns the offset where each object starts if the largest objects are placed first, and each
// at the lowest offset where it fits.
std::vector<uint64_t> PlaceLargestFirst(const AdjacencyGraph& graph,
                                        std::span<const uint64_t> sizes) {
  std::vector<uint32_t> largestFirst(graph.size());
  std::iota(largestFirst.begin(), largestFirst.end(), 0);
  std::stable_sort(largestFirst.begin(), largestFirst.end(),
                   [&](uint32_t a, uint32_t b) { return sizes[a] > sizes[b]; });

  std::vector<uint64_t> starts(graph.size(), kNowhere);
  for (uint32_t object : largestFirst) starts[object] = FindLowestGap(graph, object, sizes, starts);
  return starts;
}

}  // namespace

// Decides which of two neighbours in `graph` lies above the other in memory, that is, at higher
// addresses. Neighbours are objects that are in use at the same time, so they must not overlap.
// Returns 1 for each arc that leads from an object up to a higher one, else -1.
Orientation OrientBySize(const AdjacencyGraph& graph, std::span<const uint64_t> sizes) {
  // Place the objects on trial, only to see which ones come to lie above others. ColorBuffers
  // makes a layout from this orientation.
  const std::vector<uint64_t> starts = PlaceLargestFirst(graph, sizes);

  Orientation above(graph.ArcCount());
  for (uint32_t arc = 0; arc < graph.ArcCount(); ++arc) {
    const uint32_t from = graph.Tail(arc);
    const uint32_t to = graph.Head(arc);
    bool leadsUp = starts[to] > starts[from];
    // Neighbours only start at the same offset if one has size 0. Then the one with the higher
    // number lies above the other.
    if (starts[to] == starts[from]) leadsUp = to > from;
    above[arc] = leadsUp ? 1 : -1;
  }
  return above;
}

}  // namespace quiren::compiler
