#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/v3/engines/WeightSize.h"
#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"

// What operations tell a search for tiles about themselves. Each also says how many cycles it takes
// to tell its engine.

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

// The first flow of a group reads all that it needs from memory.
bool IsFirst(const TileContext& context) { return context.steps.size() == 1; }

TileSize GetPicture(const quiren::qir::Shape& shape) {
  return {shape[Dimensions::W], shape[Dimensions::H], shape[Dimensions::C]};
}

void SetInput(TileCtx& step, Value tensor) {
  const quiren::qir::Shape& shape = GetPictures(tensor);
  step.input = GetPicture(shape);
  step.elementSize = GetElementByteSize(shape.type);
  step.batch = shape[Dimensions::N] == quiren::qir::kDynamic ? 1 : shape[Dimensions::N];
}

LogicalResult AddTable(FlowTiles& tiles, TableKind kind, Operation* loader, uint32_t rows,
                       bool isScalar) {
  auto& [context, delegation] = tiles;
  const auto index = static_cast<uint32_t>(kind);
  context.tables[index].push_back({&context.cfgs.back(), rows, isScalar});
  delegation.tables[index].push_back(loader);
  return success();
}

// The loader of the whole picture that a pool has shrunk to the values of a `zuna.CFLD_BN`, if both
// loaders want the same picture.
SbldAct1Op FindPoolSiblingInput(const Delegation& delegation, CfldBnOp values, Value picture) {
  const EngLinkCtx* link = delegation.links.lookup(values);
  for (const auto& [writer, written] : delegation.writers) {
    auto pool = dyn_cast<PoolOp>(writer);
    if (written != link || !pool) continue;
    auto loader = pool.getInput().getDefiningOp<SbldAct1Op>();
    if (loader && loader.getInput() == picture) return loader;
  }
  return {};
}

// The values for each channel that this flow takes over from the one before, if it does.
CfldBnOp FindTakenOverValues(const Delegation& delegation, Block* flow) {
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
  if (IsFirst(context)) {
    context.flowCost += 404;
    EngLinkCtx& link = delegation.Write(context, *this, kSbl, {}, {});
    link.sb.is16Bit = context.steps.back().elementSize == 2;
    SetBlockCModeRequirement(link, GetIntAttr(*this, notes::BlockCModeRequirement));
    return success();
  }
  // It takes over what the flow before has stored, or a picture that this flow scales with what the
  // flow before has computed from it.
  if (getInput().getDefiningOp() == delegation.stores.back().op) {
    delegation.TakeOver(*this, delegation.stores.back());
    return success();
  }
  CfldBnOp values = FindTakenOverValues(delegation, getOperation()->getBlock());
  if (!values) return failure();
  // The link between pool and values is the one that is stored.
  delegation.links[values] = delegation.stores.back().link;
  SbldAct1Op sibling = FindPoolSiblingInput(delegation, values, getInput());
  if (!sibling) return failure();
  if (Delegation::Store* store = delegation.FindStore(getInput())) {  // the group makes it
    delegation.TakeOver(*this, *store);
    return success();
  }
  delegation.links[*this] = delegation.links.lookup(sibling);
  delegation.takenOver.emplace_back(*this, sibling.getResult());
  return success();
}

namespace {

// The part of a stored tensor that a second operand is, if the shuffler can keep it: as large as
// the first one, and wanted by only one other.
std::optional<KeptTensor> GetKeptTensor(const TileContext& context, SbldAct2Op loader,
                                        const Delegation::Store& store) {
  const TileCtx& step = context.steps.back();
  const TileSize tensor = GetPicture(GetPictures(loader.getInput()));
  const auto get = [&](const Note& note) {
    auto part = loader->getAttrOfType<qir::NNTesseractAttr>(note);
    return part ? part.getRecord() : quiren::NNTesseract();
  };
  const quiren::NNTesseract begin = get(notes::SliceBeginSizes), end = get(notes::SliceEndSizes);
  const auto uses = store.op->getResult(0).getUses();
  if (!context.options.reusesInputs || store.link->kept || begin.n || begin.c || end.n || end.c ||
      tensor.h < step.input.h || tensor.w < step.input.w || tensor.c != step.input.c ||
      std::distance(uses.begin(), uses.end()) > 2) {
    return std::nullopt;
  }
  return KeptTensor{&context.cfgs.back(), begin.h, begin.w};
}

}  // namespace

