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

// Returns the loader from which a pool reads `image`, if the pool has computed `values` from this
// image, and nullptr otherwise. `values` is the operation that would load one value for each
// channel. In some networks, an image is multiplied by such values of its own.
SbldAct1Op FindPoolSiblingInput(const Delegation& delegation, CfldBnOp values, Value image) {
  const EngLinkCtx* connection = delegation.connections.lookup(values);
  for (const auto& [writer, written] : delegation.writers) {
    auto pool = dyn_cast<PoolOp>(writer);
    if (written != connection || !pool) continue;
    auto loader = pool.getInput().getDefiningOp<SbldAct1Op>();
    if (loader && loader.getInput() == image) return loader;
  }
  return {};
}

// Returns the operation in `flow` that loads a value for each channel, if the previous flow has
// stored these values. Returns nullptr otherwise.
CfldBnOp FindValuesFromPreviousFlow(const Delegation& delegation, Block* flow) {
  for (auto values : flow->getOps<CfldBnOp>()) {
    if (values.getInput().getDefiningOp() == delegation.stores.back().op) return values;
  }
  return {};
}

}  // namespace

//===-- Loaders for the share buffer --===//

LogicalResult SbldCfgOp::pushTileStep(FlowTiles&) { return success(); }

// Describes the loader of a layer's first operand to the search for tiles. If several layers (each
// of them a flow) are to be computed together, only the first one loads its operand from memory. A
// later one must find it on the chip, where an earlier one has left it. Fails if that is
// impossible.
LogicalResult SbldAct1Op::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  SetInput(context.steps.back(), getInput());

  // The first layer loads its operand from memory into the share buffer.
  if (IsFirstFlow(context)) {
    context.flowCost += kFirstOperandCycles;
    EngLinkCtx& connection = delegation.AddWriter(context, *this, kSbl, {}, {});
    connection.sb.is16Bit = context.steps.back().elementSize == 2;
    SetBlockCModeRequirement(connection, GetIntAttr(*this, annotations::BlockCModeRequirement));
    return success();
  }

  // Normally, a later flow reads the tensor that the previous flow has stored.
  if (getInput().getDefiningOp() == delegation.stores.back().op) {
    delegation.ReplaceLoader(*this, delegation.stores.back());
    return success();
  }

  // A later flow can also multiply an image by values that the previous flow has computed from the
  // same image. Then it reads the image from the place in the share buffer from which the pool has
  // read it.
  CfldBnOp values = FindValuesFromPreviousFlow(delegation, getOperation()->getBlock());
  if (!values) return failure();
  delegation.connections[values] = delegation.stores.back().connection;
  SbldAct1Op sibling = FindPoolSiblingInput(delegation, values, getInput());
  if (!sibling) return failure();
  if (Delegation::Store* store = delegation.FindStore(getInput())) {
    delegation.ReplaceLoader(*this, *store);  // an earlier flow has computed the image
    return success();
  }
  delegation.connections[*this] = delegation.connections.lookup(sibling);
  delegation.replacedLoaders.emplace_back(*this, sibling.getResult());
  return success();
}

namespace {

// Returns which part of a tensor `loader` reads as the second operand of an element-wise operation,
// if the shuffler engine can keep the tensor until then. An earlier layer, which is to be computed
// together with this one, has computed it. Returns std::nullopt if the shuffler can't keep it. For
// instance, the tensor must have at least as many rows and columns as the first operand, as many
// channels, and at most one other use.
std::optional<KeptTensor> GetKeptTensor(const TileContext& context, SbldAct2Op loader,
                                        const Delegation::Store& store) {
  const TileCtx& step = context.steps.back();
  const TileSize tensor = GetTileSize(GetImageShape(loader.getInput()));

  // Returns how many images, rows, columns and channels the loader leaves out before its part of
  // the tensor, or behind it.
  const auto getMargin = [&](const Annotation& annotation) {
    auto margin = loader->getAttrOfType<qir::NNTesseractAttr>(annotation);
    return margin ? margin.getRecord() : quiren::NNTesseract();
  };
  const quiren::NNTesseract begin = getMargin(annotations::SliceBeginSizes);
  const quiren::NNTesseract end = getMargin(annotations::SliceEndSizes);

  // If `kept` is set, the shuffler already keeps this tensor for another operation.
  const auto uses = store.op->getResult(0).getUses();
  const bool leavesOutImagesOrChannels = begin.n || begin.c || end.n || end.c;
  const bool containsFirstOperand =
      tensor.h >= step.input.h && tensor.w >= step.input.w && tensor.c == step.input.c;
  const bool hasManyUses = std::distance(uses.begin(), uses.end()) > 2;
  if (!context.options.reusesInputs || store.connection->kept || leavesOutImagesOrChannels ||
      !containsFirstOperand || hasManyUses) {
    return std::nullopt;
  }

  return KeptTensor{&context.cfgs.back(), begin.h, begin.w};
}

}  // namespace

