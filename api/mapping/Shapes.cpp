#include "api/InterfaceFrame.h"
#include "api/mapping/Mapping.h"
#include "api/mapping/OperandTensor.h"
#include "api/mapping/StridedSlice.h"
#include "qir/LayerQueries.h"

// The functions that convert a model's operations into layers that change the shape of a tensor, or
// move, select or repeat its elements. Most of them name the inputs of their operation by an enum.

namespace quiren {
namespace {

using namespace qir;

// Creates the layer for all operations that only change the shape of a tensor. The model states the
// new shape as that of the result. So the second input, which is the shape or the axes to add or
// remove, isn't needed, but has to be a constant.
void MapReshape(Operation& op) {
  enum { kTensor, kShape };
  op.RequireConstants({kShape}, "Output shape as inputs not supported");
  op.Emit<ReshapeLayer>({op.Input(kTensor)});
}

// Creates a layer that joins any number of tensors along an axis, which is the last input.
void MapConcat(Operation& op) {
  const uint32_t axis = op.NumInputs() - 1;
  op.Emit<ConcatLayer>(op.Inputs(0, axis), static_cast<uint32_t>(op.ReadInt(axis)));
}

void MapSplit(Operation& op) {
  enum { kTensor, kAxis, kCount };
  const int32_t count = op.ReadInt(kCount);
  if (!op.IsRefused() && count != static_cast<int32_t>(op.NumOutputs())) {
    op.MarkInvalid("MapSplit: The parameter 'number of splits' {} not equal to output count {}",
                   count, op.NumOutputs());
  }
  op.Create<SplitLayer>(op.ResultShapes(), {op.Input(kTensor)},
                        static_cast<uint32_t>(op.ReadInt(kAxis)), /*equalSize=*/true);
}

// Creates a layer that cuts a tensor along an axis, and has a result for each element of this axis.
void MapUnpack(Operation& op) {
  enum { kTensor, kAxis };
  op.RequireConstants({kAxis}, "Not support axis as input");
  const auto shapes = op.ResultShapes();
  for (uint32_t i = 0; i < shapes.size(); ++i) {
    if (shapes[i].type == DataType::Invalid) {
      op.MarkUnsupported(" out[{}] was converted to invalid shape.", i);
    }
  }
  op.Create<UnpackLayer>(shapes, {op.Input(kTensor)}, static_cast<uint32_t>(op.ReadInt(kAxis)));
}

// Checks a slice along one dimension. Marks the operation as invalid if the slice begins or ends
// outside of the tensor, if it isn't as long as the model states for the result, or if the
// dimension is dynamic. A `size` of -1 stands for all elements from `begin` on.
void CheckSlice(Operation& op, uint32_t dimension, int32_t begin, int32_t size, int64_t inputLength,
                int64_t resultLength) {
  if (begin < 0 || begin >= inputLength) {
    op.MarkInvalid("MapSlice: The begin[{}]: {}is invaild.", dimension, begin);
    return;
  }
  const bool reachesToEnd = size == -1;
  if (reachesToEnd && resultLength != inputLength - begin) {
    op.MarkInvalid(
        "MapSlice: The size is -1 but the output dim is wrong! input dim = {} begin = {} outdim: "
        "{}",
        inputLength, begin, resultLength);
  }
  if (!reachesToEnd && resultLength != size) {
    op.MarkInvalid("MapSlice: The size is not equal to output dim! Size = {} output dim = {}", size,
                   resultLength);
  }
  if (size > inputLength - begin) {
    op.MarkInvalid(
        "MapSlice: dimension {} has {} elements, but the slice has {} from element {} on",
        dimension, inputLength, size, begin);
  }
}

// Creates a layer that cuts a part out of a tensor. The inputs tell where the part begins and how
// large it is, with a number for each dimension.
void MapSlice(Operation& op) {
  enum { kTensor, kBegin, kSize };
  op.RequireConstants({kBegin, kSize}, "Not supported begin/size as input now");
  const std::vector<uint32_t>& input = op.InputRecord(kTensor).dimensions;
  const auto rank = static_cast<uint32_t>(input.size());
  const auto begin = op.ReadInts(kBegin, rank);
  const auto size = op.ReadInts(kSize, rank);

  const Shape result = op.ResultShape();
  if (!op.IsRefused() && result.GetRank() != rank) {
    op.MarkInvalid("MapSlice: {} dimensions give {}", rank, result.GetRank());
  }
  for (uint32_t i = 0; i < rank && !op.IsRefused(); ++i) {
    CheckSlice(op, /*dimension=*/i, begin[i], size[i], input[i], result.extents()[i]);
  }

  // This creates nothing if the operation was marked as unsupported or invalid.
  op.Create<SliceLayer>(result, {op.Input(kTensor), op.CreateInt32Constant({rank}, begin),
                                 op.CreateInt32Constant({rank}, size)});
}

// The inputs of a strided slice. StridedSlice.h explains them.
enum StridedSliceInput { kSliced, kBegin, kEnd, kStrides, kBeginMask, kEndMask, kShrinkMask };

// To take a single element of a dimension and drop the dimension, callers set `end` one higher than
// `begin`. For the last element, at -1, that is 0, which would stand for the first element. So this
// function lets such a slice reach to the end of the dimension instead, by a bit of `endMask`.
void CorrectEndsOfLastElements(StridedSliceArguments& arguments, uint32_t rank) {
  constexpr uint32_t kMaskBits = 32;
  for (uint32_t i = 0; i < std::min(rank, kMaskBits); ++i) {
    const bool isLastElement = arguments.begin[i] == -1 && arguments.end[i] == 0;
    if (isLastElement) arguments.endMask |= arguments.shrinkMask & (1u << i);
  }
}

// Reads the inputs that say which elements of a tensor with `rank` dimensions the slice takes.
StridedSliceArguments ReadStridedSliceArguments(Operation& op, uint32_t rank) {
  StridedSliceArguments arguments = {
      .begin = op.ReadInts(kBegin, rank),
      .end = op.ReadInts(kEnd, rank),
      .strides = op.ReadInts(kStrides, rank),
      .beginMask = static_cast<uint32_t>(op.ReadInt(kBeginMask)),
      .endMask = static_cast<uint32_t>(op.ReadInt(kEndMask)),
      .shrinkMask = static_cast<uint32_t>(op.ReadInt(kShrinkMask)),
  };
  CorrectEndsOfLastElements(arguments, rank);
  return arguments;
}

// Creates a StridedSliceLayer, which keeps all dimensions of the tensor. If `arguments.shrinkMask`
// names dimensions to drop, also creates a ReshapeLayer that drops them. `begin` is where the slice
// begins in each dimension. `result` is the shape without the dropped dimensions.
void CreateStridedSlice(Operation& op, StridedSliceArguments arguments,
                        llvm::ArrayRef<int32_t> begin, const Shape& result) {
  // Compute the shape that the slice has before dimensions are dropped. That can't fail, since
  // `result` was computed from the same arguments.
  const bool dropsDimensions = arguments.shrinkMask != 0;
  arguments.shrinkMask = 0;
  const auto slice = ComputeStridedSliceShape(op.InputRecord(kSliced).dimensions, arguments);
  const Shape fullShape(result.type, Dimensions(slice->dimensions), result.quant);

  // The stride has no effect along a dimension of which a single element is taken. Use 1 there,
  // since accelerators don't support all strides.
  const auto rank = static_cast<uint32_t>(begin.size());
  std::vector<int32_t> strides = arguments.strides.vec();
  for (uint32_t i = 0; i < rank; ++i) {
    if (fullShape[i] == 1) strides[i] = 1;
  }

  const auto* layer = op.Create<StridedSliceLayer>(
      fullShape, {op.Input(kSliced), op.CreateInt32Constant({rank}, begin),
                  op.CreateInt32Constant({rank}, strides)});
  if (layer && dropsDimensions) op.Create<ReshapeLayer>(result, {layer->GetOutput()});
}

// Creates the layers for an operation that takes every n-th element of a tensor between two
// positions of each dimension.
void MapStridedSlice(Operation& op) {
  op.RequireConstants({kBegin, kEnd, kStrides}, "Not support begin/end/strides as input now");
  const std::vector<uint32_t>& input = op.InputRecord(kSliced).dimensions;
  const StridedSliceArguments arguments = ReadStridedSliceArguments(op, input.size());
  Shape result = op.ResultShape();
  if (op.IsRefused()) return;

  const std::optional<StridedSliceShape> slice = ComputeStridedSliceShape(input, arguments);
  if (!slice) {
    op.Refuse(MapResult::kFailed);  // ComputeStridedSliceShape has logged the reason
    return;
  }

  // Compare the dimensions of the slice with those that the model states for the result.
  const Dimensions computed(slice->dimensions);
  if (!result.empty() && !MayBeEqual(result, computed)) {
    op.MarkInvalid("MapStridedSlice: The slice has the extents {}, and not {}", computed,
                   result.dims());
  }
  result.SetDimensions(computed);  // those of the model may be dynamic or missing
  CreateStridedSlice(op, arguments, slice->begin, result);
}

// Creates a layer that reorders the dimensions of a tensor by a permutation. If the permutation has
// the lifetime kNoValue, the layer reverses their order.
void MapTranspose(Operation& op) {
  enum { kTensor, kPermutation };
  const OperandRecord& permutation = op.InputRecord(kPermutation);
  const auto rank = static_cast<int32_t>(op.InputRecord(kTensor).dimensions.size());
  if (permutation.lifetime == OperandLifetime::kNoValue) {
    std::vector<int32_t> reversed;
    for (int32_t i = rank - 1; i >= 0; --i) reversed.push_back(i);
    op.Emit<TransposeLayer>(
        {op.Input(kTensor), op.CreateInt32Constant({static_cast<uint32_t>(rank)}, reversed)});
    return;
  }

  op.RequireConstants({kPermutation}, "Not supported permutation as input now");
  op.Emit<TransposeLayer>({op.Input(kTensor), op.Input(kPermutation)});
}

// Creates a layer that pads a tensor. Doesn't check the type of the result: if it is invalid,
// verifying the graph fails.
void MapPad(Operation& op) {
  enum { kTensor, kPaddings };
  op.RequireConstants({kPaddings}, "Paddings data as inputs not supported");
  op.Create<PadLayer>(op.ResultShapes()[0], {op.Input(kTensor), op.Input(kPaddings)});
}

// Returns the padding value as a scalar of the type that `tensor` has, or nullptr if `value` can't
// become one.
Tensor* CreatePaddingValue(Context& context, const OperandRecord& tensor,
                           const OperandRecord& value) {
  Shape scalar = ConvertOperandType(context, tensor);
  scalar.SetDimensions(Dimensions());

  // If the tensor or the value consists of floats, both must have the same type.
  const DataType givenType = ConvertOperandType(context, value).type;
  const bool hasFloat = IsFloat(givenType) || IsFloat(scalar.type);
  if (hasFloat && givenType != scalar.type) return nullptr;

  // Integers may differ in size: the caller can give an Int32 for a tensor of 8-bit integers. The
  // constant then has only the lowest byte of the Int32, which comes first in memory.
  return CreateConstant(context, scalar, value);
}

// Creates a layer that pads a tensor with a value that the caller gives.
void MapPadV2(Operation& op) {
  enum { kTensor, kPaddings, kValue };
  op.RequireConstants({kPaddings, kValue}, "Paddings data as inputs not supported");
  Tensor* value = CreatePaddingValue(op.context, op.InputRecord(kTensor), op.InputRecord(kValue));
  if (!value) op.MarkUnsupported(": the pad value should be of the input's type");
  op.Emit<PadLayer>({op.Input(kTensor), op.Input(kPaddings), value});
}

void MapMirrorPad(Operation& op) {
  enum { kTensor, kPaddings, kMode };
  constexpr int32_t kUnknownMode = 0, kSymmetric = 2;  // any other number is the reflecting mode
  op.RequireConstants({kPaddings, kMode}, "Not support padding and mode as inputs");
  const int32_t mode = op.ReadInt(kMode);
  if (mode == kUnknownMode) op.MarkUnsupported(": unknown mode");
  op.Emit<MirrorPadLayer>({op.Input(kTensor), op.Input(kPaddings)},
                          mode == kSymmetric ? MirrorPadMode::kSymmetric : MirrorPadMode::kReflect);
}

// Creates a layer that reverses the order of elements along some axes.
void MapReverse(Operation& op) {
  enum { kTensor, kAxes };
  op.RequireConstants({kAxes}, "Not support axis as input");
  const Shape result = op.ResultShape();
  auto* layer = op.Create<ReverseLayer>(result, {op.Input(kTensor), op.Input(kAxes)});
  if (op.IsRefused()) return;

  // The axes are those of the input, so the layer's result needs the same dimensions. If the model
  // leaves out dimensions of 1, or adds some, a reshape does that.
  const Dimensions& dims = layer->GetInput(0)->shape;
  if (result.dims() == dims) return;
  layer->GetOutput()->shape.SetDimensions(dims);
  op.Create<ReshapeLayer>(result, {layer->GetOutput()});
}

// Creates a layer that moves each block of pixels of an image into the channels of one pixel, or
// the reverse (space to depth, and depth to space).
template <typename Layer>
void MapBlocks(Operation& op) {
  enum { kImage, kBlockSize, kNchw };
  op.MarkUnsupportedIfNchw(kNchw);
  op.Emit<Layer>({op.Input(kImage)}, static_cast<int32_t>(op.ReadCount(kBlockSize)));
}

void MapSpaceToBatch(Operation& op) {
  enum { kImage, kBlockShape, kPaddings, kNchw };
  op.RequireConstants({kBlockShape, kPaddings}, "Weight as inputs not supported");
  op.MarkUnsupportedIfNchw(kNchw);
  op.Emit<SpaceToBatchLayer>({op.Input(kImage), op.Input(kBlockShape), op.Input(kPaddings)});
}

void MapBatchToSpace(Operation& op) {
  enum { kImage, kBlockShape, kNchw };
  op.MarkUnsupportedIfNchw(kNchw);
  op.RequireConstants({kBlockShape}, "Weight as inputs not supported");
  // A BatchToSpaceLayer can also crop its result. Its last input says by how much at each of the
  // four sides. The model's operation crops nothing, so these four numbers are 0.
  op.Emit<BatchToSpaceLayer>(
      {op.Input(kImage), op.Input(kBlockShape), op.CreateInt32Constant({2, 2}, {0, 0, 0, 0})});
}

// Creates a layer that scales images. The corner pixels of both images can coincide (alignCorners),
// or the edges of both images (halfPixelCenters), but not both at once.
void EmitResize(Operation& op, ResizeMode mode, bool alignCorners, bool halfPixelCenters) {
  if (alignCorners && halfPixelCenters) {
    op.MarkInvalid("MapResize: alignCorners and halfPixelCenters can't both be true");
  }
  constexpr uint32_t kImage = 0;
  op.Emit<ResizeLayer>({op.Input(kImage)}, mode, alignCorners, halfPixelCenters);
}

// Creates a layer that scales images. The inputs kWidth and kHeight aren't read: the layer takes
// the size from the dimensions that the model states for the result.
template <ResizeMode kMode>
void MapResize(Operation& op) {
  enum { kImage, kWidth, kHeight, kNchw, kAlignCorners, kHalfPixelCenters };
  op.MarkUnsupportedIfNchw(kNchw);
  const bool alignCorners = op.NumInputs() > kAlignCorners && op.ReadFlag(kAlignCorners);
  const bool halfPixelCenters =
      op.NumInputs() > kHalfPixelCenters && op.ReadFlag(kHalfPixelCenters);
  EmitResize(op, kMode, alignCorners, halfPixelCenters);
}

// Creates a layer for a resize that was added by name, through the general-operation extension. It
// has other inputs than QUIREN_RESIZE_BILINEAR.
void MapResizeBilinearOem(Operation& op) {
  constexpr uint32_t kAlignCorners = 2, kHalfPixelCenters = 3;
  const bool alignCorners = op.ReadFlag(kAlignCorners);
  const bool halfPixelCenters = op.ReadFlag(kHalfPixelCenters);
  if (IsDebugging(kDebugCompilation)) {
    LogInfo("alignCorner: {},halfPixelCenter:{}", alignCorners, halfPixelCenters);
  }
  EmitResize(op, ResizeMode::kBilinear, alignCorners, halfPixelCenters);
}

// Creates a layer that selects elements of a tensor along an axis by their indexes.
void MapGather(Operation& op) {
  enum { kTensor, kAxis, kIndexes };
  op.RequireConstants({kAxis}, "Not supported axis as input now");
  op.RequireType(kIndexes, {DataType::Int32});
  const auto* layer = op.Emit<GatherLayer>({op.Input(kTensor), op.Input(kIndexes)},
                                           static_cast<uint32_t>(op.ReadInt(kAxis)));
  if (!op.IsRefused()) op.CheckIndexes(kIndexes, kTensor, layer->axis);
}

// Creates a layer that takes each element from one of two tensors, depending on a condition. The
// operation has the condition first, and the layer has it last.
void MapSelect(Operation& op) {
  enum { kCondition, kValueIfTrue, kValueIfFalse };
  op.Emit<SelectLayer>({op.Input(kValueIfTrue), op.Input(kValueIfFalse), op.Input(kCondition)});
}

// Marks the operation as invalid if `shape`, an input, contradicts the dimensions that the model
// states for the result. Ignores a shape of another length: it is refused when the graph is
// verified.
void CheckFillShape(Operation& op, const Tensor* shape, const Shape& result) {
  const Dimensions given(GetConstantValues<uint32_t>(shape));  // empty if `shape` isn't constant
  const bool haveSameLength = given.size() == result.GetRank();
  if (haveSameLength && !MayBeEqual(given, result)) {
    op.MarkInvalid("MapFill: input 0 is {}, but the model says {}", given, result.dims());
  }
}

// Creates a layer that makes a tensor of equal elements. The inputs are the shape and the value.
void MapFill(Operation& op) {
  enum { kShape, kValue };

  // If the value is a constant, create a tensor for it. ModelConverter.cpp creates none for a
  // constant scalar.
  const OperandRecord& operand = op.InputRecord(kValue);
  Tensor* value = operand.IsConstant()
                      ? CreateConstant(op.context, ConvertOperandType(op.context, operand), operand)
                      : op.Input(kValue);
  if (!value) op.MarkUnsupported(" does not support invalid value shape.");

  op.RequireType(kShape, {DataType::Int32});
  const Shape result = op.ResultShape();
  Tensor* shape = op.Input(kShape);
  CheckFillShape(op, shape, result);

  // This creates nothing if the operation was marked as unsupported or invalid.
  op.Create<FillLayer>(result, {shape, value});
}

void MapChannelShuffle(Operation& op) {
  enum { kTensor, kGroups, kAxis };
  op.Emit<ChannelShuffleLayer>({op.Input(kTensor)}, op.ReadCount(kGroups),
                               static_cast<uint32_t>(op.ReadInt(kAxis)));
}

constexpr int32_t kNone = Mapping::kNoCode;

// A row for each operation: its code, its name in the general-operation extension, its name in the
// log, the accepted numbers of inputs, and the function that creates its layers. The number of
// inputs isn't checked if the caller has added the operation by its name.
constexpr Mapping kMappings[] = {
    {QUIREN_RESHAPE, "", "MapReshapeOps", Inputs(2), MapReshape},
    {QUIREN_EXPAND_DIMS, "", "MapReshapeOps", Inputs(2), MapReshape},
    {QUIREN_SQUEEZE, "", "MapReshapeOps", Inputs(2), MapReshape, Outputs(),
     Mapping::kFirstOperands},
    {QUIREN_CONCATENATION, "", "MapConcat", kAnyCount & ~Inputs(0, 1), MapConcat},
    {QUIREN_SPLIT, "", "MapSplit", Inputs(3), MapSplit, kAnyCount},
    {kNone, "unpackvyk", "MapUnpack", kUnchecked, MapUnpack},

    {QUIREN_SLICE, "", "MapSlice", Inputs(3), MapSlice},
    {QUIREN_STRIDED_SLICE, "", "MapStridedSlice", Inputs(7), MapStridedSlice},
    {QUIREN_TRANSPOSE, "", "MapTranspose", Inputs(2), MapTranspose, Outputs(),
     Mapping::kFirstOperands},
    {QUIREN_PAD, "", "MapPad", Inputs(2), MapPad},
    {QUIREN_PAD_V2, "", "MapPadV2", Inputs(3), MapPadV2},
    {kNone, "mirrorpadvyk", "MapMirrorPad", kUnchecked, MapMirrorPad},
    {kNone, "reversevyk", "MapReserve", kUnchecked, MapReverse},

    {QUIREN_SPACE_TO_DEPTH, "VYKEXT_SPACE_TO_DEPTH", "MapSpaceToDepth", Inputs(2, 3),
     MapBlocks<SpaceToDepthLayer>},
    {QUIREN_DEPTH_TO_SPACE, "VYKEXT_DEPTH_TO_SPACE", "MapDepthToSpace", Inputs(2, 3),
     MapBlocks<DepthToSpaceLayer>},
    {QUIREN_SPACE_TO_BATCH_ND, "", "MapSpaceToBatch", Inputs(3, 4), MapSpaceToBatch},
    {QUIREN_BATCH_TO_SPACE_ND, "", "MapBatchToSpace", Inputs(2, 3), MapBatchToSpace},
    {QUIREN_RESIZE_BILINEAR, "", "MapResizeBilinear", Inputs(3, 4, 5, 6),
     MapResize<ResizeMode::kBilinear>},
    {QUIREN_RESIZE_NEAREST_NEIGHBOR, "", "MapResizeNearestNeighbor", Inputs(4, 5, 6),
     MapResize<ResizeMode::kNearest>},
    {kNone, "VYKEXT_RESIZE_BILINEAR", "MapResizeBilinearOem", kUnchecked, MapResizeBilinearOem},

    {QUIREN_GATHER, "", "MapGather", Inputs(3), MapGather},
    {QUIREN_TILE, "VYKEXT_TILE", "MapTile", Inputs(2), MapToLayer<TileLayer>},
    {QUIREN_SELECT, "", "MapSelect", Inputs(3), MapSelect},
    {QUIREN_FILL, "", "MapFill", Inputs(2), MapFill},
    {QUIREN_CHANNEL_SHUFFLE, "", "MapChannelShuffle", Inputs(3), MapChannelShuffle},
};

}  // namespace

std::span<const Mapping> GetShapeMappings() { return kMappings; }

}  // namespace quiren
