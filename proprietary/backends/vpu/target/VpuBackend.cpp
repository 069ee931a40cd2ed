#include "proprietary/backends/vpu/target/VpuBackend.h"

#include <cstring>
#include <iostream>

#include "common/TuningKeys.h"
#include "compiler/CompilerOptions.h"
#include "compiler/allocator/BufferMapping.h"
#include "proprietary/backends/vpu/CommandDump.h"
#include "proprietary/backends/vpu/Hardware.h"
#include "proprietary/backends/vpu/engines/Operands.h"
#include "proprietary/backends/vpu/passes/Pipeline.h"
#include "proprietary/backends/vpu/support/VpuSupportChecker.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/OpOriginMap.h"
#include "runtime/Device.h"

namespace quiren::vpu {
namespace {

using compiler::BufferMappingMode;

// Remembers the types that a graph's inputs and outputs have before the passes run. The passes turn
// symmetric Int8 into asymmetric Int8. But other accelerators exchange this data with the DSP, and
// still know it by its first type.
class InterfaceTypes {
 public:
  explicit InterfaceTypes(const qir::Graph& graph) {
    for (const qir::Input* input : graph.inputs) inputs_.push_back(input->shape.type);
    for (const qir::OutputLayer* output : graph.outputs) {
      outputs_.push_back(output->GetInput(0)->shape.type);
    }
  }

  // Adds the outputs, and those inputs that a layer reads, to `objects`, with the types that they
  // had before the passes.
  void Declare(const qir::Graph& graph, dla::ObjectDeclTable& objects) const {
    for (size_t i = 0; i < inputs_.size(); ++i) {
      if (graph.inputs[i]->uses.empty()) continue;
      Declare(*graph.inputs[i], dla::ObjectKind::kInput, inputs_[i], objects);
    }
    for (size_t i = 0; i < outputs_.size(); ++i) {
      Declare(*graph.outputs[i]->GetInput(0), dla::ObjectKind::kOutput, outputs_[i], objects);
    }
  }

 private:
  static void Declare(const qir::Tensor& tensor, dla::ObjectKind kind, qir::DataType type,
                      dla::ObjectDeclTable& objects) {
    const qir::Shape& shape = tensor.shape;
    objects.Insert(tensor.GetId(), {.kind = kind,
                                    .dataType = type,
                                    .rawDataType = type,
                                    .size = shape.IsDynamic() ? 0 : shape.GetByteSize(),
                                    .dims = shape});
  }

