#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/WeightSize.h"
#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"

// The methods pushTileStep of operations with the TileStepInterface. Each describes its operation
// to the search for tiles, and returns failure if the operation's flow can't be computed together
// with the flows before it.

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

// How many cycles the accelerator takes to set up each part of a flow. The search uses their sum,
// `flowCost`, to decide whether it pays to compute flows together. Some parts have another number
// in the first flow of a group.
constexpr uint32_t kFlowCycles = 456;
constexpr uint32_t kFirstOperandCycles = 404;  // loads it into the share buffer
constexpr uint32_t kSecondOperandCyclesInFirstFlow = 143, kSecondOperandCycles = 439;
constexpr uint32_t kConvolutionLoaderCyclesInFirstFlow = 671, kConvolutionLoaderCycles = 717;
constexpr uint32_t kConvolutionInputCycles = 603;  // none for a concatenation
constexpr uint32_t kTableLoaderCycles = 315;
constexpr uint32_t kPoolCycles = 305;  // also of a resize, which the same engine does
constexpr uint32_t kTransposeCycles = 258;
constexpr uint32_t kElementWiseCycles = 369;
constexpr uint32_t kStoreCycles = 324;

// Returns whether the last flow is the first of its group. The first flow reads all its operands
// from memory.
bool IsFirstFlow(const TileContext& context) { return context.steps.size() == 1; }

TileSize GetTileSize(const quiren::qir::Shape& shape) {
  return {shape[Dimensions::W], shape[Dimensions::H], shape[Dimensions::C]};
}

void SetInput(TileCtx& step, Value tensor) {
  const quiren::qir::Shape& shape = GetImageShape(tensor);
  step.input = GetTileSize(shape);
  step.elementSize = GetElementByteSize(shape.type);
  step.batch = shape[Dimensions::N] == quiren::qir::kDynamic ? 1 : shape[Dimensions::N];
}

// Asks for room on the chip for a table of `rows` values for each channel, or of a single value.
LogicalResult AddTable(FlowTiles& tiles, TableKind kind, Operation* loader, uint32_t rows,
                       bool isScalar) {
  auto& [context, delegation] = tiles;
  const auto index = static_cast<uint32_t>(kind);
  context.tables[index].push_back({&context.cfgs.back(), rows, isScalar});
  delegation.tables[index].push_back(loader);
  return success();
}

// An image can be scaled by factors that were computed from it: a global pool has shrunk it to one
// pixel, the `values` of a `zuna.CFLD_BN`. Returns the loader from which that pool has read
// `image`, or nullptr if `values` weren't computed from `image`.
SbldAct1Op FindPoolSiblingInput(const Delegation& delegation, CfldBnOp values, Value image) {
  const EngLinkCtx* link = delegation.links.lookup(values);
  for (const auto& [writer, written] : delegation.writers) {
    auto pool = dyn_cast<PoolOp>(writer);
    if (written != link || !pool) continue;
    auto loader = pool.getInput().getDefiningOp<SbldAct1Op>();
    if (loader && loader.getInput() == image) return loader;
  }
  return {};
}

// Returns the loader in `flow` of a value for each channel that the flow before has stored, or
// nullptr.
CfldBnOp FindValuesFromFlowBefore(const Delegation& delegation, Block* flow) {
  for (auto values : flow->getOps<CfldBnOp>()) {
    if (values.getInput().getDefiningOp() == delegation.stores.back().op) return values;
  }
  return {};
}

}  // namespace

//===-- Loaders for the share buffer --===//

LogicalResult SbldCfgOp::pushTileStep(FlowTiles&) { return success(); }

