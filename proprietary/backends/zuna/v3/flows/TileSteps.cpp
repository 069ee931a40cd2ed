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

// The cycles that the accelerator takes to set up a layer and its parts, such as loaders.
// `TileContext::flowCost` adds them up, and begins anew with each convolution. From this sum, the
// search for tiles decides whether it pays to compute several layers together. In the first one of
// these layers, some loaders take fewer cycles: see the constants with `InFirstLayer`.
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

// Looks for a pool that reads `image` and writes its result to `connection`. Returns the operation
// that loads `image` for this pool, or null if there is no such pool.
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

// If the previous layer is a pool of `image`, returns the operation that loads `image` for this
// pool. Otherwise, returns null.
SbldAct1Op FindLoaderOfPreviousPool(const FlowPlan& plan, Value image) {
  const EngLinkCtx* resultOfPreviousLayer = plan.stores.back().connection;
  return FindPoolSiblingInput(plan, resultOfPreviousLayer, image);
}

// Lets a layer read an image on the chip, so that `loader` needn't load it from memory. This is
// only possible if the previous layer is a pool of the same image, and the layer also reads the
// result of this pool. For example, the layer can multiply each channel by its mean. Fails for any
// other layer.
LogicalResult ReadImageOfPool(FlowPlan& plan, SbldAct1Op loader) {
  if (!LoadsValuesOfPreviousLayer(plan, loader->getBlock())) return failure();
  const Value image = loader.getInput();
  SbldAct1Op loaderOfPool = FindLoaderOfPreviousPool(plan, image);
  if (!loaderOfPool) return failure();

  if (FlowPlan::Store* storeOfImage = plan.FindStore(image)) {
    // A layer before the pool has computed the image. Read what that layer has left on the chip.
    plan.ReplaceLoaderByResult(loader, *storeOfImage);
  } else {
    // The image comes from memory. Read what the pool's loader has brought to the chip.
    plan.ReplaceLoaderByOther(loader, loaderOfPool);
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

// Adds a tensor to `tiles`, which describes layers for the search for tiles. `loader` brings this
// tensor from memory into the share buffer.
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
  // Otherwise, the layer can only read the operand on the chip if the previous layer is a pool that
  // has read the same tensor. ReadImageOfPool fails if this isn't so.
  return ReadImageOfPool(plan, loader);
}

}  // namespace

//===-- Loaders for the share buffer --===//

LogicalResult SbldCfgOp::pushTileStep(FlowTiles&) { return success(); }

// Adds this loader of a layer's first operand to `tiles`, which describes layers that are to be
// computed together, tile by tile. Only the first layer loads its first operand from memory. Any
// later layer must read its first operand on the chip. Fails if the operand isn't there.
LogicalResult SbldAct1Op::pushTileStep(FlowTiles& tiles) {
  TileCtx& layer = tiles.context.steps.back();  // the layer of this loader
  SetInput(layer, getInput());
  if (!IsFirstLayer(tiles.context)) return ReadFirstOperandOnChip(tiles.plan, *this);

  tiles.context.flowCost += kFirstOperandCycles;  // the time to set up the loader
  AddLoadedTensor(tiles, *this, /*is16Bit=*/layer.elementSize == 2);
  return success();
}