// Describes the loader of an element-wise operation's second operand to the search for tiles. If
// the operand comes from a layer that is to be computed together with this one, tile by tile, it
// isn't in memory yet. Then the shuffler engine must keep it. Fails if that is impossible.
LogicalResult SbldAct2Op::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  context.flowCost += IsFirstFlow(context) ? kSecondOperandCyclesInFirstFlow : kSecondOperandCycles;

  // If one of the earlier layers computes the operand, it must be possible to keep it on its way.
  // Otherwise none of them may write to the buffer from which the operand is loaded.
  if (Delegation::Store* store = delegation.FindStore(getInput())) {
    const auto tensor = GetKeptTensor(context, *this, *store);
    if (!tensor) return failure();
    delegation.KeepForSecondOperand(*this, *store, *tensor);
  } else if (delegation.IsBeingStored(getInput())) {
    return failure();
  }

  // In both cases, the operand is loaded into the share buffer, through which engines pass data.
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
  return failure(tiles.delegation.IsBeingStored(getInput()));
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

// Copies to `step` what the search for tiles must know about a convolution and its filter.
void DescribeConvolution(TileCtx& step, ConvOp convolution) {
  auto filter = convolution.getWeight().getDefiningOp<CbldWtOp>();
  const quiren::qir::Shape& weights = GetImageShape(filter.getInput());
  step.kind = GetKind(convolution);
  step.kernel = {weights[Dimensions::W], weights[Dimensions::H]};
  step.stride = convolution.getStride();
  step.dilation = convolution.getDilationRate();
  step.padding = convolution.getPadding();
  step.inputType = convolution.getActShape().getShape().type;
  step.filterType = weights.type;
  step.filterDepth = GetFilterDepth(convolution);
  if (step.kind == Kind::FullyConnected) step.batch = GetIntAttr(convolution, annotations::FcBatch);

  // The room that a filter needs on the chip depends on whether the network computes it, and on
  // whether it is compressed.
  step.hasComputedFilter = IsWeightNonConstant(filter);
  const bool isCompressible = HasCompressibleWeightMode(filter);
  step.hasCompressedFilter = isCompressible && filter->hasAttr(annotations::WgtCompress);
  step.hasPrunedFilter = step.hasCompressedFilter && filter->hasAttr(annotations::WgtPruned);

  // A constant filter has a part for each of the engine's 16 lanes, and the size is that of one
  // part. A filter that the network computes isn't divided.
  constexpr uint32_t kLanes = 16;
  const WeightSize size = GetWeightSize(filter);
  step.filterBytes = size.bankPitch * kLineBytes * (step.hasComputedFilter ? 1 : kLanes);
  step.filterRows = size.linesPerLoad;
}

// The ways in which the loader of a convolution reads the share buffer. The first one needs twice
// as much room there as the second one.
constexpr uint8_t kDoubleUnits = 1;
constexpr uint8_t kSingleUnits = 3;

// Returns the properties of a convolution that decide how much room its data needs in the share
// buffer.
ConvData GetConvData(ConvOp convolution) {
  const ConvMode mode = convolution.getMode();

  // For a dilated convolution, the distance between the elements of its window takes the place of
  // the stride.
  const quiren::NNSize distance = mode == ConvMode::TnpsConv ? quiren::NNSize{1, 1}
                                  : IsDilated(convolution)   ? convolution.getDilationRate()
                                                             : convolution.getStride();

  ConvData data;
  data.actMode = kDoubleUnits;
  data.strideX = distance.width;
  data.strideY = distance.height;
  data.paddingY = convolution.getPadding().top;
  data.paddingX = convolution.getPadding().left;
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

// Returns whether the pixels of both parts of a concatenation lie equally far apart, since the
// command has only one field for the distance. This also matters for the part on the chip: the
// edges of its tiles are kept in memory for later tiles.
bool HaveSamePitch(Value onChip, Value inMemory, uint32_t elementSize) {
  BufferPitch pitch;
  GetPitch(inMemory, pitch);
  // The shuffler engine, which keeps the edges, fills up each pixel to whole lines of 16 bytes.
  const uint32_t channels = GetImageShape(onChip)[Dimensions::C];
  return pitch.pitchW == int64_t(quiren::AlignTo(channels, kLineBytes / elementSize));
}

}  // namespace

