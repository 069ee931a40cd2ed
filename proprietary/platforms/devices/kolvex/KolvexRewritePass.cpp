#include "proprietary/platforms/devices/kolvex/KolvexRewritePass.h"

#include "common/Log.h"

namespace quiren::platforms::kolvex {

bool KolvexRewritePass::Run(dla::CompiledGraph& graph) {
  SegmentAnalysis::Results& results = graph.mCompiledResults;
  const SegmentAnalysis analysis(results);
  SegmentAnalysis::Results rewritten;
  std::vector<uint32_t> positions(results.size());  // the new ones
  for (const ResultSegment& segment : analysis.GetSegments()) {
    for (const uint32_t position : segment.results) positions[position] = rewritten.size();
    std::unique_ptr<dla::CompiledResult> result = segment.isFolded
                                                      ? fold_(runtime_, results, segment, analysis)
                                                      : std::move(results[segment.results.front()]);
    if (!result) {
      LogError("Fail to rewrite DLA");
      return false;
    }
    rewritten.push_back(std::move(result));
  }
  // Only now, since the analysis names results by their old positions.
  for (size_t i = 0; i < rewritten.size(); ++i) dla::SetIOMapResultIndex(*rewritten[i], i);
  for (dla::IOMapData* operands : {&graph.mIOMap.mInputMap, &graph.mIOMap.mOutputMap}) {
    for (auto& entries : operands->mData) {
      for (dla::IOEntry& entry : entries) {
        if (entry.mCompiledResultIdx >= positions.size()) continue;
        entry.mCompiledResultIdx = positions[entry.mCompiledResultIdx];
        // A folded result shows no more than its members say that they exchange.
        if (rewritten[entry.mCompiledResultIdx]->mMemoryMap.FindObject(entry.mId)) continue;
        LogError("Object {} is neither input nor output of its result", entry.mId);
        return false;
      }
    }
  }
  results = std::move(rewritten);
  return true;
}

}  // namespace quiren::platforms::kolvex
