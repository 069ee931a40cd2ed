#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/WeightSize.h"
#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"

// Describes operations to the search for tiles. The search wants to compute several flows together,
// tile by tile, so that the tensors between them stay on the chip. A flow is a block with the
// operations of ZUNA's engines for a layer.
//
// The operations have a method `pushTileStep` for that. It fails if the operation's flow can't be
// computed like that.

namespace mlir::zuna::V3_0 {

using quiren::NNPadding;
using quiren::qir::Dimensions;
using quiren::zuna::GetElementByteSize;
using quiren::zuna::IsAsym8Bit;
using quiren::zuna::TileSize;
using Kind = quiren::zuna::V3_0::TileComputationKind;

// NOLINTNEXTLINE: nine engines, and what is said of them
using namespace quiren::zuna::V3_0;

namespace {

// The cycles that the accelerator takes to set up each part of a flow. `flowCost` is their sum from
// the last convolution on. From this sum, the search decides whether it pays to compute flows
// together. Some parts take another number of cycles if their flow is the first one of those that
// are computed together.
constexpr uint32_t kFlowCycles = 456;
constexpr uint32_t kFirstOperandCycles = 404;  // loads it into the share buffer
constexpr uint32_t kSecondOperandCyclesInFirstLayer = 143, kSecondOperandCycles = 439;
constexpr uint32_t kConvolutionLoaderCyclesInFirstLayer = 671, kConvolutionLoaderCycles = 717;
constexpr uint32_t kConvolutionInputCycles = 603;  // none for a concatenation
constexpr uint32_t kTableLoaderCycles = 315;
constexpr uint32_t kPoolCycles = 305;  // also for a resize, which the same engine computes
constexpr uint32_t kTransposeCycles = 258;
constexpr uint32_t kElementWiseCycles = 369;
constexpr uint32_t kStoreCycles = 324;

// Returns whether the layer that is being added is the first one. It reads all its operands from
// memory, while later layers find some of them on the chip.
bool IsFirstLayer(const TileContext& context) { return context.steps.size() == 1; }

TileSize GetTileSize(const quiren::qir::Shape& shape) {
  return {shape[Dimensions::W], shape[Dimensions::H], shape[Dimensions::C]};
}

// Sets the extents and the element size of the tensor that the step reads.
void SetInput(TileCtx& step, Value tensor) {
  const quiren::qir::Shape& shape = GetImageShape(tensor);
  step.input = GetTileSize(shape);
  step.elementSize = GetElementByteSize(shape.type);
  step.batch = shape[Dimensions::N] == quiren::qir::kDynamic ? 1 : shape[Dimensions::N];
}

// Asks for room on the chip for the table of `loader`. It has `rows` values for each channel, or a
// single value if `isScalar` is set.
LogicalResult AddTable(FlowTiles& tiles, TableKind kind, Operation* loader, uint32_t rows,
                       bool isScalar) {
  auto& [context, plan] = tiles;
  const auto index = static_cast<uint32_t>(kind);
  context.tables[index].push_back({&context.cfgs.back(), rows, isScalar});
  plan.tables[index].push_back(loader);
  return success();
}

// Returns the loader of `image` if a pool has computed the data of `connection` from this image.
// Returns nullptr otherwise.
SbldAct1Op FindPoolSiblingInput(const FlowPlan& plan, const EngLinkCtx* connection, Value image) {
  for (const auto& [writer, written] : plan.writers) {
    auto pool = dyn_cast<PoolOp>(writer);
    if (written != connection || !pool) continue;
    auto loader = pool.getInput().getDefiningOp<SbldAct1Op>();
    if (loader && loader.getInput() == image) return loader;
  }
  return {};
}

// Returns whether `flow`, which has the operations of a layer, loads a value for each channel, and
// the previous layer has computed these values.
bool LoadsValuesOfPreviousLayer(const FlowPlan& plan, Block* flow) {
  return llvm::any_of(flow->getOps<CfldBnOp>(), [&](CfldBnOp values) {
    return values.getInput().getDefiningOp() == plan.stores.back().op;
  });
}

// A layer can combine an image with values that the previous layer, a pool, has computed from the
// same image. Then the image is still on the chip. Lets the layer read it there, so that `loader`
// needn't load it again. Fails for any other layer.
LogicalResult ReadImageOfPool(FlowPlan& plan, SbldAct1Op loader) {
  if (!LoadsValuesOfPreviousLayer(plan, loader->getBlock())) return failure();
  const Value image = loader.getInput();
  const EngLinkCtx* pooledValues = plan.stores.back().connection;
  SbldAct1Op loaderOfPool = FindPoolSiblingInput(plan, pooledValues, image);
  if (!loaderOfPool) return failure();  // the values don't come from a pool of this image

  FlowPlan::Store* storeOfImage = plan.FindStore(image);
  const bool isComputedOnChip = storeOfImage != nullptr;  // by a layer before the pool
  if (isComputedOnChip) {
    plan.ReplaceLoaderByResult(loader, *storeOfImage);
  } else {
    plan.ReplaceLoaderByOther(loader, loaderOfPool);  // which has loaded the image from memory
  }
  return success();
}

// Returns the channel mode, 4 or 16, that the tensor of `loader` requires for its blocks in the
// share buffer (see BufferPitch.h). Returns 0 if neither is required.
uint32_t GetRequiredMultiple(Operation* loader) {
  // A second operand can have a single channel, which serves all channels of the first one. Then
  // its pixels needn't be filled up to 4 or 16 channels.
  auto second = dyn_cast<SbldAct2Op>(loader);
  const bool hasSingleChannel = second && second.getEnableCBroadcast();
  return hasSingleChannel ? 0 : GetIntAttr(loader, annotations::BlockCModeRequirement);
}

// Tells the search for tiles that `loader` brings a tensor from memory into the share buffer.
void AddLoadedTensor(FlowTiles& tiles, Operation* loader, bool is16Bit) {
  EngLinkCtx& tensor =
      tiles.plan.AddWriter(tiles.context, loader, kSbl, /*data=*/{}, /*inputs=*/{});
  tensor.sb.is16Bit = is16Bit;
  SetBlockCModeRequirement(tensor, GetRequiredMultiple(loader));
}

// Lets a layer read its first operand on the chip, so that `loader` needn't load it from memory.
// Fails if the operand isn't there.
LogicalResult ReadFirstOperandOnChip(FlowPlan& plan, SbldAct1Op loader) {
  // Normally, the operand is what the previous layer has computed.
  FlowPlan::Store& storeOfPreviousLayer = plan.stores.back();
  const bool readsPreviousLayer = loader.getInput().getDefiningOp() == storeOfPreviousLayer.op;
  if (readsPreviousLayer) {
    plan.ReplaceLoaderByResult(loader, storeOfPreviousLayer);
    return success();
  }
  // The operand can also be the image that the previous layer has read, if that layer is a pool.
  return ReadImageOfPool(plan, loader);
}

}  // namespace

//===-- Loaders for the share buffer --===//

LogicalResult SbldCfgOp::pushTileStep(FlowTiles&) { return success(); }

// Adds this loader of a layer's first operand to `tiles`, which describes layers that are to be
// computed together, tile by tile. Only the first one of them loads this operand from memory. Fails
// if a later one can't find it on the chip.
LogicalResult SbldAct1Op::pushTileStep(FlowTiles& tiles) {
  TileCtx& layer = tiles.context.steps.back();  // the layer of this loader
  SetInput(layer, getInput());
  if (!IsFirstLayer(tiles.context)) return ReadFirstOperandOnChip(tiles.plan, *this);

  tiles.context.flowCost += kFirstOperandCycles;  // the time to set up the loader
  AddLoadedTensor(tiles, *this, /*is16Bit=*/layer.elementSize == 2);
  return success();
}

namespace {

// Returns how many images, rows, columns and channels of its tensor `loader` leaves out: at the
// beginning or at the end of each axis, depending on `annotation`.
quiren::NNTesseract GetMargin(SbldAct2Op loader, const Annotation& annotation) {
  auto margin = loader->getAttrOfType<qir::NNTesseractAttr>(annotation);
  return margin ? margin.getRecord() : quiren::NNTesseract();
}

// Returns whether the tensor of `loader`, the second operand of an element-wise operation, has at
// least as many rows and columns as the first one, and equally many channels. The engine would have
// to repeat a smaller one.
bool CoversFirstOperand(SbldAct2Op loader, const TileSize& first) {
  const TileSize tensor = GetTileSize(GetImageShape(loader.getInput()));
  return tensor.h >= first.h && tensor.w >= first.w && tensor.c == first.c;
}

// Returns whether the shuffler engine can keep the tensor that `store` would write to memory. The
// engine can keep a tensor for only one operation. Apart from that operation, at most one other may
// read the tensor.
bool CanBeKept(const FlowPlan::Store& store) {
  constexpr unsigned kMaxUses = 2;
  const bool isKeptForOtherOperation = store.connection->kept.has_value();
  return !isKeptForOtherOperation &&
         !llvm::hasNItemsOrMore(store.op->getResult(0).getUses(), kMaxUses + 1);
}

// An earlier layer computes the second operand of an element-wise operation. Normally, `store`
// writes this tensor to memory, and `loader` reads it there. Returns which part of it the shuffler
// engine must keep instead, or std::nullopt if it can't.
std::optional<KeptTensor> GetKeptTensor(const TileContext& context, SbldAct2Op loader,
                                        const FlowPlan::Store& store) {
  // The operation belongs to the layer that was added last.
  const TileSize& firstOperand = context.steps.back().input;
  const TileCfg& tilesOfOperation = context.cfgs.back();

  if (!context.options.reusesInputs || !CanBeKept(store)) return std::nullopt;
  // The element-wise engine would have to repeat a tensor that is smaller than the first operand.
  // The shuffler never keeps such a tensor.
  if (!CoversFirstOperand(loader, firstOperand)) return std::nullopt;

  // The operation may leave out rows and columns of the tensor, but no images or channels.
  const quiren::NNTesseract begin = GetMargin(loader, annotations::SliceBeginSizes);
  const quiren::NNTesseract end = GetMargin(loader, annotations::SliceEndSizes);
  if (begin.n || begin.c || end.n || end.c) return std::nullopt;
  return KeptTensor{.reader = &tilesOfOperation, .top = begin.h, .left = begin.w};
}

// Lets the shuffler engine keep the tensor of `loader` if an earlier one of the flows that are
// computed together writes it. Fails if that is impossible.
LogicalResult KeepOperandIfComputed(FlowTiles& tiles, SbldAct2Op loader) {
  auto& [context, plan] = tiles;
  FlowPlan::Store* store = plan.FindStore(loader.getInput());
  // If no flow stores exactly this tensor, the shuffler can't keep it. Then fail if a flow still
  // writes to the tensor's buffer, for instance because it stores a larger tensor that contains
  // this one.
  if (!store) return failure(plan.WritesBufferOf(loader.getInput()));
  const std::optional<KeptTensor> tensor = GetKeptTensor(context, loader, *store);
  if (!tensor) return failure();
  plan.KeepForSecondOperand(loader, *store, *tensor);
  return success();
}

}  // namespace

// Adds this loader of an element-wise operation's second operand to `tiles`, which describes layers
// that are to be computed together, tile by tile. If one of these layers computes the operand, the
// loader can't read what this layer stores. Then the shuffler engine must keep it. Fails if that is
// impossible.
LogicalResult SbldAct2Op::pushTileStep(FlowTiles& tiles) {
  TileContext& context = tiles.context;
  context.flowCost +=
      IsFirstLayer(context) ? kSecondOperandCyclesInFirstLayer : kSecondOperandCycles;
  if (failed(KeepOperandIfComputed(tiles, *this))) return failure();

  const quiren::qir::DataType type = qir::GetValueShape(getInput()).type;
  // The shuffler engine keeps tensors in memory. So even if it keeps the operand, the loader must
  // still bring it into the share buffer.
  AddLoadedTensor(tiles, *this, /*is16Bit=*/GetElementByteSize(type) == 2);
  return success();
}

//===-- Loaders for the convolution buffer --===//

LogicalResult CbldCfgOp::pushTileStep(FlowTiles& tiles) {
  tiles.context.flowCost +=
      IsFirstLayer(tiles.context) ? kConvolutionLoaderCyclesInFirstLayer : kConvolutionLoaderCycles;
  return success();
}

LogicalResult CbldWtOp::pushTileStep(FlowTiles& tiles) {
  return failure(tiles.plan.WritesBufferOf(getInput()));
}

namespace {

// Returns how the tiles of a convolution's output depend on those of its input.
Kind GetKind(ConvOp convolution) {
  const bool isDilated = IsDilated(convolution);
  switch (convolution.getMode()) {
    case ConvMode::Conv:
      return isDilated ? Kind::DilatedConv : Kind::Conv;
    case ConvMode::Dw:
      return isDilated ? Kind::DilatedDepthwise : Kind::Depthwise;
    case ConvMode::Fc:
      return Kind::FullyConnected;
    case ConvMode::TnpsConv:
      return Kind::TransposedConv;
    case ConvMode::Conv3D:
      return isDilated ? Kind::DilatedConv3D : Kind::Conv3D;
    case ConvMode::Nop:
      break;
  }
  return Kind::ElementWise;
}

// Copies to `step` what the search for tiles must know about a convolution's filter, which `loader`
// brings to the chip.
void DescribeFilter(TileCtx& step, CbldWtOp loader) {
  step.filterType = GetImageShape(loader.getInput()).type;
  step.hasComputedFilter = IsWeightNonConstant(loader);
  const bool isCompressible = HasCompressibleWeightMode(loader);
  step.hasCompressedFilter = isCompressible && loader->hasAttr(annotations::WgtCompress);
  step.hasPrunedFilter = step.hasCompressedFilter && loader->hasAttr(annotations::WgtPruned);
  const WeightSize size = GetWeightSize(loader);
  step.filterBytes = size.linesPerPart * kLineBytes * size.numParts;
  step.filterRows = size.linesPerLoad;
}

// Copies to `step` what the search for tiles must know about a convolution.
void DescribeConvolution(TileCtx& step, ConvOp convolution) {
  auto filterLoader = convolution.getWeight().getDefiningOp<CbldWtOp>();
  const quiren::qir::Shape& filter = GetImageShape(filterLoader.getInput());
  step.kind = GetKind(convolution);
  step.kernel = {filter[Dimensions::W], filter[Dimensions::H]};
  step.stride = convolution.getStride();
  step.dilation = convolution.getDilationRate();
  step.padding = convolution.getPadding();
  step.inputType = convolution.getActShape().getShape().type;
  step.filterDepth = GetFilterDepth(convolution);
  if (step.kind == Kind::FullyConnected) step.batch = GetIntAttr(convolution, annotations::FcBatch);
  DescribeFilter(step, filterLoader);
}

// The ways in which the loader of a convolution reads the share buffer, as `ConvData::actMode` has
// them. The first one needs twice as much room there as the second one, which only depthwise
// convolutions use.
constexpr uint8_t kNeedsDoubleRoom = 1;
constexpr uint8_t kNeedsSingleRoom = 3;

// Returns how far the window of a convolution moves in the input from one pixel of the result to
// the next. Normally, this is the stride.
quiren::NNSize GetStrideInInput(ConvOp convolution) {
  // The stride of a transposed convolution spreads its result. In the input, its window moves by
  // one pixel.
  if (convolution.getMode() == ConvMode::TnpsConv) return {1, 1};
  // A dilated convolution is computed in parts, and neighbouring pixels of a part lie as far apart
  // as the elements of the window.
  return IsDilated(convolution) ? convolution.getDilationRate() : convolution.getStride();
}

// Returns the properties of a convolution that decide how much room its data needs in the share
// buffer.
ConvData GetConvData(ConvOp convolution) {
  const quiren::NNSize stride = GetStrideInInput(convolution);
  const quiren::NNPadding& padding = convolution.getPadding();
  const ConvMode mode = convolution.getMode();
  ConvData data;
  data.actMode = kNeedsDoubleRoom;  // ReadPreviousResult changes this for depthwise convolutions
  data.strideX = stride.width;
  data.strideY = stride.height;
  data.paddingY = padding.top;
  data.paddingX = padding.left;
  data.isFullyConnected = mode == ConvMode::Fc;
  data.isDepthwise = mode == ConvMode::Dw;
  if (data.isFullyConnected) data.fcBatch = GetIntAttr(convolution, annotations::FcBatch);
  return data;
}

// Returns how many channels lie before `tensor` in the same 16 bytes of memory, as SplitLineOffset
// counts them.
uint32_t GetLeadingChannels(Value tensor) {
  BufferPitch pitch;
  GetPitch(tensor, pitch);
  return SplitLineOffset(pitch).first;
}

// Returns the tensors that a convolution reads: its input, or both parts if the input is a
// concatenation.
SmallVector<Value, 2> GetParts(CbldActOp loader) {
  if (auto concat = loader.getInput().getDefiningOp<FusedConcatOp>()) {
    return {concat.getFirst(), concat.getSecond()};
  }
  return {loader.getInput()};
}

// Returns the one of `parts` that the convolution can read from the share buffer, or nullptr. This
// can only be the tensor that the previous flow has computed.
Value FindPartOnChip(const FlowPlan& plan, const TileCtx& step, ArrayRef<Value> parts) {
  if (step.kind == Kind::FullyConnected || IsConv3D(step.kind)) return {};
  const auto* onChip = llvm::find_if(
      parts, [&](Value part) { return part.getDefiningOp() == plan.stores.back().op; });
  return onChip == parts.end() ? Value() : *onChip;
}

// Tells the search how many channels a convolution reads from each part of its input. All parts but
// `onChip`, which can be null, come from memory.
void SetChannelsOfParts(TileCtx& step, ArrayRef<Value> parts, Value onChip) {
  for (size_t i = 0; i < parts.size(); ++i) {
    step.parts[i].count = GetImageShape(parts[i])[Dimensions::C];
    const bool isInMemory = parts[i] != onChip;
    if (isInMemory) step.parts[i].leading = GetLeadingChannels(parts[i]);
  }
}

// A convolution loads `inMemory` from memory, and also the edges of earlier tiles of `onChip`.
// Returns whether pixels lie equally far apart in both. This is necessary, since the loader has a
// single field for this distance.
bool HaveSamePitchInMemory(Value onChip, Value inMemory, uint32_t elementSize) {
  // The shuffler engine has kept the edges of earlier tiles in memory, and has filled up each pixel
  // there to whole lines of 16 bytes.
  const uint32_t channels = GetImageShape(onChip)[Dimensions::C];
  const int64_t pitchOfEdges = quiren::AlignTo(channels, kLineBytes / elementSize);
  BufferPitch pitch;
  GetPitch(inMemory, pitch);
  return pitch.pitchW == pitchOfEdges;
}

// The input of a convolution is the concatenation of two tensors, and the convolution reads one of
// them, `onChip`, from the share buffer. Returns whether it can load `other` from memory.
bool CanLoadOtherPart(FlowTiles& tiles, Value onChip, Value other) {
  auto& [context, plan] = tiles;
  // If one of the layers that are computed together writes `other`, it isn't in memory yet when the
  // convolution needs it.
  if (plan.WritesBufferOf(other)) return false;
  // With this option, the edges of earlier tiles of `onChip` are loaded from memory, too.
  const bool loadsEdges = context.options.keepsHistory;
  return !loadsEdges || HaveSamePitchInMemory(onChip, other, context.steps.back().elementSize);
}

// Returns the one of `parts` that a convolution reads on the chip. This is its whole input or, if
// the input is a concatenation, one of two tensors. Returns null if the convolution can read none
// of them there, or can't load the other one from memory.
Value FindUsablePartOnChip(FlowTiles& tiles, ArrayRef<Value> parts) {
  const Value onChip = FindPartOnChip(tiles.plan, tiles.context.steps.back(), parts);
  if (!onChip) return {};

  const bool isConcatenation = parts.size() == 2;
  if (isConcatenation) {
    // If a tensor is concatenated with itself, `other` is `onChip`, and isn't in memory yet.
    const Value other = parts[0] == onChip ? parts[1] : parts[0];
    if (!CanLoadOtherPart(tiles, onChip, other)) return {};
  }
  return onChip;
}

// Tells the search that a convolution reads the previous flow's result on the chip.
void ReadPreviousResult(FlowTiles& tiles, CbldActOp loader) {
  auto& [context, plan] = tiles;
  plan.ReplaceLoaderByResult(loader, plan.stores.back());
  ConvData data = GetConvData(GetConvolution(loader));
  if (data.isDepthwise) data.actMode = kNeedsSingleRoom;
  EngLinkCtx* connection = plan.AddReader(loader.getResult(), loader, kConv, data);
  connection->readerCfg = &context.cfgs.back();
}

// Lets the convolution of the first layer load all parts of its input from memory. Fails if one of
// them isn't there yet.
LogicalResult LoadWholeInput(FlowTiles& tiles, ArrayRef<Value> parts) {
  for (Value part : parts) {
    if (tiles.plan.WritesBufferOf(part)) return failure();
  }
  SetChannelsOfParts(tiles.context.steps.back(), parts, /*onChip=*/Value());
  return success();
}

// Lets a convolution read its input on the chip, where the previous layer has left it. `loader`
// would load this input from memory. `parts` are the tensors of which it consists: two for a
// concatenation, of which only one can be on the chip. Fails if the convolution can't read them.
LogicalResult ReadInputOnChip(FlowTiles& tiles, CbldActOp loader, ArrayRef<Value> parts) {
  const Value onChip = FindUsablePartOnChip(tiles, parts);
  if (!onChip) return failure();

  // Describe the input to the search for tiles.
  TileCtx& layer = tiles.context.steps.back();  // the layer of this convolution
  SetChannelsOfParts(layer, parts, onChip);
  layer.input.c = GetImageShape(onChip)[Dimensions::C];  // without the channels of the other part
  ReadPreviousResult(tiles, loader);
  return success();
}

}  // namespace

// Adds a convolution and this loader of its input to `tiles`, which describes layers that are to be
// computed together, tile by tile. The first one of them loads its whole input from memory. A later
// one must read its input on the chip or, if two tensors are concatenated, one of the two. Fails if
// the convolution can't get its input like that.
LogicalResult CbldActOp::pushTileStep(FlowTiles& tiles) {
  TileContext& context = tiles.context;
  TileCtx& layer = context.steps.back();  // the layer of this convolution
  SetInput(layer, getInput());
  DescribeConvolution(layer, GetConvolution(*this));

  const SmallVector<Value, 2> parts = GetParts(*this);
  const bool isConcatenation = parts.size() == 2;
  if (isConcatenation) {
    // The parts are told apart by the operations that compute them, so these must differ.
    if (parts[0].getDefiningOp() == parts[1].getDefiningOp()) return failure();
  } else {
    context.flowCost += kConvolutionInputCycles;  // not counted for a concatenation
  }

  if (IsFirstLayer(context)) return LoadWholeInput(tiles, parts);
  return ReadInputOnChip(tiles, *this, parts);
}

//===-- Loaders for tables --===//

LogicalResult CfldCfgOp::pushTileStep(FlowTiles& tiles) {
  tiles.context.flowCost += kTableLoaderCycles;
  return success();
}

LogicalResult CfldPreluOp::pushTileStep(FlowTiles& tiles) {
  return AddTable(tiles, TableKind::Slopes, *this, /*rows=*/1, /*isScalar=*/false);
}

// Describes the loader of an element-wise operation's second operand if this operand has one value
// for each channel, or a single value. Fails if another flow of this group must write the operand
// to memory first.
LogicalResult CfldBnOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, plan] = tiles;
  // What the previous flow has computed is still on the chip.
  if (!IsFirstLayer(context) && getInput().getDefiningOp() == plan.stores.back().op) {
    plan.ReplaceLoaderByResult(*this, plan.stores.back());
    return success();
  }
  if (plan.WritesBufferOf(getInput())) return failure();
  const bool isScalar = qir::GetValueShape(getInput()).GetNumElements() == 1;
  return AddTable(tiles, TableKind::Operands, *this, /*rows=*/1, isScalar);
}

