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
// computed together with the flows before it.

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

// The cycles that the accelerator takes to set up each part of a flow. From their sum, `flowCost`,
// the search decides whether it pays to compute flows together. Some parts take another number of
// cycles if their flow is the first one of those that are computed together.
constexpr uint32_t kFlowCycles = 456;
constexpr uint32_t kFirstOperandCycles = 404;  // loads it into the share buffer
constexpr uint32_t kSecondOperandCyclesInFirstFlow = 143, kSecondOperandCycles = 439;
constexpr uint32_t kConvolutionLoaderCyclesInFirstFlow = 671, kConvolutionLoaderCycles = 717;
constexpr uint32_t kConvolutionInputCycles = 603;  // none for a concatenation
constexpr uint32_t kTableLoaderCycles = 315;
constexpr uint32_t kPoolCycles = 305;  // also for a resize, which the same engine computes
constexpr uint32_t kTransposeCycles = 258;
constexpr uint32_t kElementWiseCycles = 369;
constexpr uint32_t kStoreCycles = 324;

// Returns whether the flow that is being added is the first one. It reads all its operands from
// memory, while later flows find some of them on the chip.
bool IsFirstFlow(const TileContext& context) { return context.steps.size() == 1; }

TileSize GetTileSize(const quiren::qir::Shape& shape) {
  return {shape[Dimensions::W], shape[Dimensions::H], shape[Dimensions::C]};
}

// Sets the extents and the type of the tensor that the step reads.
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
  auto& [context, delegation] = tiles;
  const auto index = static_cast<uint32_t>(kind);
  context.tables[index].push_back({&context.cfgs.back(), rows, isScalar});
  delegation.tables[index].push_back(loader);
  return success();
}

// Returns the loader of `image` if a pool has computed the data of `connection` from this image.
// Returns nullptr otherwise.
SbldAct1Op FindPoolSiblingInput(const Delegation& delegation, const EngLinkCtx* connection,
                                Value image) {
  for (const auto& [writer, written] : delegation.writers) {
    auto pool = dyn_cast<PoolOp>(writer);
    if (written != connection || !pool) continue;
    auto loader = pool.getInput().getDefiningOp<SbldAct1Op>();
    if (loader && loader.getInput() == image) return loader;
  }
  return {};
}

// Returns whether `flow` loads a value for each channel, and the previous flow has stored these
// values.
bool LoadsValuesOfPreviousFlow(const Delegation& delegation, Block* flow) {
  return llvm::any_of(flow->getOps<CfldBnOp>(), [&](CfldBnOp values) {
    return values.getInput().getDefiningOp() == delegation.stores.back().op;
  });
}

// Lets `loader` find its image on the chip if its flow multiplies the image by values that the
// previous flow, a pool, has computed from the same image. Fails if the flow isn't of this kind.
LogicalResult ReadImageOfPool(Delegation& delegation, SbldAct1Op loader) {
  if (!LoadsValuesOfPreviousFlow(delegation, loader->getBlock())) return failure();
  const EngLinkCtx* values = delegation.stores.back().connection;  // their place on the chip
  SbldAct1Op loaderOfPool = FindPoolSiblingInput(delegation, values, loader.getInput());
  if (!loaderOfPool) return failure();

  // An earlier flow may have computed the image. Otherwise the pool's flow has loaded it.
  if (Delegation::Store* store = delegation.FindStore(loader.getInput())) {
    delegation.ReplaceLoader(loader, *store);
  } else {
    delegation.ReplaceByLoader(loader, loaderOfPool);
  }
  return success();
}

// Tells the search that the first flow loads its first operand into the share buffer.
void AddFirstLoader(FlowTiles& tiles, SbldAct1Op loader) {
  TileContext& context = tiles.context;
  context.flowCost += kFirstOperandCycles;
  EngLinkCtx& connection = tiles.delegation.AddWriter(context, loader, kSbl, {}, {});
  connection.sb.is16Bit = context.steps.back().elementSize == 2;
  SetBlockCModeRequirement(connection, GetIntAttr(loader, annotations::BlockCModeRequirement));
}

}  // namespace

