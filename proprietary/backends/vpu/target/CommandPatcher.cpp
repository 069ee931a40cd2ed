#include "proprietary/backends/vpu/target/CommandPatcher.h"

#include "common/Log.h"
#include "proprietary/backends/vpu/Hardware.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"
#include "qir/serialization/MemoryMap.h"

namespace quiren::vpu {
namespace {

using namespace qir;

// Whether each extent is from 1 to 65535. A record can come from a file with wrong numbers: with a
// 0, the functions that plan tiles would divide by zero, and with huge extents they would run for
// too long.
bool IsInRange(const Dims3& dims) {
  constexpr uint32_t kMax = 65535;
  return dims.d - 1 < kMax && dims.w - 1 < kMax && dims.h - 1 < kMax;  // 0 - 1 is above kMax, too
}
bool IsInRange(const Dims4& dims) {
  return IsInRange(Dims3{dims.d, dims.w, dims.h}) && IsInRange(Dims3{1, 1, dims.n});
}
bool IsElementSize(uint32_t size) { return size == 1 || size == 2 || size == 4; }

// The command to complete, and what is known about this inference.
struct Patch {
  // Returns the extents that a tensor has in this inference.
  Dimensions GetDims(const Tensor& tensor) const {
    const dla::MemoryObject* object =
        tensor.IsConstant() ? nullptr : map.FindObject(tensor.GetId());
    return object ? object->objRuntimeDimensions : tensor.shape.dims();
  }
  // Returns the outermost extent, or kDynamic if it is still unknown.
  uint32_t GetBatch(const Tensor& tensor) const {
    const Dimensions dims = GetDims(tensor);
    return dims.empty() ? kDynamic : dims[0];
  }
  uint32_t GetBatch(uint32_t operand) const { return GetBatch(*layer.GetInput(operand)); }

