#include "proprietary/platforms/devices/kolvex/KolvexRewritePass.h"

#include "common/Log.h"

namespace quiren::platforms::kolvex {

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

  // Entries name a result by its position. This has to wait until all segments are folded, since
  // the analysis needs the old positions.
  for (size_t i = 0; i < rewritten.size(); ++i) dla::SetIOMapResultIndex(*rewritten[i], i);
  for (dla::IOMapData* operands : {&graph.mIOMap.mInputMap, &graph.mIOMap.mOutputMap}) {
    for (auto& entries : operands->mData) {
      for (dla::IOEntry& entry : entries) {
        if (entry.mCompiledResultIdx >= newPositions.size()) continue;
        entry.mCompiledResultIdx = newPositions[entry.mCompiledResultIdx];
        // A folded result only has the inputs and outputs that its members declare. A file could
        // name another object.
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
