#include "compiler/CompileJob.h"

#include "common/Log.h"
#include "compiler/EmissionProgress.h"
#include "compiler/directcouple/BindHardwareSemaphores.h"
#include "qir/Graph.h"
#include "qir/serialization/GraphSerializer.h"
#include "runtime/BufferAllocation.h"
#include "runtime/Device.h"
#include "runtime/Runtime.h"

namespace quiren::compiler {
namespace {

// The names that reports have for the kinds and the types of buffers, in the order of
// dla::MemoryAffinity and dla::BufferType.
constexpr const char* kAffinities[] = {"UNKNOWN", "L1", "L2", "DRAM"};
constexpr const char* kTypes[] = {"Unknown", "Input", "Output", "Temporary", "Static", "Code"};

// How many bytes there are in buffers of each type and each kind of memory.
struct SizeTable {
  uint64_t& At(const dla::BufferRecord& buffer) {
    return bytes[static_cast<int>(buffer.bufferType)][static_cast<int>(buffer.memoryAffinity)];
  }

  uint64_t bytes[std::size(kTypes)][std::size(kAffinities)] = {};
};

// Prints a table of how much memory a result takes: a row each for buffers with inputs, outputs,
// temporary objects and constants, and a column for each kind of memory. Each cell has the size of
// the buffers and, in parentheses, of the objects in them.
void PrintBufferSummary(std::ostream& os, const CompilerOptions& options, TargetId::Kind target,
                        const dla::MemoryMap& map) {
  SizeTable buffers, objects;
  for (const dla::BufferRecord& buffer : map.mBufferMap) buffers.At(buffer) += buffer.targetSize;
  for (const dla::MemoryObject& object : map.mObjectMap) {
    objects.At(map.mBufferMap[object.bufferIdx]) += object.objSize;
  }

  // Print the sizes of the on-chip memories, and the heads of the columns.
  os << "============== " << TargetId::KindName(target) << " ==============\n"
     << fmt::format(" L1 Size(bytes) = {}\n L2 Size(bytes) = {}\nBuffer allocation summary:\n",
                    options.l1Size, options.l2Size)
     << "         \\";
  for (const char* affinity : kAffinities) os << fmt::format("{:>22}", affinity);
  os << "\n";

  // Print a row for each type of buffer.
  using enum dla::BufferType;
  for (const dla::BufferType type : {kInput, kOutput, kTemporary, kStatic}) {
    const auto row = static_cast<int>(type);
    os << fmt::format("{:<10}", kTypes[row]);
    for (size_t i = 0; i < std::size(kAffinities); ++i) {
      os << fmt::format("{:>10}({:>10})", buffers.bytes[row][i], objects.bytes[row][i]);
    }
    os << "\n";
  }
}

// Declares inputs and outputs of 16-bit floats as 32-bit floats, since the caller uses these. Only
// changes `objDataType`, and not `objRawDataType`, which is the type in memory. InsertConversions
// compares both types to find out where the caller's tensors must be converted.
void RestoreFloat32IO(dla::MemoryMap& map) {
  for (dla::MemoryObject& object : map.mObjectMap) {
    const dla::BufferType type = map.mBufferMap[object.bufferIdx].bufferType;
    const bool isIO = type == dla::BufferType::kInput || type == dla::BufferType::kOutput;
    if (isIO && object.objDataType == qir::DataType::Float16) {
      object.objDataType = qir::DataType::Float32;
    }
  }
}

bool RunSemaphorePass(dla::CompiledResult& result, MemoryManager& manager) {
  constexpr const char* kName = "BindHardwareSemaphorePass";
  const auto timer = util::Profiler::StartTimer({kName, kName, "Compiler CompiledResult Passes"});
  if (BindHardwareSemaphores(result, manager)) return true;
  LogError("Fail to run {}", kName);
  return false;
}

// Returns whether the device can address all buffers at the same time, and logs an error if not.
// Also counts the inputs and outputs, which get their memory later.
bool FitsAddressSpace(const dla::MemoryMap& map, const MemoryManager& manager,
                      TargetId::Kind target) {
  uint64_t bytes = 0;
  for (const dla::BufferRecord& buffer : map.mBufferMap) bytes += buffer.targetSize;
  if (bytes <= manager.GetAddressableSize()) return true;
  LogError("{} has no addresses for {} bytes", TargetId::KindName(target), bytes);
  return false;
}

// Stores the graph in the result, so that the device can derive dynamic shapes from it. Marks the
// result if some shapes are known only when it has run.
bool AttachGraph(dla::CompiledResult& result, const qir::Graph& graph) {
  for (const qir::Layer& layer : graph) {
    if (layer.Is<qir::GenerateProposalsLayer, qir::BoxNmsLimitLayer>()) {
      result.mHeader |= dla::CompiledResult::kDataDependentShape;
    }
  }
  return qir::SerializeGraph(result, graph);
}

}  // namespace

// Starts to compile one step of the plan. Most backends compile the whole step here. The others
// pause, and Resume and Finish let them go on. If anything fails here, Finish returns an error.
CompileJob::CompileJob(const StepContext& context, const ExecutionStep& step)
    : context_(context),
      step_(step),
      timer_(util::Profiler::StartTimer({TargetId::KindName(step.target),
                                         TargetId::KindLongName(step.target), "Compiler Status"})),
      device_(context.runtime.GetOrCreateDevice(step.target)) {
  if (!device_) {
    LogError("Fail to create device for {}", TargetId::KindName(step.target));
    return;
  }
  TargetList targets = CreateTargetsForKinds({&step_.target, 1}, context.options);
  if (targets.empty()) return;
  target_ = std::move(targets.front());

  // A backend that can pause is a coroutine: Compile only creates it, and Resume lets it run until
  // it pauses for the first time. All other backends have finished when Compile returns.
  task_ = target_->Compile(*step.subgraph, *device_);
  if (!task_.IsReady()) Resume();

  // If the backend has finished, stop measuring its time: other steps may be compiled before Finish
  // is called.
  if (task_.IsReady()) timer_.Stop();
}

void CompileJob::Resume() {
  task_.Resume();

  // If passes have changed the network's inputs or outputs to 16-bit floats, the caller still uses
  // 32-bit floats. So declare these inputs and outputs as 32-bit floats, while they stay 16-bit
  // floats in memory. From this difference, RunGlobalPasses knows where conversions are needed.
  EmissionProgress* progress = task_.GetProgress();
  if (context_.restoreFloat32IO && progress && progress->state == EmissionProgress::kObjectsReady) {
    progress->objects.PromoteFloat16();
  }
}

// Resumes the backend until it ends, and completes its result: with hardware semaphores, with
// memory, and with what the device must know about types and shapes.
CompileStatus CompileJob::Finish() {
  if (!target_) return CompileStatus::kTargetCodeGen;
  while (!task_.IsReady()) Resume();
  std::unique_ptr<dla::CompiledResult> result = task_.TakeResult();
  if (!result) {
    LogError("Fail to emit native code for {}", target_->GetName());
    return CompileStatus::kTargetCodeGen;
  }

  // Number the hardware semaphores in the result's commands.
  MemoryManager& manager = device_->GetMemoryManager();
  if (!RunSemaphorePass(*result, manager)) return CompileStatus::kTargetCodeGen;

  // Allocate memory for the result, if the device can address that many bytes.
  if (!FitsAddressSpace(result->mMemoryMap, manager, step_.target) ||
      !AllocateCompiledResultBuffers(*result, manager)) {
    LogError("Can't map buffers");
    return CompileStatus::kOutOfMemory;
  }

  if (context_.options.showMemorySummary) {
    PrintBufferSummary(context_.report, context_.options, step_.target, result->mMemoryMap);
  }

  // Declare inputs and outputs as 32-bit floats if the caller uses these, while the backend stores
  // 16-bit floats. From this difference, InsertConversions knows where conversions are needed.
  if (context_.restoreFloat32IO) RestoreFloat32IO(result->mMemoryMap);

  // If shapes are dynamic, the device needs the graph to derive them.
  if (result->HasDynamicShape() && !AttachGraph(*result, *step_.subgraph)) {
    return CompileStatus::kTargetCodeGen;
  }

  result->SetDeviceGroup(step_.deviceGroup);
  result_ = std::move(result);
  timer_.Stop();
  return CompileStatus::kSuccess;
}

}  // namespace quiren::compiler
