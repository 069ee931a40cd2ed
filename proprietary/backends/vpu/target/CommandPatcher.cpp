#include "proprietary/backends/vpu/target/CommandPatcher.h"

#include "common/Log.h"
#include "proprietary/backends/vpu/Hardware.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"
#include "qir/serialization/MemoryMap.h"

// A stored network can have layers with an extent that is known only when an inference runs,
// although VpuSupportChecker rejects such layers. The record of such a layer's command lacks this
// extent, and often the tiles. These functions complete it ("patch" it).

namespace quiren::vpu {
namespace {

using namespace qir;

// Returns whether each extent is from 1 to 65535. A record can come from a file with wrong numbers:
// with a 0, the functions that plan tiles would divide by zero, and with huge extents they would
// run for too long.
bool IsInRange(const Dims3& dims) {
  constexpr uint32_t kMax = 65535;
  return dims.d - 1 < kMax && dims.w - 1 < kMax && dims.h - 1 < kMax;  // 0 - 1 is above kMax, too
}
bool IsInRange(const Dims4& dims) {
  return IsInRange(Dims3{dims.d, dims.w, dims.h}) && IsInRange(Dims3{1, 1, dims.n});
}
bool IsElementSize(uint32_t size) { return size == 1 || size == 2 || size == 4; }

// A command, and what PatchParameters() needs to write the extents of the next inference into it.
struct Patch {
  // Returns the extents that a tensor of the layer has in this inference, as far as they are known.
  Dimensions GetDims(const Tensor& tensor) const {
    const dla::MemoryObject* object =
        tensor.IsConstant() ? nullptr : map.FindObject(tensor.GetId());
    return object ? object->objRuntimeDimensions : tensor.shape.dims();
  }