LogicalResult SbldAct1Op::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  SetInput(context.steps.back(), getInput());
  if (IsFirstFlow(context)) {
    context.flowCost += kFirstOperandCycles;
    EngLinkCtx& link = delegation.AddWriter(context, *this, kSbl, {}, {});
    link.sb.is16Bit = context.steps.back().elementSize == 2;
    SetBlockCModeRequirement(link, GetIntAttr(*this, notes::BlockCModeRequirement));
    return success();
  }

  // Usually a later flow reads the tensor that the flow before it has stored.
  if (getInput().getDefiningOp() == delegation.stores.back().op) {
    delegation.ReplaceLoader(*this, delegation.stores.back());
    return success();
  }

  // It can also scale an image by values that the flow before has computed from the same image.
  // These values are in the link from which the flow before stores.
  CfldBnOp values = FindValuesFromFlowBefore(delegation, getOperation()->getBlock());
  if (!values) return failure();
  delegation.links[values] = delegation.stores.back().link;
  SbldAct1Op sibling = FindPoolSiblingInput(delegation, values, getInput());
  if (!sibling) return failure();
  if (Delegation::Store* store = delegation.FindStore(getInput())) {
    delegation.ReplaceLoader(*this, *store);  // a flow of the group has made the image
    return success();
  }
  delegation.links[*this] = delegation.links.lookup(sibling);
  delegation.replacedLoaders.emplace_back(*this, sibling.getResult());
  return success();
}

namespace {

// Returns which part of a stored tensor `loader` reads as a second operand, or std::nullopt if the
// shuffler can't keep the tensor. It only can if the tensor covers the first operand, has the same
// channels, and has at most one other use.
std::optional<KeptTensor> GetKeptTensor(const TileContext& context, SbldAct2Op loader,
                                        const Delegation::Store& store) {
  const TileCtx& step = context.steps.back();
  const TileSize tensor = GetTileSize(GetImageShape(loader.getInput()));
  // What the loader leaves out of the tensor, before its part and after it.
  const auto getMargin = [&](const Note& note) {
    auto margin = loader->getAttrOfType<qir::NNTesseractAttr>(note);
    return margin ? margin.getRecord() : quiren::NNTesseract();
  };
  const quiren::NNTesseract begin = getMargin(notes::SliceBeginSizes);
  const quiren::NNTesseract end = getMargin(notes::SliceEndSizes);
  const auto uses = store.op->getResult(0).getUses();
  const bool leavesOutImagesOrChannels = begin.n || begin.c || end.n || end.c;
  if (!context.options.reusesInputs || store.link->kept || leavesOutImagesOrChannels ||
      tensor.h < step.input.h || tensor.w < step.input.w || tensor.c != step.input.c ||
      std::distance(uses.begin(), uses.end()) > 2) {
    return std::nullopt;
  }
  return KeptTensor{&context.cfgs.back(), begin.h, begin.w};
}

}  // namespace

LogicalResult SbldAct2Op::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  context.flowCost += IsFirstFlow(context) ? kSecondOperandCyclesInFirstFlow : kSecondOperandCycles;
  if (Delegation::Store* store = delegation.FindStore(getInput())) {
    const auto tensor = GetKeptTensor(context, *this, *store);
    if (!tensor) return failure();
    delegation.KeepForSecondOperand(*this, *store, *tensor);
  } else if (delegation.IsBeingStored(getInput())) {
    return failure();
  }
  EngLinkCtx& link = delegation.AddWriter(context, *this, kSbl, {}, {});
  link.sb.is16Bit = GetElementByteSize(qir::GetValueShape(getInput()).type) == 2;
  if (!getEnableCBroadcast()) {
    SetBlockCModeRequirement(link, GetIntAttr(*this, notes::BlockCModeRequirement));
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
  if (step.kind == Kind::FullyConnected) step.batch = GetIntAttr(convolution, notes::FcBatch);
  step.hasComputedFilter = IsWeightNonConstant(filter);
  const bool isCompressible = HasCompressibleWeightMode(filter);
  step.hasCompressedFilter = isCompressible && filter->hasAttr(notes::WgtCompress);
  step.hasPrunedFilter = step.hasCompressedFilter && filter->hasAttr(notes::WgtPruned);

  // Sizes of filters are in units of 16 bytes. A constant filter has such a part for each of the
  // engine's 16 lanes, which lie side by side.
  constexpr uint32_t kUnitBytes = 16, kLanes = 16;
  const WeightSize size = GetWeightSize(filter);
  step.filterBytes = size.bankPitch * (step.hasComputedFilter ? kUnitBytes : kLanes * kUnitBytes);
  step.filterRows = size.atOnce;
}

