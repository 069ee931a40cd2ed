#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "common/TargetId.h"
#include "compiler/Task.h"
#include "qir/passes/Pass.h"

namespace quiren {
struct CompilerOptions;
class Device;
class MemoryManager;
class SupportChecker;
namespace dla {
class ObjectDeclTable;
}
namespace qir {
class Context;
}
}  // namespace quiren

namespace quiren::compiler {

namespace graphite {
class CostModel;
}

// The element types that a target takes, as one mask for each layer kind. What the bits mean is up
// to the target.
struct SupportOverview {
  std::string_view title = "Empty Table";
  TargetId::Kind target = TargetId::UnknownTarget;
  std::span<const uint64_t> typeMasks = {};
};

// A backend of the compiler. The planner and each step have targets of their own, which the
// factories of TargetRegistry make.
class Target {
 public:
  // The options must outlive the target.
  Target(TargetId::Kind kind, const CompilerOptions& compilerOptions)
      : options(compilerOptions), kind_(kind) {}
  virtual ~Target() = default;
  Target(const Target&) = delete;
  Target& operator=(const Target&) = delete;

  TargetId::Kind GetKind() const { return kind_; }
  std::string_view GetName() const { return TargetId::KindName(kind_); }

  // For each layer of the graph, in order: whether this target can run it, and what is against it.
  std::vector<bool> GetSupportedOperations(const qir::Graph& graph) const;
  std::vector<std::string> GetUnsupportedReasons(const qir::Graph& graph) const;
  // For tools that look into a backend, as DumpCommands is: the compiler calls neither.
  virtual SupportOverview GetSupportOverview() const { return {.target = kind_}; }

  // Compiles a graph of supported layers, and of OutputLayers, which have no result, for the device
  // of this target's kind, whose memory the result is made for. Both outlive the task.
  virtual Task Compile(qir::Graph& graph, Device& device) = 0;

  // The passes that prepare a graph for Compile, which runs them itself. Some targets need none.
  virtual qir::PassPipeline BuildQirPipeline() const;

  // What it costs to compute layers in tiles. Null when the target has no idea.
  virtual std::unique_ptr<graphite::CostModel> MakeCostModel() const;

  // Prints the commands of a result to standard output, for debugging.
  virtual void DumpCommands(const dla::CompiledResult& /*result*/, Device& /*device*/) const {}

 protected:
  // The rules by which this target takes layers.
  virtual std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const = 0;

  // What Compile begins with. Logs a failure.
  qir::PassRunResult RunQirPipeline(qir::Graph& graph) const;

  // Commands in memory of the device, and where addresses go in them.
  struct Program {
    uint64_t handle;
    uint32_t size;
    dla::BindingList bindings;
  };
  // Puts commands there. Nothing, and the error in the log, when there is no memory.
  template <typename Command>
  static std::optional<Program> WriteProgram(
      MemoryManager& manager, const std::vector<Command>& commands, dla::BindingList bindings,
      std::string_view error = "Fail to allocate command buffer!") {
    return WriteBytes(manager, std::as_bytes(std::span(commands)), std::move(bindings), error);
  }

  // What Compile ends with: writes the constants to their places in the map, and adds the programs,
  // whose bindings it takes. Null when there is no memory left.
  std::unique_ptr<dla::CompiledResult> MakeResult(qir::Context& context, MemoryManager& manager,
                                                  const dla::ObjectDeclTable& objects,
                                                  dla::MemoryMap map,
                                                  llvm::MutableArrayRef<Program> programs,
                                                  dla::IOOpndToTensorMap operands) const;
  // The same with one program, and a buffer for every object.
  std::unique_ptr<dla::CompiledResult> MakeResult(qir::Graph& graph, MemoryManager& manager,
                                                  const dla::ObjectDeclTable& objects,
                                                  Program program) const;

  const CompilerOptions& options;

 private:
  static std::optional<Program> WriteBytes(MemoryManager& manager,
                                           std::span<const std::byte> commands,
                                           dla::BindingList bindings, std::string_view error);

  TargetId::Kind kind_;
};

}  // namespace quiren::compiler