// Describes a convolution and the loader of its input to the search for tiles. If several layers
// (each of them a flow) are to be computed together, only the first one loads its input from
// memory. A later one reads from the chip what the previous one has computed: its whole input, or
// one part of a concatenation. Fails if that is impossible.
LogicalResult CbldActOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  TileCtx& step = context.steps.back();
  ConvOp convolution = GetConvolution(*this);
  SetInput(step, getInput());
  DescribeConvolution(step, convolution);

  const SmallVector<Value, 2> parts = GetParts(*this);
  const bool isConcatenated = parts.size() == 2;
  if (isConcatenated && parts[0].getDefiningOp() == parts[1].getDefiningOp()) return failure();
  if (!isConcatenated) context.flowCost += kConvolutionInputCycles;

  // Find the part of the input that the previous layer has left on the chip. The other part, if
  // there is one, comes from memory, so no layer of this group may be writing it.
  const Value onChip = IsFirstFlow(context) ? Value() : FindPartOnChip(delegation, step, parts);
  if (!IsFirstFlow(context) && !onChip) return failure();
  for (size_t i = 0; i < parts.size(); ++i) {
    step.parts[i].count = GetImageShape(parts[i])[Dimensions::C];
    if (parts[i] == onChip) continue;
    if (delegation.IsBeingStored(parts[i])) return failure();
    step.parts[i].leading = GetLeadingChannels(parts[i]);
  }

  // The first layer reads everything from memory.
  if (!onChip) return success();

  // If the input is a concatenation, the tiles of the previous flow have only the channels of the
  // part that it computes.
  step.input.c = GetImageShape(onChip)[Dimensions::C];
  if (isConcatenated && context.options.keepsHistory) {
    const Value inMemory = parts[parts[0] == onChip ? 1 : 0];
    if (!HaveSamePitch(onChip, inMemory, step.elementSize)) return failure();
  }

  // Tell the search that the convolution reads the previous layer's result on the chip.
  delegation.ReplaceLoader(*this, delegation.stores.back());
  ConvData data = GetConvData(convolution);
  if (data.isDepthwise) data.actMode = kSingleUnits;
  EngLinkCtx* connection = delegation.FindConnection(getResult());
  connection->sb.consumers |= kConv;
  connection->sb.consumerData.push_back(data);
  connection->readerCfg = &context.cfgs.back();
  delegation.readers.emplace_back(*this, connection);
  return success();
}

//===-- Loaders for tables --===//

LogicalResult CfldCfgOp::pushTileStep(FlowTiles& tiles) {
  tiles.context.flowCost += kTableLoaderCycles;
  return success();
}

LogicalResult CfldPreluOp::pushTileStep(FlowTiles& tiles) {
  return AddTable(tiles, TableKind::Slopes, *this, /*rows=*/1, /*isScalar=*/false);
}

// Describes the loader of an element-wise operation's second operand if it has one value for each
// channel, or a single value.
LogicalResult CfldBnOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;

  // If the previous layer has computed the operand, it is still on the chip. Otherwise it is loaded
  // as a table. This is impossible if an earlier layer of the group writes it.
  if (!IsFirstFlow(context) && getInput().getDefiningOp() == delegation.stores.back().op) {
    delegation.ReplaceLoader(*this, delegation.stores.back());
    return success();
  }
  if (delegation.IsBeingStored(getInput())) return failure();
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
  connection.weightMode = &context.weightModes.back();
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

  // The search needs this description twice: for what the engine reads, and for what it writes.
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

}  // namespace