// Describes the loader of a convolution's tables.
LogicalResult CfldConvTablesOp::pushTileStep(FlowTiles& tiles) {
  ConvOp convolution = GetConvolution(*this);
  // A transposed convolution has a filter for each pixel of its stride. With zero points, each of
  // these filters needs its own addends.
  const bool hasAddendsByFilter = convolution.getMode() == ConvMode::TnpsConv &&
                                  IsAsym8Bit(convolution.getActShape().getShape().type);
  const quiren::NNSize stride = convolution.getStride();
  const uint32_t rows = hasAddendsByFilter ? stride.width * stride.height : 1;
  return AddTable(tiles, TableKind::Convolution, *this, rows, /*isScalar=*/false);
}

//===-- Engines --===//

// Adds the result of a convolution to `tiles`, which describes layers that are to be computed
// together, tile by tile. The engine writes this result into the share buffer, the memory between
// the engines.
LogicalResult ConvToSbOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, plan] = tiles;
  // The last elements of these lists belong to the convolution's layer. CbldActOp::pushTileStep has
  // already described the layer. `weightMode` is a reference because the search for tiles, which
  // runs later, will change it.
  const TileCtx& layer = context.steps.back();
  const ConvWeightMode& weightMode = context.weightModes.back();

  // These properties decide how much room the result needs in the share buffer.
  auto convolution = getInput().getDefiningOp<ConvOp>();
  ConvData properties = GetConvData(convolution);
  properties.hasDynamicWeights = layer.hasComputedFilter;

  EngLinkCtx* input = plan.FindConnection(convolution.getAct());  // null if it is in memory
  EngLinkCtx& result = plan.AddWriter(context, *this, kConv, properties, /*inputs=*/{input});
  result.sb.is16Bit = GetElementByteSize(convolution.getResultType().getShape().type) == 2;
  result.weightMode = &weightMode;
  return success();
}