namespace {

// `loader` can leave out a part of its tensor. Returns how many images, rows, columns and channels
// are left out: at the beginning of each axis if `annotation` is SliceBeginSizes, and at the end if
// it is SliceEndSizes.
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

// Returns whether `loader` leaves out images or channels of its tensor.
bool LeavesOutImagesOrChannels(SbldAct2Op loader) {
  const quiren::NNTesseract begin = GetMargin(loader, annotations::SliceBeginSizes);
  const quiren::NNTesseract end = GetMargin(loader, annotations::SliceEndSizes);
  return begin.n || begin.c || end.n || end.c;
}

// Returns whether the shuffler engine can keep the tensor that `store` writes, until `loader` needs
// it as the second operand of an element-wise operation.
bool CanKeepSecondOperand(const TileContext& context, const FlowPlan::Store& store,
                          SbldAct2Op loader) {
  const TileSize& firstOperand = context.steps.back().input;  // of the same operation
  return context.options.reusesInputs && CanBeKept(store) &&
         CoversFirstOperand(loader, firstOperand) && !LeavesOutImagesOrChannels(loader);
}

// Lets the shuffler engine keep the tensor that `store` writes, until `loader` needs it as the
// second operand of an element-wise operation. This operation may leave out the tensor's first rows
// and columns.
void KeepSecondOperand(FlowTiles& tiles, FlowPlan::Store& store, SbldAct2Op loader) {
  const TileCfg& tilesOfOperation = tiles.context.cfgs.back();
  const quiren::NNTesseract leftOut = GetMargin(loader, annotations::SliceBeginSizes);
  tiles.plan.KeepForSecondOperand(
      loader, store, {.reader = &tilesOfOperation, .top = leftOut.h, .left = leftOut.w});
}

// Makes sure that `loader` will find its tensor in memory, even if an earlier one of the layers in
// `tiles` computes this tensor. Fails if that is impossible.
LogicalResult ProvideTensorInMemory(FlowTiles& tiles, SbldAct2Op loader) {
  const Value tensor = loader.getInput();
  FlowPlan::Store* store = tiles.plan.FindStore(tensor);
  if (!store) {
    // No layer in `tiles` stores exactly this tensor, so it should be in memory already. But a
    // layer can store a larger tensor that contains this one, for example. So fail if any layer
    // writes to the tensor's buffer.
    return failure(tiles.plan.WritesBufferOf(tensor));
  }

  // The layers are computed together, and `loader` can't wait until one of them has stored the
  // tensor. But it can wait for the shuffler engine, which can copy the tensor to memory, too.
  if (!CanKeepSecondOperand(tiles.context, *store, loader)) return failure();
  KeepSecondOperand(tiles, *store, loader);
  return success();
}

}  // namespace

