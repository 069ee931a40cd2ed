// The interface between the compiler and the operation libraries, libkipuop_vyk_nn.vyk.so and
// libkipuop_vyk_cv.vyk.so, which have the KIPU's kernels. The compiler describes a layer to the
// library (KipuOpDesc) and gets an Operation. The operation knows how the layer can be cut into
// tiles, and records the layer's kernels in a batch.
//
//   when                                    what the compiler calls
//   the library is loaded                   GetKipuOpList
//   at any time, as often as needed         IsSupportedOp, IsActivationSupported and
//                                           IsDynamicShapeSupported. Equal arguments give equal
//                                           results
//   for each layer, in layer order          CreateKipuOp
//   when all operations exist               Prepare, in layer order
//   after the last Prepare                  GetOpInfo and GetTileInfo, whose results it copies
//   for each size of tiles that it tries    GetInputPitches, GetOutputShapeOffset and
//                                           GetOutputPitches. Equal arguments give equal results
//   before it plans the buffers of tiles    SetInputShapes. Only the latest call counts
//   once for each kernel of the result      EmitCommands
//   at the end                              Release
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "quiren/proprietary/kipu/Runtime.h"

namespace quiren::qir {
class Layer;
}

namespace quiren::kipu {

// One number for each dimension, the outermost first: the extents of a tensor, of a tile or of a
// buffer (its "pitch"), or an offset. -1 is a dynamic extent, which is known only when the network
// runs.
using Shape = std::vector<int32_t>;
// How many elements are added before and after the data, for each dimension.
using Borders = std::vector<std::pair<int32_t, int32_t>>;
// Identifies a tensor, a memory request, or a constant that an operation made for itself.
using Id = uint64_t;
inline constexpr Id kNoId = ~Id{0};

enum class DataType : uint32_t {
  kInvalid,
  kBoolean,
  kInt8,
  kInt16,
  kInt32,
  kUInt8 = 6,
  kUInt16,
  kUInt32,
  kFloat16 = 10,
  kFloat32
};
enum class Role : uint32_t { kOrdinary, kGraphInput, kConstant = 3 };

struct KipuQuantInfo {
  bool perChannel = false;
  std::vector<float> scales = {1};
  std::vector<int32_t> zeroPoints = {0};
};

struct KipuTensorDesc {
  Shape dimensions;  // {1} for a scalar
  DataType type = DataType::kInvalid;
  Role role = Role::kOrdinary;
  KipuQuantInfo quantisation;
  const void* data = nullptr;  // only for a constant; operations may keep the pointer
  uint32_t size = 0;           // of the data, in bytes
};

// The values of KipuOpDesc::type.
namespace op {
enum Type : int32_t {
  kAdd = 0,
  kAvgPool2D = 1,
  kConcat = 2,
  kConv2D = 3,
  kDepthwiseConv2D = 4,
  kDepthToSpace = 5,
  kDequantize = 6,
  kFloor = 8,
  kFullyConnected = 9,
  kL2Norm = 11,
  kL2Pool2D = 12,
  kLRN = 13,
  kSigmoid = 14,
  kQLSTM = 16,
  kMaxPool2D = 17,
  kMul = 18,
  kReLU = 19,
  kReLU1 = 20,
  kReLU6 = 21,
  kReshape = 22,
  kResize = 23,  // bilinear
  kSoftMax = 25,
  kSpaceToDepth = 26,
  kTanh = 28,
  kNamed = 32,  // any operation that has no number of its own; KipuOpDesc::name tells which one
  kPad = 34,
  kGather = 36,
  kBatchToSpace = 37,
  kSpaceToBatch = 38,
  kTranspose = 39,
  kMean = 40,
  kSub = 41,
  kDiv = 42,
  kStridedSlice = 45,
  kExp = 47,
  kTopK = 48,
  kSplit = 49,
  kLogSoftMax = 50,
  kCast = 53,
  kPReLU = 54,
  kMax = 55,
  kArgMax = 56,
  kMin = 57,
  kLess = 58,
  kNeg = 59,
  kGreater = 61,
  kGreaterEqual = 62,
  kLessEqual = 63,
  kSelect = 64,
  kSlice = 65,
  kTransposeConv2D = 67,
  kTile = 69,
  kEqual = 71,
  kNotEqual = 72,
  kLog = 73,
  kSum = 74,
  kSqrt = 75,
  kRSqrt = 76,
  kArgMin = 79,
  kReduceMax = 82,
  kLogicalOr = 84,
  kLogicalAnd = 86,
  kLogicalNot = 87,
  kReduceMin = 89,
  kReduceAny = 91,
  kFill = 94,
  kAbs = 101,
  kCeil = 104,
  kQuantize = 114,
  kRound = 116,
  kBatchMatMul = 126,
  kChannelShuffle = 20000,
  kBboxTransform = 20001,
  kRoiAlign = 20002,
  kBoxNmsLimit = 20003,
  kQLSTMV2 = 20004,
  kGenerateProposals = 20005,
  kCropAndResize = 20006,
  kHeatmapMaxKey = 20007,
};
}  // namespace op

// The values of KipuOpParams::kind. Each kind stands for the parameters of one operation, or of a
// few that have the same parameters.
namespace params {
enum Kind : uint32_t {
  kConv2D = 1,
  kDepthwiseConv2D = 2,
  kPool2D = 5,
  kFullyConnected = 8,
  kSoftMax = 9,
  kConcat = 10,
  kAdd = 11,
  kLRN = 13,
  kResize = 15,
  kReshape = 17,
  kSpaceToDepth = 19,
  kMul = 21,
  kPad = 22,
  kGather = 23,
  kBatchToSpace = 24,
  kSpaceToBatch = 25,
  kTranspose = 26,
  kReduce = 27,
  kSub = 28,
  kDiv = 29,
  kStridedSlice = 32,
  kExp = 33,
  kTopK = 34,
  kSplit = 35,
  kLogSoftMax = 36,
  kCast = 37,
  kDequantize = 38,
  kMaxMin = 39,
  kLess = 41,
  kNeg = 42,
  kGreater = 44,
  kGreaterEqual = 45,
  kLessEqual = 46,
  kSlice = 48,
  kTransposeConv2D = 49,
  kEqual = 53,
  kNotEqual = 54,
  kLogicalOr = 60,
  kLogicalAnd = 62,
  kLogicalNot = 63,
  kFill = 68,
  kAbs = 78,
  kQuantize = 89,
  kDepthToSpace = 94,
  kBatchMatMul = 101,
  kChannelShuffle = 20000,
  kBboxTransform = 20001,
  kRoiAlign = 20002,
  kBoxNmsLimit = 20003,
  kQLSTMV2 = 20004,
  kGenerateProposals = 20005,
  kCropAndResize = 20006,
  kHeatmapMaxKey = 20007,
};
}  // namespace params

// The parameters of an operation. `kind` tells which of the structs below an object is. Kinds
// without a struct have no further parameters: they are a plain KipuOpParams.
struct KipuOpParams {
  explicit KipuOpParams(uint32_t paramsKind) : kind(paramsKind) {}
  uint32_t kind;
};

// The activation that an operation applies to its own results.
enum class FusedActivation : uint32_t { kNone, kReLU, kReLU1, kReLU6, kTanh };
struct Size2D {
  uint32_t width = 1, height = 1;
};

// kConv2D, kDepthwiseConv2D and kTransposeConv2D.
struct ConvolutionParams : KipuOpParams {
  using KipuOpParams::KipuOpParams;
  Borders padding;  // {0, 0}, {top, bottom}, {left, right}, {0, 0}
  Size2D stride;
  Size2D dilation;                                      // {1, 1} in kTransposeConv2D
  uint32_t depthMultiplier = 1;                         // only in kDepthwiseConv2D
  FusedActivation activation = FusedActivation::kNone;  // always kNone in kTransposeConv2D
};
struct PoolParams : KipuOpParams {  // kPool2D: AvgPool2D, L2Pool2D, MaxPool2D
  using KipuOpParams::KipuOpParams;
  Borders padding;  // as in ConvolutionParams
  Size2D stride;
  Size2D window;
  FusedActivation activation = FusedActivation::kNone;
};
struct ActivationParams : KipuOpParams {  // kFullyConnected, kAdd, kMul, kSub, kDiv
  using KipuOpParams::KipuOpParams;
  FusedActivation activation = FusedActivation::kNone;
};
struct ConcatParams : KipuOpParams {  // kConcat
  using KipuOpParams::KipuOpParams;
  uint32_t axis = 0;
  FusedActivation activation = FusedActivation::kNone;
};
struct SoftMaxParams : KipuOpParams {  // kSoftMax, kLogSoftMax
  using KipuOpParams::KipuOpParams;
  float beta = 1;
  uint32_t axis = 0;
};
struct LRNParams : KipuOpParams {  // kLRN
  using KipuOpParams::KipuOpParams;
  int32_t radius = 0;
  float bias = 0, alpha = 0, beta = 0;
};
struct ResizeParams : KipuOpParams {  // kResize
  using KipuOpParams::KipuOpParams;
  bool alignCorners = false;
};
struct ReshapeParams : KipuOpParams {  // kReshape
  using KipuOpParams::KipuOpParams;
  Shape dimensions;  // of the result
};
struct BlockParams : KipuOpParams {  // kSpaceToDepth, kDepthToSpace
  using KipuOpParams::KipuOpParams;
  int32_t blockSize = 1;
};
struct GatherParams : KipuOpParams {  // kGather
  using KipuOpParams::KipuOpParams;
  uint32_t axis = 0;
};
struct ReduceParams : KipuOpParams {  // kReduce: ReduceAny, ReduceMax, ReduceMin, Mean, Sum
  using KipuOpParams::KipuOpParams;
  bool keepDims = false;
};
struct StridedSliceParams : KipuOpParams {  // kStridedSlice
  using KipuOpParams::KipuOpParams;
  uint32_t masks[5] = {};  // always 0
};
struct SplitParams : KipuOpParams {  // kSplit
  using KipuOpParams::KipuOpParams;
  uint32_t outputCount = 0;
};
enum class CastType : uint32_t {
  kFloat32 = 0,
  kFloat16 = 1,
  kInt32 = 2,
  kUInt8 = 3,
  kInt64 = 4,
  kBoolean = 6,
  kInt16 = 7,
  kInt8 = 9,
  kDouble = 10,
  kUInt64 = 12,
};
struct CastParams : KipuOpParams {  // kCast
  using KipuOpParams::KipuOpParams;
  CastType input = CastType::kFloat32, output = CastType::kFloat32;
};
struct BatchMatMulParams : KipuOpParams {  // kBatchMatMul
  using KipuOpParams::KipuOpParams;
  // Whether the last two dimensions of an operand are swapped before the multiplication.
  bool transposesFirst = false, transposesSecond = false;
};
struct ChannelShuffleParams : KipuOpParams {  // kChannelShuffle
  using KipuOpParams::KipuOpParams;
  uint32_t numGroups = 1;
  uint32_t axis = 0;
};
struct RoiAlignParams : KipuOpParams {  // kRoiAlign
  using KipuOpParams::KipuOpParams;
  float heightRatio = 1, widthRatio = 1;
  int32_t samplingHeight = 0, samplingWidth = 0;
};
struct BoxNmsLimitParams : KipuOpParams {  // kBoxNmsLimit
  using KipuOpParams::KipuOpParams;
  float scoreThreshold = 0;
  int32_t maxNumBox = 0;
  int32_t kernelKind = 0;
  float IoUThreshold = 0, sigma = 0, nmsScoreThreshold = 0;
};
struct QLSTMV2Params : KipuOpParams {  // kQLSTMV2
  using KipuOpParams::KipuOpParams;
  float cellClip = 0, projectionClip = 0;
  float scaleInputGate = 0, scaleForgetGate = 0, scaleCellGate = 0, scaleOutputGate = 0;
  int32_t zeroPointHiddenState = 0;
  float scaleHiddenState = 0;
  bool selfUpdate = false;
};
struct GenerateProposalsParams : KipuOpParams {  // kGenerateProposals
  using KipuOpParams::KipuOpParams;
  float spatialHeight = 1, spatialWidth = 1;
  int32_t preNMSTopN = 0, postNMSTopN = 0;
  float iouThreshold = 0, minSize = 0;
};
struct CropAndResizeParams : KipuOpParams {  // kCropAndResize
  using KipuOpParams::KipuOpParams;
  float extrapolationValue = 0;
  uint32_t method = 0;  // 0: bilinear; 1: the nearest element
};

// Describes a layer to the operation libraries.
//
// `inputs` has an entry for each operand of the layer, in order. A few entries don't stand for a
// tensor of the network, so an operation never gets tiles for them:
//   - an optional operand that the layer leaves out. The entry's type is kInvalid.
//   - a value that isn't an operand of the layer, but that the library takes as one: the axis of
//     ArgMax, ArgMin and Split (a UInt32 after the other inputs), and the end of StridedSlice,
//     whose inputs are data, begin, end and stride.
//   - the last operand of an operation for image processing (CVCommonLayer), if it is constant.
struct KipuOpDesc {
  int32_t type = -1;  // an op::Type
  std::string name;   // tells operations of type op::kNamed apart
  std::vector<KipuTensorDesc> inputs, outputs;
  std::shared_ptr<const KipuOpParams> parameters;  // null if no params::Kind belongs to the type
  // Unchecked parameters of a custom layer, which should be JSON, with or without a NUL at the end.
  const void* customData = nullptr;
  uint32_t customDataSize = 0;
  const qir::Layer* layer = nullptr;  // only for the compiler; the libraries don't use it
};

// A buffer that exists while a network is compiled. The libraries expect its size and its handle
// twice: both sizes are equal, and so are both handles.
struct MemoryObject {
  enum Level : uint32_t { kNone, kL1, kL2, kDram };