namespace {

// Copies to `layer` what the search for tiles must know about the window of a pool.
void DescribePool(TileCtx& layer, PoolOp pool) {
  layer.kind = pool.getGlobalPooling() ? Kind::GlobalPool : Kind::Pool;
  layer.kernel = pool.getFilterShape();
  layer.stride = pool.getStride();
  layer.padding = pool.getPadding();
}

// Returns the properties of a pool that decide how much room its input, or its result, needs in the
// share buffer. `isProducer` is false for the input, and true for the result.
PoolData GetPoolData(PoolOp pool, bool isProducer) {
  PoolData data;
  data.filterHeight = pool.getFilterShape().height;
  data.isGlobal = pool.getGlobalPooling();
  data.isProducer = isProducer;
  return data;
}

}  // namespace

// Adds a pool to `tiles`, which describes layers that are to be computed together, tile by tile.
// The pooling engine reads its input from the share buffer, the memory between the engines, and
// writes its result there.
LogicalResult PoolOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, plan] = tiles;
  context.flowCost += kPoolCycles;
  DescribePool(context.steps.back(), *this);

  const PoolData aboutInput = GetPoolData(*this, /*isProducer=*/false);
  const PoolData aboutResult = GetPoolData(*this, /*isProducer=*/true);
  EngLinkCtx* input = plan.AddReader(getInput(), *this, kPool, aboutInput);
  plan.AddWriter(context, *this, kPool, aboutResult, /*inputs=*/{input});
  return success();
}

