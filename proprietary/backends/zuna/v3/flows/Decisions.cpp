#include "proprietary/backends/zuna/v3/flows/Decisions.h"

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {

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

// Tiles can go through a tensor in two orders: over the whole image first, or over all channels
// first. Returns how many bytes all tiles load from memory in the order that loads fewer bytes.
// Logs a warning if `cfg` has the other order.
const TileCfg::Traffic& SelectReload(const TileCfg& cfg) {
  const TileCfg::Traffic& imageFirst = cfg.imageFirstTraffic;
  const TileCfg::Traffic& channelsFirst = cfg.channelsFirstTraffic;
  const TileCfg::Traffic& lessTraffic =
      channelsFirst.total() < imageFirst.total() ? channelsFirst : imageFirst;

  using Order = quiren::zuna::TileWalkMode;  // X and Y go over the image, C over the channels
  const bool walksImageFirst = cfg.mode == Order::XYBC || cfg.mode == Order::YXBC;
  const TileCfg::Traffic& ownTraffic = walksImageFirst ? imageFirst : channelsFirst;
  if (lessTraffic.total() < ownTraffic.total()) {
    quiren::LogWarning("The reload size is not matched with TileWalkerMode");
  }
  return lessTraffic;
}

// Annotates a loader with the bytes that it reads for all tiles together.
void WriteReload(Operation* loader, uint64_t bytes) {
  if (bytes != 0) SetAnnotations(loader, {{annotations::Reload, bytes}});
}

//===-- Loaders and the convolution --===//

// Annotates where the second tile of the input begins, and the distance from each further tile to
// the next one.
void WriteSteps(Operation* op, const TileCfg& cfg) {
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
void WriteWorkModes(Operation* op, const TileContext& context, size_t step) {
  const WorkModes modes = GetWorkModes(context, step);
  SetAnnotations(op, {{annotations::ActWorkMode, modes.activations},
                      {annotations::WgtWorkMode, modes.weights}});
}

// Annotates a convolution with the places of its input (`Act…`) and its filter (`Wt…`) in the
// convolution buffer. Successive tiles can take turns in two places.
void WriteConvolutionPlaces(ConvOp convolution, const CBPlace& place) {
  SetAnnotations(convolution, {{annotations::Act0Start, place.activations.first.begin},
                               {annotations::Act1Start, place.activations.second.begin},
                               {annotations::ActCbShift, place.rowsPerImage},
                               {annotations::Wt0Start, place.weights.first.begin},
                               {annotations::Wt1Start, place.weights.second.begin},
                               {annotations::WtCbShift, place.sliceRows}});
}

// Annotates a convolution with the numbers of channels that a tile has in its input and its result.
void WriteConvolutionChannels(ConvOp convolution, const TileCtx& step, const TileSeries& output) {
  // If the input consists of two tensors, they can have different numbers of channels.
  const uint32_t channels = step.parts[0].count;
  const uint32_t secondChannels = step.IsConcatenated() ? step.parts[1].count : channels;
  SetAnnotations(convolution, {{annotations::TileIC, channels},
                               {annotations::TileIC1, secondChannels},
                               {annotations::TileOC, std::max(output.first.c, output.next.c)}});
}

// Annotates a convolution with what the search for tiles has decided. `index` is the position of
// its flow among those that are computed together.
void WriteConvolution(ConvOp convolution, const TileContext& context, size_t index) {
  WriteWorkModes(convolution, context, index);
  WriteConvolutionPlaces(convolution, context.cbPlaces[index]);
  WriteConvolutionChannels(convolution, context.steps[index], context.cfgs[index].output);
  // Memory is read in lines of 16 bytes, so channels that lie before the input in its first line
  // are loaded, too. If the convolution buffer has no room for them, the input must begin a line.
  if (context.cb.dropsLeadingChannels) SetFlag(convolution, annotations::CannotHaveInvalidC);
}

// Annotates the loader of a convolution's input with the bytes that it reads for all tiles
// together, and with the channel mode that the input needs in memory, if `mode` demands one.
void WriteConvolutionInput(Operation* loader, const TileCfg& cfg, ConvWeightMode mode) {
  WriteReload(loader, SelectReload(cfg).activations);
  if (mode == ConvWeightMode::WgtFCBatch1248) {
    SetAnnotations(loader, {{annotations::BufferCModeRequirement, kDefaultCMode}});
  }
}

// Annotates the loader of a filter with the filter's layout, and with the output channels of each
// tile. Also annotates the loader of the input, which shares its configuration.
void WriteFilterAndInput(CbldWtOp loader, const TileContext& context, size_t index) {
  const TileCfg& cfg = context.cfgs[index];
  const ConvWeightMode mode = context.weightModes[index];
  loader.setWeightModeAttr(ConvWeightModeAttr::get(loader.getContext(), mode));
  SetAnnotations(loader, {{annotations::TileC, cfg.output.next.c},
                          {annotations::FirstTileC, cfg.output.first.c}});
  WriteReload(loader, SelectReload(cfg).weights);
  for (Operation* user : loader.getCfg().getUsers()) {
    if (isa<CbldActOp>(user)) WriteConvolutionInput(user, cfg, mode);
  }
}

// Annotates a configuration of the loader for the share buffer with the places of the tiles, and
// the operations that use it with the bytes that they read.
void WriteLoader(SbldCfgOp op, const TileCfg& cfg) {
  WriteSteps(op, cfg);
  for (Operation* user : op->getUsers()) {
    if (isa<SbldAct1Op, SbldAct2Op>(user)) WriteReload(user, SelectReload(cfg).activations);
  }
}

// Each column of a resized image is computed from a position in the input, and `scale` is the
// distance between two neighbouring positions. Returns how many of the `output` columns have a
// position at the last one of the `input` columns, or behind it. Also works for rows.
uint64_t CountPixelsAtEnd(double scale, uint32_t input, uint32_t output) {
  constexpr uint32_t kFractionBits = 23;  // the engine computes with multiples of 2^-23
  const uint64_t distance = quiren::zuna::V3_0::EncodePoolRecip(scale).low;
  if (distance <= 1) return output;  // 1 also stands for a scale of 0
  const uint64_t lastColumn = uint64_t{input - 1} << kFractionBits;
  const uint64_t columnsBefore = quiren::DivideCeil(lastColumn, distance);
  return output - columnsBefore;
}

// Annotates a resize that reads its input on the chip with what the pooling engine must know to
// find the pixels. A resize that reads its input from memory doesn't need this, since its loader
// knows which pixels to read.
void WriteResize(ResizeOp resize) {
  auto positions =
      resize.getBilinear() ? resize.getBilinear().getDefiningOp<SbldBlOp>() : SbldBlOp();
  if (!positions) return;
  const FloatAttr scaleX = positions.getScaleFactorXFPAttr();
  const FloatAttr scaleY = positions.getScaleFactorYFPAttr();
  resize->setAttr(annotations::scaleFactorX, scaleX);
  resize->setAttr(annotations::scaleFactorY, scaleY);

  // The command also tells how many columns of the result lie at the input's last column, or behind
  // it, and how many rows at the input's last row.
  const quiren::NNSize input = positions.getInputHW(), output = positions.getOutputHW();
  const uint64_t columns = CountPixelsAtEnd(scaleX.getValueAsDouble(), input.width, output.width);
  const uint64_t rows = CountPixelsAtEnd(scaleY.getValueAsDouble(), input.height, output.height);
  SetAnnotations(resize,
                 {{annotations::outputExtendW, columns}, {annotations::outputExtendH, rows}});
}

// Annotates the loader of a table with the table's place on the chip.
void WriteTable(Operation* loader, const quiren::zuna::V3_0::TablePlace& place) {
  SetAnnotations(loader,
                 {{annotations::SramPtr0, place.first}, {annotations::SramPtr1, place.second}});
  // Each tile can load its own part of the table, into one of two places in turn.
  Operation* const configuration = loader->getOperand(0).getDefiningOp();
  if (place.isPingPong) SetFlag(configuration, annotations::PingPongMode);
}
void WriteTables(const TileContext& context, const Delegation& delegation) {
  for (size_t kind = 0; kind < delegation.tables.size(); ++kind) {
    for (const auto& [loader, place] :
         llvm::zip(delegation.tables[kind], context.tablePlaces[kind])) {
      WriteTable(loader, place);
    }
  }
}

//===-- Share buffer --===//

// The banks of the share buffer that a connection takes, with 4 KB each.
struct Banks {
  uint32_t first, last;
};

// Annotates the kind of blocks in which the connection's data lies, and their order. The command
// has 18 fields for blocks, which all get the same value.
void WriteBlocks(Operation* holder, const SBCtx& sb) {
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

// Tells the loader of a tensor to which banks of the share buffer to write it, and which engines
// read it there.
void WriteTensorLoader(Operation* loader, const SBCtx& sb, const Banks& banks) {
  SetAnnotations(loader,
                 {{annotations::BufferCModeRequirement, GetChannelModeOfLoader(loader, sb.block)}});

  // The loaders of an operation's first and second operand share one configuration.
  Operation* const configuration = loader->getOperand(0).getDefiningOp();
  const uint32_t consumers = GetConsumerCode(sb.consumers);
  if (isa<SbldAct2Op>(loader)) {
    SetAnnotations(configuration, {{annotations::WSBufStartAddr2, banks.first},
                                   {annotations::WSBufEndAddr2, banks.last},
                                   {annotations::WSBufConsumers2, consumers}});
  } else {
    SetAnnotations(configuration, {{annotations::WSBufStartAddr1, banks.first},
                                   {annotations::WSBufEndAddr1, banks.last},
                                   {annotations::WSBufConsumers1, consumers}});
  }
  WriteBlocks(configuration, sb);
}

// Tells an operation to which banks of the share buffer to write its result, and which engines read
// it there. Convolutions and pools must also know the blocks in which the result lies.
void WriteEngineResult(Operation* writer, const SBCtx& sb, const Banks& banks) {
  SetAnnotations(writer, {{annotations::WSBufStartAddr, banks.first},
                          {annotations::WSBufEndAddr, banks.last},
                          {annotations::WSBufConsumers, GetConsumerCode(sb.consumers)}});
  if (isa<PoolOp>(writer)) {
    SetAnnotations(writer, {{annotations::PoolOutBlock, GetBlockCode(sb.block)}});
  } else if (isa<ConvToSbOp>(writer)) {
    Operation* const convolution = writer->getOperand(0).getDefiningOp();
    WriteBlocks(convolution, sb);
    if (sb.isDirectLink) SetFlag(writer, annotations::IsDirectLink);
  }
}

// Annotates an operation that reads the share buffer with the banks where its data lies.
void WriteReader(Operation* reader, const SBCtx& sb, const Banks& banks) {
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
void WriteConnections(const TileContext& context, const Delegation& delegation) {
  const llvm::DenseMap<const EngLinkCtx*, Banks> banks = GetBanks(context);
  for (const auto& [writer, connection] : delegation.writers) {
    if (isa<SbldAct1Op, SbldAct2Op>(writer)) {
      WriteTensorLoader(writer, connection->sb, banks.lookup(connection));
    } else {
      WriteEngineResult(writer, connection->sb, banks.lookup(connection));
    }
  }
  for (const auto& [reader, connection] : delegation.readers) {
    WriteReader(reader, connection->sb, banks.lookup(connection));
  }
}

//===-- The flow --===//

// What the windows of a layer look like along one axis, with numbers of rows or of columns.
struct WindowAxis {
  uint32_t input, output;
  uint32_t kernel, stride, dilation;
  uint32_t padding;  // on both sides together
};

// Returns how many rows `numWindows` windows cover if each begins `distance` rows after the one
// before.
uint32_t CountCoveredRows(uint32_t windowRows, uint32_t numWindows, uint32_t distance) {
  return windowRows + (numWindows - 1) * distance;
}

// Returns how many rows (or columns) of its input a layer of this kind reads, without padding. If
// the stride is greater than 1, the windows may not reach the last ones.
uint32_t CountReadRows(Kind kind, const WindowAxis& axis) {
  switch (kind) {
    case Kind::Conv:
    case Kind::Depthwise:
    case Kind::Pool:
      return CountCoveredRows(axis.kernel, axis.output, axis.stride) - axis.padding;
    case Kind::DilatedConv: {
      const uint32_t windowRows = (axis.kernel - 1) * axis.dilation + 1;
      // The engine can't compute a dilated convolution with a stride, so its windows lie 1 apart.
      return CountCoveredRows(windowRows, axis.output, /*distance=*/1) - axis.padding;
    }
    case Kind::TransposedConv: {
      const uint32_t numWindows = axis.output / axis.stride;  // each yields `stride` rows
      return CountCoveredRows(axis.kernel, numWindows, /*distance=*/1) - axis.padding;
    }
    default:
      return axis.input;
  }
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

// Returns which tensors a flow reads and writes in memory.
FlowTensors FindFlowTensors(Block& flow) {
  constexpr unsigned kTensor = 1;  // operand 0 of a loader is its configuration
  FlowTensors tensors;
  for (Operation& op : flow) {
    if (isa<CbldActOp, SbldAct1Op>(op)) {
      tensors.input = op.getOperand(kTensor);
      tensors.convolution = GetConvolution(&op);  // null if another operation reads the input
    } else if (isa<SbldBlOp>(op)) {
      tensors.isResize = true;
    } else if (isa<SteOp, SteReshapeOp>(op)) {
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
// Returns the extents that the layer of a flow cuts into tiles: normally, those of its input.
TiledExtents GetTiledExtents(const TileCtx& step, const TileCfg& cfg, const FlowTensors& tensors) {
  if (tensors.isResize) {
    const uint32_t channels = qir::GetValueShape(tensors.stored).Back();
    return {.size = {step.output.h, step.output.w},
            .channels = channels,
            .imageTiles = cfg.output,
            .channelTiles = cfg.output};
  }
  const ImageSize size = GetReadSize(step);
  if (tensors.convolution) {
    // Each tile has all channels of the input, but may have only some channels of the result.
    const uint32_t channels = qir::GetValueShape(tensors.stored).Back();
    return {
        .size = size, .channels = channels, .imageTiles = cfg.input, .channelTiles = cfg.output};
  }
  return {
      .size = size, .channels = step.input.c, .imageTiles = cfg.input, .channelTiles = cfg.input};
}

// Annotates a flow with the extents that are cut into tiles (`Act…`), the first tile (`First…`) and
// the next ones. `Step…` is the distance from tile to tile.
void WriteTiles(Operation* flow, const TiledExtents& extents) {
  const TileSeries &tiles = extents.imageTiles, &channels = extents.channelTiles;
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
                        {annotations::FirstStepX, tiles.secondStart.w},
                        {annotations::FirstStepY, tiles.secondStart.h}});
}

// Annotates a flow with its number of images, and with how many of them a tile has.
void WriteImages(Operation* flow, const TileCtx& step, const FlowTensors& tensors) {
  // `GetImageShape` counts each layer of a 3-D input as an image.
  const uint32_t layers = GetImageShape(tensors.input)[quiren::qir::Dimensions::N];
  const uint32_t depth = tensors.convolution ? GetInputDepth(tensors.convolution) : 1;
  const bool isFullyConnected = step.kind == Kind::FullyConnected;
  SetAnnotations(flow, {{annotations::ActN, layers / depth},
                        {annotations::TileN, isFullyConnected ? step.batch : 1}});
}

void WritePadding(Operation* flow, const quiren::NNPadding& padding) {
  SetAnnotations(flow, {{annotations::PadLeft, padding.left},
                        {annotations::PadRight, padding.right},
                        {annotations::PadTop, padding.top},
                        {annotations::PadBottom, padding.bottom}});
}

void WriteType(Operation* flow, quiren::qir::DataType type) {
  const auto dataClass = quiren::zuna::GetDataClass(type);
  SetAnnotations(flow, {{annotations::DataType, dataClass ? static_cast<uint64_t>(*dataClass) : 0},
                        {annotations::DataTcEn, !quiren::qir::IsUnsignedInteger(type)}});
}

// Annotates a flow with the order in which engines go through its tiles, and with the order in
// which they go through the blocks of each tile.
void WriteOrders(Operation* flow, const TileContext& context) {
  const auto tileOrder = static_cast<uint64_t>(context.cfgs[0].mode);
  // Each connection has its own order of blocks. The flow gets that of the first one.
  const auto blockOrder = static_cast<uint64_t>(context.connections.front().sb.walkerMode);
  // On a flow, this annotation has two bits, like the field of the command.
  constexpr IntegerAnnotation kBlockOrder(annotations::BlkWalkerMode, /*width=*/2);
  SetAnnotations(flow, {{kBlockOrder, blockOrder}, {annotations::TileWalkerMode, tileOrder}});
}

// Annotates the joined flow, that is, the `zuna.flow_indicator` at its end, with what all engines
// must know about it. Most of this depends only on the first one of the flows that are joined.
void WriteFlow(const TileContext& context, const Delegation& delegation) {
  const TileCtx& step = context.steps[0];
  Block* const block = delegation.flows[0];
  Operation* const flow = block->getTerminator();
  const FlowTensors tensors = FindFlowTensors(*block);
  WriteTiles(flow, GetTiledExtents(step, context.cfgs[0], tensors));
  WriteImages(flow, step, tensors);
  WritePadding(flow, step.padding);
  WriteType(flow, GetImageShape(tensors.input).type);
  WriteOrders(flow, context);
  if (context.ReloadsTables()) SetFlag(flow, annotations::UseConstReload);
}

// Annotates an operation with what the search has decided about its step, the one at `index`.
void WriteOperation(Operation& op, const TileContext& context, size_t index) {
  if (auto loader = dyn_cast<SbldCfgOp>(op)) {
    WriteLoader(loader, context.cfgs[index]);
  } else if (isa<CbldCfgOp>(op)) {
    WriteWorkModes(&op, context, index);
  } else if (auto filter = dyn_cast<CbldWtOp>(op)) {
    WriteFilterAndInput(filter, context, index);
  } else if (auto convolution = dyn_cast<ConvOp>(op)) {
    WriteConvolution(convolution, context, index);
  } else if (auto resize = dyn_cast<ResizeOp>(op); resize && index > 0) {
    WriteResize(resize);  // the first step has a loader instead, which knows what to read
  }
}

}  // namespace

// Writes what the search for tiles has decided to the operations, as annotations for later passes.
// The operations of a layer form a flow, which the search calls a step.
void WriteDecisions(const TileContext& context, const Delegation& delegation) {
  for (size_t step = 0; step < delegation.flows.size(); ++step) {
    for (Operation& op : *delegation.flows[step]) WriteOperation(op, context, step);
  }
  WriteTables(context, delegation);
  WriteConnections(context, delegation);
  WriteFlow(context, delegation);
}

}  // namespace mlir::zuna::V3_0