// Adds this loader of an element-wise operation's second operand to `tiles`, which describes layers
// that are to be computed together, tile by tile. The loader always brings the operand from memory
// to the chip. Fails if the operand can't be in memory when the loader needs it.
LogicalResult SbldAct2Op::pushTileStep(FlowTiles& tiles) {
  TileContext& context = tiles.context;
  // Add the time to set up the loader.
  context.flowCost +=
      IsFirstLayer(context) ? kSecondOperandCyclesInFirstLayer : kSecondOperandCycles;
  if (failed(ProvideTensorInMemory(tiles, /*loader=*/*this))) return failure();

  const quiren::qir::DataType type = qir::GetValueShape(getInput()).type;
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
// them. The normal one needs twice as much room there as the one for depthwise convolutions.
constexpr uint8_t kNormalReadMode = 1;
constexpr uint8_t kDepthwiseReadMode = 3;

// Returns how far the window of a convolution moves in the input from one pixel of the result to
// the next. Normally, this is the stride.
quiren::NNSize GetStrideInInput(ConvOp convolution) {
  // The stride of a transposed convolution is a distance in its result. In the input, the window
  // moves by one pixel.
  if (convolution.getMode() == ConvMode::TnpsConv) return {1, 1};
  // A dilated convolution always has a stride of 1, but the engine computes its result in several
  // parts. With a dilation of 2, for example, a part has every second pixel of a row. So the window
  // moves by 2 pixels from one pixel of a part to the next.
  return IsDilated(convolution) ? convolution.getDilationRate() : convolution.getStride();
}

// Returns the properties of a convolution that decide how much room its data needs in the share
// buffer.
ConvData GetConvData(ConvOp convolution) {
  const quiren::NNSize stride = GetStrideInInput(convolution);
  const quiren::NNPadding& padding = convolution.getPadding();
  const ConvMode mode = convolution.getMode();
  ConvData data;
  data.actMode = kNormalReadMode;
  data.strideX = stride.width;
  data.strideY = stride.height;
  data.paddingY = padding.top;
  data.paddingX = padding.left;
  data.isFullyConnected = mode == ConvMode::Fc;
  data.isDepthwise = mode == ConvMode::Dw;
  if (data.isFullyConnected) data.fcBatch = GetIntAttr(convolution, annotations::FcBatch);
  return data;
}

// A tensor that is a part of a larger one can begin in the middle of a line of 16 bytes. Returns
// how many channels lie before `tensor` in this line, as SplitLineOffset counts them.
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

// A convolution reads the tensor `onChip` from the share buffer. From memory, it loads the tensor
// `inMemory`, and the edges of earlier tiles of `onChip`, which the shuffler engine has copied
// there. Returns whether neighbouring pixels have the same distance in `inMemory` and in these
// edges. This is necessary, since the loader has a single field for the distance.
bool HaveSamePitchInMemory(Value onChip, Value inMemory, uint32_t elementSize) {
  // The shuffler engine has filled up each pixel of the edges to whole lines of 16 bytes.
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
  // If one of the layers that are computed together writes `other`, the convolution can't load
  // `other`, which isn't in memory yet.
  if (plan.WritesBufferOf(other)) return false;
  // With the option `keepsHistory`, the convolution can also load edges of earlier tiles of
  // `onChip` from memory. The loader has a single field for the distance between neighbouring
  // pixels. So the pixels of `other` must lie as far apart as the pixels of these edges.
  const bool loadsEdges = context.options.keepsHistory;
  return !loadsEdges || HaveSamePitchInMemory(onChip, other, context.steps.back().elementSize);
}

// Returns the tensor that a convolution reads on the chip. `parts` has the convolution's input or,
// if the input is a concatenation, its two tensors. Returns null if none of `parts` can be read on
// the chip. Also returns null if the convolution can't load the other tensor of a concatenation
// from memory.
Value FindUsablePartOnChip(FlowTiles& tiles, ArrayRef<Value> parts) {
  const Value onChip = FindPartOnChip(tiles.plan, tiles.context.steps.back(), parts);
  if (!onChip) return {};

  const bool isConcatenation = parts.size() == 2;
  if (isConcatenation) {
    const Value other = parts[0] == onChip ? parts[1] : parts[0];
    if (!CanLoadOtherPart(tiles, onChip, other)) return {};
  }
  return onChip;
}

// Lets a convolution read the previous flow's result on the chip, so that `loader` needn't load it
// from memory. Also describes this to the search for tiles.
void ReadPreviousResult(FlowTiles& tiles, CbldActOp loader) {
  auto& [context, plan] = tiles;
  plan.ReplaceLoaderByResult(loader, plan.stores.back());
  ConvData data = GetConvData(GetConvolution(loader));
  if (data.isDepthwise) data.actMode = kDepthwiseReadMode;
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

// Lets a convolution read its input on the chip, where the previous layer has left it, so that
// `loader` needn't load it from memory. `parts` has this input or, if the input is a concatenation,
// its two tensors. The convolution then reads one tensor on the chip, and loads the other one from
// memory. Fails if the convolution can't read its input like that.
LogicalResult ReadInputOnChip(FlowTiles& tiles, CbldActOp loader, ArrayRef<Value> parts) {
  const Value onChip = FindUsablePartOnChip(tiles, parts);
  if (!onChip) return failure();

  // Describe the input to the search for tiles.
  TileCtx& layer = tiles.context.steps.back();  // the layer of this convolution
  SetChannelsOfParts(layer, parts, onChip);
  // `input.c` only counts the channels of the part on the chip, not those of a part in memory.
  layer.input.c = GetImageShape(onChip)[Dimensions::C];
  ReadPreviousResult(tiles, loader);
  return success();
}

}  // namespace

// Adds a convolution and this loader of its input to `tiles`, which describes layers that are to be
// computed together, tile by tile. In the first layer, the convolution loads its input from memory.
// In any later layer, it must read the input on the chip, except for one part of a concatenation.
// Fails if it can't.
LogicalResult CbldActOp::pushTileStep(FlowTiles& tiles) {
  TileContext& context = tiles.context;
  TileCtx& layer = context.steps.back();  // the layer of this convolution
  SetInput(layer, getInput());
  DescribeConvolution(layer, GetConvolution(*this));

  // The input can be a concatenation of two tensors. FindPartOnChip tells them apart by the
  // operations that they come from, so these must differ.
  const SmallVector<Value, 2> parts = GetParts(*this);
  const bool isConcatenation = parts.size() == 2;
  if (isConcatenation && parts[0].getDefiningOp() == parts[1].getDefiningOp()) return failure();
  if (!isConcatenation) context.flowCost += kConvolutionInputCycles;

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

// Adds this loader of an element-wise operation's second operand to `tiles`, which describes layers
// that are to be computed together. The operand has one value for each channel, or a single value.
// If the previous layer has computed the operand, the loader isn't needed, since the operand is
// still on the chip. Otherwise, fails if a layer in `tiles` writes the operand, which isn't in
// memory yet.
LogicalResult CfldBnOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, plan] = tiles;
  // If the previous layer has computed the operand, this loader isn't needed.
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
  // With a stride of 2 x 2, for example, a transposed convolution has 4 filters. If its input has a
  // zero point, each filter needs its own addends to make up for it.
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
  auto convolution = getInput().getDefiningOp<ConvOp>();
  const TileCtx& layer = context.steps.back();  // the layer of this convolution

  // These properties decide how much room the result needs in the share buffer.
  ConvData properties = GetConvData(convolution);
  properties.hasDynamicWeights = layer.hasComputedFilter;

  EngLinkCtx* input = plan.FindConnection(convolution.getAct());  // null if it is in memory
  EngLinkCtx& result = plan.AddWriter(context, *this, kConv, properties, /*inputs=*/{input});
  result.sb.is16Bit = GetElementByteSize(convolution.getResultType().getShape().type) == 2;
  // The search for tiles will choose the layer's weight mode later. So keep a pointer to it.
  result.weightMode = &context.weightModes.back();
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

// Returns whether the output of a resize has enough rows (or columns) to reach the end of its
// input. `scale` is the number of input rows for each output row. With a scale of 0.5, for example,
// output row 6 lies at input row 3. So an input of 4 rows needs an output of at least 7 rows.
// Always returns false for a scale above 1, and true for a scale of 0.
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

// Tells the search for tiles that the engine reads the input of `resize` from the share buffer, the
// memory between the engines, and writes the result there. `scaleY` is the number of input rows for
// each row of the result.
void AddInputAndResult(FlowTiles& tiles, ResizeOp resize, double scaleY) {
  const ReszData scale = {.scaleFactorH = static_cast<float>(scaleY)};
  EngLinkCtx* input = tiles.plan.AddReader(resize.getInput(), /*reader=*/resize, kResz, scale);
  tiles.plan.AddWriter(tiles.context, /*writer=*/resize, kResz, scale, /*inputs=*/{input});
}

}  // namespace