LogicalResult TnpsOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, plan] = tiles;
  context.flowCost += kTransposeCycles;
  context.steps.back().kind = Kind::Transpose;
  EngLinkCtx* input = plan.AddReader(getInput(), *this, kTnps, {});
  plan.AddWriter(context, *this, kTnps, {}, {input});
  return success();
}

namespace {

// Returns whether a resize reads the last row or column of its input. With a scale above 1, this
// counts as false, and with a scale of 0 as true. `scale` is the distance, in the input, between
// the positions of two neighbouring pixels of the output.
bool ReachesEnd(double scale, uint32_t input, uint32_t output) {
  return scale <= 1 && (scale == 0 || std::floor((input - 1) / scale) < output);
}

// Returns whether the scale alone tells which input pixels a resize reads. This is necessary if it
// reads the result of another engine: then its command has fields for the scale, but none for the
// position where it begins.
bool FindsPositionsByScale(SbldBlOp positions, const TileCtx& step) {
  const quiren::NNSize input = positions.getInputHW(), output = positions.getOutputHW();
  const bool startsAtZero =
      !positions.getScaleLayerStartXLow() && !positions.getScaleLayerStartXHigh() &&
      !positions.getScaleLayerStartYLow() && !positions.getScaleLayerStartYHigh();
  const bool hasConstantScale = !positions.getScaleFactorIDF();
  return hasConstantScale && startsAtZero && ReachesEnd(step.scaleX, input.width, output.width) &&
         ReachesEnd(step.scaleY, input.height, output.height);
}

// Returns whether a resize can be computed together with earlier layers, and read its input on the
// chip. `positions` tells which pixels to read, and is null if the resize has no such operand.
bool CanReadOnChip(ResizeOp resize, SbldBlOp positions, const TileContext& context) {
  if (!context.options.fusesResizes || !context.options.keepsHistory) return false;
  if (resize.getMode() != PoolMode::Bilinear) return false;
  return !positions || FindsPositionsByScale(positions, context.steps.back());
}

// Copies to `layer` what the search for tiles must know about a resize. `positions` tells which
// pixels of its input the resize reads, and can be null.
void DescribeResize(TileCtx& layer, SbldBlOp positions) {
  layer.kind = Kind::Resize;
  if (!positions) return;
  layer.scaleX = positions.getScaleFactorXFP().convertToDouble();
  layer.scaleY = positions.getScaleFactorYFP().convertToDouble();
}

}  // namespace

