#include "proprietary/backends/zuna/v3/flows/Decisions.h"

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {

using quiren::zuna::TileSize;
using quiren::zuna::V3_0::CBMode;
using quiren::zuna::V3_0::CBPlace;
using quiren::zuna::V3_0::SBCtx;
using quiren::zuna::V3_0::TileCfg;
using quiren::zuna::V3_0::TileCtx;
using quiren::zuna::V3_0::TileSeries;
using Kind = quiren::zuna::V3_0::TileComputationKind;

namespace {

// Returns the code for `block` in commands. `block` is the kind of blocks in which a tensor lies in
// the share buffer. Different kinds can have the same code.
uint32_t GetBlockCode(uint8_t block) {
  constexpr uint8_t kCodes[] = {0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 2, 3, 0, 1, 2, 3,
                                0, 1, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1,  2,  3, 4, 0, 1, 2};
  static_assert(std::size(kCodes) == quiren::zuna::V3_0::kNumBlocks);
  return kCodes[block];
}

// Returns the channel mode that a tensor needs in memory if it lies in blocks of the kind `block`
// on the chip: 1, 4 or 16 (see BufferPitch.h).
uint32_t GetChannelMode(uint8_t block) {
  const uint32_t channels = quiren::zuna::V3_0::GetBlockInfo(block).c;
  return channels == 1 || channels == 4 ? channels : kDefaultCMode;
}

// Returns the bits by which a command tells which engines read the data that it writes.
uint32_t GetConsumerCode(uint8_t consumers) {
  using namespace quiren::zuna::V3_0;  // NOLINT: seven engines
  const auto reads = [&](uint8_t engines) { return (consumers & engines) != 0; };
  return reads(kPool | kResz) | reads(kEwe) << 1 | reads(kSte) << 2 | reads(kConv) << 3 |
         reads(kTnps) << 4 | reads(kHsfl) << 5 | reads(kAenc) << 6;
}

// The tiles of a layer can be computed in two orders: over the whole image first, or over all
// channels first. Returns how many bytes the tiles load from memory in the better one of these
// orders. If `cfg` has the worse order, still returns the bytes for the better one, but logs a
// warning.
const TileCfg::Traffic& SelectReload(const TileCfg& cfg) {
  const TileCfg::Traffic& imageFirst = cfg.imageFirstTraffic;
  const TileCfg::Traffic& channelsFirst = cfg.channelsFirstTraffic;
  const TileCfg::Traffic& lessTraffic =
      channelsFirst.total() < imageFirst.total() ? channelsFirst : imageFirst;

  using Order = quiren::zuna::TileWalkMode;  // X and Y go over the image, C over the channels
  const bool walksImageFirst = cfg.mode == Order::XYBC || cfg.mode == Order::YXBC;
  const TileCfg::Traffic& ownTraffic = walksImageFirst ? imageFirst : channelsFirst;
  // The search chooses one order for all layers that are computed together. For a single layer, the
  // other order can be better.
  if (lessTraffic.total() < ownTraffic.total()) {
    quiren::LogWarning("The reload size is not matched with TileWalkerMode");
  }
  return lessTraffic;
}

// Annotates a loader with an estimate of the bytes that it reads for all tiles together.
void AnnotateReload(Operation* loader, uint64_t bytes) {
  if (bytes != 0) SetAnnotations(loader, {{annotations::Reload, bytes}});
}

//===-- Loaders and the convolution --===//

// Annotates where the second tile of the input begins, and the distance from each further tile to
// the next one.
void AnnotateSteps(Operation* op, const TileCfg& cfg) {
  SetAnnotations(op, {{annotations::StepX, cfg.input.step.w},
                      {annotations::StepY, cfg.input.step.h},
                      {annotations::FirstStepX, cfg.input.secondStart.w},
                      {annotations::FirstStepY, cfg.input.secondStart.h}});
}

// How tiles share the convolution buffer. These are the values of the annotations ActWorkMode, for
// the input, and WgtWorkMode, for the filter.
enum WorkMode : uint8_t {
  kInTurns = 0,  // tiles use two places in turn, or there is room for all data
  kRing = 2,     // data is loaded continuously, over what has already been read
  kOneTile = 3,  // there is room for one tile at a time
  kConv3D = 4
};
struct WorkModes {
  uint8_t activations, weights;
};
// Returns how the tiles of a step share the convolution buffer, as the search has decided it.
WorkModes GetWorkModes(const TileContext& context, size_t step) {
  const auto [activations, weights] = context.cb.placements;
  return {static_cast<uint8_t>(IsConv3D(context.steps[step].kind) ? kConv3D
                               : activations == CBMode::Ping      ? kOneTile
                                                                  : kInTurns),
          static_cast<uint8_t>(weights == CBMode::Ring   ? kRing
                               : weights == CBMode::Ping ? kOneTile
                                                         : kInTurns)};
}
void AnnotateWorkModes(Operation* op, const TileContext& context, size_t step) {
  const WorkModes modes = GetWorkModes(context, step);
  SetAnnotations(op, {{annotations::ActWorkMode, modes.activations},
                      {annotations::WgtWorkMode, modes.weights}});
}

// Annotates a convolution with the places of its input (`Act…`) and its filter (`Wt…`) in the
// convolution buffer. Successive tiles can take turns in two places.
void AnnotateConvolutionPlaces(ConvOp convolution, const CBPlace& place) {
  SetAnnotations(convolution, {{annotations::Act0Start, place.activations.first.begin},
                               {annotations::Act1Start, place.activations.second.begin},
                               {annotations::ActCbShift, place.rowsPerImage},
                               {annotations::Wt0Start, place.weights.first.begin},
                               {annotations::Wt1Start, place.weights.second.begin},
                               {annotations::WtCbShift, place.sliceRows}});
}

// Annotates a convolution with the numbers of channels that a tile has in its input and its result.
void AnnotateConvolutionChannels(ConvOp convolution, const TileCtx& step,
                                 const TileSeries& output) {
  // If the input consists of two tensors, they can have different numbers of channels.
  const uint32_t channels = step.parts[0].count;
  const uint32_t secondChannels = step.IsConcatenated() ? step.parts[1].count : channels;
  SetAnnotations(convolution, {{annotations::TileIC, channels},
                               {annotations::TileIC1, secondChannels},
                               {annotations::TileOC, std::max(output.first.c, output.next.c)}});
}

// Annotates a convolution with what the search for tiles has decided. `index` is the position of
// its flow among those that are computed together.
void AnnotateConvolution(ConvOp convolution, const TileContext& context, size_t index) {
  AnnotateWorkModes(convolution, context, index);
  AnnotateConvolutionPlaces(convolution, context.cbPlaces[index]);
  AnnotateConvolutionChannels(convolution, context.steps[index], context.cfgs[index].output);
  // Memory is read in lines of 16 bytes. So if the input begins with channel 2 of a larger tensor,
  // for example, channels 0 and 1 are loaded, too. If the convolution buffer has no room for such
  // extra channels, an input that has them must be copied first.
  if (context.cb.dropsLeadingChannels) SetFlag(convolution, annotations::CannotHaveInvalidC);
}

// Annotates the loader of a convolution's input with the bytes that it reads for all tiles
// together, and with the channel mode that the input needs in memory, if `mode` demands one.
void AnnotateConvolutionInput(Operation* loader, const TileCfg& cfg, ConvWeightMode mode) {
  AnnotateReload(loader, SelectReload(cfg).activations);
  if (mode == ConvWeightMode::WgtFCBatch1248) {
    SetAnnotations(loader, {{annotations::BufferCModeRequirement, kDefaultCMode}});
  }
}

// `loader` loads the filter of a convolution. Annotates `loader` with the filter's layout, and with
// the output channels of each tile. Also annotates the operation that loads the convolution's
// input.
void AnnotateFilterAndInput(CbldWtOp loader, const TileContext& context, size_t index) {
  const TileCfg& cfg = context.cfgs[index];
  const ConvWeightMode mode = context.weightModes[index];
  loader.setWeightModeAttr(ConvWeightModeAttr::get(loader.getContext(), mode));
  SetAnnotations(loader, {{annotations::TileC, cfg.output.next.c},
                          {annotations::FirstTileC, cfg.output.first.c}});
  AnnotateReload(loader, SelectReload(cfg).weights);
  for (Operation* user : loader.getCfg().getUsers()) {
    if (isa<CbldActOp>(user)) AnnotateConvolutionInput(user, cfg, mode);
  }
}

// Annotates `op`, a configuration of the loader for the share buffer, with the distances from one
// tile to the next. Also annotates the operations that load tensors with this configuration: each
// gets an estimate of the bytes that it reads.
void AnnotateLoader(SbldCfgOp op, const TileCfg& cfg) {
  AnnotateSteps(op, cfg);
  for (Operation* user : op->getUsers()) {
    if (isa<SbldAct1Op, SbldAct2Op>(user)) AnnotateReload(user, SelectReload(cfg).activations);
  }
}

// A resize computes column i of its result from the position i * `scale` in its input. Returns how
// many columns of the result have a position at the input's last column, or behind it. `input` and
// `output` are the numbers of columns. A `scale` of 0 is an exception: the function then returns
// `output`. Also works for rows.
uint64_t CountPixelsAtEnd(double scale, uint32_t input, uint32_t output) {
  constexpr uint32_t kFractionBits = 23;  // the engine computes with multiples of 2^-23
  const uint64_t distance = quiren::zuna::V3_0::EncodePoolRecip(scale).low;
  if (distance <= 1) return output;  // 1 also stands for a scale of 0
  const uint64_t lastColumn = uint64_t{input - 1} << kFractionBits;
  const uint64_t columnsBefore = quiren::DivideCeil(lastColumn, distance);
  return output - columnsBefore;
}

// Annotates a resize whose input an earlier layer has left on the chip. Normally, a loader brings
// the pixels that a resize needs. There is no such loader here, so the engine must find the pixels
// itself. The annotations tell it how.
void AnnotateResizeOnChip(ResizeOp resize) {
  // `positions` has the scale of the resize, and the sizes of the input and the result.
  SbldBlOp positions = FindPositions(resize);
  if (!positions) return;  // a resize without this optional operand has no scale to annotate
  const FloatAttr scaleX = positions.getScaleFactorXFPAttr();
  const FloatAttr scaleY = positions.getScaleFactorYFPAttr();
  resize->setAttr(annotations::scaleFactorX, scaleX);
  resize->setAttr(annotations::scaleFactorY, scaleY);

  // The engine must also know how many columns of the result are computed from the last column of
  // the input alone, and how many rows from its last row.
  const quiren::NNSize input = positions.getInputHW(), output = positions.getOutputHW();
  const uint64_t lastColumns =
      CountPixelsAtEnd(scaleX.getValueAsDouble(), input.width, output.width);
  const uint64_t lastRows =
      CountPixelsAtEnd(scaleY.getValueAsDouble(), input.height, output.height);
  SetAnnotations(
      resize, {{annotations::outputExtendW, lastColumns}, {annotations::outputExtendH, lastRows}});
}

// Annotates the loader of a table with the table's place on the chip.
void AnnotateTable(Operation* loader, const quiren::zuna::V3_0::TablePlace& place) {
  SetAnnotations(loader,
                 {{annotations::SramPtr0, place.first}, {annotations::SramPtr1, place.second}});
  // Each tile can load its own part of the table, into one of two places in turn.
  Operation* const configuration = loader->getOperand(0).getDefiningOp();
  if (place.isPingPong) SetFlag(configuration, annotations::PingPongMode);
}
void AnnotateTables(const TileContext& context, const FlowPlan& plan) {
  for (size_t kind = 0; kind < plan.tables.size(); ++kind) {
    for (const auto& [loader, place] : llvm::zip(plan.tables[kind], context.tablePlaces[kind])) {
      AnnotateTable(loader, place);
    }
  }
}

//===-- Share buffer --===//

// The banks of the share buffer that a connection takes, with 4 KB each.
struct Banks {
  uint32_t first, last;
};

// Annotates the kind of blocks in which the connection's data lies, and their order. The command of
// a convolution has 18 fields for blocks, which all get the same value.
void AnnotateBlocks(Operation* holder, const SBCtx& sb) {
  SmallVector<AnnotationValue, 19> values;
  for (const IntegerAnnotation& block : annotations::kBlocks)
    values.push_back({block, GetBlockCode(sb.block)});
  values.push_back({annotations::BlkWalkerMode, static_cast<uint64_t>(sb.walkerMode)});
  SetAnnotations(holder, values);
}

// Returns the channel mode that the tensor of `loader` needs in memory. On the chip, the tensor
// lies in blocks of the kind `block`.
uint32_t GetChannelModeOfLoader(Operation* loader, uint8_t block) {
  // A second operand can have a single channel, which serves all channels of the first one.
  auto second = dyn_cast<SbldAct2Op>(loader);
  const bool hasSingleChannel = second && second.getEnableCBroadcast();
  return hasSingleChannel ? 1 : GetChannelMode(block);
}

// The annotations that tell in which banks of the share buffer a loader writes its tensor, and
// which engines read it there. They are on the loader's configuration.
struct TargetAnnotations {
  const IntegerAnnotation &firstBank, &lastBank, &readers;
};

// Returns the annotations for the tensor of `loader`. They are on the loader's configuration. Two
// loaders can share a configuration, one for the first and one for the second operand of an
// operation. So there are separate annotations for each operand.
TargetAnnotations GetTargetAnnotations(Operation* loader) {
  using namespace annotations;  // NOLINT: six annotations
  const bool isSecondOperand = isa<SbldAct2Op>(loader);
  if (isSecondOperand) return {WSBufStartAddr2, WSBufEndAddr2, WSBufConsumers2};
  return {WSBufStartAddr1, WSBufEndAddr1, WSBufConsumers1};
}

// Annotates the loader of a tensor with how the tensor must lie in memory. Annotates the loader's
// configuration with how the tensor will lie in the share buffer, and which engines read it there.
void AnnotateTensorLoader(Operation* loader, const SBCtx& sb, const Banks& banks) {
  // The channel mode tells how pixels are padded in memory (see BufferPitch.h). In mode 4, for
  // example, a pixel with 3 channels takes as much room as one with 4 channels.
  const uint32_t channelMode = GetChannelModeOfLoader(loader, sb.block);
  SetAnnotations(loader, {{annotations::BufferCModeRequirement, channelMode}});

  Operation* const configuration = loader->getOperand(0).getDefiningOp();
  const TargetAnnotations target = GetTargetAnnotations(loader);
  SetAnnotations(configuration, {{target.firstBank, banks.first},
                                 {target.lastBank, banks.last},
                                 {target.readers, GetConsumerCode(sb.consumers)}});
  AnnotateBlocks(configuration, sb);  // into which the tensor is divided in the share buffer
}

// `writer` writes the result of a convolution to the share buffer. Annotates the convolution with
// the blocks into which its result is divided there, since its command has fields for them.
void AnnotateConvolutionResult(ConvToSbOp writer, const SBCtx& sb) {
  Operation* const convolution = writer->getOperand(0).getDefiningOp();
  AnnotateBlocks(convolution, sb);
  // The element-wise engine can also take the result directly, without the share buffer.
  if (sb.isDirectLink) SetFlag(writer, annotations::IsDirectLink);
}

// Annotates an operation that writes its result to the share buffer. The annotations tell in which
// banks of this buffer the result will lie, and which engines read it there. For convolutions and
// pools, they also tell into which blocks the result is divided.
void AnnotateEngineResult(Operation* writer, const SBCtx& sb, const Banks& banks) {
  SetAnnotations(writer, {{annotations::WSBufStartAddr, banks.first},
                          {annotations::WSBufEndAddr, banks.last},
                          {annotations::WSBufConsumers, GetConsumerCode(sb.consumers)}});
  if (isa<PoolOp>(writer)) {
    SetAnnotations(writer, {{annotations::PoolOutBlock, GetBlockCode(sb.block)}});
  } else if (auto convolutionResult = dyn_cast<ConvToSbOp>(writer)) {
    AnnotateConvolutionResult(convolutionResult, sb);
  }
}

// `reader` reads data from the share buffer. Annotates `reader` with the banks where this data
// lies, with the order of its blocks, and with the channel mode that suits these blocks. A store
// with `EnableReshapeForOutput` gets no channel mode. Such a store writes pixels closer together in
// memory than they lie in the blocks.
void AnnotateReader(Operation* reader, const SBCtx& sb, const Banks& banks) {
  SetAnnotations(reader, {{annotations::RSBufStartAddr, banks.first},
                          {annotations::RSBufEndAddr, banks.last},
                          {annotations::BlkWalkerMode, static_cast<uint64_t>(sb.walkerMode)}});
  if (!reader->hasAttr(annotations::EnableReshapeForOutput)) {
    SetAnnotations(reader, {{annotations::BufferCModeRequirement, GetChannelMode(sb.block)}});
  }
}

// Returns which banks each connection takes. A connection is data that an engine writes to the
// share buffer, where others read it.
llvm::DenseMap<const EngLinkCtx*, Banks> GetBanks(const TileContext& context) {
  llvm::DenseMap<const EngLinkCtx*, Banks> banks;
  auto place = context.connectionPlaces.begin();
  for (const EngLinkCtx& connection : context.connections) {
    banks[&connection] = {place->begin, place->end - 1};
    ++place;
  }
  return banks;
}

// Tells the operations that write or read the share buffer in which banks their data lies.
void AnnotateConnections(const TileContext& context, const FlowPlan& plan) {
  const llvm::DenseMap<const EngLinkCtx*, Banks> banks = GetBanks(context);
  for (const auto& [writer, connection] : plan.writers) {
    if (isa<SbldAct1Op, SbldAct2Op>(writer)) {
      AnnotateTensorLoader(writer, connection->sb, banks.lookup(connection));
    } else {
      AnnotateEngineResult(writer, connection->sb, banks.lookup(connection));
    }
  }
  for (const auto& [reader, connection] : plan.readers) {
    AnnotateReader(reader, connection->sb, banks.lookup(connection));
  }
}

//===-- The flow --===//

// Describes the windows of a layer along one axis of the image. Each member is a number of rows, or
// each is a number of columns.
struct WindowAxis {
  uint32_t input, output;
  uint32_t kernel, stride, dilation;
  uint32_t padding;  // on both sides together
};

// The positions of a window that moves down an image. If the window moves to the right instead,
// `rows` and `distance` are numbers of columns.
struct Windows {
  uint32_t rows;      // of each window
  uint32_t count;     // how many positions the window takes
  uint32_t distance;  // from one position to the next
};
// Returns how many rows all windows cover together.
uint32_t CountCoveredRows(const Windows& windows) {
  return windows.rows + (windows.count - 1) * windows.distance;
}

// Returns how many rows (or columns) of its input a layer of this kind reads, without padding. If
// the stride is greater than 1, the windows may not reach the last ones.
uint32_t CountReadRows(Kind kind, const WindowAxis& axis) {
  Windows windows;
  switch (kind) {
    case Kind::Conv:
    case Kind::Conv3D:
    case Kind::Depthwise:
    case Kind::Pool:
      windows = {.rows = axis.kernel, .count = axis.output, .distance = axis.stride};
      break;
    case Kind::DilatedConv: {
      const uint32_t dilatedRows = (axis.kernel - 1) * axis.dilation + 1;
      // The engine can't compute a dilated convolution with a stride, so the distance is 1.
      windows = {.rows = dilatedRows, .count = axis.output, .distance = 1};
      break;
    }
    case Kind::TransposedConv:
      // Each position of the window yields `stride` rows of the result.
      windows = {.rows = axis.kernel, .count = axis.output / axis.stride, .distance = 1};
      break;
    default:
      return axis.input;  // for all other kinds, the whole input counts
  }
  // The windows also cover the padding on both sides of the input, which isn't read.
  return CountCoveredRows(windows) - axis.padding;
}

struct ImageSize {
  uint32_t h, w;
};
// Returns how many rows and columns of its input a layer reads, without padding.
ImageSize GetReadSize(const TileCtx& step) {
  const WindowAxis rows = {.input = step.input.h,
                           .output = step.output.h,
                           .kernel = step.kernel.height,
                           .stride = step.stride.height,
                           .dilation = step.dilation.height,
                           .padding = step.padding.top + step.padding.bottom};
  const WindowAxis columns = {.input = step.input.w,
                              .output = step.output.w,
                              .kernel = step.kernel.width,
                              .stride = step.stride.width,
                              .dilation = step.dilation.width,
                              .padding = step.padding.left + step.padding.right};
  return {CountReadRows(step.kind, rows), CountReadRows(step.kind, columns)};
}

// What a flow reads and writes in memory.
struct FlowTensors {
  Value input;         // the flow's first operand
  Value stored;        // its result
  ConvOp convolution;  // the convolution that reads `input`, or nullptr
  bool isResize = false;
};

// `flow` has the operations of a layer. Returns the layer's first operand and its result, and
// whether it is a convolution or a resize. How the layer is cut into tiles depends on this.
FlowTensors FindFlowTensors(Block& flow) {
  constexpr unsigned kTensor = 1;  // operand 0 of a loader is its configuration
  FlowTensors tensors;
  for (Operation& op : flow) {
    // CbldActOp loads the input of a convolution, and SbldAct1Op the first operand of other layers.
    const bool loadsInput = isa<CbldActOp, SbldAct1Op>(op);
    const bool selectsPixelsOfResize = isa<SbldBlOp>(op);
    const bool storesResult = isa<SteOp, SteReshapeOp>(op);
    if (loadsInput) {
      tensors.input = op.getOperand(kTensor);
      tensors.convolution = GetConvolution(&op);  // null if another operation reads the input
    } else if (selectsPixelsOfResize) {
      tensors.isResize = true;
    } else if (storesResult) {
      tensors.stored = op.getResult(0);
    }
  }
  return tensors;
}

// The rows, columns and channels that a flow cuts into tiles, and these tiles. For a convolution,
// `size` belongs to the input, but `channels` belongs to the result.
struct TiledExtents {
  ImageSize size;
  uint32_t channels;
  const TileSeries &imageTiles, &channelTiles;
};
// Returns the rows, columns and channels that a layer cuts into tiles:
//
//   for a resize       those of its result
//   for a convolution  the rows and columns of its input, but the channels of its result
//   for other layers   those of their input
TiledExtents GetTiledExtents(const TileCtx& step, const TileCfg& cfg, const FlowTensors& tensors) {
  const bool cutsResult = tensors.isResize;
  const bool cutsChannelsOfResult = tensors.isResize || tensors.convolution;
  const ImageSize resultSize = {step.output.h, step.output.w};
  return {
      .size = cutsResult ? resultSize : GetReadSize(step),
      .channels = cutsChannelsOfResult ? qir::GetValueShape(tensors.stored).Back() : step.input.c,
      .imageTiles = cutsResult ? cfg.output : cfg.input,
      .channelTiles = cutsChannelsOfResult ? cfg.output : cfg.input};
}

// Annotates a flow with the extents that are cut into tiles (`Act…`), with the sizes of the tiles
// (`Tile…`), and with the distances from one tile to the next (`Step…`). The first tile has a size
// and a distance of its own (`First…`).
void AnnotateTiles(Operation* flow, const TiledExtents& extents) {
  const TileSeries &tiles = extents.imageTiles, &channels = extents.channelTiles;
  const TileSize& firstStep = tiles.secondStart;  // since the first tile begins at 0
  SetAnnotations(flow, {{annotations::ActH, extents.size.h},
                        {annotations::ActW, extents.size.w},
                        {annotations::ActC, extents.channels},
                        {annotations::TileH, tiles.next.h},
                        {annotations::TileW, tiles.next.w},
                        {annotations::TileC, channels.next.c},
                        {annotations::FirstTileH, tiles.first.h},
                        {annotations::FirstTileW, tiles.first.w},
                        {annotations::FirstTileC, channels.first.c},
                        {annotations::StepX, tiles.step.w},
                        {annotations::StepY, tiles.step.h},
                        {annotations::FirstStepX, firstStep.w},
                        {annotations::FirstStepY, firstStep.h}});
}

// Annotates a flow with its number of images, and with how many of them a tile has.
void AnnotateBatch(Operation* flow, const TileCtx& step, const FlowTensors& tensors) {
  // The input of a 3-D convolution also has a depth. `GetImageShape` counts each slice along the
  // depth as an image: 2 images with a depth of 5, for example, are 10 slices.
  const uint32_t slices = GetImageShape(tensors.input)[quiren::qir::Dimensions::N];
  const uint32_t depth = tensors.convolution ? GetInputDepth(tensors.convolution) : 1;
  const bool isFullyConnected = step.kind == Kind::FullyConnected;
  SetAnnotations(flow, {{annotations::ActN, slices / depth},
                        {annotations::TileN, isFullyConnected ? step.batch : 1}});
}

void AnnotatePadding(Operation* flow, const quiren::NNPadding& padding) {
  SetAnnotations(flow, {{annotations::PadLeft, padding.left},
                        {annotations::PadRight, padding.right},
                        {annotations::PadTop, padding.top},
                        {annotations::PadBottom, padding.bottom}});
}

void AnnotateType(Operation* flow, quiren::qir::DataType type) {
  const auto dataClass = quiren::zuna::GetDataClass(type);
  SetAnnotations(flow, {{annotations::DataType, dataClass ? static_cast<uint64_t>(*dataClass) : 0},
                        {annotations::DataTcEn, !quiren::qir::IsUnsignedInteger(type)}});
}

// Annotates a flow with the order in which engines go through its tiles, and with the order in
// which they go through the blocks of each tile.
void AnnotateOrderOfTiles(Operation* flow, const TileContext& context) {
  const auto tileOrder = static_cast<uint64_t>(context.cfgs[0].mode);
  // Each connection has its own order of blocks. The flow gets that of the first one.
  const auto blockOrder = static_cast<uint64_t>(context.connections.front().sb.walkerMode);
  // Normally, the annotation BlkWalkerMode has four bits. On a flow, it has two, like the field of
  // the command CFG_FLOW.
  constexpr IntegerAnnotation kBlockOrder(annotations::BlkWalkerMode, /*width=*/2);
  SetAnnotations(flow, {{kBlockOrder, blockOrder}, {annotations::TileWalkerMode, tileOrder}});
}

// Annotates the flow of the first layer with what all engines must know, such as its tiles. If
// several layers are computed together, JoinFlows will move the operations of the later layers into
// this flow. But most of the annotations only describe the first layer.
void AnnotateJoinedFlow(const TileContext& context, const FlowPlan& plan) {
  const TileCtx& firstLayer = context.steps[0];
  const TileCfg& tilesOfFirstLayer = context.cfgs[0];
  Block* const firstFlow = plan.flows[0];
  const FlowTensors tensors = FindFlowTensors(*firstFlow);

  // The annotations of a flow are on its terminator. JoinFlows keeps only that of the first flow.
  Operation* const terminator = firstFlow->getTerminator();
  AnnotateTiles(terminator, GetTiledExtents(firstLayer, tilesOfFirstLayer, tensors));
  AnnotateBatch(terminator, firstLayer, tensors);
  AnnotatePadding(terminator, firstLayer.padding);
  AnnotateType(terminator, GetImageShape(tensors.input).type);
  AnnotateOrderOfTiles(terminator, context);
  if (context.ReloadsTables()) SetFlag(terminator, annotations::UseConstReload);
}

// Annotates an operation of a layer with what the search for tiles has decided about this layer,
// the one at `index`.
void AnnotateOperation(Operation& op, const TileContext& context, size_t index) {
  if (auto tensorLoader = dyn_cast<SbldCfgOp>(op)) {
    AnnotateLoader(tensorLoader, context.cfgs[index]);
  } else if (isa<CbldCfgOp>(op)) {  // configures the loader of a convolution
    AnnotateWorkModes(&op, context, index);
  } else if (auto filterLoader = dyn_cast<CbldWtOp>(op)) {
    AnnotateFilterAndInput(filterLoader, context, index);
  } else if (auto convolution = dyn_cast<ConvOp>(op)) {
    AnnotateConvolution(convolution, context, index);
  } else if (auto resize = dyn_cast<ResizeOp>(op)) {
    // The first layer loads its input from memory. Later ones find theirs on the chip.
    const bool readsFromChip = index > 0;
    if (readsFromChip) AnnotateResizeOnChip(resize);
  }
}

}  // namespace

// Annotates operations with the decisions of the search for tiles, which later passes need. The
// operations of a layer form a flow, which the search calls a step.
void WriteDecisions(const TileContext& context, const FlowPlan& plan) {
  for (size_t step = 0; step < plan.flows.size(); ++step) {
    for (Operation& op : *plan.flows[step]) AnnotateOperation(op, context, step);
  }
  AnnotateTables(context, plan);
  AnnotateConnections(context, plan);
  AnnotateJoinedFlow(context, plan);
}

}  // namespace mlir::zuna::V3_0
