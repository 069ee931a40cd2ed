#pragma once

#include "runtime/GraphPass.h"

namespace quiren {
class Runtime;
}

namespace quiren::platforms::kolvex {

// Makes one result of each run of results that the accelerator system works through by itself.
class KolvexRewritePass : public GraphPass {
 public:
  explicit KolvexRewritePass(Runtime& runtime) : runtime_(runtime) {}

  std::string_view GetName() const override { return "KolvexRewritePass"; }
  bool Run(dla::CompiledGraph& graph) override;

 private:
  Runtime& runtime_;
};

}  // namespace quiren::platforms::kolvex
