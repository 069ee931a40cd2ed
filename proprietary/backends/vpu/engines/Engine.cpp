#include "proprietary/backends/vpu/engines/Engine.h"

#include "common/Log.h"
#include "proprietary/backends/vpu/engines/Operands.h"
#include "qir/LayerQueries.h"
#include "qir/SupportChecker.h"

namespace quiren::vpu {

#define ENGINE(kind, name, plan, bind) Failure plan(const Job& job, CommandRecord& record);
#include "proprietary/backends/vpu/engines/Engines.def"

namespace {

using namespace qir;

// Returns the layer that the command computes: the main member of a CompositeLayer, or any other
// layer itself. The further members of a composite are an activation, which the same command
// applies, or reshapes, which need no command because they move no data.
const Layer& FindMainLayer(const Layer& layer) {
  if (!layer.Is<CompositeLayer>()) return layer;
  if (const auto* found = FindLayer<ConvolutionBase>(layer)) return *found;
  if (const auto* found = FindLayer<ElementWiseBase>(layer)) return *found;
  if (const auto* found = FindLayer<Pool2DBase>(layer)) return *found;
  if (const auto* found = FindLayer<SoftMaxLayer>(layer)) return *found;
  return layer;
}

// Returns what a single command has to compute for a layer. For a CompositeLayer, this is the main
// member, such as a convolution, together with the activation, if any, that is fused with it.
// Reshapes around a softmax aren't part of the job.
Job MakeJob(const Layer& layer, const LocalMemory& memory) {
  Job job{FindMainLayer(layer), memory};
  if (const auto* composite = layer.As<CompositeLayer>(); composite && &job.layer != &layer) {
    for (const Layer& member : composite->layers) {
      if (&member != &job.layer) job.activation = GetActivation(member);
    }
  }
  return job;
}

// HasEmptyExtent() returns whether a parameter record has a field of the type Dims3 or Dims4 with
// an extent of 0, for example a tile without rows. PlanCommand() rejects such a record, because
// these tiles can't cover a tensor. Fields that are arrays aren't checked.
//
// The macros below define one function for each record of Parameters.def. This one is for NoParams,
// which has no fields.
template <typename Params>
bool HasEmptyExtent(const Params&) {
  return false;
}

bool IsEmpty(const Dims3& dims) { return dims.d == 0 || dims.w == 0 || dims.h == 0; }
bool IsEmpty(const Dims4& dims) { return dims.d == 0 || dims.w == 0 || dims.h == 0 || dims.n == 0; }
template <typename T>
bool IsEmpty(const T&) {
  return false;
}

#define VPU_RECORD(Type, label, size)                        \
  bool HasEmptyExtent([[maybe_unused]] const Type& params) { \
    return false
#define VPU_FIELD(order, type, name) || IsEmpty(type(params.name))
#define VPU_ARRAY(order, type, name, count)
#define VPU_END() \
  ;               \
  }
#include "quiren/proprietary/vpu/Parameters.def"

// Returns whether the command's parameters have a Dims3 or Dims4 field with an extent of 0. Their
// type, `Params`, depends on the operation. Operations that aren't in Operations.def aren't
// checked.
bool HasEmptyExtent(const CommandRecord& record) {
  switch (record.opType) {
#define VPU_OPERATION(number, name, Params) \
  case OpType::name:                        \
    return HasEmptyExtent(record.Get<Params>());
#include "quiren/proprietary/vpu/Operations.def"
    default:
      return false;
  }
}

// Returns the name of an engine for messages about a failure. For some layers, such as a
// ResizeLayer, the name also tells which of several operations of the DSP was tried.
std::string_view GetEngineName(const Layer& layer, const Engine& engine, OpType type) {
  switch (type) {
    case OpType::RESZNEARV2:
      return "ResizeNearestEngine";
    case OpType::RESZBILINR:
      return "ResizeBilinearEngine";
    case OpType::RESZBILINRV2:
      return "ResizeBilinearV2Engine";
    case OpType::TYPECONVERT:
      return "TypeConvert";
    case OpType::SQRT:
      return layer.Is<PowLayer>() ? "SqrtEngine(Pow^0.5)" : engine.name;
    default:
      return engine.name;
  }
}

bool HasEmptyTensor(const Layer& layer) {
  const auto isEmpty = [](const Tensor& tensor) { return tensor.shape.GetNumElements64() == 0; };
  return llvm::any_of(layer.GetOutputs(), isEmpty) ||
         llvm::any_of(layer.GetInputs(),
                      [&](const InputLink& input) { return input.Get() && isEmpty(*input.Get()); });
}

// Logs that there is no command for a layer. `type` is the operation of the DSP that was tried, or
// OpType::kNone if the record doesn't tell.
void LogBuildFailure(const Layer& layer, OpType type, const Failure& failure) {
  const Engine* engine = FindEngine(layer.GetKind());
  LogError("{}", failure);
  if (layer.Is<BackendCustomLayer>()) {
    LogError("Fail to encode command");
  } else {
    LogError("{}: Fail to build command",
             engine ? GetEngineName(layer, *engine, type) : layer.GetKindName());
  }
}

// Collects in `operands` which tensors the planned command of a layer reads and writes.
void BindTensors(const Layer& layer, const LocalMemory& memory, const CommandRecord& record,
                 Operands& operands) {
  // The command of a CompositeLayer reads the operands of the first member. For example, if a
  // reshape comes before a softmax, the command reads the reshape's operand. The reshape's result
  // would have the same data, but no command writes it.
  const Engine& engine = *FindEngine(FindMainLayer(layer).GetKind());
  engine.bind(Job{GetFirstLayer(layer), memory}, record, operands);

  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    operands.BindOutput(i, *layer.GetOutput(i));
  }
}

}  // namespace