//===-- Loaders for the share buffer --===//

LogicalResult SbldCfgOp::pushTileStep(FlowTiles&) { return success(); }

// Tells the search for tiles where a flow's first operand comes from. Only the first one of the
// flows that are computed together loads this operand from memory. Fails if a later flow can't find
// it on the chip.
LogicalResult SbldAct1Op::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  SetInput(context.steps.back(), getInput());
  if (IsFirstFlow(context)) {
    AddFirstLoader(tiles, *this);
    return success();
  }
  // Normally, a later flow reads what the previous one has computed.
  if (getInput().getDefiningOp() == delegation.stores.back().op) {
    delegation.ReplaceLoader(*this, delegation.stores.back());
    return success();
  }
  return ReadImageOfPool(delegation, *this);
}

namespace {

// Returns how many images, rows, columns and channels of its tensor `loader` leaves out: at the
// beginning or at the end of each axis, depending on `annotation`.
quiren::NNTesseract GetMargin(SbldAct2Op loader, const Annotation& annotation) {
  auto margin = loader->getAttrOfType<qir::NNTesseractAttr>(annotation);
  return margin ? margin.getRecord() : quiren::NNTesseract();
}

// Returns whether the tensor of `loader`, the second operand of an element-wise operation, is at
// least as large as the first one. The engine would have to repeat a smaller one.
bool CoversFirstOperand(SbldAct2Op loader, const TileSize& first) {
  const TileSize tensor = GetTileSize(GetImageShape(loader.getInput()));
  return tensor.h >= first.h && tensor.w >= first.w && tensor.c == first.c;
}

// Returns whether the shuffler engine can keep the tensor that `store` would write to memory. The
// engine can keep a tensor for only one operation. Apart from that operation, at most one other may
// read the tensor.
bool CanBeKept(const Delegation::Store& store) {
  constexpr unsigned kMaxUses = 2;
  const bool isKeptForOtherOperation = store.connection->kept.has_value();
  return !isKeptForOtherOperation &&
         !llvm::hasNItemsOrMore(store.op->getResult(0).getUses(), kMaxUses + 1);
}

// Returns which part of a tensor the shuffler engine must keep until an element-wise operation
// reads it as its second operand, or std::nullopt if it can't keep it. `store` would write the
// tensor to memory, and `loader` would load it.
std::optional<KeptTensor> GetKeptTensor(const TileContext& context, SbldAct2Op loader,
                                        const Delegation::Store& store) {
  if (!context.options.reusesInputs || !CanBeKept(store)) return std::nullopt;
  // A tensor that is smaller than the first operand would have to be repeated, and is never kept.
  const TileSize& firstOperand = context.steps.back().input;
  if (!CoversFirstOperand(loader, firstOperand)) return std::nullopt;

  // The operation may leave out rows and columns of the tensor, but no images or channels.
  const quiren::NNTesseract begin = GetMargin(loader, annotations::SliceBeginSizes);
  const quiren::NNTesseract end = GetMargin(loader, annotations::SliceEndSizes);
  if (begin.n || begin.c || end.n || end.c) return std::nullopt;
  return KeptTensor{&context.cfgs.back(), begin.h, begin.w};
}

// Lets the shuffler engine keep the tensor of `loader` if an earlier one of the flows that are
// computed together writes it. Fails if that is impossible.
LogicalResult KeepOperandIfComputed(FlowTiles& tiles, SbldAct2Op loader) {
  auto& [context, delegation] = tiles;
  Delegation::Store* store = delegation.FindStore(loader.getInput());
  // If no flow stores exactly this tensor, but one writes to its buffer, the tensor can't be kept.
  // It can be a part of a stored tensor, for instance.
  if (!store) return failure(delegation.WritesBufferOf(loader.getInput()));
  const std::optional<KeptTensor> tensor = GetKeptTensor(context, loader, *store);
  if (!tensor) return failure();
  delegation.KeepForSecondOperand(loader, *store, *tensor);
  return success();
}

}  // namespace