// Adds a resize to `tiles`, which describes layers that are to be computed together, tile by tile.
// If the resize isn't the first one of them, it must read its input on the chip. Fails if it can't.
LogicalResult ResizeOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, plan] = tiles;
  context.flowCost += kPoolCycles;        // the pooling engine also computes resizes
  TileCtx& layer = context.steps.back();  // the layer of this resize
  SbldBlOp positions = FindPositions(*this);
  DescribeResize(layer, positions);

  const bool followsOtherLayer = !IsFirstLayer(context);
  if (followsOtherLayer) {
    if (!CanReadOnChip(*this, positions, context)) return failure();
    // On the chip, the resize finds exactly the pixels that each tile needs. If a loader brought
    // them from memory, it could bring more.
    layer.readsExactly = true;
  }

  // The engine reads its input from the share buffer, the memory between the engines, and writes
  // its result there. How much room both need depends on the scale.
  const ReszData scale = {.scaleFactorH = static_cast<float>(layer.scaleY)};
  EngLinkCtx* input = plan.AddReader(getInput(), *this, kResz, scale);
  plan.AddWriter(context, *this, kResz, scale, /*inputs=*/{input});
  return success();
}

//===-- Element-wise engine --===//

namespace {

template <typename Op>
bool ChangesType(Op op) {
  return op.getAct1DataType().getDataType() != op.getResultDataType().getDataType();
}

// Returns whether the encoder will exchange the operands of a sum or difference. The engine shifts
// both operands to bring them to the scale of the result, and the first one must have the smaller
// shift. For a minimum or maximum, this can return true although the encoder exchanges nothing.
bool HasExchangedOperands(EweElwOp operation) {
  if (!operation.getAct2() || IsMultiplyingElwMode(operation.getMode())) return false;
  const auto getShift = [&](const RealAnnotation& annotation) {
    auto factor = operation->getAttrOfType<FloatAttr>(annotation);
    const double value = factor ? factor.getValueAsDouble() : 1;
    return GetElwMultiplierAndShifts(operation.getResultDataType().getDataType(), value,
                                     /*isProduct=*/false)
        .shift;
  };
  return getShift(annotations::realMultiplier2) < getShift(annotations::realMultiplier1);
}

// Returns whether the element-wise engine would use a wrong zero point if `operation` followed
// `activation` in one pass. The command only has the zero point of the operation's first operand,
// which is wrong if the encoder exchanges the operands and their zero points differ.
bool WouldHaveWrongZeroPoint(EweActiOp activation, EweElwOp operation) {
  const bool hasZeroPoint = activation->hasAttr(annotations::outputOffset) &&
                            IsAsym8Bit(activation.getResultDataType().getDataType()) &&
                            IsAsym8Bit(operation.getResultDataType().getDataType());
  if (!hasZeroPoint) return false;
  const Attribute first = operation->getAttr(annotations::input1Offset);
  const Attribute second = operation->getAttr(annotations::input2Offset);
  const bool haveSameZeroPoint = first && first == second;
  return !haveSameZeroPoint && HasExchangedOperands(operation);
}

// Returns whether the element-wise engine can compute `second` right after `first` in one pass.
// A pass can have one arithmetic operation and one activation, in either order.
bool CanShareEwePass(Operation* first, Operation* second) {
  const bool beginsWithActivation = isa<EweActiOp>(first);
  auto activation = dyn_cast<EweActiOp>(beginsWithActivation ? first : second);
  auto operation = dyn_cast<EweElwOp>(beginsWithActivation ? second : first);
  if (!activation || !operation) return false;

  // The type of the elements can change only once in a pass.
  if (ChangesType(activation) && ChangesType(operation)) return false;
  return !beginsWithActivation || !WouldHaveWrongZeroPoint(activation, operation);
}

// Returns whether a pass of the element-wise engine, which ends with `endOfPass`, already has both
// an activation and an arithmetic operation. It can't have more.
bool IsPassFull(const FlowPlan& plan, EweToSbOp endOfPass) {
  const EngLinkCtx* result = plan.connections.lookup(endOfPass);
  const auto& pass = std::get<EweData>(result->sb.producerData);
  return pass.isActivation && pass.isElementWise;
}

// The element-wise engine has computed a layer in a pass that ends with `endOfPass`. Returns
// whether it can compute `nextOperation`, which belongs to the next layer, in the same pass.
bool CanJoinPass(const FlowPlan& plan, EweToSbOp endOfPass, Operation* nextOperation) {
  // If the engine computes both layers in one pass, it doesn't write the first layer's result. So
  // only the next layer may read this result.
  Operation* const storeOfResult = GetFirstUser(endOfPass);
  const bool hasOtherReaders = !storeOfResult->getResult(0).hasOneUse();
  if (hasOtherReaders || IsPassFull(plan, endOfPass)) return false;

  Operation* const lastOperation = endOfPass.getInput().getDefiningOp();
  return CanShareEwePass(lastOperation, nextOperation);
}

// Describes how the element-wise engine reads an operand of `user` from the share buffer. `first`
// is the connection that brings the first operand of `user`, or nullptr if the engine doesn't read
// that operand from the share buffer.
EweData GetEweData(const EngLinkCtx* first, Operation* user) {
  EweData data;
  data.firstInput = first ? &first->sb : nullptr;
  data.isActivation = isa<EweActiOp>(user);
  data.isElementWise = !data.isActivation;
  return data;
}

// Returns the end of the element-wise engine's pass that has computed `operand`, if this pass
// belongs to an earlier one of the flows that are computed together. Returns null if it doesn't, or
// if a SteReshapeOp stores the result of the pass.
EweToSbOp FindPassThatComputes(const FlowPlan& plan, SbToEweAct1Op operand) {
  EweToSbOp endOfPass = FindEweToSbThroughSte(operand);
  const bool isInEarlierFlow = endOfPass && plan.connections.count(endOfPass);
  return isInEarlierFlow ? endOfPass : EweToSbOp();
}

// Lets the element-wise engine go on with the layer that begins with `start` in the pass over a
// tile that ends with `endOfPass`. Fails if the engine can't compute both layers in one pass.
LogicalResult JoinPass(FlowPlan& plan, EweToSbOp endOfPass, SbToEweAct1Op start) {
  if (!CanJoinPass(plan, endOfPass, /*nextOperation=*/GetFirstUser(start))) return failure();
  plan.continuedPasses.emplace_back(start, endOfPass);
  return success();
}

}  // namespace