// Adds a resize to `tiles`, which describes layers that are to be computed together, tile by tile.
// If the resize isn't the first one of them, it must read its input on the chip. Fails if it can't.
LogicalResult ResizeOp::pushTileStep(FlowTiles& tiles) {
  TileContext& context = tiles.context;
  context.flowCost += kPoolCycles;        // the pooling engine also computes resizes
  TileCtx& layer = context.steps.back();  // the layer of this resize
  SbldBlOp positions = FindPositions(*this);
  DescribeResize(layer, positions);

  const bool followsOtherLayer = !IsFirstLayer(context);
  if (followsOtherLayer) {
    if (!CanReadOnChip(*this, positions, context)) return failure();
    // A resize that reads its input on the chip reads exactly the pixels that each tile needs.
    layer.readsExactly = true;
  }
  AddInputAndResult(tiles, *this, layer.scaleY);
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

// Returns whether the result of `activation` could get a wrong zero point if the element-wise
// engine computed `operation` in the same pass. This result is then the first operand of
// `operation`. If the encoder exchanges the operands of `operation`, it gives the result of
// `activation` the zero point of the second operand. This is wrong if the operands have different
// zero points.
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
  // In a common pass, the engine uses the earlier layer's result at once, and doesn't write it to
  // the share buffer. So the layers can't have a common pass if anything else reads this result.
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

// Returns the EweToSbOp that ends the pass in which the element-wise engine has computed `operand`
// for an earlier layer of `plan`. Returns null if there is no such pass. Also returns null if
// `operand` isn't the whole tensor that the earlier layer stores, but a part of it, for example.
EweToSbOp FindPassThatComputes(const FlowPlan& plan, SbToEweAct1Op operand) {
  EweToSbOp endOfPass = FindEweToSbThroughSte(operand);
  const bool isInEarlierFlow = endOfPass && plan.connections.count(endOfPass);
  return isInEarlierFlow ? endOfPass : EweToSbOp();
}

// The element-wise engine has computed a layer in a pass that ends with `endOfPass`. `start` begins
// the engine's work on the next layer. Lets the engine do this work in the same pass. Fails if the
// engine can't compute both layers in one pass.
LogicalResult JoinPass(FlowPlan& plan, EweToSbOp endOfPass, SbToEweAct1Op start) {
  if (!CanJoinPass(plan, endOfPass, /*nextOperation=*/GetFirstUser(start))) return failure();
  plan.continuedPasses.emplace_back(start, endOfPass);
  return success();
}

}  // namespace