// Describes the loader of an element-wise operation's second operand to the search for tiles. It
// brings the operand to the share buffer, from memory or from where the shuffler engine keeps it.
LogicalResult SbldAct2Op::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  context.flowCost += IsFirstFlow(context) ? kSecondOperandCyclesInFirstFlow : kSecondOperandCycles;
  // If one of the flows that are computed together writes this operand, it can't be loaded from
  // memory. The shuffler engine must keep it instead.
  if (failed(KeepOperandIfComputed(tiles, *this))) return failure();

  EngLinkCtx& connection = delegation.AddWriter(context, *this, kSbl, {}, {});
  connection.sb.is16Bit = GetElementByteSize(qir::GetValueShape(getInput()).type) == 2;
  if (!getEnableCBroadcast()) {
    SetBlockCModeRequirement(connection, GetIntAttr(*this, annotations::BlockCModeRequirement));
  }
  return success();
}

//===-- Loaders for the convolution buffer --===//

LogicalResult CbldCfgOp::pushTileStep(FlowTiles& tiles) {
  tiles.context.flowCost +=
      IsFirstFlow(tiles.context) ? kConvolutionLoaderCyclesInFirstFlow : kConvolutionLoaderCycles;
  return success();
}

LogicalResult CbldWtOp::pushTileStep(FlowTiles& tiles) {
  return failure(tiles.delegation.WritesBufferOf(getInput()));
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
  // The way in which convolutions normally read the share buffer. ReadPreviousResult changes it for
  // depthwise ones, which need half the room.
  data.actMode = kNeedsDoubleRoom;
  data.strideX = stride.width;
  data.strideY = stride.height;
  data.paddingY = padding.top;
  data.paddingX = padding.left;
  data.isFullyConnected = mode == ConvMode::Fc;
  data.isDepthwise = mode == ConvMode::Dw;
  if (data.isFullyConnected) data.fcBatch = GetIntAttr(convolution, annotations::FcBatch);
  return data;
}

// Returns how many channels of another tensor lie before the first channel of `tensor` in the same
// 16 bytes of memory.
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
Value FindPartOnChip(const Delegation& delegation, const TileCtx& step, ArrayRef<Value> parts) {
  if (step.kind == Kind::FullyConnected || IsConv3D(step.kind)) return {};
  const auto* onChip = llvm::find_if(
      parts, [&](Value part) { return part.getDefiningOp() == delegation.stores.back().op; });
  return onChip == parts.end() ? Value() : *onChip;
}

// A convolution reads two tensors together. It loads `inMemory` from memory, and also the edges of
// earlier tiles of `onChip`. Returns whether pixels lie equally far apart in both, since the loader
// has a single field for this distance.
bool HaveSamePitchInMemory(Value onChip, Value inMemory, uint32_t elementSize) {
  // The engine that keeps the edges fills up each pixel to whole lines of 16 bytes.
  const uint32_t channels = GetImageShape(onChip)[Dimensions::C];
  const int64_t pitchOfEdges = quiren::AlignTo(channels, kLineBytes / elementSize);
  BufferPitch pitch;
  GetPitch(inMemory, pitch);
  return pitch.pitchW == pitchOfEdges;
}

// Tells the search which channels a convolution reads from each part of its input. All parts but
// `onChip`, which can be null, come from memory. Fails if a flow of this group writes to the memory
// of such a part.
LogicalResult DescribeParts(TileCtx& step, Delegation& delegation, ArrayRef<Value> parts,
                            Value onChip) {
  for (size_t i = 0; i < parts.size(); ++i) {
    step.parts[i].count = GetImageShape(parts[i])[Dimensions::C];
    if (parts[i] == onChip) continue;
    if (delegation.WritesBufferOf(parts[i])) return failure();
    step.parts[i].leading = GetLeadingChannels(parts[i]);
  }
  return success();
}