LogicalResult SbldAct2Op::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  context.flowCost += IsFirst(context) ? 143 : 439;
  if (Delegation::Store* store = delegation.FindStore(getInput())) {
    const auto tensor = GetKeptTensor(context, *this, *store);
    if (!tensor) return failure();
    delegation.Keep(*this, *store, *tensor);
  } else if (delegation.IsBeingStored(getInput())) {
    return failure();
  }
  EngLinkCtx& link = delegation.Write(context, *this, kSbl, {}, {});
  link.sb.is16Bit = GetElementByteSize(qir::GetValueShape(getInput()).type) == 2;
  if (!getEnableCBroadcast()) {
    SetBlockCModeRequirement(link, GetIntAttr(*this, notes::BlockCModeRequirement));
  }
  return success();
}

//===-- Loaders for the convolution buffer --===//

LogicalResult CbldCfgOp::pushTileStep(FlowTiles& tiles) {
  tiles.context.flowCost += IsFirst(tiles.context) ? 671 : 717;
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
  const quiren::qir::Shape& weights = GetPictures(filter.getInput());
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
  // A row of constant filters has one part for each lane.
  const WeightSize size = GetWeightSize(filter);
  step.filterBytes = size.bankPitch * (step.hasComputedFilter ? 16 : 256);
  step.filterRows = size.atOnce;
}

ConvData GetConvData(ConvOp convolution) {
  const ConvMode mode = convolution.getMode();
  const quiren::NNSize moves = mode == ConvMode::TnpsConv ? quiren::NNSize{1, 1}
                               : IsDilated(convolution)   ? convolution.getDilationRate()
                                                          : convolution.getStride();
  ConvData data;
  data.actMode = 1;
  data.strideX = moves.width;
  data.strideY = moves.height;
  data.paddingY = convolution.getPadding().top;
  data.paddingX = convolution.getPadding().left;
  data.isFullyConnected = mode == ConvMode::Fc;
  data.isDepthwise = mode == ConvMode::Dw;
  if (data.isFullyConnected) data.fcBatch = GetIntAttr(convolution, notes::FcBatch);
  return data;
}

// Channels before the tensor's first one in its line of memory.
uint32_t GetLeadingChannels(Value tensor) {
  BufferPitch pitch;
  GetPitch(tensor, pitch);
  return SplitLineOffset(pitch).first;
}

// What the convolution reads: both parts of a concatenation, or the only one.
SmallVector<Value, 2> GetParts(CbldActOp loader) {
  if (auto concat = loader.getInput().getDefiningOp<FusedConcatOp>()) {
    return {concat.getFirst(), concat.getSecond()};
  }
  return {loader.getInput()};
}

// The part that the flow before has made, or null. The engine reads nothing else from the share
// buffer.
Value FindMadePart(const Delegation& delegation, const TileCtx& step, ArrayRef<Value> parts) {
  if (step.kind == Kind::FullyConnected || IsConv3D(step.kind)) return {};
  const auto* made = llvm::find_if(
      parts, [&](Value part) { return part.getDefiningOp() == delegation.stores.back().op; });
  return made == parts.end() ? Value() : *made;
}

