#include "proprietary/platforms/devices/kolvex/KolvexRewritePass.h"

#include "common/Log.h"

namespace quiren::platforms::kolvex {
namespace {

// Returns, for each old position of a compiled result, the position of the new result that replaces
// it. For example, {0, 1, 1, 2} means that a single new result replaces the old results 1 and 2.
std::vector<uint32_t> GetNewPositions(const std::vector<ResultSegment>& segments, size_t results) {
  std::vector<uint32_t> newPositions(results);
  for (size_t i = 0; i < segments.size(); ++i) {
    for (const uint32_t position : segments[i].results) newPositions[position] = i;
  }
  return newPositions;
}

// `entry` has the old position of the compiled result that reads an input of the graph, or writes
// an output. Replaces this position by the new one, which `newPositions` has. Returns false and
// logs an error if the result at the new position doesn't have the tensor.
bool UpdatePosition(dla::IOEntry& entry, const std::vector<uint32_t>& newPositions,
                    const SegmentAnalysis::Results& newResults) {
  uint32_t& position = entry.mCompiledResultIdx;
  const bool hasResult = position < newPositions.size();
  if (!hasResult) return true;  // an input that no layer reads

  position = newPositions[position];
  const bool hasTensor = newResults[position]->mMemoryMap.FindObject(entry.mId) != nullptr;
  if (!hasTensor) LogError("Object {} is neither input nor output of its result", entry.mId);
  return hasTensor;
}

// `operands` has the inputs and outputs of a graph. Each of their entries has the old position of
// the compiled result that reads or writes the tensor. Replaces all these positions by the new
// ones. Returns false and logs an error if that fails.
bool UpdatePositions(dla::IOMap& operands, const std::vector<uint32_t>& newPositions,
                     const SegmentAnalysis::Results& newResults) {
  for (dla::IOMapData* tensors : {&operands.mInputMap, &operands.mOutputMap}) {
    for (auto& entries : tensors->mData) {
      for (dla::IOEntry& entry : entries) {
        if (!UpdatePosition(entry, newPositions, newResults)) return false;
      }
    }
  }
  return true;
}

}  // namespace

// Folds compiled results of `graph` that Kolvex can run with one command into a single result.
// Results that other devices run stay as they are.
bool KolvexRewritePass::Run(dla::CompiledGraph& graph) {
  // Divide the results into segments: groups for Kolvex, and single results for other devices.
  SegmentAnalysis::Results& oldResults = graph.mCompiledResults;
  const SegmentAnalysis analysis(oldResults);

  // Replace each segment by one result. If Kolvex runs the segment, `fold_` makes this result from
  // all results of the segment. Any other segment has only one result, which stays as it is.
  SegmentAnalysis::Results newResults;
  for (const ResultSegment& segment : analysis.GetSegments()) {
    std::unique_ptr<dla::CompiledResult> result =
        segment.isFolded ? fold_(runtime_, oldResults, segment, analysis)
                         : std::move(oldResults[segment.results.front()]);
    if (!result) {
      LogError("Fail to rewrite DLA");
      return false;
    }
    newResults.push_back(std::move(result));
  }

  // Folding is over, so the results can get their new positions. Each result stores its own.
  for (size_t i = 0; i < newResults.size(); ++i) dla::SetIOMapResultIndex(*newResults[i], i);

  // For each input and output of the graph, `mIOMap` has the position of the compiled result that
  // reads or writes it. Update these positions.
  const auto newPositions = GetNewPositions(analysis.GetSegments(), oldResults.size());
  if (!UpdatePositions(graph.mIOMap, newPositions, newResults)) return false;
  graph.mCompiledResults = std::move(newResults);
  return true;
}

}  // namespace quiren::platforms::kolvex
