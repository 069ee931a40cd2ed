#pragma once

#include "compiler/CompilerOptions.h"
#include "compiler/directcouple/DirectCouple.h"
#include "qir/passes/Pass.h"

namespace quiren::compiler {

// Prepares a graph that was cut into tiles for direct couple, in which the network exchanges the
// tiles with the camera's image processor (ISP) while both run. Gives every layer that takes part a
// target and an execution group, and makes the groups wait for each other. The option
// "--direct-couple=isp:smp:2" asks for it; 2 is the number of ZUNA cores.
class ISPPass : public qir::Pass {
 public:
  // The options must outlive the pass.
  explicit ISPPass(const CompilerOptions& options) : options_(options) {}

  bool Run(qir::Graph& graph) override;

 private:
  bool AssignTargets(DirectCouple& couple) const;

  const CompilerOptions& options_;
  bool hasRun_ = false;  // the pass fails for a second graph
};

}  // namespace quiren::compiler