// Of two parts, edges of the one on the chip are kept in memory, where the other one lies. The
// command has one pitch for both.
bool HavePitchInCommon(Value onChip, Value inMemory, uint32_t elementSize) {
  BufferPitch pitch;
  GetPitch(inMemory, pitch);
  return pitch.pitchW ==
         int64_t(quiren::AlignTo(GetPictures(onChip)[Dimensions::C], 16 / elementSize));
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
  if (!isConcatenated) context.flowCost += 603;
  const Value made = IsFirst(context) ? Value() : FindMadePart(delegation, step, parts);
  if (!IsFirst(context) && !made) return failure();
  for (size_t i = 0; i < parts.size(); ++i) {
    step.parts[i].count = GetPictures(parts[i])[Dimensions::C];
    if (parts[i] == made) continue;
    if (delegation.IsBeingStored(parts[i])) return failure();
    step.parts[i].leading = GetLeadingChannels(parts[i]);
  }
  if (!made) return success();

  // The flow before makes no more than that.
  step.input.c = GetPictures(made)[Dimensions::C];
  if (isConcatenated && context.options.keepsHistory &&
      !HavePitchInCommon(made, parts[parts[0] == made], step.elementSize)) {
    return failure();
  }
  delegation.TakeOver(*this, delegation.stores.back());
  ConvData data = GetConvData(convolution);
  if (data.isDepthwise) data.actMode = 3;
  EngLinkCtx* link = delegation.FindLink(getResult());
  link->sb.consumers |= kConv;
  link->sb.consumerData.push_back(data);
  link->readerCfg = &context.cfgs.back();
  delegation.readers.emplace_back(*this, link);
  return success();
}

//===-- Loaders for tables --===//

LogicalResult CfldCfgOp::pushTileStep(FlowTiles& tiles) {
  tiles.context.flowCost += 315;
  return success();
}

LogicalResult CfldPreluOp::pushTileStep(FlowTiles& tiles) {
  return AddTable(tiles, TableKind::Slopes, *this, 1, /*isScalar=*/false);
}

LogicalResult CfldBnOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  if (!IsFirst(context) && getInput().getDefiningOp() == delegation.stores.back().op) {
    delegation.TakeOver(*this, delegation.stores.back());
    return success();
  }
  if (delegation.IsBeingStored(getInput())) return failure();
  return AddTable(tiles, TableKind::Operands, *this, 1,
                  qir::GetValueShape(getInput()).GetNumElements() == 1);
}

LogicalResult CfldConvTablesOp::pushTileStep(FlowTiles& tiles) {
  ConvOp convolution = GetConvolution(*this);
  const bool hasPhases = convolution.getMode() == ConvMode::TnpsConv &&
                         IsAsym8Bit(convolution.getActShape().getShape().type);
  const quiren::NNSize stride = convolution.getStride();
  return AddTable(tiles, TableKind::Convolution, *this,
                  hasPhases ? stride.width * stride.height : 1, /*isScalar=*/false);
}

//===-- Engines --===//

LogicalResult ConvToSbOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  auto convolution = getInput().getDefiningOp<ConvOp>();
  ConvData data = GetConvData(convolution);
  data.hasDynamicWeights = context.steps.back().hasComputedFilter;
  EngLinkCtx& link =
      delegation.Write(context, *this, kConv, data, {delegation.FindLink(convolution.getAct())});
  link.weightMode = &context.weightModes.back();
  link.sb.is16Bit = GetElementByteSize(convolution.getResultType().getShape().type) == 2;
  return success();
}

LogicalResult PoolOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  context.flowCost += 305;
  TileCtx& step = context.steps.back();
  step.kind = getGlobalPooling() ? Kind::GlobalPool : Kind::Pool;
  step.kernel = getFilterShape();
  step.stride = getStride();
  step.padding = getPadding();
  PoolData data;
  data.filterHeight = getFilterShape().height;
  data.isGlobal = getGlobalPooling();
  EngLinkCtx* read = delegation.Read(getInput(), *this, kPool, data);
  data.isProducer = true;
  delegation.Write(context, *this, kPool, data, {read});
  return success();
}