// How the convolution loader reads the share buffer.
constexpr uint8_t kDoubleUnits = 1;  // takes twice the room of the other mode
constexpr uint8_t kSingleUnits = 3;

ConvData GetConvData(ConvOp convolution) {
  const ConvMode mode = convolution.getMode();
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
  if (data.isFullyConnected) data.fcBatch = GetIntAttr(convolution, notes::FcBatch);
  return data;
}

// Returns how many other channels lie before the tensor's first one in the same 16 bytes of memory.
uint32_t GetLeadingChannels(Value tensor) {
  BufferPitch pitch;
  GetPitch(tensor, pitch);
  return SplitLineOffset(pitch).first;
}

// Returns the tensors that the convolution reads: both parts of a concatenation, or its only input.
SmallVector<Value, 2> GetParts(CbldActOp loader) {
  if (auto concat = loader.getInput().getDefiningOp<FusedConcatOp>()) {
    return {concat.getFirst(), concat.getSecond()};
  }
  return {loader.getInput()};
}

// Returns the part that the convolution can read from the share buffer, or nullptr. This can only
// be the part that the flow before has made.
Value FindPartOnChip(const Delegation& delegation, const TileCtx& step, ArrayRef<Value> parts) {
  if (step.kind == Kind::FullyConnected || IsConv3D(step.kind)) return {};
  const auto* onChip = llvm::find_if(
      parts, [&](Value part) { return part.getDefiningOp() == delegation.stores.back().op; });
  return onChip == parts.end() ? Value() : *onChip;
}

// Returns whether both parts of a concatenation have the same distance between two pixels. The part
// on the chip has one, too, since the edges of its tiles are kept in memory for later tiles. The
// command has only one field for both distances.
bool HaveSamePitch(Value onChip, Value inMemory, uint32_t elementSize) {
  constexpr uint32_t kUnitBytes = 16;  // to which the shuffler fills up pixels
  BufferPitch pitch;
  GetPitch(inMemory, pitch);
  return pitch.pitchW ==
         int64_t(quiren::AlignTo(GetImageShape(onChip)[Dimensions::C], kUnitBytes / elementSize));
}

}  // namespace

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

  const Value onChip = IsFirstFlow(context) ? Value() : FindPartOnChip(delegation, step, parts);
  if (!IsFirstFlow(context) && !onChip) return failure();
  for (size_t i = 0; i < parts.size(); ++i) {
    step.parts[i].count = GetImageShape(parts[i])[Dimensions::C];
    if (parts[i] == onChip) continue;
    if (delegation.IsBeingStored(parts[i])) return failure();
    step.parts[i].leading = GetLeadingChannels(parts[i]);
  }
  if (!onChip) return success();

  // Of a concatenation, the flow before makes only the channels of this part.
  step.input.c = GetImageShape(onChip)[Dimensions::C];
  if (isConcatenated && context.options.keepsHistory) {
    const Value inMemory = parts[parts[0] == onChip ? 1 : 0];
    if (!HaveSamePitch(onChip, inMemory, step.elementSize)) return failure();
  }

  delegation.ReplaceLoader(*this, delegation.stores.back());
  ConvData data = GetConvData(convolution);
  if (data.isDepthwise) data.actMode = kSingleUnits;
  EngLinkCtx* link = delegation.FindLink(getResult());
  link->sb.consumers |= kConv;
  link->sb.consumerData.push_back(data);
  link->readerCfg = &context.cfgs.back();
  delegation.readers.emplace_back(*this, link);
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

