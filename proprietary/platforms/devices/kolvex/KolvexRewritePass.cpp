#include "proprietary/platforms/devices/kolvex/KolvexRewritePass.h"

#include "common/Log.h"

namespace quiren::platforms::kolvex {
namespace {

// Returns, for each compiled result of a graph, the position of the one that replaces it. There is
// one for each segment.
std::vector<uint32_t> GetNewPositions(const std::vector<ResultSegment>& segments, size_t results) {
  std::vector<uint32_t> newPositions(results);
  for (size_t i = 0; i < segments.size(); ++i) {
    for (const uint32_t position : segments[i].results) newPositions[position] = i;
  }
  return newPositions;
}

// Each input and output of a graph has entries that tell which compiled result reads or writes it,
// by the position of this result in the graph. Replaces these positions by those in `rewritten`.
// Returns false and logs an error if a result there lacks the input or output.
bool UpdatePositions(dla::IOMapData& operands, const std::vector<uint32_t>& newPositions,
                     const SegmentAnalysis::Results& rewritten) {
  for (auto& entries : operands.mData) {
    for (dla::IOEntry& entry : entries) {
      uint32_t& position = entry.mCompiledResultIdx;
      if (position >= newPositions.size()) continue;  // it belongs to no result
      position = newPositions[position];
      if (rewritten[position]->mMemoryMap.FindObject(entry.mId)) continue;
      LogError("Object {} is neither input nor output of its result", entry.mId);
      return false;
    }
  }
  return true;
}

}  // namespace

// Wherever Kolvex can run compiled results of `graph` with one command, replaces them by a single
// one. Results that other devices run stay as they are.
bool KolvexRewritePass::Run(dla::CompiledGraph& graph) {
  SegmentAnalysis::Results& results = graph.mCompiledResults;
  const SegmentAnalysis analysis(results);
  const auto newPositions = GetNewPositions(analysis.GetSegments(), results.size());

  SegmentAnalysis::Results rewritten;
  for (const ResultSegment& segment : analysis.GetSegments()) {
    rewritten.push_back(segment.isFolded ? fold_(runtime_, results, segment, analysis)
                                         : std::move(results[segment.results.front()]));
    if (rewritten.back()) continue;
    LogError("Fail to rewrite DLA");
    return false;
  }

  // `analysis` needed the old positions until here.
  for (size_t i = 0; i < rewritten.size(); ++i) dla::SetIOMapResultIndex(*rewritten[i], i);
  auto& [inputs, outputs] = graph.mIOMap;
  if (!UpdatePositions(inputs, newPositions, rewritten)) return false;
  if (!UpdatePositions(outputs, newPositions, rewritten)) return false;
  results = std::move(rewritten);
  return true;
}

}  // namespace quiren::platforms::kolvex