// Describes a resize to the search for tiles. If it is to be computed together with earlier layers,
// it must read its input on the chip, which is only possible for some bilinear resizes. Fails for
// all others.
LogicalResult ResizeOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  context.flowCost += kPoolCycles;
  TileCtx& step = context.steps.back();
  step.kind = Kind::Resize;

  // The operand `bilinear` tells which pixels of the input to read: by a scale, and by a position
  // where to begin. Some resizes have none.
  auto positions = getBilinear() ? getBilinear().getDefiningOp<SbldBlOp>() : SbldBlOp();
  if (positions) {
    step.scaleX = positions.getScaleFactorXFP().convertToDouble();
    step.scaleY = positions.getScaleFactorYFP().convertToDouble();
  }

  // A later layer reads its input on the chip. Then each tile reads only the pixels that it needs.
  if (!IsFirstFlow(context)) {
    const bool isAllowed = context.options.fusesResizes && context.options.keepsHistory;
    const bool findsPositions = !positions || FindsPositionsByScale(positions, step);
    if (!isAllowed || getMode() != PoolMode::Bilinear || !findsPositions) return failure();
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

// Returns whether the element-wise engine can compute `second` in the pass that ends with `first`.
// A pass can have one arithmetic operation and one activation, in either order.
bool CanShareEwePass(Operation* first, Operation* second) {
  const bool beginsWithActivation = isa<EweActiOp>(first);
  auto activation = dyn_cast<EweActiOp>(beginsWithActivation ? first : second);
  auto operation = dyn_cast<EweElwOp>(beginsWithActivation ? second : first);
  if (!activation || !operation) return false;

  // The type of the elements can change only once in a pass.
  if (ChangesType(activation) && ChangesType(operation)) return false;
  if (!beginsWithActivation) return true;

  // The command has one field for the zero point between an activation and the operation that
  // follows. It holds that of the operation's first operand. This is wrong if the encoder exchanges
  // the operands and their zero points differ.
  const bool hasZeroPoint = activation->hasAttr(annotations::outputOffset) &&
                            IsAsym8Bit(activation.getResultDataType().getDataType()) &&
                            IsAsym8Bit(operation.getResultDataType().getDataType());
  const Attribute offset1 = operation->getAttr(annotations::input1Offset);
  const bool hasSameOffsets = offset1 && offset1 == operation->getAttr(annotations::input2Offset);
  return !hasZeroPoint || hasSameOffsets || !HasExchangedOperands(operation);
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
  EweToSbOp earlier = FindEweToSbThroughSte(*this);
  if (!earlier || !delegation.connections.count(earlier)) {
    EngLinkCtx* connection = delegation.FindConnection(getInput());
    delegation.AddReader(getInput(), *this, kEwe, GetEweData(connection, user));
    return success();
  }

  // The element-wise engine has also computed the tensor that this flow reads. Since it makes only
  // one pass over each tile, both flows must share the pass. Then nothing else can read the tensor
  // between them.
  Operation* const last = earlier.getInput().getDefiningOp();
  const auto& data = std::get<EweData>(delegation.connections.lookup(earlier)->sb.producerData);
  const bool isPassFull = data.isActivation && data.isElementWise;  // it already has one of each
  const bool hasOtherReaders = !GetFirstUser(earlier)->getResult(0).hasOneUse();
  if (hasOtherReaders || isPassFull || !CanShareEwePass(last, user)) return failure();
  delegation.continuedPasses.emplace_back(*this, earlier);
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

// Describes an element-wise operation to the search for tiles. Its second operand can be a value
// for each channel, which an earlier flow has computed from the same image. Fails if the engine
// can't read these values on the chip.
LogicalResult EweElwOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  TileCtx& step = context.steps.back();
  step.kind = getAct2() ? Kind::ElementWiseOfTwo : Kind::ElementWise;
  auto values = getAct2() ? getAct2().getDefiningOp<CfldBnOp>() : CfldBnOp();
  EngLinkCtx* connection = values ? delegation.connections.lookup(values) : nullptr;
  if (!connection) return success();

  // There is a connection for `values`, so an earlier flow has computed them. This is only possible
  // if they are the result of a global pool over the same image that this operation reads. The pool
  // must have gone through the whole image before the first tile of this flow.
  auto first = getAct1().getDefiningOp<SbToEweAct1Op>();
  auto loader = first ? first.getInput().getDefiningOp<SbldAct1Op>() : SbldAct1Op();
  const bool isFromSameImage =
      loader && FindPoolSiblingInput(delegation, values, loader.getInput());
  TileCtx& previousStep = context.steps[context.steps.size() - 2];
  if (!isFromSameImage || previousStep.kind != Kind::GlobalPool) return failure();

  // Let the engine read the result of the pool, a single pixel, as the second operand for the whole
  // image.
  previousStep.kind = Kind::WholePool;
  EweData data = GetEweData(delegation.FindConnection(first.getInput()), *this);
  data.isSecondInput = data.broadcastsPixel = true;
  connection->sb.consumers |= kEwe;
  connection->sb.consumerData.push_back(data);
  delegation.readers.emplace_back(values, connection);
  return success();
}

LogicalResult EweActiOp::pushTileStep(FlowTiles& tiles) {
  Kind& kind = tiles.context.steps.back().kind;
  if (kind != Kind::ElementWiseOfTwo) kind = Kind::ElementWise;
  return success();
}

namespace {

// Adds the work of a later layer to the pass of the element-wise engine that ended with `earlier`.
// The engine goes through each tile only once, so two layers that need it must share a pass. It now
// ends with `last`, an operation of the later layer. `second` is the later layer's second operand
// on the chip, or nullptr. Returns the result of the pass on the chip.
EngLinkCtx& ContinuePass(FlowTiles& tiles, EweToSbOp earlier, EweToSbOp last, EngLinkCtx* second) {
  auto& [context, delegation] = tiles;
  EngLinkCtx& connection = *delegation.connections.lookup(earlier);

  // Let the result of the pass belong to the later layer.
  context.MoveConnection(connection);
  auto& data = std::get<EweData>(connection.sb.producerData);
  data.isActivation = data.isElementWise = true;  // one of them belongs to each layer
  connection.sb.isFused = false;
  if (second) connection.inputs.push_back(second);

  // From now on, `last` is the operation that writes the result.
  delegation.connections[last] = &connection;
  for (auto& [writer, written] : delegation.writers) {
    if (written == &connection) writer = last;
  }
  return connection;
}

}  // namespace

// Describes to the search for tiles what the element-wise engine computes in one pass over a tile,
// which ends with this operation: an activation, an arithmetic operation, or both. Also
// describes where the engine finds its operands on the chip.
LogicalResult EweToSbOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  auto [activation, operation] = FindEwePair(*this);
  SbToEweAct1Op start = FindSbToEweAct1(*this);

  // The second operand is a tensor, or a table of values that an earlier flow has computed.
  EngLinkCtx* second = nullptr;
  if (operation && operation.getAct2()) {
    Operation* const source = operation.getAct2().getDefiningOp();
    auto tensor = dyn_cast<SbToEweAct2Op>(source);
    second = tensor ? delegation.FindConnection(tensor.getInput())
                    : delegation.connections.lookup(source);
  }
  const bool endsWithActivation = getInput().getDefiningOp<EweActiOp>() != nullptr;
  const quiren::qir::DataType type = endsWithActivation
                                         ? activation.getResultDataType().getDataType()
                                         : operation.getResultDataType().getDataType();
  const bool is16Bit = GetElementByteSize(type) == 2;

  // If this flow shares its pass with an earlier one, the pass is already described.
  for (const auto& [continuation, earlier] : delegation.continuedPasses) {
    if (continuation != start.getOperation()) continue;
    ContinuePass(tiles, cast<EweToSbOp>(earlier), *this, second).sb.is16Bit = is16Bit;
    return success();
  }

  // Describe a new pass, with its operands and its result in the share buffer.
  context.flowCost += kElementWiseCycles;
  EngLinkCtx* first = delegation.FindConnection(start.getInput());
  EweData data;
  data.firstInput = first ? &first->sb : nullptr;
  data.isActivation = activation != nullptr;
  data.isElementWise = operation != nullptr;
  delegation.AddWriter(context, *this, kEwe, data, {first, second}).sb.is16Bit = is16Bit;
  return success();
}

