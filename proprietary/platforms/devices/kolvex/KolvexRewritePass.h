#pragma once

#include "proprietary/platforms/devices/kolvex/SegmentAnalysis.h"
#include "runtime/GraphPass.h"

namespace quiren {
class Runtime;
}

namespace quiren::platforms::kolvex {

// Makes one result of each run of results that the accelerator system works through by itself.
class KolvexRewritePass : public GraphPass {
 public:
  // Makes one result of a segment's. Null, and the reason in the log, when that can't be done.
  using Fold = std::unique_ptr<dla::CompiledResult> (*)(Runtime& runtime,
                                                        SegmentAnalysis::Results& results,
                                                        const ResultSegment& segment,
                                                        const SegmentAnalysis& analysis);

  KolvexRewritePass(Runtime& runtime, Fold fold) : runtime_(runtime), fold_(fold) {}

  std::string_view GetName() const override { return "KolvexRewritePass"; }
  bool Run(dla::CompiledGraph& graph) override;

 private:
  Runtime& runtime_;
  const Fold fold_;
};

}  // namespace quiren::platforms::kolvex
