#pragma once

#include <cstddef>
#include <string>

#include "compiler/CompilerOptions.h"
#include "qir/Graph.h"

namespace quiren::compiler {

// A report on the layers that no compile target (an accelerator or the CPU) can run.
struct TargetReport {
  size_t layerCount = 0;
  std::string text;  // the layers, each with the reasons of all targets
};

// Asks all compile targets for the layers of the main graph that none of them can run, and why. The
// report is empty if a graph isn't valid.
TargetReport ReportUnsupportedLayers(const qir::Module& module, const CompilerOptions& options);

}  // namespace quiren::compiler