  // Returns the outermost extent, or kDynamic if it is still unknown or the tensor is a scalar.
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

// The operand that has the boxes in a BoxNmsLimitLayer, a HeatmapMaxKeyLayer, a RoiAlignLayer or a
// CropAndResizeLayer.
constexpr uint32_t kBoxes = 1;

// PatchParameters() completes the parameters of the command. There is one for each kind of layer
// whose command can be completed. It returns an error message, or an empty string for success.

// Writes the batch of this inference into the command of a softmax, unless the compiler knew it.
Failure PatchParameters(const SoftMaxLayer&, const Patch& patch) {
  constexpr uint16_t kHasDynamicBatch = 1;
  auto params = patch.command.Get<SoftmaxParams>();
  const uint32_t batch = patch.GetBatch(0);
  if (batch == kDynamic) return "SoftMax: Batch size has to be determined in PatchCommand";

  if (params.batchFlags & kHasDynamicBatch) {
    // The compiler has counted the images as if the batch were 1. Multiply them by the real batch.
    const uint64_t images = uint64_t{params.batchCount} * batch;
    CheckedNarrowing narrow;
    params.batch = narrow(images);
    if (!narrow.allFit) return "SoftMax: the batch is too large";
  } else {
    LogInfo("Skip patching batch because input batch is known during model compilation.");
  }

  // Whether the DSP needs a second buffer for tiles also depends on the batch, which the compiler
  // may not have known.
  params.doubleBuf = NeedsDoubleBuffer(params);
  patch.command.Set(params);
  return {};
}

// Writes the batches of both operands into the command of an element-wise layer. If one of them is
// 1, the layer repeats this operand for each image of the other.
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

// Gets the extents that the operand of a conversion has in this inference. Returns an error message
// that begins with `name` if this fails, for example because an extent is still unknown.
Failure GetOperandDims(const Patch& patch, const char* name, Dims4& dims) {
  const Dimensions operand = patch.GetDims(*patch.layer.GetInput(0));
  if (operand.empty() || operand[0] == kDynamic) {
    return fmt::format("{}: Batch size has to be determined in PatchCommand", name);
  }

  // The message below speaks of a dynamic shape. It is also returned if all extents are known, but
  // one of them is 0 or too large for the DSP.
  const auto nhwc = TryNormalizeTo4D(operand);
  if (operand.IsDynamic() || !nhwc || !IsInRange(GetDims4(*nhwc))) {
    return fmt::format("{}: input cannot be dynamic shape when patching command.", name);
  }
  dims = GetDims4(*nhwc);
  return {};
}

// Writes the extents that the input has in this inference, and tiles for them, into the command of
// a DequantizeLayer, which converts 8-bit numbers to half precision.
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

// Writes the extents that the input has in this inference, and tiles for them, into the command of
// a conversion between 8-bit numbers. `Params` is the parameter record of the command. Error
// messages begin with `name`.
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

// Returns how many boxes a BoxNmsLimitLayer can select from at most. This is an estimate of what
// fits into the DSP's memory. PlanTiles() alone would sometimes accept more boxes.
uint64_t EstimateMaxBoxes(uint64_t classes, const LocalMemory& memory) {
  constexpr uint64_t kReserve = 9 * kAlignmentReserve;  // there are nine buffers
  // Estimates of what the DSP stores once for each box, and for each class of each box.
  constexpr uint64_t kBytesOfBox = 8, kBytesOfBoxAndClass = 25;
  const BanksInfo banks = memory.GetCapacity();
  const uint64_t available =
      SubtractOrZero(uint64_t{banks.bank0total} + banks.bank1total, kReserve);
  return std::max<uint64_t>(1, available / (kBytesOfBoxAndClass * classes + kBytesOfBox));
}

// Writes the number of boxes of this inference into the command of a BoxNmsLimitLayer, which
// selects boxes by their scores. Returns an error message if this fails, for example because they
// don't fit into the DSP's memory.
Failure PatchParameters(const BoxNmsLimitLayer&, const Patch& patch) {
  auto params = patch.command.Get<BoxNmsParams>();
  const uint32_t boxes = patch.GetBatch(kBoxes);
  if (boxes == kDynamic) {
    return "BoxNmsLimit: Number of Rois has to be determined in PatchCommand";
  }

  // Refuse more boxes than EstimateMaxBoxes() returns, even if PlanTiles() would accept them.
  if (boxes > EstimateMaxBoxes(params.numClasses, patch.memory)) {
    return "BoxNmsLimit: The input rois number is larger than supported.";
  }

  // The record can come from a damaged file, and PlanTiles() relies on sound numbers.
  const bool areNumbersSound = IsInRange(Dims3{1, params.numClasses, boxes});
  params.totNumRois = boxes;
  params.outNumRois = 0;  // lets PlanTiles() find out for how many results there is room
  if (!areNumbersSound || !PlanTiles(params, patch.memory)) {
    return "BoxNmsLimit: TileSetup in PatchCommand fails.";
  }
  patch.command.Set(params);
  return {};
}

// Writes the numbers of boxes and classes of this inference into the command of a
// BboxTransformLayer. This layer moves and resizes each box by predicted numbers, the deltas, once
// for each class of objects.
Failure PatchParameters(const BboxTransformLayer&, const Patch& patch) {
  constexpr uint32_t kMaxBoxes = 128, kMaxClasses = 100;
  constexpr uint32_t kDeltasOfClass = 4;          // for the position and the size of a box
  enum Operand { kDeltas = 1, kImageOfBox = 2 };  // the latter has one element for each box
  auto params = patch.command.Get<BoxTransformParams>();
  const uint32_t boxes = patch.GetBatch(kImageOfBox);
  const Dimensions deltas = patch.GetDims(*patch.layer.GetInput(kDeltas));
  if (boxes == kDynamic || deltas.GetRank() != 2 || deltas[1] == kDynamic) {
    return "BboxTransformEngineImpl: ROI number have to be determined in PatchCommand";
  }

  // The DSP can compute at most `kMaxBoxes` boxes and `kMaxClasses` classes.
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

// Writes the number of boxes of this inference, and tiles for them, into the command of a
// HeatmapMaxKeyLayer. The layer finds the highest points in the heat maps of each box.
Failure PatchParameters(const HeatmapMaxKeyLayer& layer, const Patch& patch) {
  auto params = patch.command.Get<HeatmapParams>();
  const uint32_t boxes = patch.GetBatch(kBoxes);
  if (boxes == kDynamic) return "Heatmap: Number of boxes has to be determined in PatchCommand";

  // If the compiler knew the number of boxes, the command is complete.
  if (!layer.GetInput(0)->shape.IsDynamic()) return {};

  // The heat maps of each box count as an image, so the batch `maps.n` is the number of boxes. The
  // result has a row for each box.
  Dims4 maps = params.input, points = params.output;
  maps.n = boxes;
  points.h = boxes;

  // The record can come from a damaged file, and PlanTiles() relies on sound numbers.
  const bool areNumbersSound =
      IsInRange(maps) && IsInRange(points) && IsElementSize(params.elemSize);
  params.input = maps;
  params.output = points;
  if (!areNumbersSound || !PlanTiles(params, patch.memory)) {
    return "Heatmap: TileSetup in PatchCommand fails.";
  }
  patch.command.Set(params);
  return {};
}

// Writes the number of boxes of this inference into the command of a layer that computes a feature
// map of fixed size for each box. `Params` is the parameter record of the command, and `name`
// begins error messages.
template <typename Params>
Failure PatchRegions(const Patch& patch, uint32_t boxes, const char* name) {
  auto params = patch.command.Get<Params>();
  Dims4 output = params.output, tile = params.outTile;
  output.n = boxes;
  params.output = output;

  // If the record already has a tile for `boxes` boxes or more, reduce this tile to `boxes`. The
  // smaller tile fits into the DSP's memory, too.
  if (tile.n >= boxes) {
    tile.n = boxes;
    params.outTile = tile;
    patch.command.Set(params);
    return {};
  }

  // Otherwise, PlanTiles() plans a new tile. It relies on sound numbers, but the record can come
  // from a damaged file.
  const bool areNumbersSound =
      IsInRange(Dims3(params.input)) && IsInRange(output) && IsElementSize(params.elemSize);
  if (!areNumbersSound) {
    return fmt::format("{}: Unknown input/output depth, width or height is unexpected", name);
  }
  if (!PlanTiles(params, patch.memory)) {
    return fmt::format("{}: TileSetup in PatchCommand fails.", name);
  }
  patch.command.Set(params);
  return {};
}

Failure PatchParameters(const CropAndResizeLayer&, const Patch& patch) {
  const uint32_t boxes = patch.GetBatch(kBoxes);
  if (boxes == kDynamic) return "RoiAlignBase: Batch size has to be determined in PatchCommand";
  return PatchRegions<FirstRoiAlignParams>(patch, boxes, "RoiAlign");
}

Failure PatchParameters(const RoiAlignLayer&, const Patch& patch) {
  const uint32_t boxes = patch.GetBatch(kBoxes);
  if (boxes == kDynamic) return "RoiAlignV2: Batch size has to be determined in PatchCommand";
  return PatchRegions<RoiAlignParams>(patch, boxes, "RoiAlignV2");
}

// Leaves the command of a GenerateProposalsLayer as it is: the DSP finds out the number of results
// itself.
Failure PatchParameters(const GenerateProposalsLayer&, const Patch&) { return {}; }

// Returns the name by which error messages call the engine that made the command.
const char* GetEngineName(const Layer& layer, const CommandRecord& command) {
  if (layer.Is<CropAndResizeLayer>()) return "RoiAlignEngine";
  if (layer.Is<ElementWiseBase>()) return "ElementWiseEngine";
  if (command.opType == OpType::TYPECONVERT) return "TypeConvertEngine";
  return FindEngine(layer.GetKind())->name;
}

}  // namespace

// Completes the command of a layer with the extents of an inference. Returns false, and logs an
// error, if this fails, for example because the DSP can't compute the layer with these extents.
bool PatchCommand(const Layer& layer, CommandRecord& command, const dla::MemoryMap& map,
                  const VPUCompiledOptions& options) {
  if (options.bankFreeSpace.size() != 2) {
    LogError("Number of Local Memory Bank must be two");
    return false;
  }
  const LocalMemory memory = GetLocalMemory(options);
  const Patch patch{layer, map, memory, command};
  return Dispatch(layer, [&]<typename T>(const T& concrete) {
    // Whether there is a function PatchParameters() for this kind of layer.
    constexpr bool canPatch = requires { PatchParameters(concrete, patch); };
    if constexpr (!canPatch) {
      // There is no function CommandPatcher::VisitLayer(). The message still names it, because
      // callers know this text.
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
