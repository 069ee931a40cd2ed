#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <span>
#include <vector>

#include "qir/serialization/CompiledResult.h"

namespace quiren::platforms::kolvex {

// Compiled results of a graph that Kolvex runs with one driver command, or a single result that
// another device runs. Results come behind those that they read from.
struct ResultSegment {
  std::vector<uint32_t> results;  // positions in the graph's list of results
  bool isFolded;                  // whether Kolvex runs the results
};

// Divides the compiled results of a graph into segments, and knows which results read from each
// other. The constructor remembers the address of each result. So the list of results may change
// afterwards, as long as no result is destroyed. Fold all segments before you call
// SetIOMapResultIndex. This function changes the positions that are stored in the results, and
// folding needs the old positions.
class SegmentAnalysis {
 public:
  using Results = std::vector<std::unique_ptr<dla::CompiledResult>>;

  explicit SegmentAnalysis(const Results& results);

  // Returns the segments, in an order in which they can run. Each result is in exactly one of them.
  const std::vector<ResultSegment>& GetSegments() const { return segments_; }
  const dla::TransitMap& GetLinks() const { return links_; }
  dla::CompiledResult& GetResult(uint32_t position) const { return *results_[position]; }
  // Returns the positions of the compiled results that read an output of the one at `position`.
  const std::set<uint32_t>& GetReaders(uint32_t position) const { return readers_[position]; }

 private:
  void FindSegments();
  // Adds the compiled result at `position` to the last segment if one driver command can run it
  // together with the results there, else to a new segment. `isFolded` tells whether Kolvex runs
  // the result.
  void AddToSegments(uint32_t position, bool isFolded);

  std::vector<dla::CompiledResult*> results_;
  dla::TransitMap links_;
  std::vector<std::set<uint32_t>> readers_;
  std::vector<ResultSegment> segments_;
};

// Returns the inputs and outputs of several results, `members`, as if they were one result. Tensors
// that only pass from one member to another are left out.
dla::IOOpndToTensorMap MergeOperands(const SegmentAnalysis& analysis,
                                     std::span<const uint32_t> members);

}  // namespace quiren::platforms::kolvex
