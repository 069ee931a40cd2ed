#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <span>
#include <vector>

#include "qir/serialization/CompiledResult.h"

namespace quiren::platforms::kolvex {

// Results, by position, that run as one, in this order; or one that runs by itself.
struct ResultSegment {
  std::vector<uint32_t> results;
  bool isFolded;
};

// What passes between the results of a graph, and which neighbours the accelerator system can run
// as one. Its pointers lead into the results, wherever these are moved.
class SegmentAnalysis {
 public:
  using Results = std::vector<std::unique_ptr<dla::CompiledResult>>;

  explicit SegmentAnalysis(const Results& results);

  // Each result is in one of them, behind all that it reads from.
  const std::vector<ResultSegment>& GetSegments() const { return segments_; }
  const dla::TransitMap& GetLinks() const { return links_; }
  dla::CompiledResult& GetResult(uint32_t position) const { return *results_[position]; }
  // The results that read something of this one's.
  const std::set<uint32_t>& GetReaders(uint32_t position) const { return readers_[position]; }

 private:
  void FindSegments();

  std::vector<dla::CompiledResult*> results_;
  dla::TransitMap links_;
  std::vector<std::set<uint32_t>> readers_;
  std::vector<ResultSegment> segments_;
};

// The inputs and outputs that a segment has when its results are one: without what only passes
// between them.
dla::IOOpndToTensorMap MergeOperands(const SegmentAnalysis& analysis,
                                     std::span<const uint32_t> members);

}  // namespace quiren::platforms::kolvex