//===-- Stores, and the end of a flow --===//

namespace {

// Describes the operation that stores a layer's result in memory to the search for tiles. `output`
// is the shape that the result has on the chip.
void PushStore(FlowTiles& tiles, Operation* store, const quiren::qir::Shape& output) {
  auto& [context, delegation] = tiles;
  context.flowCost += kStoreCycles;
  context.steps.back().output = GetTileSize(output);

  // Tell the search if the store engine turns 16 channels of a pixel into 2 x 2 pixels of 4
  // channels.
  auto view = dyn_cast_or_null<D2sSingleReshapeStoreViewOp>(GetFirstUser(store));
  const SteData data = {view && view.getD2sBlockSize() == 2 && output[Dimensions::C] == 16};

  // Let the store engine read the result. `isFused` would mean that the data never goes to memory.
  EngLinkCtx* connection = delegation.AddReader(store->getOperand(0), store, kSte, data);
  if (connection) connection->sb.isFused = false;
  delegation.stores.push_back({store, connection});
}

}  // namespace

// Describes the operation that stores a layer's result in memory to the search for tiles. Fails if
// no engine or loader has written this result into the share buffer.
LogicalResult SteOp::pushTileStep(FlowTiles& tiles) {
  EngLinkCtx* connection = tiles.delegation.FindConnection(getInput());
  if (!connection) return failure();
  PushStore(tiles, *this, GetImageShape(getResult()));
  if (const uint32_t mode = GetIntAttr(*this, annotations::BlockCModeRequirement)) {
    SetBlockCModeRequirement(*connection, mode);
  }
  return success();
}

LogicalResult SteReshapeOp::pushTileStep(FlowTiles& tiles) {
  if (!tiles.delegation.FindConnection(getInput())) return failure();
  PushStore(tiles, *this, getInputType().NormalizeTo4D().getShape());
  return success();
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
