#pragma once

#include <memory>

#include "proprietary/platforms/devices/kolvex/KolvexCompiledResult.h"

namespace quiren::platforms::kolvex::V2_0 {

// Makes one result of a segment's, with a driver command that runs them all. Null, and the reason
// in the log, when that can't be done; the segment's results are gone then.
std::unique_ptr<dla::CompiledResult> BuildKolvexResult(Runtime& runtime,
                                                       SegmentAnalysis::Results& results,
                                                       const ResultSegment& segment,
                                                       const SegmentAnalysis& analysis);

}  // namespace quiren::platforms::kolvex::V2_0
