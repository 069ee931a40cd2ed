#pragma once

#include <functional>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "compiler/CompilerOptions.h"
#include "compiler/Target.h"

namespace quiren {

// The targets that the compiler can normally use on this machine. Each registers a factory while
// the library is loaded.
class TargetRegistry {
 public:
  using Factory = std::function<std::unique_ptr<compiler::Target>(compiler::TargetId::Kind,
                                                                  const CompilerOptions&)>;

  static TargetRegistry& Get();

  // Does nothing for a kind that already has a factory.
  void Register(compiler::TargetId::Kind kind, Factory factory) {
    factories_.emplace(kind, std::move(factory));
  }
  bool IsRegistered(compiler::TargetId::Kind kind) const { return factories_.contains(kind); }

  // Returns nullptr if the kind has no factory, or if its factory returns nullptr.
  std::unique_ptr<compiler::Target> CreateTarget(const CompilerOptions& options,
                                                 compiler::TargetId::Kind kind) const;

 private:
  std::map<compiler::TargetId::Kind, Factory> factories_;
};

namespace compiler {

using TargetList = std::vector<std::unique_ptr<Target>>;

// Makes one target of each kind, in the order of `kinds`. Leaves out a target that can't be made,
// for instance because its driver library is missing, and logs an error.
TargetList CreateTargetsForKinds(std::span<const TargetId::Kind> kinds,
                                 const CompilerOptions& options);

// Makes all targets that a compilation may use: the QVM, then those of the options.
TargetList CreateTargets(const CompilerOptions& options);

// Returns for each layer of the graph, in order, whether any of the targets can run it.
std::vector<bool> QuerySupportedLayers(const TargetList& targets, const qir::Graph& graph);

// Returns for each layer of the graph, in order, why some of the targets can't run it: a line for
// each reason, which names the target.
std::vector<std::string> QueryUnsupportedReasons(const TargetList& targets,
                                                 const qir::Graph& graph);

}  // namespace compiler
}  // namespace quiren