// Tells the search that a convolution reads the previous flow's result on the chip.
void ReadPreviousResult(FlowTiles& tiles, CbldActOp loader) {
  auto& [context, delegation] = tiles;
  delegation.ReplaceLoader(loader, delegation.stores.back());
  ConvData data = GetConvData(GetConvolution(loader));
  if (data.isDepthwise) data.actMode = kNeedsSingleRoom;
  EngLinkCtx* connection = delegation.FindConnection(loader.getResult());
  connection->sb.consumers |= kConv;
  connection->sb.consumerData.push_back(data);
  connection->readerCfg = &context.cfgs.back();
  delegation.readers.emplace_back(loader, connection);
}

// Lets a convolution read its input, or one part of it, where the previous flow has left it on the
// chip. Fails if that is impossible.
LogicalResult ReadInputOnChip(FlowTiles& tiles, CbldActOp loader, ArrayRef<Value> parts) {
  auto& [context, delegation] = tiles;
  TileCtx& step = context.steps.back();
  const Value onChip = FindPartOnChip(delegation, step, parts);
  if (!onChip || failed(DescribeParts(step, delegation, parts, onChip))) return failure();
  step.input.c = GetImageShape(onChip)[Dimensions::C];  // the tiles have no other channels
  const bool loadsEdgesAndOtherPart = context.options.keepsHistory && parts.size() == 2;
  if (loadsEdgesAndOtherPart) {
    const Value inMemory = parts[0] == onChip ? parts[1] : parts[0];
    if (!HaveSamePitchInMemory(onChip, inMemory, step.elementSize)) return failure();
  }
  ReadPreviousResult(tiles, loader);
  return success();
}

}  // namespace

// Describes a convolution and the loader of its input to the search for tiles. Only the first one
// of the flows that are computed together can load the whole input from memory.
LogicalResult CbldActOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  TileCtx& step = context.steps.back();
  SetInput(step, getInput());
  DescribeConvolution(step, GetConvolution(*this));

  const SmallVector<Value, 2> parts = GetParts(*this);
  const bool isConcatenated = parts.size() == 2;
  if (isConcatenated) {
    // The parts are told apart by the operations that compute them, so these operations must
    // differ.
    if (parts[0].getDefiningOp() == parts[1].getDefiningOp()) return failure();
  } else {
    context.flowCost += kConvolutionInputCycles;  // the estimate has no cycles for concatenations
  }

  if (IsFirstFlow(context)) return DescribeParts(step, delegation, parts, /*onChip=*/{});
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
  auto& [context, delegation] = tiles;
  // What the previous flow has computed is still on the chip.
  if (!IsFirstFlow(context) && getInput().getDefiningOp() == delegation.stores.back().op) {
    delegation.ReplaceLoader(*this, delegation.stores.back());
    return success();
  }
  if (delegation.WritesBufferOf(getInput())) return failure();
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

// Describes the way of a convolution's result through the share buffer to the engines that read it.
LogicalResult ConvToSbOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  auto convolution = getInput().getDefiningOp<ConvOp>();
  ConvData data = GetConvData(convolution);
  data.hasDynamicWeights = context.steps.back().hasComputedFilter;
  EngLinkCtx& connection = delegation.AddWriter(context, *this, kConv, data,
                                                {delegation.FindConnection(convolution.getAct())});
  connection.weightMode = &context.weightModes.back();  // the search will choose it there
  connection.sb.is16Bit = GetElementByteSize(convolution.getResultType().getShape().type) == 2;
  return success();
}

