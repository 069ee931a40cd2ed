// The KIPU's kernels lie in two libraries, libkipuop_vyk_nn.vyk.so and libkipuop_vyk_cv.vyk.so. The
// compiler describes each layer to them. It gets an object back that knows how the layer can be cut
// into tiles, and that records its kernels in a batch.
//
//   when                                  what is called
//   the library is loaded                 GetKipuOpList
//   any time, any number                  IsSupportedOp and its two neighbours: the description
//                                         alone decides
//   once a layer, in layer order          CreateKipuOp
//   when all operations exist             Prepare, in layer order
//   after the last Prepare                GetOpInfo, GetTileInfo: copied
//   for each candidate of the search      GetInputPitches, GetOutputShapeOffset, GetOutputPitches:
//   for tiles                             the same question has the same answer
//   before buffers are planned, also for  SetInputShapes: the last call counts
//   candidates
//   once for each kernel of the plan      EmitCommands
//   at the end                            the handle's release function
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

// Of tensors, tiles, offsets and pitches; outermost first. -1 is an extent that is known only when
// the network runs.
using Shape = std::vector<int32_t>;
using Borders = std::vector<std::pair<int32_t, int32_t>>;  // before and after, by dimension
// Of a tensor, a memory request, or a constant that an operation made.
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
  const void* data = nullptr;  // of a constant; stays until the compilation ends
  uint32_t size = 0;           // of the data
};

// What KipuOpDesc::type says, and its counterpart among the layers where the name differs.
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
  kNamed = 32,  // KipuOpDesc::name tells which one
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

// Parameters by kind. Kinds that no struct below names have none, and are a plain KipuOpParams.
struct KipuOpParams {
  explicit KipuOpParams(uint32_t paramsKind) : kind(paramsKind) {}
  uint32_t kind;
};

enum class FusedActivation : uint32_t { kNone, kReLU, kReLU1, kReLU6, kTanh };
struct Size2D {
  uint32_t width = 1, height = 1;
};
// The borders of a window are {0, 0}, {top, bottom}, {left, right}, {0, 0}.

struct ConvolutionParams : KipuOpParams {  // 1: Conv2D; 2: DepthwiseConv2D; 49: TransposeConv2D
  using KipuOpParams::KipuOpParams;
  Borders padding;
  Size2D stride;
  Size2D dilation;               // not in 49
  uint32_t depthMultiplier = 1;  // in 2
  FusedActivation activation = FusedActivation::kNone;
};
struct PoolParams : KipuOpParams {  // 5: AvgPool2D, L2Pool2D, MaxPool2D
  using KipuOpParams::KipuOpParams;
  Borders padding;
  Size2D stride;
  Size2D window;
  FusedActivation activation = FusedActivation::kNone;
};
// 8: FullyConnected; 11: Add; 21: Mul; 28: Sub; 29: Div
struct ActivationParams : KipuOpParams {
  using KipuOpParams::KipuOpParams;
  FusedActivation activation = FusedActivation::kNone;
};
struct ConcatParams : KipuOpParams {  // 10
  using KipuOpParams::KipuOpParams;
  uint32_t axis = 0;
  FusedActivation activation = FusedActivation::kNone;
};
struct SoftMaxParams : KipuOpParams {  // 9: SoftMax; 36: LogSoftMax
  using KipuOpParams::KipuOpParams;
  float beta = 1;
  uint32_t axis = 0;
};
struct LRNParams : KipuOpParams {  // 13
  using KipuOpParams::KipuOpParams;
  int32_t radius = 0;
  float bias = 0, alpha = 0, beta = 0;
};
struct ResizeParams : KipuOpParams {  // 15
  using KipuOpParams::KipuOpParams;
  bool alignCorners = false;
};
struct ReshapeParams : KipuOpParams {  // 17
  using KipuOpParams::KipuOpParams;
  Shape dimensions;  // of the result
};
struct BlockParams : KipuOpParams {  // 19: SpaceToDepth; 94: DepthToSpace
  using KipuOpParams::KipuOpParams;
  int32_t blockSize = 1;
};
struct GatherParams : KipuOpParams {  // 23
  using KipuOpParams::KipuOpParams;
  uint32_t axis = 0;
};
struct ReduceParams : KipuOpParams {  // 27: ReduceAny, ReduceMax, ReduceMin, Mean, Sum
  using KipuOpParams::KipuOpParams;
  bool keepDims = false;
};
struct StridedSliceParams : KipuOpParams {  // 32
  using KipuOpParams::KipuOpParams;
  uint32_t masks[5] = {};  // always 0
};
struct SplitParams : KipuOpParams {  // 35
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
struct CastParams : KipuOpParams {  // 37
  using KipuOpParams::KipuOpParams;
  CastType input = CastType::kFloat32, output = CastType::kFloat32;
};
struct BatchMatMulParams : KipuOpParams {  // 101
  using KipuOpParams::KipuOpParams;
  bool transposesFirst = false, transposesSecond = false;  // their last two dimensions
};
struct ChannelShuffleParams : KipuOpParams {  // 20000
  using KipuOpParams::KipuOpParams;
  uint32_t numGroups = 1;
  uint32_t axis = 0;
};
struct RoiAlignParams : KipuOpParams {  // 20002
  using KipuOpParams::KipuOpParams;
  float heightRatio = 1, widthRatio = 1;
  int32_t samplingHeight = 0, samplingWidth = 0;
};
struct BoxNmsLimitParams : KipuOpParams {  // 20003
  using KipuOpParams::KipuOpParams;
  float scoreThreshold = 0;
  int32_t maxNumBox = 0;
  int32_t kernelKind = 0;
  float IoUThreshold = 0, sigma = 0, nmsScoreThreshold = 0;
};
struct QLSTMV2Params : KipuOpParams {  // 20004
  using KipuOpParams::KipuOpParams;
  float cellClip = 0, projectionClip = 0;
  float scaleInputGate = 0, scaleForgetGate = 0, scaleCellGate = 0, scaleOutputGate = 0;
  int32_t zeroPointHiddenState = 0;
  float scaleHiddenState = 0;
  bool selfUpdate = false;
};
struct GenerateProposalsParams : KipuOpParams {  // 20005
  using KipuOpParams::KipuOpParams;
  float spatialHeight = 1, spatialWidth = 1;
  int32_t preNMSTopN = 0, postNMSTopN = 0;
  float iouThreshold = 0, minSize = 0;
};
struct CropAndResizeParams : KipuOpParams {  // 20006
  using KipuOpParams::KipuOpParams;
  float extrapolationValue = 0;
  uint32_t method = 0;  // 0: bilinear; 1: the nearest element
};

// `inputs` has an entry for each operand of the layer, in order. These have no counterpart among
// the network's tensors, and no tile ever comes for them:
//   - an operand that is left out: its type is kInvalid;
//   - constants that only the description has: the axis of ArgMax, ArgMin and Split, a UInt32
//     behind the operands; the end of StridedSlice, whose inputs are data, begin, end and stride;
//   - the last operand of an operation on pictures, if it is constant.
struct KipuOpDesc {
  int32_t type = -1;
  std::string name;
  std::vector<KipuTensorDesc> inputs, outputs;
  std::shared_ptr<const KipuOpParams> parameters;  // null where a type has no kind of its own
  const void* customData = nullptr;                // JSON text, perhaps without a NUL
  uint32_t customDataSize = 0;
  const qir::Layer* layer = nullptr;  // for the compiler alone; no library looks at it
};

// A buffer of the compilation. Both handles are the same.
struct MemoryObject {
  enum Level : uint32_t { kNone, kL1, kL2, kDram };

