#pragma once

#include "compiler/CompilerOptions.h"
#include "compiler/directcouple/DirectCouple.h"
#include "qir/passes/Pass.h"

namespace quiren::compiler {

// Turns a graph that was cut into tiles into one that exchanges them with the image processor while
// both run: gives every layer a target and an execution group there, and lets the groups wait for
// each other. The option "--direct-couple=isp:smp:2" asks for it, with the number of cores.
class ISPPass : public qir::Pass {
 public:
  // The options must outlive the pass.
  explicit ISPPass(const CompilerOptions& options) : options_(options) {}

  bool Run(qir::Graph& graph) override;

 private:
  bool AssignTargets(DirectCouple& couple) const;

  const CompilerOptions& options_;
  bool hasRun_ = false;  // only one graph can be coupled
};

}  // namespace quiren::compiler
