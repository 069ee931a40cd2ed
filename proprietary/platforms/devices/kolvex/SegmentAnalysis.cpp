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

// Adds a compiled result to the last segment if one driver command can run both, else to a new one.
// Only results of the same device group can be in one command.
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

// Divides the compiled results of a graph into segments, in an order in which they can run. Kolvex
// runs the results of a folded segment with one command.
void SegmentAnalysis::FindSegments() {
  std::vector<size_t> missingInputs = CountInputs(readers_);  // that aren't in a segment yet
  std::set<uint32_t> ready[2];  // the results that could come next, by whether Kolvex can run them
  const auto addIfReady = [&](uint32_t position) {
    if (missingInputs[position] != 0) return;
    ready[IsMicroPSupported(*results_[position])].insert(position);
  };
  for (uint32_t i = 0; i < results_.size(); ++i) addIfReady(i);

  // Take as many results of one kind as possible before those of the other. So commands are few.
  bool isFolded = false;
  while (!ready[false].empty() || !ready[true].empty()) {
    if (ready[isFolded].empty()) isFolded = !isFolded;
    const uint32_t next = ready[isFolded].extract(ready[isFolded].begin()).value();
    AddToSegments(next, isFolded);
    for (const uint32_t reader : readers_[next]) {
      --missingInputs[reader];
      addIfReady(reader);
    }
  }
}

using Members = std::span<const uint32_t>;  // positions of compiled results

static bool IsOfMember(const dla::IOEntry* entry, Members members) {
  return std::ranges::find(members, entry->mCompiledResultIdx) != members.end();
}

// Returns whether a member writes the tensor that `link` stands for.
static bool IsWrittenInside(const dla::TransitMap& links, uint64_t link, Members members) {
  const auto writer = links.producers.find(link);
  return writer != links.producers.end() && IsOfMember(writer->second, members);
}

// Returns whether the tensor that `link` stands for has readers, and all of them are members.
static bool IsReadOnlyInside(const dla::TransitMap& links, uint64_t link, Members members) {
  const auto readers = links.consumers.find(link);
  return readers != links.consumers.end() && !readers->second.empty() &&
         std::ranges::all_of(readers->second, [members](const dla::IOEntry* reader) {
           return IsOfMember(reader, members);
         });
}

// Returns the inputs and outputs of several compiled results, `members`, as if they were one
// result. Tensors that only pass from one member to another are left out.
dla::IOOpndToTensorMap MergeOperands(const SegmentAnalysis& analysis, Members members) {
  const dla::TransitMap& links = analysis.GetLinks();
  dla::IOOpndToTensorMap merged;
  for (const uint32_t member : members) {
    const auto& [inputs, outputs] = analysis.GetResult(member).mIOOpndToTensorMap;
    for (const auto& [link, entries] : inputs) {
      if (dla::IsTransitLink(link) && IsWrittenInside(links, link, members)) continue;
      llvm::append_range(merged.mInputMap[link], entries);
    }
    for (const auto& [link, entries] : outputs) {
      if (dla::IsTransitLink(link) && IsReadOnlyInside(links, link, members)) continue;
      llvm::append_range(merged.mOutputMap[link], entries);
    }
  }
  return merged;
}

}  // namespace quiren::platforms::kolvex
