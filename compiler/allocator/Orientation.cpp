#include "compiler/allocator/Orientation.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <utility>

namespace quiren::compiler {
namespace {

// Decides for each edge of a graph which of its two objects lies above the other in memory. This is
// the direction of the edge. An edge that has a direction is called decided.
//
// The edges A-B and B-C make a fork if A and C aren't neighbours. In a transitive orientation, A
// and C then lie both above B, or both below it. So the direction of one edge of a fork decides the
// direction of the other.
//
// Each object has a row of bits that tells which objects are its neighbours: there is a bit for the
// number of each object. So 64 objects can be tested at once. To save memory, the row leaves out
// most numbers below the lowest neighbour and above the highest one.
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

  // Decides for every edge which of its two objects lies above the other in memory. After an edge
  // between objects A and B, continues with the edges from A or B to each object that is a
  // neighbour of only one of the two. Returns false if the search takes too long.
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
  // Tells about the edges from one object to 64 others, whose numbers follow each other. Each
  // member has a bit for each of the 64 edges. If an edge's bit is 0 in both `undecided` and
  // `decided`, there is no such edge, or it was taken out of the graph.
  struct Word {
    uint64_t undecided = 0;  // edges without a direction yet
    uint64_t decided = 0;    // edges with a direction
    // The edges to neighbours that lie above the object in memory. RemoveDecidedEdges doesn't clear
    // these bits, since GetResult reads them.
    uint64_t above = 0;
  };
  // Tells which elements of `words_` have the edges of one object. E.g. if `begin` is 2 and `end`
  // is 4, these are two words: one for edges to the objects 128 to 191, and one for edges to the
  // objects 192 to 255.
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

  // Finds the neighbours of `object`, except for `neighbor` and the neighbours of `neighbor`.
  // Objects don't count as neighbours if the edge between them was taken out of the graph.
  //
  // Looks at 64 objects at a time, whose numbers begin with `first`. If some of them are found,
  // calls visit(first, word, forks). If bit i of `forks` is set, the object `first` + i was found.
  // `word` tells about the edges from `object` to the 64 objects: see Word.
  template <typename Visit>
  void VisitForks(uint32_t object, uint32_t neighbor, Visit visit) {
    const Row row = rows_[object];
    const Row neighborRow = rows_[neighbor];
    work_ += row.end - row.begin;
    for (uint32_t i = row.begin; i < row.end; ++i) {
      const Word& word = words_[row.offset + i - row.begin];
      // Begin with all neighbours of `object`. Then remove the neighbours of `neighbor`, and
      // `neighbor` itself.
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

  // Takes all decided edges out of the graph. An edge is in the graph as long as it has a bit in
  // Word::undecided or Word::decided. Decided edges only have the one in Word::decided, so clear
  // it.
  void RemoveDecidedEdges() {
    for (const Edge& edge : decided_) {
      WordOf(edge.low, edge.high).decided &= ~Bit(edge.high);
      WordOf(edge.high, edge.low).decided &= ~Bit(edge.low);
    }
    decided_.clear();
  }

  // Finds the neighbours of `object` that aren't neighbours of `neighbor`. If `isAbove` is true,
  // `neighbor` lies above `object` in memory, and this function puts the found objects above
  // `object`, too. Otherwise it puts them below `object`. A transitive orientation demands that.
  // Returns false if a found object already lies on the other side of `object`, or if the search
  // takes too long.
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

  // Finds the neighbours of `object` in the graph that aren't neighbours of `neighbor`. Decides for
  // each of them whether it lies above or below `object` in memory, unless this is decided already.
  void ChooseForks(uint32_t object, uint32_t neighbor) {
    std::vector<uint32_t> neighbors;
    VisitForks(object, neighbor, [&](uint32_t first, const Word& word, uint64_t forks) {
      for (uint64_t left = forks & word.undecided; left; left &= left - 1) {
        neighbors.push_back(first + std::countr_zero(left));
      }
    });
    for (uint32_t other : neighbors) {
      if (work_ > kMaxWork) return;  // OrientGreedily gives up then
      Choose(object, other);
    }
  }

  // Decides which of two neighbours lies above the other in memory, unless this is decided already.
  // Earlier decisions can leave no choice: if `neighbor` lies above an object A, and A lies above
  // `object`, then `neighbor` must lie above `object`. Otherwise the one with the higher
  // GetForkBalance becomes the lower one.
  void Choose(uint32_t object, uint32_t neighbor) {
    if (!IsUndecided(object, neighbor)) return;
    if (LeadsUp(object, neighbor)) return Decide(object, neighbor, /*isAbove=*/true);
    if (LeadsUp(neighbor, object)) return Decide(object, neighbor, /*isAbove=*/false);
    Decide(object, neighbor, GetForkBalance(object, neighbor) > GetForkBalance(neighbor, object));
  }

  // Returns how many neighbours of `object` lie above it in memory, minus how many lie below it.
  // Doesn't count `neighbor`, the neighbours of `neighbor`, and objects for which this isn't
  // decided yet.
  int GetForkBalance(uint32_t object, uint32_t neighbor) {
    int balance = 0;
    VisitForks(object, neighbor, [&](uint32_t, const Word& word, uint64_t forks) {
      balance += std::popcount(forks & word.decided & word.above);
      balance -= std::popcount(forks & word.decided & ~word.above);
    });
    return balance;
  }

  // Returns whether earlier decisions already put `high` above `low` in memory. E.g. `high` lies
  // above an object A, and A lies above `low`.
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

  // Only LeadsUp uses these two lists. They are members so that LeadsUp needn't allocate them in
  // every call.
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

  // Begin at offset 0. Move the object behind one neighbour after the other, until it fits in front
  // of the next one.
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
  // Place the objects, but only to find out which neighbours lie above others. ColorBuffers
  // calculates the final places from `above`.
  const std::vector<uint64_t> starts = PlaceLargestFirst(graph, sizes);

  Orientation above(graph.ArcCount());
  for (uint32_t arc = 0; arc < graph.ArcCount(); ++arc) {
    const uint32_t from = graph.Tail(arc);
    const uint32_t to = graph.Head(arc);
    bool leadsUp = starts[to] > starts[from];
    // Two neighbours can only start at the same offset if one of them has size 0. Then the node
    // with the higher number counts as the upper one.
    if (starts[to] == starts[from]) leadsUp = to > from;
    above[arc] = leadsUp ? 1 : -1;
  }
  return above;
}

}  // namespace quiren::compiler
