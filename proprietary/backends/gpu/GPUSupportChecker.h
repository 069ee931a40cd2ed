#pragma once

#include "qir/SupportChecker.h"

namespace quiren::gpu {

// Decides which layers the GPU can run, mostly by asking the ArmNN wrapper.
class GPUSupportChecker : public SupportChecker {
 public:
  GPUSupportChecker(const CompilerOptions& compilerOptions, const qir::Graph& graph)
      : SupportChecker("GPU", compilerOptions, graph) {}

  void VisitLayer(const qir::Layer& layer) override;
  void VisitOutputLayer(const qir::OutputLayer&) override { MarkSupported(); }
};

}  // namespace quiren::gpu
