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

// A pass rewrites a graph in place while a network is compiled, for example to simplify it.
class Pass {
 public:
  virtual ~Pass() = default;

  // Rewrites the graph. Returns false if the compilation must end. Even then the graph must stay
  // valid.
  virtual bool Run(Graph& graph) = 0;
  // Runs the pass on each graph of the module, in order. Returns false at the first that fails.
  virtual bool RunOnModule(Module& module);

  // Returns true if later passes or the compiler read members of this pass after it has run. Other
  // passes are destroyed as soon as they have succeeded.
  virtual bool ProvidesResult() const { return false; }

  std::string_view name;  // set by the pipeline
  // The passes that ran earlier in the pipeline and provide a result. Only set while this pass
  // runs; search it with FindCompletedPass.
  llvm::ArrayRef<std::unique_ptr<Pass>> completedPasses;
};

// A pass that looks at all graphs of a network together. Running it on a single graph is a mistake
// in our own code, which aborts the process.
class ModulePass : public Pass {
 public:
  virtual bool Run(Module& module) = 0;
  bool Run(Graph& graph) final;
  bool RunOnModule(Module& module) final { return Run(module); }
};

// Returns the last pass of class T among the completed ones, or nullptr if there is none.
template <typename T>
T* FindCompletedPass(llvm::ArrayRef<std::unique_ptr<Pass>> completed) {
  for (size_t i = completed.size(); i-- > 0;) {
    if (T* pass = dynamic_cast<T*>(completed[i].get())) return pass;
  }
  return nullptr;
}

// Passes that run one after another.
struct PassPipeline {
  // Appends a pass of class T that is constructed from `args`.
  template <typename T, typename... Args>
  void Add(Args&&... args) {
    Add(std::make_unique<T>(std::forward<Args>(args)...), util::GetClassName<T>());
  }
  // `passName` stands for the pass in the log and in profiles. It isn't copied: pass a literal.
  void Add(std::unique_ptr<Pass> pass, std::string_view passName);

  std::string name;
  bool verbose = false;  // log the names of the pipeline and of each pass that runs
  PassList passes;
};

struct PassRunResult {
  bool ok = true;
  PassList completed;  // the passes that provide a result, in the order in which they ran
};

struct PassManager {
  // Runs the passes in order and stops at the first that fails. A pass that succeeds leaves nullptr
  // in its place in the pipeline, so a pipeline can run only once. After a failure, the graph keeps
  // all changes that were made until then, and the pipeline keeps the pass that failed and those
  // behind it.
  static PassRunResult Run(PassPipeline& pipeline, Graph& graph);
  static PassRunResult Run(PassPipeline& pipeline, Module& module);
};

}  // namespace quiren::qir