  uint32_t memoryType = kNone;
  uint32_t size = 0, size2 = 0;
  Buffer buffer, buffer2;
};

class MemoryController {
 public:
  // Memory that is the caller's alone while layers `first` to `last` run; -1 stands for that end of
  // the span in which the results of `owner` are in use.
  //
  //   type    1: L1, else L2, else DRAM; 2: L2, else DRAM; 3: DRAM; 4: L1 and nothing else; 5: L2
  //           and nothing else; 6: L2, else L1, else DRAM
  //   access  0: read and written; 1: only written; 2: only read
  virtual Id AddMemoryRequest(int32_t owner, uint32_t size, int32_t first, int32_t last,
                              uint32_t type, uint32_t access, const std::string& name,
                              uint8_t leadingShift) = 0;
  // The buffer from `offset` on; all zero, and a line in the log, when there is none.
  virtual MemoryObject GetMemoryObject(Id id, uint32_t offset) = 0;
  // Where an operation writes a constant of its own, before Prepare returns. Null when there is no
  // memory; the compilation then fails.
  virtual void* AddProprietaryConstTensor(int32_t layer, uint32_t size,
                                          const std::string& name) = 0;

 protected:
  ~MemoryController() = default;
};

// The operation keeps it as long as it lives.
struct OperationContext {
  MemoryController* memory = nullptr;
  uint32_t index = 0;           // of the layer in the network
  std::vector<uint32_t> group;  // the layers that run as one with it; set before questions on tiles
};

struct OpInfo {
  uint32_t fusionClass = 0;  // 1: element by element; 2: a sliding window; 0: joins nothing
  KipuOpDesc description;
  bool keepsIOInL1 = true;  // both read as false for a layer without a record
  bool preloadsConstants = true;
};

struct OpTilingInfo {
  uint32_t tileType = 0;  // 1: element by element; 2: a sliding window; else it is never cut
  uint32_t layout = 0;    // 0, 1: channels last; 2: channels first
  uint32_t strideW = 1, strideH = 1;
  uint32_t kernelW = 1, kernelH = 1;  // with its dilation: (k - 1) * d + 1
  int32_t tileDim = -1;
  // The smallest tile: one for each operand that has tiles, constants whole; or none at all.
  std::vector<Shape> basicTileShapes;
  bool padEnable = false;  // the border has to be filled before the kernel runs
  Borders pads;            // of the first input
  uint32_t padMode = 0;
  int32_t padValue = 0;  // the bits of the element, in its low bytes
  uint16_t extraBytes = 256;
  bool skipSearch = false;
};

struct TileRegion {
  Shape shape, offset;
};

// The element at position i of the tensor lies, in an input, at `dataOffset + padding.first + i -
// offset` of a buffer with the extents `pitch`; in an output at `dataOffset + i - offset`.
struct TileBufferDesc {
  Id handle = kNoId;  // MemoryController::GetMemoryObject(handle, 0) is its buffer
  // What lies in the buffer for this tile: data, rows of the tile before, border.
  Shape bufferShape;
  Shape pitch;       // extents of the buffer
  Shape dataOffset;  // where bufferShape begins in it
  Borders padding;   // the part of bufferShape that is border; empty for outputs
  uint32_t padMode = 0;
  int32_t padValue = 0;
  bool padEnable = false;
  Shape fullShape;          // of the tensor
  Id tensorHandle = kNoId;  // the whole tensor's buffer when the tile is streamed
  Shape offset;             // where the data, without border, lies in the tensor
};

struct KernelTiles {
  std::vector<TileBufferDesc> inputs, outputs;
  std::vector<uint32_t> tileIndexes, tileCounts;
  std::vector<Id> inputTensors, outputTensors;
};

// What commands are recorded in.
struct RuntimeContext {
  std::shared_ptr<ClContext> context;
  std::shared_ptr<ClDevice> device;
  std::shared_ptr<ClQueue> queue;
  std::shared_ptr<ClBatch> batch;
};

// The network's inputs of an operation are, in this order, the layer's operands, without those that
// have no counterpart there, and then the constants that the operation made, in the order of their
// making. GetInputPitches, SetInputShapes and KernelTiles::inputs follow it; GetOutputShapeOffset
// and basicTileShapes leave the operation's constants out.
//
// A window of K rows with stride S and B rows of border before the tensor makes, from the input
// rows [s, e) of F, the output rows
//   from  s == 0 ? 0 : ceil((s + B) / S)
//   to    e == F ? all : floor((e + B - K) / S) + 1, none when e + B < K
// and neither beyond the last one. The same holds for columns. Element by element, regions pass
// through.
//
// Libraries and compiler call each other by position in the table of virtual operations.
class Operation {
 public:
  virtual void Release() = 0;
  virtual void Unused() {}
  // The only place where an operation may ask for constants of its own.
  virtual void Prepare() = 0;
  virtual const OpInfo* GetOpInfo() = 0;
  virtual const OpTilingInfo* GetTileInfo() = 0;
  virtual std::vector<Shape> GetInputPitches(const std::vector<Shape>& paddedShapes) = 0;
  virtual std::vector<TileRegion> GetOutputShapeOffset(const std::vector<TileRegion>& inputs) = 0;
  virtual std::vector<Shape> GetOutputPitches(const std::vector<Shape>& shapes) = 0;
  // One for each input that the operation has in the network: the extents of the buffer that holds
  // it.
  virtual void SetInputShapes(const std::vector<Shape>& shapes) = 0;
  // Appends to `done` what others may wait for. False: nothing was recorded, and the compilation
  // fails. A tile may have no results, as the last one of a stride of 3 with one row left: its
  // output has no buffer then, nothing is recorded, and `done` gets `waits`.
  virtual bool EmitCommands(const RuntimeContext& runtime, const std::vector<BatchEvent>& waits,
                            std::vector<BatchEvent>& done, const KernelTiles& tiles) = 0;

 protected:
  ~Operation() = default;
};

template <class T>
using Handle = std::unique_ptr<T, void (*)(T*)>;  // an object and its release function

// One that a library offers. Named ones are those of op::kNamed.
struct KipuOpListEntry {
  uint32_t type = 0;
  std::string name, secondName;
};

// What both libraries export.
#pragma GCC visibility push(default)
extern "C" {
void GetKipuOpList(std::vector<KipuOpListEntry>* list);
// Leaves `operation` as it is when it can't be made. `allocate` gives memory that lasts until the
// compilation ends.
void CreateKipuOp(uint32_t type, std::string name, const KipuOpDesc& description,
                  Handle<OperationContext> context, Handle<Operation>& operation,
                  std::function<void*(size_t)> allocate);
// When the answer is no, `reason` may get a sentence.
bool IsSupportedOp(const KipuOpDesc& description, std::string* reason);
// Whether the operation can do this FusedActivation as well.
bool IsActivationSupported(const KipuOpDesc& description, uint32_t activation);
bool IsDynamicShapeSupported(const KipuOpDesc& description);
}
#pragma GCC visibility pop

}  // namespace quiren::kipu
