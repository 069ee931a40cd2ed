#include "api/InterfaceFrame.h"
#include "api/mapping/Mapping.h"
#include "api/mapping/OperandTensor.h"
#include "api/mapping/StridedSlice.h"
#include "qir/LayerQueries.h"

// What changes shapes and moves data about.

namespace quiren {
namespace {

using namespace qir;

void MapReshape(Operation& op) {
  op.NeedConstants({1}, "Output shape as inputs not supported");
  op.Emit<ReshapeLayer>({op.In(0)});
}

void MapConcat(Operation& op) {
  const uint32_t axis = op.NumInputs() - 1;
  op.Emit<ConcatLayer>(op.In(0, axis), static_cast<uint32_t>(op.Int(axis)));
}

void MapSplit(Operation& op) {
  const int32_t count = op.Int(2);
  if (!op.IsRefused() && count != static_cast<int32_t>(op.NumOutputs())) {
    op.Fail("MapSplit: The parameter 'number of splits' {} not equal to output count {}", count,
            op.NumOutputs());
  }
  op.Create<SplitLayer>(op.OutTypes(), {op.In(0)}, static_cast<uint32_t>(op.Int(1)), true);
}

void MapUnpack(Operation& op) {
  op.NeedConstants({1}, "Not support axis as input");
  const auto types = op.OutTypes();
  for (uint32_t i = 0; i < types.size(); ++i) {
    if (types[i].type == DataType::Invalid) {
      op.Decline(" out[{}] was converted to invalid shape.", i);
    }
  }
  op.Create<UnpackLayer>(types, {op.In(0)}, static_cast<uint32_t>(op.Int(1)));
}

void MapSlice(Operation& op) {
  op.NeedConstants({1, 2}, "Not supported begin/size as input now");
  const std::vector<uint32_t>& input = op.Operand(0).dimensions;
  const auto rank = static_cast<uint32_t>(input.size());
  const auto begin = op.Ints(1, rank);
  const auto size = op.Ints(2, rank);
  const Shape out = op.Out();
  if (!op.IsRefused() && out.GetRank() != rank) {
    op.Fail("MapSlice: {} dimensions give {}", rank, out.GetRank());
  }
  for (uint32_t i = 0; i < rank && !op.IsRefused(); ++i) {
    const int64_t in = input[i], result = out.extents()[i];
    if (begin[i] < 0 || begin[i] >= in) {
      op.Fail("MapSlice: The begin[{}]: {}is invaild.", i, begin[i]);
    } else if (size[i] == -1 && result != in - begin[i]) {
      op.Fail(
          "MapSlice: The size is -1 but the output dim is wrong! input dim = {} begin = {} outdim: "
          "{}",
          in, begin[i], result);
    } else if (size[i] != -1 && size[i] != result) {
      op.Fail("MapSlice: The size is not equal to output dim! Size = {} output dim = {}", size[i],
              result);
    }
  }
  op.Create<SliceLayer>(out, {op.In(0), op.Constant({rank}, begin), op.Constant({rank}, size)});
}

void MapStridedSlice(Operation& op) {
  op.NeedConstants({1, 2, 3}, "Not support begin/end/strides as input now");
  const std::vector<uint32_t>& input = op.Operand(0).dimensions;
  const auto rank = static_cast<uint32_t>(input.size());
  StridedSliceArguments arguments = {
      .begin = op.Ints(1, rank),
      .end = op.Ints(2, rank),
      .strides = op.Ints(3, rank),
      .beginMask = static_cast<uint32_t>(op.Int(4)),
      .endMask = static_cast<uint32_t>(op.Int(5)),
      .shrinkMask = static_cast<uint32_t>(op.Int(6)),
  };
  Shape result = op.Out();
  if (op.IsRefused()) return;

  // A single element ends at begin + 1, which is 0 for the last one.
  for (uint32_t i = 0; i < std::min(rank, 32u); ++i) {
    const bool isLast = arguments.begin[i] == -1 && arguments.end[i] == 0;
    if (isLast) arguments.endMask |= arguments.shrinkMask & (1u << i);
  }
  const auto shrunk = ComputeStridedSliceShape(input, arguments);
  if (!shrunk) {
    op.Refuse(MapResult::kFailed);
    return;
  }
  const Dimensions extents(shrunk->dimensions);
  if (!result.empty() && !MayBeEqual(result, extents)) {
    op.Fail("MapStridedSlice: The slice has the extents {}, and not {}", extents, result.dims());
  }
  result.SetDimensions(extents);

  const bool shrinks = std::exchange(arguments.shrinkMask, 0) != 0;
  const Dimensions whole(ComputeStridedSliceShape(input, arguments)->dimensions);
  auto* layer =
      op.Create<StridedSliceLayer>(Shape(result.type, whole, result.quant),
                                   {op.In(0), op.Constant({rank}, shrunk->begin), op.In(3)});
  if (shrinks && layer) op.Create<ReshapeLayer>(result, {layer->GetOutput()});
}

void MapTranspose(Operation& op) {
  const OperandRecord& permutation = op.Operand(1);
  const auto rank = static_cast<int32_t>(op.Operand(0).dimensions.size());
  if (permutation.lifetime == OperandLifetime::kNoValue) {
    std::vector<int32_t> reversed;
    for (int32_t i = rank - 1; i >= 0; --i) reversed.push_back(i);
    op.Emit<TransposeLayer>({op.In(0), op.Constant({static_cast<uint32_t>(rank)}, reversed)});
    return;
  }
  op.NeedConstants({1}, "Not supported permutation as input now");
  op.Emit<TransposeLayer>({op.In(0), op.In(1)});
}

// The type of the result is not tested here: an invalid one fails when the graph is verified.
void MapPad(Operation& op) {
  op.NeedConstants({1}, "Paddings data as inputs not supported");
  op.Create<PadLayer>(op.OutTypes()[0], {op.In(0), op.In(1)});
}

void MapPadV2(Operation& op) {
  op.NeedConstants({1, 2}, "Paddings data as inputs not supported");
  Shape valueType = ConvertOperandType(op.context, op.Operand(0));
  valueType.SetDimensions(Dimensions());
  Tensor* value = CreateConstant(op.context, valueType, op.Operand(2));
  // Those of integers are Int32, and begin with the lowest byte.
  const DataType given = ConvertOperandType(op.context, op.Operand(2)).type;
  const bool isFloat = IsFloat(given) || IsFloat(valueType.type);
  if (!value || (isFloat && given != valueType.type)) {
    op.Decline(": the pad value should be of the input's type");
  }
  op.Emit<PadLayer>({op.In(0), op.In(1), value});
}

void MapMirrorPad(Operation& op) {
  op.NeedConstants({1, 2}, "Not support padding and mode as inputs");
  const int32_t mode = op.Int(2);
  if (mode == 0) op.Decline(": unknown mode");
  op.Emit<MirrorPadLayer>({op.In(0), op.In(1)},
                          mode == 2 ? MirrorPadMode::kSymmetric : MirrorPadMode::kReflect);
}

void MapReverse(Operation& op) {
  op.NeedConstants({1}, "Not support axis as input");
  op.Emit<ReverseLayer>({op.In(0), op.In(1)});
}

template <typename Layer>
void MapBlocks(Operation& op) {
  op.DeclineNchw(2);
  op.Emit<Layer>({op.In(0)}, static_cast<int32_t>(op.Count(1)));
}

void MapSpaceToBatch(Operation& op) {
  op.NeedConstants({1, 2}, "Weight as inputs not supported");
  op.DeclineNchw(3);
  op.Emit<SpaceToBatchLayer>({op.In(0), op.In(1), op.In(2)});
}

void MapBatchToSpace(Operation& op) {
  op.DeclineNchw(2);
  op.NeedConstants({1}, "Weight as inputs not supported");
  op.Emit<BatchToSpaceLayer>({op.In(0), op.In(1), op.Constant({2, 2}, {0, 0, 0, 0})});
}

//   image, width, height, [nchw, [alignCorners, [halfPixelCenters]]]
// The size is that of the result.
template <ResizeMode kMode>
void MapResize(Operation& op) {
  op.DeclineNchw(3);
  const bool alignCorners = op.NumInputs() > 4 && op.Flag(4);
  const bool halfPixelCenters = op.NumInputs() > 5 && op.Flag(5);
  op.Emit<ResizeLayer>({op.In(0)}, kMode, alignCorners, halfPixelCenters);
}

void MapResizeBilinearOem(Operation& op) {
  const bool alignCorners = op.Flag(2);
  const bool halfPixelCenters = op.Flag(3);
  if (Debugs(kDebugCompilation)) {
    LogInfo("alignCorner: {},halfPixelCenter:{}", alignCorners, halfPixelCenters);
  }
  op.Emit<ResizeLayer>({op.In(0)}, ResizeMode::kBilinear, alignCorners, halfPixelCenters);
}

void MapGather(Operation& op) {
  op.NeedConstants({1}, "Not supported axis as input now");
  op.NeedType(2, {DataType::Int32});
  const auto* layer = op.Emit<GatherLayer>({op.In(0), op.In(2)}, static_cast<uint32_t>(op.Int(1)));
  if (op.IsRefused()) return;
  const Dimensions& input = layer->GetInput(0)->shape;
  const uint32_t extent = layer->axis < input.GetRank() ? input[layer->axis] : kDynamic;
  for (const int32_t index : GetConstantValues<int32_t>(layer->GetInput(1))) {
    if (index < 0 || static_cast<uint32_t>(index) >= extent) {
      op.Fail("MapGather: index {} lies outside of its axis, which has {}", index, extent);
    }
  }
}

void MapSelect(Operation& op) { op.Emit<SelectLayer>({op.In(1), op.In(2), op.In(0)}); }

void MapFill(Operation& op) {
  const OperandRecord& operand = op.Operand(1);
  Tensor* value = nullptr;
  if (!operand.IsConstant()) {
    value = op.In(1);
  } else if (!(value =
                   CreateConstant(op.context, ConvertOperandType(op.context, operand), operand))) {
    op.Decline(" does not support invalid value shape.");
  }
  op.NeedType(0, {DataType::Int32});
  const Shape out = op.Out();
  const Dimensions shape(GetConstantValues<uint32_t>(op.In(0)));
  if (shape.size() == out.GetRank() && !MayBeEqual(shape, out)) {
    op.Fail("MapFill: input 0 is {}, but the model says {}", shape, out.dims());
  }
  op.Create<FillLayer>(out, {op.In(0), value});
}

void MapChannelShuffle(Operation& op) {
  op.Emit<ChannelShuffleLayer>({op.In(0)}, op.Count(1), static_cast<uint32_t>(op.Int(2)));
}

constexpr int32_t kNone = Mapping::kNoCode;

constexpr Mapping kMappings[] = {
    {QUIREN_RESHAPE, "", "MapReshapeOps", In(2), MapReshape},
    {QUIREN_EXPAND_DIMS, "", "MapReshapeOps", In(2), MapReshape},
    {QUIREN_SQUEEZE, "", "MapReshapeOps", In(2), MapReshape, Out(), Mapping::kFirstOperands},
    {QUIREN_CONCATENATION, "", "MapConcat", kAnyCount & ~In(0, 1), MapConcat},
    {QUIREN_SPLIT, "", "MapSplit", In(3), MapSplit, kAnyCount},
    {kNone, "unpackvyk", "MapUnpack", 0, MapUnpack},

    {QUIREN_SLICE, "", "MapSlice", In(3), MapSlice},
    {QUIREN_STRIDED_SLICE, "", "MapStridedSlice", In(7), MapStridedSlice},
    {QUIREN_TRANSPOSE, "", "MapTranspose", In(2), MapTranspose, Out(), Mapping::kFirstOperands},
    {QUIREN_PAD, "", "MapPad", In(2), MapPad},
    {QUIREN_PAD_V2, "", "MapPadV2", In(3), MapPadV2},
    {kNone, "mirrorpadvyk", "MapMirrorPad", 0, MapMirrorPad},
    {kNone, "reversevyk", "MapReserve", 0, MapReverse},

    {QUIREN_SPACE_TO_DEPTH, "VYKEXT_SPACE_TO_DEPTH", "MapSpaceToDepth", In(2, 3),
     MapBlocks<SpaceToDepthLayer>},
    {QUIREN_DEPTH_TO_SPACE, "VYKEXT_DEPTH_TO_SPACE", "MapDepthToSpace", In(2, 3),
     MapBlocks<DepthToSpaceLayer>},
    {QUIREN_SPACE_TO_BATCH_ND, "", "MapSpaceToBatch", In(3, 4), MapSpaceToBatch},
    {QUIREN_BATCH_TO_SPACE_ND, "", "MapBatchToSpace", In(2, 3), MapBatchToSpace},
    {QUIREN_RESIZE_BILINEAR, "", "MapResizeBilinear", In(3, 4, 5, 6),
     MapResize<ResizeMode::kBilinear>},
    {QUIREN_RESIZE_NEAREST_NEIGHBOR, "", "MapResizeNearestNeighbor", In(4, 5, 6),
     MapResize<ResizeMode::kNearest>},
    {kNone, "VYKEXT_RESIZE_BILINEAR", "MapResizeBilinearOem", 0, MapResizeBilinearOem},

    {QUIREN_GATHER, "", "MapGather", In(3), MapGather},
    {QUIREN_TILE, "VYKEXT_TILE", "MapTile", In(2), MapPlain<TileLayer>},
    {QUIREN_SELECT, "", "MapSelect", In(3), MapSelect},
    {QUIREN_FILL, "", "MapFill", In(2), MapFill},
    {QUIREN_CHANNEL_SHUFFLE, "", "MapChannelShuffle", In(3), MapChannelShuffle},
};

}  // namespace

std::span<const Mapping> GetShapeMappings() { return kMappings; }

}  // namespace quiren
