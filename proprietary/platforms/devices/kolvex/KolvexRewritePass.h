#pragma once

#include "proprietary/platforms/devices/kolvex/SegmentAnalysis.h"
#include "runtime/GraphPass.h"

namespace quiren {
class Runtime;
}

namespace quiren::platforms::kolvex {

// Replaces neighbouring results that the accelerator system can run with one command by a single
// result. It runs while a network is loaded.
class KolvexRewritePass : public GraphPass {
 public:
  // Moves the results of a segment out of `results` and returns one result that stands for them.
  // Returns nullptr and logs the reason if that fails.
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
