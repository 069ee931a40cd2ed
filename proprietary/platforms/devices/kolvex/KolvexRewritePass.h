#pragma once

#include "proprietary/platforms/devices/kolvex/SegmentAnalysis.h"
#include "runtime/GraphPass.h"

namespace quiren {
class Runtime;
}

namespace quiren::platforms::kolvex {

// A pass that runs when a network is loaded. Kolvex can run several compiled results with one
// driver command. The pass replaces them by a single new result, the folded result. Even a compiled
// result that is alone in its command is replaced by a folded result.
class KolvexRewritePass : public GraphPass {
 public:
  // A function that moves the results of `segment` out of `results`, and returns the folded result
  // that replaces them. Returns nullptr and logs the reason if that fails; the results of `segment`
  // are lost then.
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