LogicalResult CfldBnOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  if (!IsFirstFlow(context) && getInput().getDefiningOp() == delegation.stores.back().op) {
    delegation.ReplaceLoader(*this, delegation.stores.back());
    return success();
  }
  if (delegation.IsBeingStored(getInput())) return failure();
  const bool isScalar = qir::GetValueShape(getInput()).GetNumElements() == 1;
  return AddTable(tiles, TableKind::Operands, *this, /*rows=*/1, isScalar);
}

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

LogicalResult ConvToSbOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  auto convolution = getInput().getDefiningOp<ConvOp>();
  ConvData data = GetConvData(convolution);
  data.hasDynamicWeights = context.steps.back().hasComputedFilter;
  EngLinkCtx& link = delegation.AddWriter(context, *this, kConv, data,
                                          {delegation.FindLink(convolution.getAct())});
  link.weightMode = &context.weightModes.back();
  link.sb.is16Bit = GetElementByteSize(convolution.getResultType().getShape().type) == 2;
  return success();
}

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

// Returns whether a resize by `scale`, the distance of two output pixels in the input, reads the
// last row or column of its input.
bool ReachesEnd(double scale, uint32_t input, uint32_t output) {
  return scale <= 1 && (scale == 0 || std::floor((input - 1) / scale) < output);
}

// Returns whether the pooling engine finds the input pixels of a resize by the scale alone, since
// nothing else can tell it if the input comes from the share buffer.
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

LogicalResult ResizeOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  context.flowCost += kPoolCycles;
  TileCtx& step = context.steps.back();
  step.kind = Kind::Resize;
  auto positions = getBilinear() ? getBilinear().getDefiningOp<SbldBlOp>() : SbldBlOp();
  if (positions) {
    step.scaleX = positions.getScaleFactorXFP().convertToDouble();
    step.scaleY = positions.getScaleFactorYFP().convertToDouble();
  }
  if (!IsFirstFlow(context)) {
    const auto& options = context.options;
    if (!options.fusesResizes || !options.keepsHistory || getMode() != PoolMode::Bilinear ||
        (positions && !FindsPositionsByScale(positions, step))) {
      return failure();
    }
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

// Returns whether the encoder exchanges the operands of a sum or difference. It does so if the
// second operand has the smaller shift, since the command tells by how much the second shift
// exceeds the first one.
bool HasExchangedOperands(EweElwOp operation) {
  if (!operation.getAct2() || IsMultiplyingElwMode(operation.getMode())) return false;
  const auto getShift = [&](const RealNote& note) {
    auto factor = operation->getAttrOfType<FloatAttr>(note);
    const double value = factor ? factor.getValueAsDouble() : 1;
    return GetElwMultiplierAndShifts(operation.getResultDataType().getDataType(), value,
                                     /*isProduct=*/false)
        .shift;
  };
  return getShift(notes::realMultiplier2) < getShift(notes::realMultiplier1);
}

// The element-wise engine can run one operation and one activation in a pass, in either order.
// Returns whether `second` can run in the pass that ends with `first`.
bool CanShareEwePass(Operation* first, Operation* second) {
  auto activation = dyn_cast<EweActiOp>(first);
  auto operation = dyn_cast<EweElwOp>(activation ? second : first);
  if (!activation) activation = dyn_cast<EweActiOp>(second);
  if (!activation || !operation) return false;

  // The command has room for one change of the element type.
  if (ChangesType(activation) && ChangesType(operation)) return false;
  if (first != activation) return true;

  // The command has one field for the zero point between an activation and the operation after it.
  // It is that of the first operand, so it would be wrong if the operands were exchanged, unless
  // both have the same zero point.
  const bool hasZeroPoint = activation->hasAttr(notes::outputOffset) &&
                            IsAsym8Bit(activation.getResultDataType().getDataType()) &&
                            IsAsym8Bit(operation.getResultDataType().getDataType());
  const Attribute offset1 = operation->getAttr(notes::input1Offset);
  const bool hasSameOffsets = offset1 && offset1 == operation->getAttr(notes::input2Offset);
  return !hasZeroPoint || hasSameOffsets || !HasExchangedOperands(operation);
}

// Describes an operand that the element-wise engine reads for `user`. `first` is the link of the
// first operand, or nullptr.
EweData GetEweData(const EngLinkCtx* first, Operation* user) {
  EweData data;
  data.firstInput = first ? &first->sb : nullptr;
  data.isActivation = isa<EweActiOp>(user);
  data.isElementWise = !data.isActivation;
  return data;
}

}  // namespace