// Adds the first operand of the element-wise engine to `tiles`, which describes layers that are to
// be computed together. Between two convolutions, the engine goes through each tile only once. So
// if it has also computed this operand, for an earlier layer, both must share one pass. Fails if
// they can't.
LogicalResult SbToEweAct1Op::pushTileStep(FlowTiles& tiles) {
  FlowPlan& plan = tiles.plan;
  EweToSbOp endOfEarlierPass = FindPassThatComputes(plan, *this);
  if (endOfEarlierPass) return JoinPass(plan, endOfEarlierPass, *this);

  // Normally, the engine begins a new pass, and reads the operand from the share buffer, the memory
  // between the engines.
  const EngLinkCtx* operand = plan.FindConnection(getInput());
  plan.AddReader(getInput(), *this, kEwe, GetEweData(operand, /*user=*/GetFirstUser(*this)));
  return success();
}

// Describes to the search for tiles how the element-wise engine reads its second operand from the
// share buffer.
LogicalResult SbToEweAct2Op::pushTileStep(FlowTiles& tiles) {
  FlowPlan& plan = tiles.plan;
  Operation* const user = GetFirstUser(*this);
  auto first = user->getOperand(0).getDefiningOp<SbToEweAct1Op>();
  EweData data = GetEweData(first ? plan.FindConnection(first.getInput()) : nullptr, user);
  data.isSecondInput = true;
  data.broadcastsChannel = user->hasAttr(annotations::enableCBroadcast);
  plan.AddReader(getInput(), *this, kEwe, data);
  return success();
}

