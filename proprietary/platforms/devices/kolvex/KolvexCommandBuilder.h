#pragma once

#include <memory>

#include "proprietary/platforms/devices/kolvex/KolvexCompiledResult.h"

namespace quiren::platforms::kolvex::V2_0 {

// Replaces the results of a segment by one KolvexCompiledResult, whose driver command runs them
// all. Moves the segment's results out of `results`. Returns nullptr and logs the reason if that
// fails; the network can't be loaded then.
std::unique_ptr<dla::CompiledResult> BuildKolvexResult(Runtime& runtime,
                                                       SegmentAnalysis::Results& results,
                                                       const ResultSegment& segment,
                                                       const SegmentAnalysis& analysis);

}  // namespace quiren::platforms::kolvex::V2_0
