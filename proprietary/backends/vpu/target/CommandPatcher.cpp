#include "proprietary/backends/vpu/target/CommandPatcher.h"

#include "common/Log.h"
#include "proprietary/backends/vpu/Hardware.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"
#include "qir/serialization/MemoryMap.h"

namespace quiren::vpu {
namespace {

using namespace qir;

// Records come from files: the planners get nothing that they would divide by, or count for long.
bool IsSound(const Dims3& dims) {
  constexpr uint32_t kMax = 65535;
  return dims.d - 1 < kMax && dims.w - 1 < kMax && dims.h - 1 < kMax;
}
bool IsSound(const Dims4& dims) {
  return IsSound(Dims3{dims.d, dims.w, dims.h}) && IsSound(Dims3{1, 1, dims.n});
}
bool IsElementSize(uint32_t size) { return size == 1 || size == 2 || size == 4; }

struct Patch {
  // The extents of an operand in this inference.
  Dimensions GetDims(const Tensor& tensor) const {
    const dla::MemoryObject* object =
        tensor.IsConstant() ? nullptr : map.FindObject(tensor.GetId());
    return object ? object->objRuntimeDimensions : tensor.shape.dims();
  }
  uint32_t GetBatch(const Tensor& tensor) const {
    const Dimensions dims = GetDims(tensor);
    return dims.empty() ? kDynamic : dims[0];
  }
  uint32_t GetBatch(uint32_t i) const { return GetBatch(*layer.GetInput(i)); }