// Describes a pool to the search for tiles: its window, and which data the pooling engine reads and
// writes on the chip.
LogicalResult PoolOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  context.flowCost += kPoolCycles;
  TileCtx& step = context.steps.back();
  step.kind = getGlobalPooling() ? Kind::GlobalPool : Kind::Pool;
  step.kernel = getFilterShape();
  step.stride = getStride();
  step.padding = getPadding();

  PoolData data;
  data.filterHeight = getFilterShape().height;
  data.isGlobal = getGlobalPooling();
  EngLinkCtx* input = delegation.AddReader(getInput(), *this, kPool, data);
  data.isProducer = true;
  delegation.AddWriter(context, *this, kPool, data, {input});
  return success();
}

LogicalResult TnpsOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  context.flowCost += kTransposeCycles;
  context.steps.back().kind = Kind::Transpose;
  EngLinkCtx* input = delegation.AddReader(getInput(), *this, kTnps, {});
  delegation.AddWriter(context, *this, kTnps, {}, {input});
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

// Copies to `step` how far the pixels that a resize reads lie apart in its input.
void SetScale(TileCtx& step, SbldBlOp positions) {
  step.scaleX = positions.getScaleFactorXFP().convertToDouble();
  step.scaleY = positions.getScaleFactorYFP().convertToDouble();
}

}  // namespace

// Describes a resize to the search for tiles. If it is to be computed together with earlier layers,
// it must read its input on the chip. Fails if it can't.
LogicalResult ResizeOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  context.flowCost += kPoolCycles;
  TileCtx& step = context.steps.back();
  step.kind = Kind::Resize;
  // This operand tells which pixels of the input to read. Some resizes have none.
  auto positions = getBilinear() ? getBilinear().getDefiningOp<SbldBlOp>() : SbldBlOp();
  if (positions) SetScale(step, positions);
  if (!IsFirstFlow(context)) {
    if (!CanReadOnChip(*this, positions, context)) return failure();
    // On the chip, a tile finds just the rows and columns that it needs. A loader may bring more.
    step.readsExactly = true;
  }

  const ReszData data = {static_cast<float>(step.scaleY)};
  EngLinkCtx* input = delegation.AddReader(getInput(), *this, kResz, data);
  delegation.AddWriter(context, *this, kResz, data, {input});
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
// shift.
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

// Returns whether the element-wise engine can compute `second` in the pass that ends with `first`.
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

// Returns whether `laterOperation`, which belongs to a later layer, can be computed in the pass of
// the element-wise engine that ends with `endOfPass`.
bool CanJoinPass(const Delegation& delegation, EweToSbOp endOfPass, Operation* laterOperation) {
  // The pass won't write the earlier layer's result, so only the later layer may read it.
  Operation* const store = GetFirstUser(endOfPass);
  const bool hasOtherReaders = !store->getResult(0).hasOneUse();
  if (hasOtherReaders) return false;

  const EngLinkCtx* result = delegation.connections.lookup(endOfPass);
  const auto& pass = std::get<EweData>(result->sb.producerData);
  const bool isPassFull = pass.isActivation && pass.isElementWise;  // it already has one of each
  Operation* const lastOperation = endOfPass.getInput().getDefiningOp();
  return !isPassFull && CanShareEwePass(lastOperation, laterOperation);
}

// Returns the description of an operand that the element-wise engine reads for `user`. `first` is
// the connection that brings the first operand, or nullptr.
EweData GetEweData(const EngLinkCtx* first, Operation* user) {
  EweData data;
  data.firstInput = first ? &first->sb : nullptr;
  data.isActivation = isa<EweActiOp>(user);
  data.isElementWise = !data.isActivation;
  return data;
}

}  // namespace