// Tells the search for tiles how the element-wise engine gets the first operand of a layer. Between
// two convolutions, this engine can make only one pass over each tile. So if the operand is the
// result of an earlier layer that the engine computes, the engine must compute both layers in the
// same pass. Fails if the engine can't do that.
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

// `first` is the operation by which the element-wise engine reads an image. Returns whether the
// previous layer is a global pool of this image, and has written its result to `connection`.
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

// `operation` combines an image with one value for each channel: for example, it multiplies them.
// The previous layer has left these values on the chip, where `pooledValues` describes them. Lets
// `operation` read them there, so that `loader` needn't load them from memory. Fails if the
// previous layer isn't a global pool of the same image.
LogicalResult ReadPooledOperand(FlowTiles& tiles, EweElwOp operation, CfldBnOp loader,
                                EngLinkCtx& pooledValues) {
  auto image = operation.getAct1().getDefiningOp<SbToEweAct1Op>();
  if (!IsPooledFrom(tiles, image, pooledValues)) return failure();
  TileCtx& pool = GetPreviousLayer(tiles.context);
  pool.kind = Kind::WholePool;  // must go through the whole image before this layer begins

  // Add the element-wise engine to the readers of the values. JoinFlows will turn `loader` into the
  // operation by which the engine reads them on the chip.
  const EweData use = DescribeChannelValues(tiles.plan, operation, image);
  tiles.plan.AddReader(pooledValues, /*reader=*/loader, kEwe, use);
  return success();
}

}  // namespace

// Describes an element-wise operation to the search for tiles. Its second operand can consist of
// one value for each channel. If the previous layer has computed these values, the engine must read
// them on the chip. Fails if the engine can't do that.
LogicalResult EweElwOp::pushTileStep(FlowTiles& tiles) {
  tiles.context.steps.back().kind = getAct2() ? Kind::ElementWiseOfTwo : Kind::ElementWise;

  // `loader` loads the second operand if this is a table: one value for each channel, or a single
  // value. Otherwise, `loader` is null. `connection` is null unless the previous layer has computed
  // this table and left it on the chip.
  auto loader = getAct2() ? getAct2().getDefiningOp<CfldBnOp>() : CfldBnOp();
  EngLinkCtx* connection = loader ? tiles.plan.connections.lookup(loader) : nullptr;
  return connection ? ReadPooledOperand(tiles, *this, loader, *connection) : success();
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

// Adds the work on a later layer to a pass of the element-wise engine. Until now, `earlier` has
// ended this pass. From now on, `last` ends it. `second` describes the later layer's second operand
// on the chip, and can be null. Returns the description of the pass's result on the chip.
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

// Describes a new pass of the element-wise engine, which ends with `last`. `second` describes the
// pass's second operand, or is nullptr if the share buffer has no such operand. Returns the
// description of the pass's result.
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

// `start` begins the element-wise engine's work on a layer. If this work continues the pass of an
// earlier layer, returns the earlier layer's EweToSbOp, which would otherwise end that pass.
// Returns null if the work begins a new pass.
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

// An EweToSbOp ends a pass of the element-wise engine. Describes this pass to the search for tiles.
// In one pass over a tile, the engine computes an activation, an arithmetic operation, or both.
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

// Adds `store` to `tiles`, which describes layers for the search for tiles. `store` writes a
// layer's result to memory. This result has the shape `output` on the chip. Returns the connection
// that contains the result, or nullptr if the result isn't in the share buffer.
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

// Adds this store of a layer's result to `tiles`, which describes layers for the search for tiles.
// Fails if no engine or loader has written the result into the share buffer.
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
