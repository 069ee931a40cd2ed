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

// Returns the report with fewer layers, or `second` if `first` is empty. The reports are on two
// attempts to compile the same layers, and the shorter one tells better what is missing. In
// Float32, for instance, many layers can fail that a target would run in half precision.
TargetReport ChooseShorterReport(TargetReport first, TargetReport second);

}  // namespace quiren::compiler