  const Layer& layer;
  const dla::MemoryMap& map;
  const LocalMemory& memory;
  CommandRecord& command;
};

// The operand with the boxes, of most layers that have one.
constexpr uint32_t kBoxes = 1;

// PatchParameters() completes the parameters of the command, for each kind of layer that can have a
// dynamic extent. It returns an error message, or an empty string for success.

Failure PatchParameters(const SoftMaxLayer&, const Patch& patch) {
  constexpr uint16_t kHasDynamicBatch = 1;
  auto params = patch.command.Get<SoftmaxParams>();
  const uint32_t batch = patch.GetBatch(0);
  if (batch == kDynamic) return "SoftMax: Batch size has to be determined in PatchCommand";
  if (params.batchFlags & kHasDynamicBatch) {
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

Failure PatchParameters(const ElementWiseBase& layer, const Patch& patch) {
  auto params = patch.command.Get<ElementwiseParams>();
  const uint32_t batchA = patch.GetBatch(*layer.GetFirstInput());
  const uint32_t batchB = patch.GetBatch(*layer.GetSecondInput());
  if (batchA == kDynamic || batchB == kDynamic) {
    return "ElementWise: Batch size has to be determined in PatchCommand";
  }
  if (batchA != 1 && batchB != 1 && batchA != batchB) {
    return "ElementWise: Two input batch sizes are not compatible.";
  }
  params.batchA = batchA;
  params.batchB = batchB;
  params.batch = std::max(batchA, batchB);
  patch.command.Set(params);
  return {};
}

// Writes the extents of a conversion's operand to `dims`, or returns an error message that begins
// with `name`.
Failure GetOperandDims(const Patch& patch, const char* name, Dims4& dims) {
  const Dimensions operand = patch.GetDims(*patch.layer.GetInput(0));
  if (operand.empty() || operand[0] == kDynamic) {
    return fmt::format("{}: Batch size has to be determined in PatchCommand", name);
  }
  const auto nhwc = TryNormalizeTo4D(operand);
  if (operand.IsDynamic() || !nhwc || !IsInRange(GetDims4(*nhwc))) {
    return fmt::format("{}: input cannot be dynamic shape when patching command.", name);
  }
  dims = GetDims4(*nhwc);
  return {};
}

Failure PatchParameters(const DequantizeLayer&, const Patch& patch) {
  auto params = patch.command.Get<DequantizeParams>();
  Dims4 dims;
  if (Failure failure = GetOperandDims(patch, "Dequantize", dims); !failure.empty()) return failure;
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
  if (Failure failure = GetOperandDims(patch, name, dims); !failure.empty()) return failure;
  params.input = Dims3{dims.d, dims.w, dims.h};
  params.batch = dims.n;
  if (!PlanTiles(params, patch.memory)) {
    return fmt::format("{}: TileSetup fails in PatchCommand.", name);
  }
  patch.command.Set(params);
  return {};
}

Failure PatchParameters(const RequantizeLayer&, const Patch& patch) {
  return patch.command.opType == OpType::REQUANT
             ? PatchConversion<RequantParams>(patch, "Requantize")
             : PatchConversion<TypeConvertParams>(patch, "TypeConvert");
}

Failure PatchParameters(const BoxNmsLimitLayer&, const Patch& patch) {
  auto params = patch.command.Get<BoxNmsParams>();
  const uint32_t boxes = patch.GetBatch(kBoxes);
  if (boxes == kDynamic) {
    return "BoxNmsLimit: Number of Rois has to be determined in PatchCommand";
  }

  // The memory limits the number of boxes. This is an estimate; PlanTiles() below counts every
  // byte.
  constexpr uint64_t kBuffers = 9 * 64, kBytesOfBox = 8, kBytesOfBoxAndClass = 25;
  const BanksInfo banks = patch.memory.GetCapacity();
  const uint64_t available =
      SubtractReserve(uint64_t{banks.bank0total} + banks.bank1total, kBuffers);
  const uint64_t maxBoxes = available / (kBytesOfBoxAndClass * params.numClasses + kBytesOfBox);
  if (boxes > std::max<uint64_t>(1, maxBoxes)) {
    return "BoxNmsLimit: The input rois number is larger than supported.";
  }

  params.totNumRois = boxes;
  params.outNumRois = 0;  // lets PlanTiles() find out how many results have room
  if (!IsInRange(Dims3{1, params.numClasses, boxes}) || !PlanTiles(params, patch.memory)) {
    return "BoxNmsLimit: TileSetup in PatchCommand fails.";
  }
  patch.command.Set(params);
  return {};
}

Failure PatchParameters(const BboxTransformLayer&, const Patch& patch) {
  constexpr uint32_t kMaxBoxes = 128, kMaxClasses = 100;
  constexpr uint32_t kDeltasOfClass = 4;          // for the place and the size of a box
  enum Operand { kDeltas = 1, kImageOfBox = 2 };  // the latter has one element for each box
  auto params = patch.command.Get<BoxTransformParams>();
  const uint32_t boxes = patch.GetBatch(kImageOfBox);
  const Dimensions deltas = patch.GetDims(*patch.layer.GetInput(kDeltas));
  if (boxes == kDynamic || deltas.GetRank() != 2 || deltas[1] == kDynamic) {
    return "BboxTransformEngineImpl: ROI number have to be determined in PatchCommand";
  }
  if (boxes > kMaxBoxes) {
    return fmt::format("BboxTransformEngineImpl: ROI number has to be within {}", kMaxBoxes);
  }
  if (deltas[1] / kDeltasOfClass > kMaxClasses) {
    return fmt::format("BboxTransformEngineImpl: Class number has to be within {}", kMaxClasses);
  }
  params.tot_num_rois = boxes;
  params.num_classes = deltas[1] / kDeltasOfClass;
  if (!PlanTiles(params, patch.memory)) return "BboxTransform: TileSetup in PatchCommand fails.";
  patch.command.Set(params);
  return {};
}

Failure PatchParameters(const HeatmapMaxKeyLayer& layer, const Patch& patch) {
  auto params = patch.command.Get<HeatmapParams>();
  const uint32_t boxes = patch.GetBatch(kBoxes);
  if (boxes == kDynamic) return "Heatmap: Number of boxes has to be determined in PatchCommand";
  if (!layer.GetInput(0)->shape.IsDynamic()) return {};
  Dims4 input = params.input, output = params.output;
  input.n = output.h = boxes;
  params.input = input;
  params.output = output;
  if (!IsInRange(input) || !IsInRange(output) || !IsElementSize(params.elemSize) ||
      !PlanTiles(params, patch.memory)) {
    return "Heatmap: TileSetup in PatchCommand fails.";
  }
  patch.command.Set(params);
  return {};
}

// For layers that compute a feature map of fixed size for each box.
template <typename Params>
Failure PatchRegions(const Patch& patch, const char* name) {
  auto params = patch.command.Get<Params>();
  const uint32_t boxes = patch.GetBatch(kBoxes);
  if (boxes == kDynamic) {
    return fmt::format("{}: Batch size has to be determined in PatchCommand",
                       std::is_same_v<Params, RoiAlignParams> ? name : "RoiAlignBase");
  }
  Dims4 output = params.output, tile = params.outTile;
  output.n = boxes;
  params.output = output;
  // A tile that has room for more boxes than there are now still fits. Otherwise plan anew.
  if (tile.n >= boxes) {
    tile.n = boxes;
    params.outTile = tile;
  } else if (!IsInRange(Dims3(params.input)) || !IsInRange(output) ||
             !IsElementSize(params.elemSize)) {
    return fmt::format("{}: Unknown input/output depth, width or height is unexpected", name);
  } else if (!PlanTiles(params, patch.memory)) {
    return fmt::format("{}: TileSetup in PatchCommand fails.", name);
  }
  patch.command.Set(params);
  return {};
}

Failure PatchParameters(const CropAndResizeLayer&, const Patch& patch) {
  return PatchRegions<FirstRoiAlignParams>(patch, "RoiAlign");
}
Failure PatchParameters(const RoiAlignLayer&, const Patch& patch) {
  return PatchRegions<RoiAlignParams>(patch, "RoiAlignV2");
}

// There is nothing to complete: the DSP finds out the number of results itself.
Failure PatchParameters(const GenerateProposalsLayer&, const Patch&) { return {}; }

// Returns the name that the log gives to whatever made the command.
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
    constexpr bool canPatch = requires { PatchParameters(concrete, patch); };
    if constexpr (!canPatch) {
      LogError(
          "virtual void quiren::vpu::CommandPatcher::VisitLayer(const qir::Layer &) "
          "unimplemented {}",
          layer.GetKindName());
      return false;
    } else {
      const Failure failure = PatchParameters(concrete, patch);
      if (failure.empty()) return true;
      LogError("{}", failure);
      LogError("{}: Fail to patch command", GetEngineName(layer, command));
      return false;
    }
  });
}

}  // namespace quiren::vpu
