#include "compiler/Target.h"

#include <cstring>

#include "common/Log.h"
#include "compiler/allocator/BufferMapping.h"
#include "compiler/graphite/CostModel.h"
#include "qir/SupportChecker.h"
#include "runtime/BufferAllocation.h"
#include "runtime/MemoryManager.h"

namespace quiren::compiler {
namespace {

// Returns a new id for the memory object of a program. The ids of objects are those of tensors, so
// this creates a tensor, which is only needed for its id.
uint64_t CreateProgramId(qir::Context& context, uint32_t size) {
  return context.CreateTensor({qir::DataType::UInt8, {size}})->GetId();
}

}  // namespace

std::vector<bool> Target::GetSupportedOperations(const qir::Graph& graph) const {
  const auto checker = MakeSupportChecker(graph);
  checker->VisitGraph();
  return checker->GetVerdicts();
}

std::vector<std::string> Target::GetUnsupportedReasons(const qir::Graph& graph) const {
  const auto checker = MakeSupportChecker(graph);
  checker->VisitGraph();
  return checker->GetMessages();
}

qir::PassPipeline Target::BuildQirPipeline() const {
  return {.name = fmt::format("{} QIR Passes", GetName()), .passes = {}};
}

std::unique_ptr<graphite::CostModel> Target::MakeCostModel() const { return nullptr; }

qir::PassRunResult Target::RunQirPipeline(qir::Graph& graph) const {
  qir::PassPipeline pipeline = BuildQirPipeline();
  qir::PassRunResult result = qir::PassManager::Run(pipeline, graph);
  if (!result.ok) LogError("Fail to run QIR pipeline of {}", GetName());
  return result;
}

// Allocates a buffer for the commands of a program. `size` is std::nullopt if the commands are too
// large for a size of 32 bits. Logs `error` and returns std::nullopt in that case, and if there is
// no memory.
std::optional<Target::Program> Target::AllocateProgram(MemoryManager& manager,
                                                       std::optional<uint32_t> size,
                                                       std::string_view error) {
  uint64_t handle = dla::kNoHandle;
  if (size) {
    handle = manager.Allocate(*size, dla::BufferType::kCode, dla::MemoryAffinity::kDram,
                              /*owner=*/nullptr);
  }
  if (handle == dla::kNoHandle) {  // the size is too large, or there is no memory
    LogError("{}", error);
    return std::nullopt;
  }
  return Program{.handle = handle, .size = *size, .bindings = {}};
}

// Copies commands into a new buffer of the device's memory. Returns std::nullopt and logs `error`
// if there is no memory.
std::optional<Target::Program> Target::WriteBytes(MemoryManager& manager,
                                                  std::span<const std::byte> commands,
                                                  dla::BindingList bindings,
                                                  std::string_view error) {
  const auto size = static_cast<uint32_t>(commands.size());
  std::optional<Program> program = AllocateProgram(manager, size, error);
  if (!program) return std::nullopt;
  if (size != 0) std::memcpy(manager.GetHostPtr(program->handle), commands.data(), size);
  program->bindings = std::move(bindings);
  return program;
}

// Puts together what a backend has made of its part of the network:
// - `objects`: the tensors that need memory, with the values of constants
// - `map`: in which buffer each of these tensors lies
// - `programs`: buffers with commands
// - `operands`: which tensors are inputs and outputs
//
// Returns nullptr if it can't allocate memory for the constants.
std::unique_ptr<dla::CompiledResult> Target::MakeResult(qir::Context& context,
                                                        MemoryManager& manager,
                                                        const dla::ObjectDeclTable& objects,
                                                        dla::MemoryMap map,
                                                        llvm::MutableArrayRef<Program> programs,
                                                        dla::IOOpndToTensorMap operands) const {
  // Write the constants to their buffers.
  if (!AllocateAndFillStaticBuffers(objects, map, manager)) return nullptr;

  // Add the programs to `map`.
  std::vector<dla::CodeInfo> code;
  for (Program& program : programs) {
    const uint64_t id = CreateProgramId(context, program.size);
    map.AddCodeObject(id, program.size, program.handle);
    code.push_back({id, std::move(program.bindings)});
  }
  return std::make_unique<dla::CompiledResult>(kind_, std::move(code), std::move(map),
                                               std::move(operands));
}

std::unique_ptr<dla::CompiledResult> Target::MakeResult(qir::Graph& graph, MemoryManager& manager,
                                                        const dla::ObjectDeclTable& objects,
                                                        Program program) const {
  AllocationResult allocation;
  for (const auto& [id, object] : objects) allocation.PlaceInOwnBuffer(id, object);
  return MakeResult(graph.GetContext(), manager, objects,
                    dla::MemoryMap::Build(allocation.objects, std::move(allocation.buffers)),
                    program, dla::BuildIOOpndToTensorMap(graph));
}

}  // namespace quiren::compiler