namespace {

// Returns the description of the layer before the one that is being added.
TileCtx& GetPreviousLayer(TileContext& context) { return context.steps[context.steps.size() - 2]; }

// Returns whether the previous layer, a global pool, has computed the data of `connection` from the
// image that `first` reads.
bool IsPooledFrom(FlowTiles& tiles, SbToEweAct1Op first, const EngLinkCtx& connection) {
  auto loader = first ? first.getInput().getDefiningOp<SbldAct1Op>() : SbldAct1Op();
  return GetPreviousLayer(tiles.context).kind == Kind::GlobalPool && loader &&
         FindPoolSiblingInput(tiles.plan, &connection, loader.getInput());
}

// Returns how an element-wise operation reads its second operand if this has one value for each
// channel. `image` brings the first operand.
EweData DescribeChannelValues(const FlowPlan& plan, EweElwOp operation, SbToEweAct1Op image) {
  EweData data = GetEweData(plan.FindConnection(image.getInput()), operation);
  data.isSecondInput = true;
  data.broadcastsPixel = true;  // each value serves all pixels of the image
  return data;
}

// An element-wise operation can multiply an image by one value for each channel, for instance. Lets
// it read these values on the chip, where `pooledValues` describes them, instead of loading them
// from memory. Fails unless the previous layer, a global pool, has computed them from this image.
LogicalResult ReadPooledOperand(FlowTiles& tiles, EweElwOp operation, CfldBnOp loader,
                                EngLinkCtx& pooledValues) {
  auto image = operation.getAct1().getDefiningOp<SbToEweAct1Op>();
  if (!IsPooledFrom(tiles, image, pooledValues)) return failure();
  TileCtx& pool = GetPreviousLayer(tiles.context);
  pool.kind = Kind::WholePool;  // must go through the whole image before this layer begins

  // Add the element-wise engine to the readers of the values. `loader` stands for the operation
  // that will read them: JoinFlows replaces `loader`, which reads memory, by an operation that
  // reads the values on the chip.
  tiles.plan.AddReader(pooledValues, /*reader=*/loader, kEwe,
                       DescribeChannelValues(tiles.plan, operation, image));
  return success();
}

}  // namespace

// Describes an element-wise operation to the search for tiles. Its operands are described by the
// operations that bring them, with one exception: values for each channel that an earlier flow has
// computed. Fails if the engine can't read these on the chip.
LogicalResult EweElwOp::pushTileStep(FlowTiles& tiles) {
  tiles.context.steps.back().kind = getAct2() ? Kind::ElementWiseOfTwo : Kind::ElementWise;

  // `connection` is null unless an earlier flow has computed the values that `values` would load.
  auto values = getAct2() ? getAct2().getDefiningOp<CfldBnOp>() : CfldBnOp();
  EngLinkCtx* connection = values ? tiles.plan.connections.lookup(values) : nullptr;
  return connection ? ReadPooledOperand(tiles, *this, values, *connection) : success();
}

LogicalResult EweActiOp::pushTileStep(FlowTiles& tiles) {
  Kind& kind = tiles.context.steps.back().kind;
  if (kind != Kind::ElementWiseOfTwo) kind = Kind::ElementWise;
  return success();
}

