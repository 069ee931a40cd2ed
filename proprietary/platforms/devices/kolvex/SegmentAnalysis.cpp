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

// Divides the compiled results of a graph into segments. The results of a segment are later folded
// into one, which Kolvex runs with a single driver command. A result that Kolvex can't run is a
// segment of its own. The segments are in an order in which they can run.
void SegmentAnalysis::FindSegments() {
  // By result: the number of results that it reads from and that aren't in a segment yet.
  std::vector<size_t> missingInputs(results_.size());
  for (const auto& readers : readers_) {
    for (const uint32_t reader : readers) ++missingInputs[reader];
  }

  // The results that could come next, because everything that they read is in a segment.
  std::set<uint32_t> readyToFold, readyAlone;
  const auto addReady = [&](uint32_t position) {
    const bool canFold = IsMicroPSupported(*results_[position]);
    (canFold ? readyToFold : readyAlone).insert(position);
  };
  for (uint32_t i = 0; i < results_.size(); ++i) {
    if (missingInputs[i] == 0) addReady(i);
  }

  // Take as many results as possible that can't be folded, then as many as possible that can, and
  // so on. This way there are few driver commands, with many results each.
  while (!readyAlone.empty() || !readyToFold.empty()) {
    for (const bool isFolded : {false, true}) {
      std::set<uint32_t>& ready = isFolded ? readyToFold : readyAlone;
      while (!ready.empty()) {
        const uint32_t next = ready.extract(ready.begin()).value();

        // Only results of the same device group can be in one command.
        const bool joinsLastSegment = isFolded && !segments_.empty() && segments_.back().isFolded &&
                                      results_[segments_.back().results.back()]->GetDeviceGroup() ==
                                          results_[next]->GetDeviceGroup();
        if (!joinsLastSegment) segments_.push_back({{}, isFolded});
        segments_.back().results.push_back(next);

        for (const uint32_t reader : readers_[next]) {
          if (--missingInputs[reader] == 0) addReady(reader);
        }
      }
    }
  }
}

// Returns the inputs and outputs of several compiled results, `members`, as if they were one
// result. Tensors that only pass from one member to another are left out.
dla::IOOpndToTensorMap MergeOperands(const SegmentAnalysis& analysis,
                                     std::span<const uint32_t> members) {
  const auto isMember = [&](const dla::IOEntry* entry) {
    return std::ranges::find(members, entry->mCompiledResultIdx) != members.end();
  };

  // A link identifies a tensor. It is a transit link if the tensor passes from one result to
  // others, and not from or to the caller.
  const dla::TransitMap& links = analysis.GetLinks();
  dla::IOOpndToTensorMap merged;
  for (const uint32_t member : members) {
    const dla::IOOpndToTensorMap& operands = analysis.GetResult(member).mIOOpndToTensorMap;

    // Add the inputs, except those that a member writes.
    for (const auto& [link, entries] : operands.mInputMap) {
      const auto writer = links.producers.find(link);
      const bool isWrittenInside = writer != links.producers.end() && isMember(writer->second);
      if (dla::IsTransitLink(link) && isWrittenInside) continue;
      llvm::append_range(merged.mInputMap[link], entries);
    }

    // Add the outputs, except those that only members read.
    for (const auto& [link, entries] : operands.mOutputMap) {
      const auto readers = links.consumers.find(link);
      const bool isReadOnlyInside = readers != links.consumers.end() && !readers->second.empty() &&
                                    std::ranges::all_of(readers->second, isMember);
      if (dla::IsTransitLink(link) && isReadOnlyInside) continue;
      llvm::append_range(merged.mOutputMap[link], entries);
    }
  }
  return merged;
}

}  // namespace quiren::platforms::kolvex
