#pragma once

#include <functional>
#include <string>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/vpu/support/VpuSupportChecker.h"
#include "tests/support/LayerText.h"

namespace quiren::test {

// Returns the reasons why the vision DSP doesn't support a layer, one in each line, or an empty
// text if it does. `text` is written as for MakeLayer in LayerText.h, and `set` changes the layer's
// parameters.
template <typename Layer>
std::string GetVpuReasons(const std::string& text, const std::function<void(Layer&)>& set = {},
                          compiler::TargetId::Kind target = compiler::TargetId::VPU) {
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  qir::GraphBuilder builder(graph);
  Layer& layer = *MakeLayer<Layer>(builder, text);
  if (set) set(layer);
  layer.DeriveParameters();
  const CompilerOptions options;
  vpu::VpuSupportChecker checker(target, options, graph);
  checker.VisitGraph();
  std::string reasons = checker.GetMessages().at(0);  // of the graph's only layer
  // Each line begins with this prefix, which tests don't repeat.
  const std::string prefix = " ├ VPU: ";
  for (size_t i; (i = reasons.find(prefix)) != std::string::npos;) reasons.erase(i, prefix.size());
  return reasons;
}

}  // namespace quiren::test