// Describes the first operand of the element-wise engine to the search for tiles. The engine goes
// through each tile only once. So if it has also computed this operand, for an earlier layer, both
// layers must share that pass. Fails if they can't.
LogicalResult SbToEweAct1Op::pushTileStep(FlowTiles& tiles) {
  Delegation& delegation = tiles.delegation;
  Operation* const user = GetFirstUser(*this);
  // The end of the earlier pass that has computed this operand, or null if there is none.
  EweToSbOp earlierPass = FindEweToSbThroughSte(*this);
  const bool isInJoinedFlow = earlierPass && delegation.connections.count(earlierPass);
  if (!isInJoinedFlow) {
    EngLinkCtx* connection = delegation.FindConnection(getInput());
    delegation.AddReader(getInput(), *this, kEwe, GetEweData(connection, user));
    return success();
  }
  if (!CanJoinPass(delegation, earlierPass, user)) return failure();
  delegation.continuedPasses.emplace_back(*this, earlierPass);
  return success();
}

// Describes to the search for tiles how the element-wise engine reads its second operand from the
// share buffer.
LogicalResult SbToEweAct2Op::pushTileStep(FlowTiles& tiles) {
  Delegation& delegation = tiles.delegation;
  Operation* const user = GetFirstUser(*this);
  auto first = user->getOperand(0).getDefiningOp<SbToEweAct1Op>();
  EweData data = GetEweData(first ? delegation.FindConnection(first.getInput()) : nullptr, user);
  data.isSecondInput = true;
  data.broadcastsChannel = user->hasAttr(annotations::enableCBroadcast);
  delegation.AddReader(getInput(), *this, kEwe, data);
  return success();
}