LogicalResult TnpsOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  context.flowCost += 258;
  context.steps.back().kind = Kind::Transpose;
  delegation.Write(context, *this, kTnps, {}, {delegation.Read(getInput(), *this, kTnps, {})});
  return success();
}

namespace {

// Whether the last row or column that the scale asks for lies in the result.
bool ReachesEnd(double scale, uint32_t input, uint32_t output) {
  return scale <= 1 && (scale == 0 || std::floor((input - 1) / scale) < output);
}

}  // namespace

LogicalResult ResizeOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  context.flowCost += 305;
  TileCtx& step = context.steps.back();
  step.kind = Kind::Resize;
  auto places = getBilinear() ? getBilinear().getDefiningOp<SbldBlOp>() : SbldBlOp();
  if (places) {
    step.scaleX = places.getScaleFactorXFP().convertToDouble();
    step.scaleY = places.getScaleFactorYFP().convertToDouble();
  }
  if (!IsFirst(context)) {
    // The pooling engine must find all places by itself, from one tile to the next.
    const auto& options = context.options;
    if (!options.fusesResizes || !options.keepsHistory || getMode() != PoolMode::Bilinear ||
        (places &&
         (places.getScaleFactorIDF() || places.getScaleLayerStartXLow() ||
          places.getScaleLayerStartXHigh() || places.getScaleLayerStartYLow() ||
          places.getScaleLayerStartYHigh() ||
          !ReachesEnd(step.scaleX, places.getInputHW().width, places.getOutputHW().width) ||
          !ReachesEnd(step.scaleY, places.getInputHW().height, places.getOutputHW().height)))) {
      return failure();
    }
    step.readsExactly = true;
  }
  const ReszData data = {static_cast<float>(step.scaleY)};
  delegation.Write(context, *this, kResz, data, {delegation.Read(getInput(), *this, kResz, data)});
  return success();
}

//===-- Element-wise engine --===//

namespace {

template <typename Op>
bool ChangesType(Op op) {
  return op.getAct1DataType().getDataType() != op.getResultDataType().getDataType();
}

// Whether an operation and an activation can be one pass of the engine, the first one being what
// ends the earlier pass.
bool CanFollow(Operation* first, Operation* second) {
  auto activation = dyn_cast<EweActiOp>(first);
  auto operation = dyn_cast<EweElwOp>(activation ? second : first);
  if (!activation) activation = dyn_cast<EweActiOp>(second);
  if (!activation || !operation) return false;
  if (ChangesType(activation) && ChangesType(operation))
    return false;  // the command tells one change
  if (first != activation) return true;
  // An activation has one zero point to hand on. It can't if the operands are exchanged.
  const auto getFactor = [&](const RealNote& note) {
    auto factor = operation->getAttrOfType<FloatAttr>(note);
    const double value = factor ? factor.getValueAsDouble() : 1;
    return GetElwMultiplierAndShifts(operation.getResultDataType().getDataType(), value,
                                     /*isProduct=*/false)
        .shift;
  };
  const Attribute offset1 = operation->getAttr(notes::input1Offset);
  return !(activation->hasAttr(notes::outputOffset) &&
           IsAsym8Bit(activation.getResultDataType().getDataType()) && operation.getAct2() &&
           !(offset1 && offset1 == operation->getAttr(notes::input2Offset)) &&
           IsAsym8Bit(operation.getResultDataType().getDataType()) &&
           !IsMultiplyingElwMode(operation.getMode()) &&
           getFactor(notes::realMultiplier2) < getFactor(notes::realMultiplier1));
}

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
    delegation.Read(getInput(), *this, kEwe, GetEweData(link, user));
    return success();
  }
  // Two passes become one.
  Operation* const last = earlier.getInput().getDefiningOp();
  const auto& data = std::get<EweData>(delegation.links.lookup(earlier)->sb.producerData);
  if (!GetFirstUser(earlier)->getResult(0).hasOneUse() ||
      (data.isActivation && data.isElementWise) || !CanFollow(last, user)) {
    return failure();
  }
  delegation.continued.emplace_back(*this, earlier);
  return success();
}

