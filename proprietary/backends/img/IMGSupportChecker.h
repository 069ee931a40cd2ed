#pragma once

#include "qir/SupportChecker.h"

namespace quiren::img {

// Decides which layers the GPU vendor's library can run.
class IMGSupportChecker : public SupportChecker {
 public:
  IMGSupportChecker(const CompilerOptions& compilerOptions, const qir::Graph& graph)
      : SupportChecker("IMG", compilerOptions, graph) {}

  void VisitLayer(const qir::Layer& layer) override;
};

}  // namespace quiren::img