namespace {

// Returns whether the previous flow, a global pool, has computed the data of `connection` from the
// image that `first` reads.
bool IsPooledFrom(const FlowTiles& tiles, SbToEweAct1Op first, const EngLinkCtx& connection) {
  const auto& [context, delegation] = tiles;
  auto loader = first ? first.getInput().getDefiningOp<SbldAct1Op>() : SbldAct1Op();
  const TileCtx& previousStep = context.steps[context.steps.size() - 2];
  return previousStep.kind == Kind::GlobalPool && loader &&
         FindPoolSiblingInput(delegation, &connection, loader.getInput());
}

// Lets an element-wise operation read its second operand on the chip: values for each channel,
// which `values` would load from memory. `connection` is their way through the share buffer. Fails
// unless a global pool has computed them from the operation's first operand.
LogicalResult ReadPooledOperand(FlowTiles& tiles, EweElwOp operation, CfldBnOp values,
                                EngLinkCtx& connection) {
  auto& [context, delegation] = tiles;
  auto first = operation.getAct1().getDefiningOp<SbToEweAct1Op>();
  if (!IsPooledFrom(tiles, first, connection)) return failure();
  // The pool must go through the whole image before this flow begins.
  TileCtx& poolStep = context.steps[context.steps.size() - 2];  // the last step is this flow
  poolStep.kind = Kind::WholePool;

  EweData data = GetEweData(delegation.FindConnection(first.getInput()), operation);
  data.isSecondInput = data.broadcastsPixel = true;
  connection.sb.consumers |= kEwe;
  connection.sb.consumerData.push_back(data);
  delegation.readers.emplace_back(values, &connection);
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
  EngLinkCtx* connection = values ? tiles.delegation.connections.lookup(values) : nullptr;
  return connection ? ReadPooledOperand(tiles, *this, values, *connection) : success();
}

LogicalResult EweActiOp::pushTileStep(FlowTiles& tiles) {
  Kind& kind = tiles.context.steps.back().kind;
  if (kind != Kind::ElementWiseOfTwo) kind = Kind::ElementWise;
  return success();
}

namespace {

// Lets `newWriter` take the place of the operation that writes the data of `connection`.
void ReplaceWriter(Delegation& delegation, EngLinkCtx& connection, Operation* newWriter) {
  delegation.connections[newWriter] = &connection;
  for (auto& [writer, written] : delegation.writers) {
    if (written == &connection) writer = newWriter;
  }
}

// Adds the work of a later layer to the pass of the element-wise engine that ended with `earlier`.
// It now ends with `last`, an operation of the later layer, which reads `second` on the chip if
// that isn't null. Returns the result of the pass on the chip.
EngLinkCtx& ContinuePass(FlowTiles& tiles, EweToSbOp earlier, EweToSbOp last, EngLinkCtx* second) {
  auto& [context, delegation] = tiles;
  EngLinkCtx& connection = *delegation.connections.lookup(earlier);
  context.MoveToLastStep(connection);
  connection.sb.isNeverStored = false;
  auto& data = std::get<EweData>(connection.sb.producerData);
  data.isActivation = data.isElementWise = true;  // one of them belongs to each layer
  if (second) connection.inputs.push_back(second);
  ReplaceWriter(delegation, connection, last);
  return connection;
}

// Describes a new pass of the element-wise engine, which ends with `last`. `second` is the second
// operand on the chip, or nullptr. Returns the result of the pass on the chip.
EngLinkCtx& AddPass(FlowTiles& tiles, EweToSbOp last, EngLinkCtx* second) {
  auto& [context, delegation] = tiles;
  context.flowCost += kElementWiseCycles;
  auto [activation, operation] = FindEwePair(last);
  EngLinkCtx* first = delegation.FindConnection(FindSbToEweAct1(last).getInput());
  EweData data;
  data.firstInput = first ? &first->sb : nullptr;
  data.isActivation = activation != nullptr;
  data.isElementWise = operation != nullptr;
  return delegation.AddWriter(context, last, kEwe, data, {first, second});
}

// Returns the end of the earlier pass to which the work that begins with `start` belongs, or null
// if it has a pass of its own.
EweToSbOp FindContinuedPass(const Delegation& delegation, SbToEweAct1Op start) {
  for (const auto& [continuation, earlier] : delegation.continuedPasses) {
    if (continuation == start.getOperation()) return cast<EweToSbOp>(earlier);
  }
  return {};
}

// Returns where an arithmetic operation finds its second operand on the chip, or nullptr if it
// doesn't find one there. `operation` can be null.
EngLinkCtx* FindSecondOperand(const Delegation& delegation, EweElwOp operation) {
  if (!operation || !operation.getAct2()) return nullptr;
  Operation* const source = operation.getAct2().getDefiningOp();
  if (auto tensor = dyn_cast<SbToEweAct2Op>(source)) {
    return delegation.FindConnection(tensor.getInput());
  }
  return delegation.connections.lookup(source);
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
  EngLinkCtx* second = FindSecondOperand(tiles.delegation, FindEwePair(*this).second);
  EweToSbOp earlier = FindContinuedPass(tiles.delegation, FindSbToEweAct1(*this));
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
// Returns the way of this result through the share buffer, or nullptr if it isn't there.
EngLinkCtx* AddStore(FlowTiles& tiles, Operation* store, const quiren::qir::Shape& output) {
  auto& [context, delegation] = tiles;
  const SteData data = {SplitsPixels(store, output)};
  EngLinkCtx* connection = delegation.AddReader(store->getOperand(0), store, kSte, data);
  if (!connection) return nullptr;
  connection->sb.isNeverStored = false;
  delegation.stores.push_back({store, connection});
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

// Describes the end of a flow, which is a block with the operations for a layer. Several flows can
// be computed together, but the first one of them must load something from memory. Fails if it
// doesn't.
LogicalResult FlowIndicatorOp::pushTileStep(FlowTiles& tiles) {
  if (!IsFirstFlow(tiles.context)) return success();
  tiles.context.flowCost += kFlowCycles;
  return success(llvm::any_of(*getOperation()->getBlock(),
                              [](Operation& op) { return isa<CbldActOp, SbldAct1Op>(op); }));
}

}  // namespace mlir::zuna::V3_0
