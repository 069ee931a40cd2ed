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

// Returns the member of a CompositeLayer that the command computes. The others are an activation,
// which the same command applies, or reshapes, which need no command because they move no data.
const Layer& FindMainLayer(const Layer& layer) {
  if (!layer.Is<CompositeLayer>()) return layer;
  if (const auto* found = FindLayer<ConvolutionBase>(layer)) return *found;
  if (const auto* found = FindLayer<ElementWiseBase>(layer)) return *found;
  if (const auto* found = FindLayer<Pool2DBase>(layer)) return *found;
  if (const auto* found = FindLayer<SoftMaxLayer>(layer)) return *found;
  return layer;
}

// The fused activation is the composite's other member.
Job MakeJob(const Layer& layer, const LocalMemory& memory) {
  Job job{FindMainLayer(layer), memory};
  if (const auto* composite = layer.As<CompositeLayer>(); composite && &job.layer != &layer) {
    for (const Layer& member : composite->layers) {
      if (&member != &job.layer) job.activation = GetActivation(member);
    }
  }
  return job;
}

// Returns whether one of the extents in a parameter record is 0. With a tile that has no elements,
// the DSP would never get to the end of the tensor. Parameters.def makes one function for each
// record; this one is for operations without parameters.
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

// Returns the engine's name for messages. Messages about a layer that several operations can
// compute name the one that was tried.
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

}  // namespace

const Engine* FindEngine(LayerKind kind) {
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

Failure PlanCommand(const Layer& layer, const LocalMemory& memory, CommandRecord& record) {
  const Job job = MakeJob(layer, memory);
  const Engine* engine = FindEngine(job.layer.GetKind());
  if (!engine) return "unsupported operation";
  if (!VerifyNoDynamicShape(job.layer)) return "Dynamic shape not supported.";
  if (HasEmptyTensor(job.layer)) return "unsupported empty tensor";
  record = CommandRecord();
  const Failure failure = engine->plan(job, record);
  if (!failure.empty()) return failure;
  if (record.opType == OpType::kNone) return "unsupported operation";
  return HasEmptyExtent(record) ? fmt::format("{}: TileSetup fails.", engine->name) : Failure();
}

bool BuildCommand(const Layer& layer, const LocalMemory& memory, CommandRecord& record,
                  Operands& operands) {
  const Failure failure = PlanCommand(layer, memory, record);
  const Job job = MakeJob(layer, memory);
  const Engine* engine = FindEngine(job.layer.GetKind());
  if (!failure.empty()) {
    LogError("{}", failure);
    if (job.layer.Is<BackendCustomLayer>()) {
      LogError("Fail to encode command");
    } else {
      LogError("{}: Fail to build command",
               engine ? GetEngineName(job.layer, *engine, record.opType) : job.layer.GetKindName());
    }
    return false;
  }
  // If a composite begins with a reshape, the command reads that layer's operand: the data is the
  // same.
  const auto* composite = layer.As<CompositeLayer>();
  engine->bind({composite ? composite->layers.front() : layer, memory}, record, operands);
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    operands.BindOutput(i, *layer.GetOutput(i));
  }
  return true;
}

}  // namespace quiren::vpu
