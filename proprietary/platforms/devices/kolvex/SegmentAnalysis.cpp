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

void SegmentAnalysis::FindSegments() {
  // How many results each one reads from that aren't in a segment yet.
  std::vector<size_t> missingInputs(results_.size());
  for (const auto& readers : readers_) {
    for (const uint32_t reader : readers) ++missingInputs[reader];
  }

  // Results whose inputs are all in segments: in ready[true] those that can be folded.
  std::set<uint32_t> ready[2];
  const auto add = [&](uint32_t position) {
    ready[IsMicroPSupported(*results_[position])].insert(position);
  };
  for (uint32_t i = 0; i < results_.size(); ++i) {
    if (missingInputs[i] == 0) add(i);
  }

  // Takes as many results of one sort as possible before it turns to the other sort, so that there
  // are few commands, with many results each.
  while (!ready[false].empty() || !ready[true].empty()) {
    for (const bool isFolded : {false, true}) {
      while (!ready[isFolded].empty()) {
        const uint32_t next = ready[isFolded].extract(ready[isFolded].begin()).value();

        // Only results of the same device group can be in one command.
        const bool joinsLastSegment = isFolded && !segments_.empty() && segments_.back().isFolded &&
                                      results_[segments_.back().results.back()]->GetDeviceGroup() ==
                                          results_[next]->GetDeviceGroup();
        if (!joinsLastSegment) segments_.push_back({{}, isFolded});
        segments_.back().results.push_back(next);

        for (const uint32_t reader : readers_[next]) {
          if (--missingInputs[reader] == 0) add(reader);
        }
      }
    }
  }
}

dla::IOOpndToTensorMap MergeOperands(const SegmentAnalysis& analysis,
                                     std::span<const uint32_t> members) {
  const auto isMember = [&](const dla::IOEntry* entry) {
    return std::ranges::find(members, entry->mCompiledResultIdx) != members.end();
  };
  const dla::TransitMap& links = analysis.GetLinks();
  const auto isWrittenInside = [&](uint64_t link) {
    const auto writer = links.producers.find(link);
    return writer != links.producers.end() && isMember(writer->second);
  };
  const auto isReadOnlyInside = [&](uint64_t link) {
    const auto readers = links.consumers.find(link);
    return readers != links.consumers.end() && !readers->second.empty() &&
           std::ranges::all_of(readers->second, isMember);
  };
  const auto append = [](dla::IOOpndMap& merged, const dla::IOOpndMap& operands, auto isInner) {
    for (const auto& [link, entries] : operands) {
      if (dla::IsTransitLink(link) && isInner(link)) continue;
      auto& mergedEntries = merged[link];
      mergedEntries.insert(mergedEntries.end(), entries.begin(), entries.end());
    }
  };

  dla::IOOpndToTensorMap merged;
  for (const uint32_t member : members) {
    const dla::IOOpndToTensorMap& operands = analysis.GetResult(member).mIOOpndToTensorMap;
    append(merged.mInputMap, operands.mInputMap, isWrittenInside);
    append(merged.mOutputMap, operands.mOutputMap, isReadOnlyInside);
  }
  return merged;
}

}  // namespace quiren::platforms::kolvex