  const Layer& layer;
  const dla::MemoryMap& map;
  const LocalMemory& memory;
  CommandRecord& command;
};

Failure Apply(const SoftMaxLayer&, const Patch& patch) {
  constexpr uint16_t kHasOpenBatch = 1;
  auto params = patch.command.Get<SoftmaxParams>();
  const uint32_t batch = patch.GetBatch(0);
  if (batch == kDynamic) return "SoftMax: Batch size has to be determined in PatchCommand";
  if (params.batchFlags & kHasOpenBatch) {
    FieldCheck fit;
    params.batch = fit(uint64_t{params.batchCount} * batch);
    if (!fit.ok) return "SoftMax: the batch is too large";
  } else {
    LogInfo("Skip patching batch because input batch is known during model compilation.");
  }
  params.doubleBuf = NeedsDoubleBuffer(params);
  patch.command.Set(params);
  return {};
}

Failure Apply(const ElementWiseBase& layer, const Patch& patch) {
  auto params = patch.command.Get<ElementwiseParams>();
  const uint32_t a = patch.GetBatch(*layer.GetFirstInput());
  const uint32_t b = patch.GetBatch(*layer.GetSecondInput());
  if (a == kDynamic || b == kDynamic) {
    return "ElementWise: Batch size has to be determined in PatchCommand";
  }
  if (a != 1 && b != 1 && a != b) return "ElementWise: Two input batch sizes are not compatible.";
  params.batchA = a;
  params.batchB = b;
  params.batch = std::max(a, b);
  patch.command.Set(params);
  return {};
}

// The extents of a conversion's operand, or what is against them.
Failure GetOperand(const Patch& patch, const char* name, Dims4& dims) {
  const Dimensions operand = patch.GetDims(*patch.layer.GetInput(0));
  if (operand.empty() || operand[0] == kDynamic) {
    return fmt::format("{}: Batch size has to be determined in PatchCommand", name);
  }
  const auto nhwc = TryNormalizeTo4D(operand);
  if (operand.IsDynamic() || !nhwc || !IsSound(GetDims4(*nhwc))) {
    return fmt::format("{}: input cannot be dynamic shape when patching command.", name);
  }
  dims = GetDims4(*nhwc);
  return {};
}

Failure Apply(const DequantizeLayer&, const Patch& patch) {
  auto params = patch.command.Get<DequantizeParams>();
  Dims4 dims;
  if (Failure failure = GetOperand(patch, "Dequantize", dims); !failure.empty()) return failure;
  params.input = dims;
  if (!IsElementSize(params.outEleSize) || !PlanTiles(params)) {
    return "Dequantize: TileSetup fails in PatchCommand.";
  }
  patch.command.Set(params);
  return {};
}

template <typename Params>
Failure PatchConversion(const Patch& patch, const char* name) {
  auto params = patch.command.Get<Params>();
  Dims4 dims;
  if (Failure failure = GetOperand(patch, name, dims); !failure.empty()) return failure;
  params.input = Dims3{dims.d, dims.w, dims.h};
  params.batch = dims.n;
  if (!PlanTiles(params, patch.memory)) {
    return fmt::format("{}: TileSetup fails in PatchCommand.", name);
  }
  patch.command.Set(params);
  return {};
}

Failure Apply(const RequantizeLayer&, const Patch& patch) {
  return patch.command.opType == OpType::REQUANT
             ? PatchConversion<RequantParams>(patch, "Requantize")
             : PatchConversion<TypeConvertParams>(patch, "TypeConvert");
}

Failure Apply(const BoxNmsLimitLayer&, const Patch& patch) {
  auto params = patch.command.Get<BoxNmsParams>();
  const uint32_t boxes = patch.GetBatch(1);
  if (boxes == kDynamic) {
    return "BoxNmsLimit: Number of Rois has to be determined in PatchCommand";
  }
  // What an earlier inference left in the record is no limit, but the memory is: roughly here, to
  // the byte in PlanTiles.
  const BanksInfo banks = patch.memory.GetCapacity();
  const uint64_t available = SubtractReserve(uint64_t{banks.bank0total} + banks.bank1total, 576);
  if (boxes > std::max<uint64_t>(1, available / (25 * uint64_t{params.numClasses} + 8))) {
    return "BoxNmsLimit: The input rois number is larger than supported.";
  }
  params.totNumRois = boxes;
  params.outNumRois = 0;
  if (!IsSound(Dims3{1, params.numClasses, boxes}) || !PlanTiles(params, patch.memory)) {
    return "BoxNmsLimit: TileSetup in PatchCommand fails.";
  }
  patch.command.Set(params);
  return {};
}

Failure Apply(const BboxTransformLayer&, const Patch& patch) {
  constexpr uint32_t kMaxBoxes = 128, kMaxClasses = 100;
  auto params = patch.command.Get<BoxTransformParams>();
  const uint32_t boxes = patch.GetBatch(2);
  const Dimensions deltas = patch.GetDims(*patch.layer.GetInput(1));
  if (boxes == kDynamic || deltas.GetRank() != 2 || deltas[1] == kDynamic) {
    return "BboxTransformEngineImpl: ROI number have to be determined in PatchCommand";
  }
  if (boxes > kMaxBoxes) {
    return fmt::format("BboxTransformEngineImpl: ROI number has to be within {}", kMaxBoxes);
  }
  if (deltas[1] / 4 > kMaxClasses) {
    return fmt::format("BboxTransformEngineImpl: Class number has to be within {}", kMaxClasses);
  }
  params.tot_num_rois = boxes;
  params.num_classes = deltas[1] / 4;
  if (!PlanTiles(params, patch.memory)) return "BboxTransform: TileSetup in PatchCommand fails.";
  patch.command.Set(params);
  return {};
}

Failure Apply(const HeatmapMaxKeyLayer& layer, const Patch& patch) {
  auto params = patch.command.Get<HeatmapParams>();
  const uint32_t boxes = patch.GetBatch(1);
  if (boxes == kDynamic) return "Heatmap: Number of boxes has to be determined in PatchCommand";
  if (!layer.GetInput(0)->shape.IsDynamic()) return {};
  Dims4 input = params.input, output = params.output;
  input.n = output.h = boxes;
  params.input = input;
  params.output = output;
  if (!IsSound(input) || !IsSound(output) || !IsElementSize(params.elemSize) ||
      !PlanTiles(params, patch.memory)) {
    return "Heatmap: TileSetup in PatchCommand fails.";
  }
  patch.command.Set(params);
  return {};
}

template <typename Params>
Failure PatchRegions(const Patch& patch, const char* name) {
  auto params = patch.command.Get<Params>();
  const uint32_t boxes = patch.GetBatch(1);
  if (boxes == kDynamic) {
    return fmt::format("{}: Batch size has to be determined in PatchCommand",
                       std::is_same_v<Params, RoiAlignParams> ? name : "RoiAlignBase");
  }
  Dims4 output = params.output, tile = params.outTile;
  output.n = boxes;
  params.output = output;
  if (tile.n >= boxes) {
    tile.n = boxes;
    params.outTile = tile;
  } else if (!IsSound(Dims3(params.input)) || !IsSound(output) || !IsElementSize(params.elemSize)) {
    return fmt::format("{}: Unknown input/output depth, width or height is unexpected", name);
  } else if (!PlanTiles(params, patch.memory)) {
    return fmt::format("{}: TileSetup in PatchCommand fails.", name);
  }
  patch.command.Set(params);
  return {};
}

Failure Apply(const CropAndResizeLayer&, const Patch& patch) {
  return PatchRegions<FirstRoiAlignParams>(patch, "RoiAlign");
}
Failure Apply(const RoiAlignLayer&, const Patch& patch) {
  return PatchRegions<RoiAlignParams>(patch, "RoiAlignV2");
}

// What such a command leaves open, the DSP finds out.
Failure Apply(const GenerateProposalsLayer&, const Patch&) { return {}; }

const char* GetEngineName(const Layer& layer, const CommandRecord& command) {
  return layer.Is<CropAndResizeLayer>()          ? "RoiAlignEngine"
         : layer.Is<ElementWiseBase>()           ? "ElementWiseEngine"
         : command.opType == OpType::TYPECONVERT ? "TypeConvertEngine"
                                                 : FindEngine(layer.GetKind())->name;
}

}  // namespace

bool PatchCommand(const Layer& layer, CommandRecord& command, const dla::MemoryMap& map,
                  const VPUCompiledOptions& options) {
  if (options.bankFreeSpace.size() != 2) {
    LogError("Number of Local Memory Bank must be two");
    return false;
  }
  const LocalMemory memory = GetLocalMemory(options);
  const Patch patch{layer, map, memory, command};
  return Dispatch(layer, [&]<typename T>(const T& concrete) {
    constexpr bool kHasPatch = requires { Apply(concrete, patch); };
    if constexpr (!kHasPatch) {
      LogError(
          "virtual void quiren::vpu::CommandPatcher::VisitLayer(const qir::Layer &) "
          "unimplemented {}",
          layer.GetKindName());
      return false;
    } else {
      const Failure failure = Apply(concrete, patch);
      if (failure.empty()) return true;
      LogError("{}", failure);
      LogError("{}: Fail to patch command", GetEngineName(layer, command));
      return false;
    }
  });
}

}  // namespace quiren::vpu