  std::vector<qir::DataType> inputs_, outputs_;
};

// All commands of a graph, and the data about them from which Compile() makes the compiled result.
struct Commands {
  std::vector<CommandRecord> records;
  dla::ObjectDeclTable objects;    // the data that the commands read and write
  dla::BindingList bindings;       // where the records need the numbers of buffers
  OrderGraph order;                // the order in which the commands run
  platforms::OpOriginMap origins;  // the layers that the commands come from
};

// Appends the command for a layer to `commands`. Returns false, and logs an error, if there is no
// command for it.
bool AddCommand(const qir::Layer& layer, qir::Context& context, const LocalMemory& memory,
                Commands& commands) {
  const uint64_t index = commands.records.size();
  const uint64_t startOfRecord = index * sizeof(CommandRecord);  // the records have no gaps
  CommandRecord& record = commands.records.emplace_back();

  // Write the record. Meanwhile, `operands` lists the tensors of the command in `objects`. In
  // `bindings`, it lists where in the record the number of each tensor's buffer must be written.
  Operands operands(context, startOfRecord, commands.objects, commands.bindings);
  if (!BuildCommand(layer, memory, record, operands)) return false;

  // Add the command to the schedule, with its results and the results of other commands that it
  // reads. By that, PlaceObjects() knows how long each result is needed.
  OrderGraph::Command& scheduled = commands.order.AppendInSequence();
  scheduled.inputs = operands.GetDependencies();
  for (const qir::OpResult& result : layer.GetOutputs()) {
    scheduled.outputs.push_back(result.GetId());
  }
  commands.origins.AddLayer(index, layer);
  return true;
}

// Makes a command for each layer of the graph but its OutputLayers. Returns false, and logs an
// error, if there is no command for one of them.
bool MakeCommands(const qir::Graph& graph, const LocalMemory& memory, Commands& commands) {
  commands.records.reserve(graph.size());
  commands.order.AddSequence();  // the commands run one after the other
  for (const qir::Layer& layer : graph) {
    if (layer.Is<qir::OutputLayer>()) continue;
    if (!AddCommand(layer, graph.GetContext(), memory, commands)) return false;
  }
  return true;
}

// Decides where the data that the commands read and write lies in memory.
//
// A command names an object by the number of a buffer, without an offset, so that each object must
// lie at the start of a buffer. kTiered ensures that, whatever the caller's options are. Without L1
// and L2, all objects lie in ordinary memory.
dla::MemoryMap PlaceObjects(const CompilerOptions& options, const Commands& commands) {
  CompilerOptions ownOptions = options;
  ownOptions.bufferMapping = static_cast<uint8_t>(BufferMappingMode::kTiered);
  ownOptions.l1Size = ownOptions.l2Size = 0;
  const auto mapping = compiler::CreateBufferMapping(
      {.options = ownOptions, .objects = commands.objects, .schedule = commands.order});
  return compiler::BuildMemoryObjectTable(*mapping);
}

// Returns the version of each operation that the commands use.
VPUOpInfo CollectVersions(const std::vector<CommandRecord>& records) {
  VPUOpInfo info;
  for (const CommandRecord& record : records) {
    info.versions[static_cast<uint16_t>(record.opType)] = record.opVersion;
  }
  return info;
}

// Sets the flags that depend on the commands, so that a device needn't read the commands to know
// them.
void SetFlags(const std::vector<CommandRecord>& records, VPUCompiledOptions& options) {
  const auto isOf = [](OpType type) {
    return [type](const CommandRecord& record) { return record.opType == type; };
  };
  if (llvm::any_of(records, isOf(OpType::CUSTOM_OP))) {
    options.flags |= VPUCompiledOptions::kHasCustomLayer;
  }
  if (llvm::all_of(records, isOf(OpType::BUILTIN_CV_OP))) {
    options.flags |= VPUCompiledOptions::kCvOnly;
  }
}

// Returns for how many cores of the DSP to compile the network.
size_t CountCores(const VPUCompiledOptions& hardware) {
  const int64_t wanted = tuning::kSetVpuSMPCoreNum.Get();
  if (wanted == 1 || wanted == 2) return wanted;
  return hardware.Has(VPUCompiledOptions::kDualCore) ? 2 : 1;
}

// Adds to the result what a device needs to know beside the commands: the properties of the DSP,
// and the versions of the operations. With `hasDebugInfo`, also adds which layers the commands come
// from.
void AddSections(const Commands& commands, VPUCompiledOptions hardware, bool hasDebugInfo,
                 dla::CompiledResult& result) {
  SetFlags(commands.records, hardware);
  if (hasDebugInfo) platforms::WriteOpOriginSection(result, commands.origins);
  result.mRawSections.emplace_back(kOptionsSection, ToBytes(hardware));
  result.mRawSections.emplace_back(kOpVersionsSection, ToBytes(CollectVersions(commands.records)));
}

}  // namespace

std::unique_ptr<SupportChecker> VpuBackend::MakeSupportChecker(const qir::Graph& graph) const {
  return std::make_unique<VpuSupportChecker>(GetKind(), options, graph);
}

qir::PassPipeline VpuBackend::BuildQirPipeline() const {
  return MakeQirPipeline(GetLocalMemory(GetHardware(options, GetKind())));
}

// Turns a graph into a compiled result for the DSP: commands, constants, and the memory that they
// need. Returns nullptr, and logs an error, if this fails, for example because the DSP can't run a
// layer.
compiler::Task VpuBackend::Compile(qir::Graph& graph, Device& device) {
  const InterfaceTypes types(graph);  // of the inputs and outputs, which the passes can change
  if (!RunQirPipeline(graph).ok) return nullptr;

  // List the tensors that need memory, beginning with the inputs and outputs. MakeCommands() adds
  // all others while it makes a command for each layer.
  const VPUCompiledOptions hardware = GetHardware(options, GetKind());
  Commands commands;
  types.Declare(graph, commands.objects);
  if (!MakeCommands(graph, GetLocalMemory(hardware), commands)) return nullptr;

  // Copy the commands to the device's memory. They don't say yet in which buffers the tensors lie.
  // This is written into them before an inference, at the places that `bindings` lists.
  MemoryManager& manager = device.GetMemoryManager();
  auto program = WriteProgram(manager, commands.records, std::move(commands.bindings));
  if (!program) return nullptr;

  // Give each tensor a place in a buffer, and put the result together.
  dla::MemoryMap places = PlaceObjects(options, commands);
  auto result = MakeResult(graph.GetContext(), manager, commands.objects, std::move(places),
                           *program, dla::BuildIOOpndToTensorMap(graph));
  if (!result) return nullptr;

  // The result has an entry for the program. Repeat it for each core of the DSP: all cores run the
  // same commands.
  result->mCodeInfoTable.resize(CountCores(hardware), result->mCodeInfoTable.front());
  AddSections(commands, hardware, options.debugInfo, *result);
  return result;
}

// Prints all commands of a compiled result. They lie one behind the other in its code buffer.
void VpuBackend::DumpCommands(const dla::CompiledResult& result, Device& device) const {
  MemoryManager& manager = device.GetMemoryManager();
  const uint8_t* code =
      result.GetCodeHostAddress([&](uint64_t handle) { return manager.GetHostPtr(handle); }, 0);
  const uint64_t count = result.GetCodeBuffer(0).targetSize / sizeof(CommandRecord);
  for (uint64_t i = 0; i < count; ++i) {
    CommandRecord record;
    std::memcpy(&record, code + i * sizeof record, sizeof record);
    DumpVpuCommand(std::cout, record);
  }
}

}  // namespace quiren::vpu
