#include "proprietary/platforms/devices/kolvex/SegmentAnalysis.h"

#include <algorithm>

#include "proprietary/platforms/devices/kolvex/MicroPSupport.h"

namespace quiren::platforms::kolvex {

SegmentAnalysis::SegmentAnalysis(const Results& results)
    : links_(dla::BuildTransitMap(results)), readers_(results.size()) {
  for (const auto& result : results) results_.push_back(result.get());
  for (const auto& [link, writer] : links_.producers) {
    for (const dla::IOEntry* reader : links_.consumers[link]) {
      readers_[writer->mCompiledResultIdx].insert(reader->mCompiledResultIdx);
    }
  }
  FindSegments();
}

// Adds the compiled result at `position` to a segment. `isFolded` tells whether Kolvex runs the
// result. The result joins the last segment if Kolvex runs both, and if both have the same device
// group. Otherwise, the result begins a new segment.
void SegmentAnalysis::AddToSegments(uint32_t position, bool isFolded) {
  const bool joinsLastSegment = isFolded && !segments_.empty() && segments_.back().isFolded &&
                                results_[segments_.back().results.back()]->GetDeviceGroup() ==
                                    results_[position]->GetDeviceGroup();
  if (!joinsLastSegment) segments_.push_back({{}, isFolded});
  segments_.back().results.push_back(position);
}

// Returns, for each compiled result, from how many other results it reads.
static std::vector<size_t> CountInputs(const std::vector<std::set<uint32_t>>& readers) {
  std::vector<size_t> inputs(readers.size());
  for (const std::set<uint32_t>& readersOfResult : readers) {
    for (const uint32_t reader : readersOfResult) ++inputs[reader];
  }
  return inputs;
}

namespace {

// The compiled results that can come next, because all results that they read from are done.
class ReadyResults {
 public:
  // `readers` has, for each result, the positions of those that read from it.
  ReadyResults(const std::vector<dla::CompiledResult*>& results,
               const std::vector<std::set<uint32_t>>& readers)
      : results_(results), readers_(readers), missingInputs_(CountInputs(readers)) {
    for (uint32_t i = 0; i < results.size(); ++i) AddIfReady(i);
  }

  // Must be called when the compiled result at `position` has been added to a segment. Removes it
  // from `forKolvex` or `forOthers`. Then adds the results that read from it, except those that
  // must still wait for another result.
  void Finish(uint32_t position) {
    forKolvex.erase(position);
    forOthers.erase(position);
    for (const uint32_t reader : readers_[position]) {
      --missingInputs_[reader];
      AddIfReady(reader);
    }
  }

  // The compiled results that can come next, by their positions in the graph's list of results.
  // Kolvex runs those in `forKolvex`, and other devices run those in `forOthers`.
  std::set<uint32_t> forKolvex, forOthers;

 private:
  void AddIfReady(uint32_t position) {
    if (missingInputs_[position] != 0) return;
    (IsMicroPSupported(*results_[position]) ? forKolvex : forOthers).insert(position);
  }

  const std::vector<dla::CompiledResult*>& results_;
  const std::vector<std::set<uint32_t>>& readers_;
  // For each compiled result: how many other compiled results must still be added to a segment
  // before it, because it reads their outputs.
  std::vector<size_t> missingInputs_;
};

}  // namespace

// Divides the compiled results of a graph into segments, in an order in which they can run. A
// segment has either compiled results that Kolvex runs with one command, or a single compiled
// result that another device runs.
void SegmentAnalysis::FindSegments() {
  ReadyResults ready(results_, readers_);
  while (!ready.forOthers.empty() || !ready.forKolvex.empty()) {
    // Add compiled results for other devices until none is ready, and then results for Kolvex until
    // none is ready. In this order, many results for Kolvex follow each other, and Kolvex can run
    // these with one command.
    while (!ready.forOthers.empty()) {
      const uint32_t position = *ready.forOthers.begin();
      AddToSegments(position, /*isFolded=*/false);
      ready.Finish(position);
    }
    while (!ready.forKolvex.empty()) {
      const uint32_t position = *ready.forKolvex.begin();
      AddToSegments(position, /*isFolded=*/true);
      ready.Finish(position);
    }
  }
}

using Members = std::span<const uint32_t>;  // positions of compiled results

static bool IsOfMember(const dla::IOEntry* entry, Members members) {
  return std::ranges::find(members, entry->mCompiledResultIdx) != members.end();
}

// Returns whether a compiled result in `members` writes this tensor as an input for other compiled
// results.
static bool IsWrittenByMember(const SegmentAnalysis& analysis, uint64_t tensorKey,
                              Members members) {
  const auto& writers = analysis.GetLinks().producers;
  const auto writer = writers.find(tensorKey);
  return writer != writers.end() && IsOfMember(writer->second, members);
}

// Returns true if at least one compiled result has this tensor as an input, and if all compiled
// results with this input are in `members`.
static bool IsReadByMembersAlone(const SegmentAnalysis& analysis, uint64_t tensorKey,
                                 Members members) {
  const auto& readersByTensor = analysis.GetLinks().consumers;
  const auto readers = readersByTensor.find(tensorKey);
  return readers != readersByTensor.end() && !readers->second.empty() &&
         std::ranges::all_of(readers->second, [members](const dla::IOEntry* reader) {
           return IsOfMember(reader, members);
         });
}

// Returns the inputs and outputs of several compiled results, `members`, as if they were one
// result. Tensors that only pass from one member to another are left out.
dla::IOOpndToTensorMap MergeOperands(const SegmentAnalysis& analysis, Members members) {
  dla::IOOpndToTensorMap merged;
  for (const uint32_t member : members) {
    // If one compiled result writes a tensor and another one reads it, both have the same
    // `tensorKey` for it.
    const auto& [inputs, outputs] = analysis.GetResult(member).mIOOpndToTensorMap;
    for (const auto& [tensorKey, entries] : inputs) {
      const bool isInternal = IsWrittenByMember(analysis, tensorKey, members);
      if (!isInternal) llvm::append_range(merged.mInputMap[tensorKey], entries);
    }
    for (const auto& [tensorKey, entries] : outputs) {
      const bool isInternal = IsReadByMembersAlone(analysis, tensorKey, members);
      if (!isInternal) llvm::append_range(merged.mOutputMap[tensorKey], entries);
    }
  }
  return merged;
}

}  // namespace quiren::platforms::kolvex