LogicalResult SbToEweAct2Op::pushTileStep(FlowTiles& tiles) {
  Delegation& delegation = tiles.delegation;
  Operation* const user = GetFirstUser(*this);
  auto first = user->getOperand(0).getDefiningOp<SbToEweAct1Op>();
  EweData data = GetEweData(first ? delegation.FindLink(first.getInput()) : nullptr, user);
  data.isSecondInput = true;
  data.broadcastsChannels = user->hasAttr(notes::enableCBroadcast);
  delegation.Read(getInput(), *this, kEwe, data);
  return success();
}

LogicalResult EweElwOp::pushTileStep(FlowTiles& tiles) {
  auto& [context, delegation] = tiles;
  TileCtx& step = context.steps.back();
  step.kind = getAct2() ? Kind::ElementWiseOfTwo : Kind::ElementWise;
  auto values = getAct2() ? getAct2().getDefiningOp<CfldBnOp>() : CfldBnOp();
  EngLinkCtx* link = values ? delegation.links.lookup(values) : nullptr;
  if (!link) return success();
  // The mean of the picture that it scales. The whole of it is there before the first tile.
  auto first = getAct1().getDefiningOp<SbToEweAct1Op>();
  auto loader = first ? first.getInput().getDefiningOp<SbldAct1Op>() : SbldAct1Op();
  TileCtx& before = context.steps.end()[-2];
  if (!loader || !FindPoolSiblingInput(delegation, values, loader.getInput()) ||
      before.kind != Kind::GlobalPool) {
    return failure();
  }
  before.kind = Kind::WholePool;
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

// The link of the earlier pass becomes that of both.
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
  // Links of the second operand: a tensor, or values that were taken over.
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
  for (const auto& [continuation, earlier] : delegation.continued) {
    if (continuation != start.getOperation()) continue;
    ContinuePass(tiles, cast<EweToSbOp>(earlier), *this, second).sb.is16Bit = is16Bit;
    return success();
  }
  context.flowCost += 369;
  EngLinkCtx* first = delegation.FindLink(start.getInput());
  EweData data;
  data.firstInput = first ? &first->sb : nullptr;
  data.isActivation = activation != nullptr;
  data.isElementWise = operation != nullptr;
  delegation.Write(context, *this, kEwe, data, {first, second}).sb.is16Bit = is16Bit;
  return success();
}

//===-- Stores, and the end of a flow --===//

namespace {

void PushStore(FlowTiles& tiles, Operation* store, const quiren::qir::Shape& made) {
  auto& [context, delegation] = tiles;
  context.flowCost += 324;
  context.steps.back().output = GetPicture(made);
  auto view = dyn_cast_or_null<D2sSingleReshapeStoreViewOp>(GetFirstUser(store));
  const SteData data = {view && view.getD2sBlockSize() == 2 && made[Dimensions::C] == 16};
  EngLinkCtx* link = delegation.Read(store->getOperand(0), store, kSte, data);
  if (link) link->sb.isFused = false;
  delegation.stores.push_back({store, link});
}

}  // namespace

LogicalResult SteOp::pushTileStep(FlowTiles& tiles) {
  EngLinkCtx* link = tiles.delegation.FindLink(getInput());
  if (!link) return failure();
  PushStore(tiles, *this, GetPictures(getResult()));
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
  if (!IsFirst(tiles.context)) return success();
  tiles.context.flowCost += 456;
  return success(llvm::any_of(*getOperation()->getBlock(),
                              [](Operation& op) { return isa<CbldActOp, SbldAct1Op>(op); }));
}

}  // namespace mlir::zuna::V3_0