// Returns the engine that makes the DSP's commands for this kind of layer, or nullptr if there is
// none.
const Engine* FindEngine(LayerKind kind) {
  // Engines.def has the rows of this table. For kinds of layers that aren't in it, the table has an
  // engine without a `plan` function.
  static const auto kEngines = [] {
    std::array<Engine, kNumLayerKinds> engines{};
#define ENGINE(kind, name, plan, bind) \
  engines[static_cast<uint16_t>(LayerKind::kind)] = {name, plan, bind};
#include "proprietary/backends/vpu/engines/Engines.def"
    return engines;
  }();
  const Engine& engine = kEngines[static_cast<uint16_t>(kind)];
  return engine.plan ? &engine : nullptr;
}

// Writes the operation and the parameters of a layer's command into `record`. Returns why there is
// no such command, or an empty text.
Failure PlanCommand(const Layer& layer, const LocalMemory& memory, CommandRecord& record) {
  const Job job = MakeJob(layer, memory);
  const Engine* engine = FindEngine(job.layer.GetKind());
  if (!engine) return "unsupported operation";
  if (!VerifyNoDynamicShape(job.layer)) return "Dynamic shape not supported.";
  if (HasEmptyTensor(job.layer)) return "unsupported empty tensor";

  record = CommandRecord();
  const Failure failure = engine->plan(job, record);
  if (!failure.empty()) return failure;

  // A tile with an extent of 0 can't cover the tensor, so it counts as a failure to find tiles.
  return HasEmptyExtent(record) ? fmt::format("{}: TileSetup fails.", engine->name) : Failure();
}

// Makes the command for a layer, and collects in `operands` which tensors it reads and writes.
// Returns false, and logs why, if there is no command for the layer.
bool BuildCommand(const Layer& layer, const LocalMemory& memory, CommandRecord& record,
                  Operands& operands) {
  const Failure failure = PlanCommand(layer, memory, record);
  if (!failure.empty()) {
    // A composite is logged under the name of its main layer, such as a convolution.
    LogBuildFailure(FindMainLayer(layer), record.opType, failure);
    return false;
  }
  BindTensors(layer, memory, record, operands);
  return true;
}

}  // namespace quiren::vpu
