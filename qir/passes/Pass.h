#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <memory>
#include <string>
#include <vector>

#include "common/TypeName.h"

namespace quiren::qir {

class Graph;
class Module;
class Pass;
using PassList = std::vector<std::unique_ptr<Pass>>;

// Rewrites a graph in place.
class Pass {
 public:
  virtual ~Pass() = default;

  // False ends the compilation; the graph must be sound all the same.
  virtual bool Run(Graph& graph) = 0;
  // Every graph in order, up to the first that fails.
  virtual bool RunOnModule(Module& module);

  // Whether later passes, or the compiler, read what this one found out. Every other pass is
  // destroyed as soon as it has run.
  virtual bool ProvidesResult() const { return false; }

  std::string_view name;  // from the pipeline
  // Those that ran before it and provide a result: for FindCompletedPass, while this pass runs.
  llvm::ArrayRef<std::unique_ptr<Pass>> completedPasses;
};

// Looks at all graphs of a network together. Only pipelines that run on modules may have one.
class ModulePass : public Pass {
 public:
  virtual bool Run(Module& module) = 0;
  bool Run(Graph& graph) final;
  bool RunOnModule(Module& module) final { return Run(module); }
};

// The latest pass of this class, or null.
template <typename T>
T* FindCompletedPass(llvm::ArrayRef<std::unique_ptr<Pass>> completed) {
  for (size_t i = completed.size(); i-- > 0;) {
    if (T* pass = dynamic_cast<T*>(completed[i].get())) return pass;
  }
  return nullptr;
}

struct PassPipeline {
  template <typename T, typename... Args>
  void Add(Args&&... args) {
    Add(std::make_unique<T>(std::forward<Args>(args)...), util::GetClassName<T>());
  }
  // The log and the profiler know the pass by this name, a literal.
  void Add(std::unique_ptr<Pass> pass, std::string_view passName);

  std::string name;
  bool verbose = false;  // logs its name and that of every pass
  PassList passes;
};

struct PassRunResult {
  bool ok = true;
  PassList completed;  // those that provide a result, in order
};

struct PassManager {
  // Runs the passes in order, up to the first that fails: this one and those behind it stay in the
  // pipeline. What the others did to the graph stays too.
  static PassRunResult Run(PassPipeline& pipeline, Graph& graph);
  static PassRunResult Run(PassPipeline& pipeline, Module& module);
};

}  // namespace quiren::qir