LogicalResult SbToEweAct1Op::pushTileStep(FlowTiles& tiles) {
  Delegation& delegation = tiles.delegation;
  Operation* const user = GetFirstUser(*this);
  EweToSbOp earlier = FindEweToSbThroughSte(*this);
  if (!earlier || !delegation.links.count(earlier)) {
    EngLinkCtx* link = delegation.FindLink(getInput());
    delegation.AddReader(getInput(), *this, kEwe, GetEweData(link, user));
    return success();
  }

  // The element-wise engine has also made the tensor that this flow reads. Both flows must share
  // one pass, since the engine works only once for each tile. Nothing else may read the tensor
  // then.
  Operation* const last = earlier.getInput().getDefiningOp();
  const auto& data = std::get<EweData>(delegation.links.lookup(earlier)->sb.producerData);
  const bool isPassFull = data.isActivation && data.isElementWise;
  const bool hasOtherReaders = !GetFirstUser(earlier)->getResult(0).hasOneUse();
  if (hasOtherReaders || isPassFull || !CanShareEwePass(last, user)) return failure();
  delegation.continuedPasses.emplace_back(*this, earlier);
  return success();
}

LogicalResult SbToEweAct2Op::pushTileStep(FlowTiles& tiles) {
  Delegation& delegation = tiles.delegation;
  Operation* const user = GetFirstUser(*this);
  auto first = user->getOperand(0).getDefiningOp<SbToEweAct1Op>();
  EweData data = GetEweData(first ? delegation.FindLink(first.getInput()) : nullptr, user);
  data.isSecondInput = true;
  data.broadcastsChannels = user->hasAttr(notes::enableCBroadcast);
  delegation.AddReader(getInput(), *this, kEwe, data);
  return success();
}

LogicalResult EweElwOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  TileCtx& step = context.steps.back();
  step.kind = getAct2() ? Kind::ElementWiseOfTwo : Kind::ElementWise;
  auto values = getAct2() ? getAct2().getDefiningOp<CfldBnOp>() : CfldBnOp();
  EngLinkCtx* link = values ? delegation.links.lookup(values) : nullptr;
  if (!link) return success();

  // A link for `values` means that an earlier flow has computed them. They may only be the result
  // of a global pool over the same image that this operation reads. The pool must be done before
  // the first tile of this flow.
  auto first = getAct1().getDefiningOp<SbToEweAct1Op>();
  auto loader = first ? first.getInput().getDefiningOp<SbldAct1Op>() : SbldAct1Op();
  TileCtx& stepBefore = context.steps.end()[-2];
  if (!loader || !FindPoolSiblingInput(delegation, values, loader.getInput()) ||
      stepBefore.kind != Kind::GlobalPool) {
    return failure();
  }
  stepBefore.kind = Kind::WholePool;
  EweData data = GetEweData(delegation.FindLink(first.getInput()), *this);
  data.isSecondInput = data.broadcastsPicture = true;
  link->sb.consumers |= kEwe;
  link->sb.consumerData.push_back(data);
  delegation.readers.emplace_back(values, link);
  return success();
}

LogicalResult EweActiOp::pushTileStep(FlowTiles& tiles) {
  Kind& kind = tiles.context.steps.back().kind;
  if (kind != Kind::ElementWiseOfTwo) kind = Kind::ElementWise;
  return success();
}