namespace {

// Lets `newWriter` take the place of the operation that writes the data of `connection`.
void ReplaceWriter(FlowPlan& plan, EngLinkCtx& connection, Operation* newWriter) {
  plan.connections[newWriter] = &connection;
  for (auto& [writer, written] : plan.writers) {
    if (written == &connection) writer = newWriter;
  }
}

// Adds the work of a later layer to the pass of the element-wise engine that ended with `earlier`.
// It now ends with `last`, an operation of the later layer, which reads `second` on the chip if
// that isn't null. Returns the result of the pass on the chip.
EngLinkCtx& ContinuePass(FlowTiles& tiles, EweToSbOp earlier, EweToSbOp last, EngLinkCtx* second) {
  auto& [context, plan] = tiles;
  EngLinkCtx& connection = *plan.connections.lookup(earlier);
  context.MoveToLastStep(connection);
  connection.sb.isNeverStored = false;
  auto& data = std::get<EweData>(connection.sb.producerData);
  data.isActivation = data.isElementWise = true;  // one of them belongs to each layer
  if (second) connection.inputs.push_back(second);
  ReplaceWriter(plan, connection, last);
  return connection;
}

// Describes a new pass of the element-wise engine, which ends with `last`. `second` is the second
// operand on the chip, or nullptr. Returns the result of the pass on the chip.
EngLinkCtx& AddPass(FlowTiles& tiles, EweToSbOp last, EngLinkCtx* second) {
  auto& [context, plan] = tiles;
  context.flowCost += kElementWiseCycles;
  auto [activation, operation] = FindEwePair(last);
  EngLinkCtx* first = plan.FindConnection(FindSbToEweAct1(last).getInput());
  EweData data;
  data.firstInput = first ? &first->sb : nullptr;
  data.isActivation = activation != nullptr;
  data.isElementWise = operation != nullptr;
  return plan.AddWriter(context, last, kEwe, data, {first, second});
}

// Returns the end of the earlier pass to which the work that begins with `start` belongs, or null
// if it has a pass of its own.
EweToSbOp FindContinuedPass(const FlowPlan& plan, SbToEweAct1Op start) {
  for (const auto& [continuation, earlier] : plan.continuedPasses) {
    if (continuation == start.getOperation()) return cast<EweToSbOp>(earlier);
  }
  return {};
}

// Returns where an arithmetic operation finds its second operand on the chip, or nullptr if it
// doesn't find one there. `operation` can be null.
EngLinkCtx* FindSecondOperand(const FlowPlan& plan, EweElwOp operation) {
  if (!operation || !operation.getAct2()) return nullptr;
  Operation* const source = operation.getAct2().getDefiningOp();
  if (auto tensor = dyn_cast<SbToEweAct2Op>(source)) {
    return plan.FindConnection(tensor.getInput());
  }
  return plan.connections.lookup(source);
}

// Returns whether a pass of the element-wise engine, which ends with `end`, has a 16-bit result.
bool Has16BitResult(EweToSbOp end) {
  auto [activation, operation] = FindEwePair(end);
  const bool endsWithActivation = end.getInput().getDefiningOp<EweActiOp>() != nullptr;
  const quiren::qir::DataType type = endsWithActivation
                                         ? activation.getResultDataType().getDataType()
                                         : operation.getResultDataType().getDataType();
  return GetElementByteSize(type) == 2;
}

}  // namespace

// Describes to the search for tiles what the element-wise engine computes in one pass over a tile,
// which ends with this operation: an activation, an arithmetic operation, or both.
LogicalResult EweToSbOp::pushTileStep(FlowTiles& tiles) {
  EngLinkCtx* second = FindSecondOperand(tiles.plan, FindEwePair(*this).second);
  EweToSbOp earlier = FindContinuedPass(tiles.plan, FindSbToEweAct1(*this));
  EngLinkCtx& result =
      earlier ? ContinuePass(tiles, earlier, *this, second) : AddPass(tiles, *this, second);
  result.sb.is16Bit = Has16BitResult(*this);
  return success();
}

//===-- Stores, and the end of a flow --===//

namespace {

// Returns whether the store engine turns 16 channels of a pixel into 2 x 2 pixels of 4 channels.
bool SplitsPixels(Operation* store, const quiren::qir::Shape& output) {
  auto view = dyn_cast_or_null<D2sSingleReshapeStoreViewOp>(GetFirstUser(store));
  return view && view.getD2sBlockSize() == 2 && output[Dimensions::C] == 16;
}

// Describes the operation that stores a layer's result, which has the shape `output` on the chip.
// Returns the connection from which the operation reads this result, or nullptr if the result isn't
// in the share buffer.
EngLinkCtx* AddStore(FlowTiles& tiles, Operation* store, const quiren::qir::Shape& output) {
  auto& [context, plan] = tiles;
  const SteData data = {SplitsPixels(store, output)};
  EngLinkCtx* connection = plan.AddReader(store->getOperand(0), store, kSte, data);
  if (!connection) return nullptr;
  connection->sb.isNeverStored = false;
  plan.stores.push_back({store, connection});
  context.flowCost += kStoreCycles;
  context.steps.back().output = GetTileSize(output);
  return connection;
}

}  // namespace

// Describes the operation that stores a layer's result in memory to the search for tiles. Fails if
// no engine or loader has written this result into the share buffer.
LogicalResult SteOp::pushTileStep(FlowTiles& tiles) {
  EngLinkCtx* connection = AddStore(tiles, *this, GetImageShape(getResult()));
  if (!connection) return failure();
  if (const uint32_t mode = GetIntAttr(*this, annotations::BlockCModeRequirement)) {
    SetBlockCModeRequirement(*connection, mode);
  }
  return success();
}

LogicalResult SteReshapeOp::pushTileStep(FlowTiles& tiles) {
  return success(AddStore(tiles, *this, getInputType().NormalizeTo4D().getShape()) != nullptr);
}

// Called for the operation that ends a flow. If this flow is the first one of those that are to be
// computed together, adds the time to set it up, and fails if it doesn't load its input from
// memory. Does nothing for later flows.
LogicalResult FlowIndicatorOp::pushTileStep(FlowTiles& tiles) {
  if (!IsFirstLayer(tiles.context)) return success();
  tiles.context.flowCost += kFlowCycles;
  return success(llvm::any_of(*getOperation()->getBlock(),
                              [](Operation& op) { return isa<CbldActOp, SbldAct1Op>(op); }));
}

}  // namespace mlir::zuna::V3_0
