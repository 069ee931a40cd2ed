#pragma once

#include <functional>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "compiler/CompilerOptions.h"
#include "compiler/Target.h"

namespace quiren {

// The targets that this machine has. They register while the library is loaded, before anything is
// compiled.
class TargetRegistry {
 public:
  using Factory = std::function<std::unique_ptr<compiler::Target>(compiler::TargetId::Kind,
                                                                  const CompilerOptions&)>;

  static TargetRegistry& Get();

  // The first factory of a kind holds.
  void Register(compiler::TargetId::Kind kind, Factory factory) {
    factories_.emplace(kind, std::move(factory));
  }
  bool IsRegistered(compiler::TargetId::Kind kind) const { return factories_.contains(kind); }

  // Null when the kind has no factory, or that can't make one.
  std::unique_ptr<compiler::Target> CreateTarget(const CompilerOptions& options,
                                                 compiler::TargetId::Kind kind) const;

 private:
  std::map<compiler::TargetId::Kind, Factory> factories_;
};

namespace compiler {

using TargetList = std::vector<std::unique_ptr<Target>>;

// One target of each kind, in the order of the list. One that can't be had, as without its driver,
// leaves a line in the log.
TargetList CreateTargetsForKinds(std::span<const TargetId::Kind> kinds,
                                 const CompilerOptions& options);

// All that a compilation may use: the QVM, then those of the options.
TargetList CreateTargets(const CompilerOptions& options);

// For each layer of the graph whether any of these targets can run it.
std::vector<bool> QuerySupportedLayers(const TargetList& targets, const qir::Graph& graph);

}  // namespace compiler
}  // namespace quiren
