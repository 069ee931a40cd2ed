#include "proprietary/platforms/devices/kolvex/KolvexRewritePass.h"

#include "common/Log.h"

namespace quiren::platforms::kolvex {
namespace {

// Updates the inputs or outputs of a graph after compiled results have been folded together. Each
// input or output names its result by the position in the list of results, and `rewritten` is the
// new list. `newPositions` has the new positions by the old ones. Returns false and logs an error
// if an input or output doesn't exist in its new result.
bool UpdatePositions(dla::IOMapData& operands, const std::vector<uint32_t>& newPositions,
                     const SegmentAnalysis::Results& rewritten) {
  for (auto& entries : operands.mData) {
    for (dla::IOEntry& entry : entries) {
      // An entry without a result (kNoResult) stays as it is.
      if (entry.mCompiledResultIdx >= newPositions.size()) continue;
      entry.mCompiledResultIdx = newPositions[entry.mCompiledResultIdx];

      // A folded result only has the objects that its members declare as inputs and outputs. In a
      // damaged file, the graph could name another one.
      if (rewritten[entry.mCompiledResultIdx]->mMemoryMap.FindObject(entry.mId)) continue;
      LogError("Object {} is neither input nor output of its result", entry.mId);
      return false;
    }
  }
  return true;
}

}  // namespace

// Wherever Kolvex can run compiled results of `graph` with one command, replaces them by a single
// folded result. Results that other devices run stay as they are. Updates the positions by which
// inputs and outputs name their results.
bool KolvexRewritePass::Run(dla::CompiledGraph& graph) {
  SegmentAnalysis::Results& results = graph.mCompiledResults;
  const SegmentAnalysis analysis(results);
  SegmentAnalysis::Results rewritten;
  std::vector<uint32_t> newPositions(results.size());  // in `rewritten`, by the old position

  for (const ResultSegment& segment : analysis.GetSegments()) {
    for (const uint32_t position : segment.results) newPositions[position] = rewritten.size();
    std::unique_ptr<dla::CompiledResult> result = segment.isFolded
                                                      ? fold_(runtime_, results, segment, analysis)
                                                      : std::move(results[segment.results.front()]);
    if (!result) {
      LogError("Fail to rewrite DLA");
      return false;
    }
    rewritten.push_back(std::move(result));
  }

  // The positions only change now, because `analysis` needed the old ones until all segments were
  // folded.
  for (size_t i = 0; i < rewritten.size(); ++i) dla::SetIOMapResultIndex(*rewritten[i], i);
  if (!UpdatePositions(graph.mIOMap.mInputMap, newPositions, rewritten) ||
      !UpdatePositions(graph.mIOMap.mOutputMap, newPositions, rewritten)) {
    return false;
  }
  results = std::move(rewritten);
  return true;
}

}  // namespace quiren::platforms::kolvex
