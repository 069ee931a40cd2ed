#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <span>
#include <vector>

#include "qir/serialization/CompiledResult.h"

namespace quiren::platforms::kolvex {

// Neighbouring results of a graph that the accelerator system runs with one command, in this order,
// or a single result that another device runs.
struct ResultSegment {
  std::vector<uint32_t> results;  // positions in the graph's list of results
  bool isFolded;                  // false for the result of another device
};

// Divides the results of a graph into segments, and tells which results read from each other. It
// refers to the results themselves, so their owning pointers may be moved afterwards.
class SegmentAnalysis {
 public:
  using Results = std::vector<std::unique_ptr<dla::CompiledResult>>;

  explicit SegmentAnalysis(const Results& results);

  // Each result is in exactly one segment. All results that it reads from come before it.
  const std::vector<ResultSegment>& GetSegments() const { return segments_; }
  const dla::TransitMap& GetLinks() const { return links_; }
  dla::CompiledResult& GetResult(uint32_t position) const { return *results_[position]; }
  // Returns the positions of the results that read an output of this one.
  const std::set<uint32_t>& GetReaders(uint32_t position) const { return readers_[position]; }

 private:
  void FindSegments();

  std::vector<dla::CompiledResult*> results_;
  dla::TransitMap links_;
  std::vector<std::set<uint32_t>> readers_;
  std::vector<ResultSegment> segments_;
};

// Returns the inputs and outputs of several results together. Tensors that only pass from one of
// them to another are left out.
dla::IOOpndToTensorMap MergeOperands(const SegmentAnalysis& analysis,
                                     std::span<const uint32_t> members);

}  // namespace quiren::platforms::kolvex