namespace {

// Lets the pass of the element-wise engine that ended with `earlier` end with `last`, in a later
// flow. `second` is the link of the second operand that the later flow reads, or nullptr. Returns
// the link that the pass writes.
EngLinkCtx& ContinuePass(FlowTiles& tiles, EweToSbOp earlier, EweToSbOp last, EngLinkCtx* second) {
  auto& [context, delegation] = tiles;
  EngLinkCtx& link = *delegation.links.lookup(earlier);
  context.MoveLink(link);
  auto& data = std::get<EweData>(link.sb.producerData);
  data.isActivation = data.isElementWise = true;
  link.sb.isFused = false;
  if (second) link.inputs.push_back(second);
  delegation.links[last] = &link;
  for (auto& [writer, written] : delegation.writers) {
    if (written == &link) writer = last;
  }
  return link;
}

}  // namespace

LogicalResult EweToSbOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  auto [activation, operation] = FindEwePair(*this);
  SbToEweAct1Op start = FindSbToEweAct1(*this);

  // The second operand is a tensor, or a table of values that an earlier flow has computed.
  EngLinkCtx* second = nullptr;
  if (operation && operation.getAct2()) {
    Operation* const source = operation.getAct2().getDefiningOp();
    auto tensor = dyn_cast<SbToEweAct2Op>(source);
    second = tensor ? delegation.FindLink(tensor.getInput()) : delegation.links.lookup(source);
  }
  const quiren::qir::DataType type = getInput().getDefiningOp<EweActiOp>()
                                         ? activation.getResultDataType().getDataType()
                                         : operation.getResultDataType().getDataType();
  const bool is16Bit = GetElementByteSize(type) == 2;

  for (const auto& [continuation, earlier] : delegation.continuedPasses) {
    if (continuation != start.getOperation()) continue;
    ContinuePass(tiles, cast<EweToSbOp>(earlier), *this, second).sb.is16Bit = is16Bit;
    return success();
  }

  context.flowCost += kElementWiseCycles;
  EngLinkCtx* first = delegation.FindLink(start.getInput());
  EweData data;
  data.firstInput = first ? &first->sb : nullptr;
  data.isActivation = activation != nullptr;
  data.isElementWise = operation != nullptr;
  delegation.AddWriter(context, *this, kEwe, data, {first, second}).sb.is16Bit = is16Bit;
  return success();
}

//===-- Stores, and the end of a flow --===//

namespace {

// Describes a store. `output` is the shape in which the engine before it makes the tensor.
void PushStore(FlowTiles& tiles, Operation* store, const quiren::qir::Shape& output) {
  auto& [context, delegation] = tiles;
  context.flowCost += kStoreCycles;
  context.steps.back().output = GetTileSize(output);
  // The store engine can move 16 channels to 4 channels of 2 x 2 pixels.
  auto view = dyn_cast_or_null<D2sSingleReshapeStoreViewOp>(GetFirstUser(store));
  const SteData data = {view && view.getD2sBlockSize() == 2 && output[Dimensions::C] == 16};
  EngLinkCtx* link = delegation.AddReader(store->getOperand(0), store, kSte, data);
  if (link) link->sb.isFused = false;
  delegation.stores.push_back({store, link});
}

}  // namespace

LogicalResult SteOp::pushTileStep(FlowTiles& tiles) {
  EngLinkCtx* link = tiles.delegation.FindLink(getInput());
  if (!link) return failure();
  PushStore(tiles, *this, GetImageShape(getResult()));
  if (const uint32_t mode = GetIntAttr(*this, notes::BlockCModeRequirement)) {
    SetBlockCModeRequirement(*link, mode);
  }
  return success();
}

LogicalResult SteReshapeOp::pushTileStep(FlowTiles& tiles) {
  if (!tiles.delegation.FindLink(getInput())) return failure();
  PushStore(tiles, *this, getInputType().NormalizeTo4D().getShape());
  return success();
}

LogicalResult FlowIndicatorOp::pushTileStep(FlowTiles& tiles) {
  if (!IsFirstFlow(tiles.context)) return success();
  tiles.context.flowCost += kFlowCycles;
  // The first flow must load something from memory.
  return success(llvm::any_of(*getOperation()->getBlock(),
                              [](Operation& op) { return isa<CbldActOp, SbldAct1Op>(op); }));
}

}  // namespace mlir::zuna::V3_0