  uint32_t memoryType = kNone;
  uint32_t size = 0, size2 = 0;
  Buffer buffer, buffer2;
};

// How an operation gets memory from the compiler.
class MemoryController {
 public:
  // Requests `size` bytes that nobody else uses while the layers `first` to `last` run. Returns the
  // id of the request. The buffer itself exists once all requests have been placed.
  //
  // If `first` is -1, it stands for the first layer that computes or reads a result of the layer
  // `owner`. If `last` is -1, it stands for the last such layer.
  //
  //   type          1: in L1, else in L2, else in DRAM
  //                 2: in L2, else in DRAM
  //                 3: in DRAM
  //                 4: only in L1
  //                 5: only in L2
  //                 6: in L2, else in L1, else in DRAM
  //   access        0: read and written; 1: only written; 2: only read
  //   leadingShift  bytes that stay free in front of the buffer
  virtual Id AddMemoryRequest(int32_t owner, uint32_t size, int32_t first, int32_t last,
                              uint32_t type, uint32_t access, const std::string& name,
                              uint8_t leadingShift) = 0;
  // Returns the part of a buffer that begins at `offset`, in bytes. Logs an error and returns an
  // empty object on failure, for example if there is no such buffer, or if it has no more than
  // `offset` bytes.
  virtual MemoryObject GetMemoryObject(Id id, uint32_t offset) = 0;
  // Adds a proprietary constant: one that the operation of `layer` makes for itself, such as
  // rearranged weights. Returns the memory that the operation has to fill before Prepare returns,
  // or null if there is none; the compilation then fails.
  virtual void* AddProprietaryConstTensor(int32_t layer, uint32_t size,
                                          const std::string& name) = 0;

