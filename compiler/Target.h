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

// The element types that a target supports: a mask for each layer kind, indexed by qir::LayerKind.
// Each target has its own meaning of the bits.
struct SupportOverview {
  std::string_view title = "Empty Table";
  TargetId::Kind target = TargetId::UnknownTarget;
  std::span<const uint64_t> typeMasks = {};
};

// A backend of the compiler: tells which layers it can run, and compiles graphs of such layers.
// A compilation uses several targets of the same kind, which TargetRegistry makes: the planner has
// one, each step of the execution plan has one, and some passes have their own.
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

  // Return one element for each layer of the graph, in order. GetSupportedOperations tells whether
  // this target can run the layer, and GetUnsupportedReasons why it can't. The reason is empty if
  // the target can run the layer, but also if the target gives no reasons, such as EDMA 2.0.
  std::vector<bool> GetSupportedOperations(const qir::Graph& graph) const;
  std::vector<std::string> GetUnsupportedReasons(const qir::Graph& graph) const;

  // Returns the element types that the target supports, by default an empty table. Only for tests
  // and for debugging.
  virtual SupportOverview GetSupportOverview() const { return {.target = kind_}; }

  // Compiles a graph that has only OutputLayers and layers that this target supports. EDMA and the
  // QVM also compile bridges, which convert tensors (see Bridges.h). `device` is of this target's
  // kind, and the result gets its memory from `device`. This target, the graph and the device must
  // outlive the task.
  virtual Task Compile(qir::Graph& graph, Device& device) = 0;

  // Returns the passes with which Compile begins. By default there are none.
  virtual qir::PassPipeline BuildQirPipeline() const;

  // Returns a model of what it costs to compute layers tile by tile, or nullptr if the target has
  // none.
  virtual std::unique_ptr<graphite::CostModel> MakeCostModel() const;

  // Prints the commands of a result to standard output, by default nothing. Only for tests and for
  // debugging.
  virtual void DumpCommands(const dla::CompiledResult& /*result*/, Device& /*device*/) const {}

 protected:
  // Returns the rules that tell which layers of the graph this target supports.
  virtual std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const = 0;

  // Runs the passes of BuildQirPipeline, and logs an error if one fails. A backend calls this at
  // the beginning of Compile.
  qir::PassRunResult RunQirPipeline(qir::Graph& graph) const;

  // Commands in a buffer of the device's memory.
  struct Program {
    uint64_t handle;            // of the buffer, as MemoryManager knows it
    uint32_t size;              // in bytes
    dla::BindingList bindings;  // where the addresses of memory objects go in the commands
  };
  // Allocates a buffer for a program, which has no bindings yet. `size` is std::nullopt if the
  // program is too large for a size of 32 bits. Returns std::nullopt and logs `error` in that case,
  // and if there is no memory.
  static std::optional<Program> AllocateProgram(MemoryManager& manager,
                                                std::optional<uint32_t> size,
                                                std::string_view error);
  // Copies commands into a new buffer. Returns std::nullopt and logs `error` if there is no memory.
  template <typename Command>
  static std::optional<Program> WriteProgram(
      MemoryManager& manager, const std::vector<Command>& commands, dla::BindingList bindings,
      std::string_view error = "Fail to allocate command buffer!") {
    return WriteBytes(manager, std::as_bytes(std::span(commands)), std::move(bindings), error);
  }

  // Puts together what Compile returns: writes the constants among `objects` to their places in
  // `map`, and adds the programs. Moves `bindings` out of each element of `programs` into the
  // result. Returns nullptr if it can't allocate memory for the constants.
  std::unique_ptr<dla::CompiledResult> MakeResult(qir::Context& context, MemoryManager& manager,
                                                  const dla::ObjectDeclTable& objects,
                                                  dla::MemoryMap map,
                                                  llvm::MutableArrayRef<Program> programs,
                                                  dla::IOOpndToTensorMap operands) const;
  // Returns a compiled result that has only one program. Each memory object in `objects` gets a
  // buffer of its own.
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