 protected:
  ~MemoryController() = default;
};

// What the compiler tells an operation about the network around it. The operation owns this object.
struct OperationContext {
  MemoryController* memory = nullptr;
  uint32_t index = 0;  // of the layer in the network
  // The indices of the layers that should run together, tile by tile. The list includes `index`.
  // The compiler sets the list after GetTileInfo and before GetInputPitches. If the layers can't be
  // cut into tiles together, only `index` remains in the list.
  std::vector<uint32_t> group;
};

// How an operation can run together with its neighbours.
struct OpInfo {
  // The class of the operation: 1 if it works element by element, 2 if it has a sliding window, and
  // 0 if it always runs alone. There are other classes, too.
  uint32_t fusionClass = 0;
  KipuOpDesc description;
  // Whether the compiler may copy whole inputs and outputs of the operation to memory on the chip.
  // Even if this is `false`, the compiler copies a tensor that the operation needs in another
  // layout, such as with gaps between the rows.
  bool keepsIOInL1 = true;
  // Whether `keepsIOInL1` also holds for inputs that are constants of the network.
  bool preloadsConstants = true;
};

// What the border around a tensor is filled with. All modes but the first two copy rows of the
// data, in each dimension that has a border. The examples show the rows a, b, c, d with their
// border.
enum PadMode : uint32_t {
  kPadWithValue,       // padValue
  kPadWithZeroPoint,   // the tensor's zero point
  kPadWithEdge,        // a a a | a b c d | d d d
  kPadSymmetric,       // c b a | a b c d | d c b
  kPadReflected,       // d c b | a b c d | c b a
  kPadReflectedStart,  // d c b | a b c d | d d d
  kPadAlternating,     // b a b | a b c d | c d c
  kPadModeCount
};

// How an operation can be cut into tiles.
struct OpTilingInfo {
  uint32_t tileType = 0;  // 1: element by element; 2: a sliding window; any other: can't be cut
  uint32_t layout = 0;    // 0 and 1: channels last; 2: channels first
  uint32_t strideW = 1, strideH = 1;
  uint32_t kernelW = 1, kernelH = 1;  // including dilation: (kernel - 1) * dilation + 1
  int32_t tileDim = -1;               // the dimension in which tiles should grow, or -1 for any
  // The smallest tile that the operation accepts of each input. A constant of the network has its
  // whole shape here. Constants that the operation made for itself have no entry. Empty if the
  // operation can't be cut.
  std::vector<Shape> basicTileShapes;
  bool padEnable = false;  // whether the compiler has to fill the border before the kernel runs
  Borders pads;            // the border around the first input
  uint32_t padMode = kPadWithValue;
  int32_t padValue = 0;  // the bits of one element, in the low bytes
  // Operations can ask for free bytes in front of their results. Each result should get as many as
  // the first input, plus `extraBytes`. For example, 16 bytes for the input and 32 extra bytes make
  // 48 bytes for each result. The sum is taken modulo 256, so 128 + 128 bytes give 0.
  //
  // The compiler rounds `extraBytes` down to a multiple of 16. If `extraBytes` is 256 or more, the
  // compiler chooses the number itself. A result only gets free bytes in a buffer for one tile, or
  // in a buffer from which the whole result is copied elsewhere.
  uint16_t extraBytes = 256;
  bool skipSearch = false;  // whether tiles stay small: the compiler doesn't look for a better size
};

// A part of a tensor.
struct TileRegion {
  Shape shape, offset;
};

// Tells a kernel where a tile of one input or output lies.
//
// In each dimension, the kernel's data begins at `dataOffset` in the buffer. The data of an input
// can begin with a border of `padding.first` elements. Behind the border comes element number
// `offset` of the tensor. So the element at `position` of the tensor lies at
//   dataOffset + padding.first + position - offset   in the buffer of an input,
//   dataOffset + position - offset                   in the buffer of an output.
struct TileBufferDesc {
  Id handle = kNoId;  // MemoryController::GetMemoryObject(handle, 0) returns the buffer
  // The extents of what the kernel finds in the buffer: the tile, the rows that are kept from the
  // tile before, and the border.
  Shape bufferShape;
  Shape pitch;       // extents of the whole buffer
  Shape dataOffset;  // where the part of `bufferShape` begins in the buffer
  Borders padding;   // how much of `bufferShape` is border; empty for outputs
  uint32_t padMode = kPadWithValue;
  int32_t padValue = 0;
  bool padEnable = false;
  Shape fullShape;  // of the tensor, without unused columns
  // If the tile is streamed, the buffer that holds the whole tensor, otherwise kNoId. A streamed
  // tile is copied between this buffer and the buffer `handle`, which only has room for a tile.
  Id tensorHandle = kNoId;
  Shape offset;  // where the data, without the border, begins in the tensor
};

// All tiles that one kernel reads and writes.
struct KernelTiles {
  std::vector<TileBufferDesc> inputs, outputs;
  std::vector<uint32_t> tileIndexes, tileCounts;  // which tile of how many
  std::vector<Id> inputTensors, outputTensors;
};

// The runtime's objects that an operation needs to record its commands.
struct RuntimeContext {
  std::shared_ptr<ClContext> context;
  std::shared_ptr<ClDevice> device;
  std::shared_ptr<ClQueue> queue;
  std::shared_ptr<ClBatch> batch;
};

// A layer, as the operation library implements it.
//
// Lists of inputs first have the layer's operands, without the entries of KipuOpDesc::inputs that
// aren't tensors of the network. Then come the operation's proprietary constants, in the order in
// which it added them. This holds for GetInputPitches, SetInputShapes and KernelTiles::inputs.
// GetOutputShapeOffset and OpTilingInfo::basicTileShapes have no proprietary constants.
//
// GetOutputShapeOffset tells which part of the results follows from a part of the inputs. An
// operation that works element by element returns the region of its input. For a sliding window of
// K rows with stride S and B rows of border before the tensor, the input rows [begin, end) of F
// rows give the output rows [first, behind), where O is the number of rows of the output:
//   first   begin == 0 ? 0 : ceil((begin + B) / S)
//   behind  end == F ? O : floor((end + B - K) / S) + 1, or no rows if end + B < K
// Neither is larger than O. Columns follow the same rule.
//
// The libraries are built separately, so the order of these functions must not change.
class Operation {
 public:
  virtual void Release() = 0;
  virtual void Unused() {}
  // Computes in advance what the operation needs. Only here may the operation add constants of its
  // own, such as rearranged weights, by MemoryController::AddProprietaryConstTensor.
  virtual void Prepare() = 0;
  virtual const OpInfo* GetOpInfo() = 0;
  virtual const OpTilingInfo* GetTileInfo() = 0;
  // Returns the extents that the buffers of the inputs must have. `paddedShapes` have room for the
  // tile, its border and the rows that are kept from the tile before.
  virtual std::vector<Shape> GetInputPitches(const std::vector<Shape>& paddedShapes) = 0;
  virtual std::vector<TileRegion> GetOutputShapeOffset(const std::vector<TileRegion>& inputs) = 0;
  virtual std::vector<Shape> GetOutputPitches(const std::vector<Shape>& shapes) = 0;
  // Tells the operation the extents of the buffer that holds each input.
  virtual void SetInputShapes(const std::vector<Shape>& shapes) = 0;
  // Records the kernel of one tile. It starts after `waits`. Appends to `done` the events that are
  // complete when the results are there. Returns false if the kernel can't be recorded; the
  // compilation then fails.
  //
  // A tile may have no results, for example if the stride is 3 and only one row is left. Then the
  // output can lack a buffer. The operation records nothing, and appends `waits` to `done`.
  virtual bool EmitCommands(const RuntimeContext& runtime, const std::vector<BatchEvent>& waits,
                            std::vector<BatchEvent>& done, const KernelTiles& tiles) = 0;

 protected:
  ~Operation() = default;
};

// Owns an object that one library creates for another, and knows the function that releases it. The
// compiler creates an OperationContext for each operation, and the operation library creates the
// Operation for the compiler.
template <class T>
using Handle = std::unique_ptr<T, void (*)(T*)>;

// Names an operation that a library supports.
struct KipuOpListEntry {
  uint32_t type = 0;             // an op::Type
  std::string name, secondName;  // only for op::kNamed
};

// The functions that each operation library exports.
#pragma GCC visibility push(default)
extern "C" {
void GetKipuOpList(std::vector<KipuOpListEntry>* list);
// Creates an operation and stores it in `operation`, which stays as it is if that fails. `allocate`
// returns memory that lasts until the compilation ends.
void CreateKipuOp(uint32_t type, std::string name, const KipuOpDesc& description,
                  Handle<OperationContext> context, Handle<Operation>& operation,
                  std::function<void*(size_t)> allocate);
// May write to `reason` why an operation isn't supported.
bool IsSupportedOp(const KipuOpDesc& description, std::string* reason);
// Returns true if the operation can apply `activation`, a FusedActivation, to its results.
bool IsActivationSupported(const KipuOpDesc& description, uint32_t activation);
bool IsDynamicShapeSupported(const KipuOpDesc& description);
}
#pragma GCC visibility pop

}  // namespace quiren::kipu
