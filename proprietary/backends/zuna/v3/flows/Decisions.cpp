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

// Returns the number by which commands tell the kind of blocks in which a tensor lies in the share
// buffer. Different kinds can have the same number.
uint32_t GetBlockCode(uint8_t block) {
  constexpr uint8_t kCodes[] = {0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 2, 3, 0, 1, 2, 3,
                                0, 1, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1,  2,  3, 4, 0, 1, 2};
  static_assert(std::size(kCodes) == quiren::zuna::V3_0::kNumBlocks);
  return kCodes[block];
}

// Returns the channel mode that a tensor needs in memory if it lies in these blocks on the chip: 1,
// 4 or 16. The number of channels of each pixel is rounded up to a multiple of it.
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

// Returns how many bytes all tiles together load from memory. This depends on whether the tiles go
// through a whole image before they go on to the next channels, or the other way round. Returns the
// numbers for the order that loads less, and logs a warning if the tiles have the other order.
const TileCfg::Traffic& SelectReload(const TileCfg& cfg) {
  // The orders XYBC and YXBC, which come first in the enumeration, go through the whole image
  // first.
  const bool walksImageFirst = cfg.mode <= quiren::zuna::TileWalkMode::YXBC;
  const uint64_t imageFirstBytes = cfg.imageFirstTraffic.total();
  const uint64_t channelsFirstBytes = cfg.channelsFirstTraffic.total();
  const bool isOtherOrderBetter =
      walksImageFirst ? channelsFirstBytes < imageFirstBytes : imageFirstBytes < channelsFirstBytes;
  if (isOtherOrderBetter) {
    quiren::LogWarning("The reload size is not matched with TileWalkerMode");
  }
  return imageFirstBytes > channelsFirstBytes ? cfg.channelsFirstTraffic : cfg.imageFirstTraffic;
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

// Annotates a convolution with the places of its input and its filter in the convolution buffer,
// and with the channels of its tiles.
void WriteConvolution(ConvOp convolution, const TileContext& context, size_t index) {
  const TileCtx& step = context.steps[index];
  const CBPlace& place = context.cbPlaces[index];
  const TileSeries& output = context.cfgs[index].output;
  // The engine also reads channels that lie before the input in the same 16 bytes. The annotation
  // leaves them out: the encoder adds their number, which follows from the address of the input.
  const uint32_t channels = step.parts[0].count;

  // Successive tiles of the input can take turns in two places, Act0 and Act1, and so can those of
  // the filter.
  WriteWorkModes(convolution, context, index);
  SetAnnotations(convolution,
                 {{annotations::Act0Start, place.activations.first.begin},
                  {annotations::Act1Start, place.activations.second.begin},
                  {annotations::ActCbShift, place.planeRows},
                  {annotations::Wt0Start, place.weights.first.begin},
                  {annotations::Wt1Start, place.weights.second.begin},
                  {annotations::WtCbShift, place.sliceRows},
                  {annotations::TileIC, channels},
                  {annotations::TileIC1, step.IsConcatenated() ? step.parts[1].count : channels},
                  {annotations::TileOC, std::max(output.first.c, output.next.c)}});

  // In this case, the places have no room for the channels before the input. So the input must
  // begin at a multiple of 16 bytes.
  if (context.cb.dropsLeadingChannels) SetFlag(convolution, annotations::CannotHaveInvalidC);
}

// Annotates the loader of a filter with the weight mode, which decides about the filter's layout,
// and with the output channels of each tile.
void WriteFilter(CbldWtOp loader, const TileContext& context, size_t index) {
  const TileSeries& output = context.cfgs[index].output;
  const ConvWeightMode mode = context.weightModes[index];
  loader.setWeightModeAttr(ConvWeightModeAttr::get(loader.getContext(), mode));
  SetAnnotations(loader,
                 {{annotations::TileC, output.next.c}, {annotations::FirstTileC, output.first.c}});
  WriteReload(loader, SelectReload(context.cfgs[index]).weights);

  // Annotate the loader of the convolution's input, too. It is found by the configuration, which
  // both loaders share.
  for (Operation* user : loader.getCfg().getUsers()) {
    if (!isa<CbldActOp>(user)) continue;
    WriteReload(user, SelectReload(context.cfgs[index]).activations);

    // In this weight mode, the engine computes a fully connected layer for 1, 2, 4 or 8 rows at
    // once. It needs the input in the default channel mode, in which each pixel fills whole lines
    // of 16 bytes.
    if (mode == ConvWeightMode::WgtFCBatch1248) {
      SetAnnotations(user, {{annotations::BufferCModeRequirement, kDefaultCMode}});
    }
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

// Annotates a resize that reads the result of another layer from the chip. Normally, the loader of
// its input tells which pixels to read. Without this loader, the pooling engine computes them from
// the scale. The annotations `outputExtendW` and `outputExtendH` tell it how many columns and rows
// of the result lie at the last pixel of the input or behind it.
void WriteResize(ResizeOp resize) {
  // The operand `bilinear` tells the resize which pixels of its input to read. Some resizes have
  // none.
  auto positions =
      resize.getBilinear() ? resize.getBilinear().getDefiningOp<SbldBlOp>() : SbldBlOp();
  if (!positions) return;

  // Returns how many columns, or rows, of the result lie at the last one of the input or behind it.
  // `scale` is the distance, in the input, between neighbouring columns of the result.
  const auto countAtEnd = [](FloatAttr scale, uint32_t input, uint32_t output) {
    constexpr uint32_t kFractionBits = 23;

    // EncodePoolRecip returns the scale as an integer with 23 fractional bits, which fits into the
    // 32 bits of `low`.
    const uint64_t fixedPointScale =
        quiren::zuna::V3_0::EncodePoolRecip(scale.getValueAsDouble()).low;
    if (fixedPointScale <= 1) return uint64_t{output};

    // Column i of the result lies at i * scale. Count the columns before the last one of the input.
    const uint64_t inputEnd = uint64_t{input - 1} << kFractionBits;
    const uint64_t resultsBeforeEnd = quiren::DivideCeil(inputEnd, fixedPointScale);
    return output - resultsBeforeEnd;
  };

  const quiren::NNSize input = positions.getInputHW(), output = positions.getOutputHW();
  resize->setAttr(annotations::scaleFactorX, positions.getScaleFactorXFPAttr());
  resize->setAttr(annotations::scaleFactorY, positions.getScaleFactorYFPAttr());
  SetAnnotations(resize, {{annotations::outputExtendW, countAtEnd(positions.getScaleFactorXFPAttr(),
                                                                  input.width, output.width)},
                          {annotations::outputExtendH, countAtEnd(positions.getScaleFactorYFPAttr(),
                                                                  input.height, output.height)}});
}

// Annotates the loaders of tables with the places of these tables on the chip.
void WriteTables(const TileContext& context, const Delegation& delegation) {
  for (size_t kind = 0; kind < delegation.tables.size(); ++kind) {
    // A table normally has one place, and both addresses are the same. If each tile loads its own
    // part of the table, the parts take turns in two places.
    for (const auto& [loader, place] :
         llvm::zip(delegation.tables[kind], context.tablePlaces[kind])) {
      SetAnnotations(loader,
                     {{annotations::SramPtr0, place.first}, {annotations::SramPtr1, place.second}});
      if (place.isPingPong)
        SetFlag(loader->getOperand(0).getDefiningOp(), annotations::PingPongMode);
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

// Annotates an operation that writes to the share buffer with the banks that it may use, and with
// the engines that read them.
void WriteWriter(Operation* writer, const SBCtx& sb, const Banks& banks) {
  const uint32_t consumers = GetConsumerCode(sb.consumers);
  const uint32_t channelMode = GetChannelMode(sb.block);

  if (isa<SbldAct1Op, SbldAct2Op>(writer)) {
    // The configuration of a loader tells where to write. The loaders of an operation's first and
    // second operand share one configuration.
    Operation* const cfg = writer->getOperand(0).getDefiningOp();
    auto second = dyn_cast<SbldAct2Op>(writer);

    // In memory, the tensor needs a channel mode that suits its blocks on the chip. A second
    // operand with a single channel, which serves all channels of the first one, needs mode 1.
    SetAnnotations(writer, {{annotations::BufferCModeRequirement,
                             second && second.getEnableCBroadcast() ? 1 : channelMode}});
    if (second) {
      SetAnnotations(cfg, {{annotations::WSBufStartAddr2, banks.first},
                           {annotations::WSBufEndAddr2, banks.last},
                           {annotations::WSBufConsumers2, consumers}});
    } else {
      SetAnnotations(cfg, {{annotations::WSBufStartAddr1, banks.first},
                           {annotations::WSBufEndAddr1, banks.last},
                           {annotations::WSBufConsumers1, consumers}});
    }
    return WriteBlocks(cfg, sb);
  }

  // All other writers are engines, which have only one result. For a convolution, the command of
  // the convolution itself tells the blocks.
  SetAnnotations(writer, {{annotations::WSBufStartAddr, banks.first},
                          {annotations::WSBufEndAddr, banks.last},
                          {annotations::WSBufConsumers, consumers}});
  if (isa<ConvToSbOp>(writer)) {
    if (sb.isDirectLink) SetFlag(writer, annotations::IsDirectLink);
    WriteBlocks(writer->getOperand(0).getDefiningOp(), sb);
  } else if (isa<PoolOp>(writer)) {
    SetAnnotations(writer, {{annotations::PoolOutBlock, GetBlockCode(sb.block)}});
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

// Annotates all operations that write or read the share buffer, the memory between engines, with
// the banks in which their data lies.
void WriteConnections(const TileContext& context, const Delegation& delegation) {
  // Find out which banks each connection takes. A connection is data that one engine passes to
  // others.
  llvm::DenseMap<const EngLinkCtx*, Banks> banks;
  auto place = context.connectionPlaces.begin();
  for (const EngLinkCtx& connection : context.connections) {
    banks[&connection] = {place->begin, place->end - 1};
    ++place;
  }

  // Tell the operations at both ends of the connections.
  for (const auto& [writer, connection] : delegation.writers) {
    WriteWriter(writer, connection->sb, banks.lookup(connection));
  }
  for (const auto& [reader, connection] : delegation.readers) {
    WriteReader(reader, connection->sb, banks.lookup(connection));
  }
}

//===-- The flow --===//

struct ImageSize {
  uint32_t h, w;
};
// Returns how many rows and columns of its input a layer reads, without padding. If the stride is
// greater than 1, the windows may not reach the last ones.
ImageSize GetReadSize(const TileCtx& step) {
  // `padding` is the sum of the padding on both sides.
  const auto getExtent = [&](uint32_t output, uint32_t kernel, uint32_t stride, uint32_t dilation,
                             uint32_t padding, uint32_t input) -> uint32_t {
    // Count what all windows together cover, and leave out the padding. Dilated convolutions count
    // as if their stride were 1.
    switch (step.kind) {
      case Kind::Conv:
      case Kind::Depthwise:
      case Kind::Pool:
        return (output - 1) * stride + kernel - padding;
      case Kind::DilatedConv:
        return (kernel - 1) * dilation + output - padding;
      case Kind::TransposedConv:
        return output / stride + kernel - padding - 1;
      default:
        return input;
    }
  };
  const quiren::NNPadding& padding = step.padding;
  return {getExtent(step.output.h, step.kernel.height, step.stride.height, step.dilation.height,
                    padding.top + padding.bottom, step.input.h),
          getExtent(step.output.w, step.kernel.width, step.stride.width, step.dilation.width,
                    padding.left + padding.right, step.input.w)};
}

// What a flow reads and writes in memory.
struct FlowTensors {
  Value input;         // the flow's first operand
  Value stored;        // its result
  ConvOp convolution;  // the convolution that reads `input`, or nullptr
  bool isResize = false;
};

// Returns which tensors a flow, a chain of operations for the engines, loads and stores.
FlowTensors FindFlowTensors(Block& block) {
  FlowTensors tensors;
  for (Operation& op : block) {
    // `zuna.CBLD_ACT` loads the input of a convolution, `zuna.SBLD_ACT1` the first operand of other
    // operations. `zuna.SBLD_BL` tells a resize which pixels to read.
    if (isa<CbldActOp, SbldAct1Op>(op)) {
      tensors.input = op.getOperand(1);
      tensors.convolution = GetConvolution(&op);
    } else if (isa<SbldBlOp>(op)) {
      tensors.isResize = true;
    } else if (isa<SteOp, SteReshapeOp>(op)) {
      tensors.stored = op.getResult(0);
    }
  }
  return tensors;
}

// Annotates the joined flow, that is, the `zuna.flow_indicator` at its end, with its extents and
// its tiles. Normally, these are the extents and tiles of the tensor that the first flow loads. If
// the first flow is a resize, they are those of its result. If it is a convolution, the rows and
// columns are those of its input, and the channels are those of its result.
void WriteFlow(const TileContext& context, const Delegation& delegation) {
  using quiren::qir::Dimensions;
  const TileCtx& step = context.steps[0];
  const TileCfg& cfg = context.cfgs[0];
  Block* const block = delegation.flows[0];
  Operation* const flow = block->getTerminator();
  const auto [input, stored, convolution, isResize] = FindFlowTensors(*block);
  const quiren::qir::Shape& shape = GetImageShape(input);

  // The tiles of a convolution have different channels of its result, but all channels of its
  // input.
  const TileSeries& tiles = isResize ? cfg.output : cfg.input;
  const TileSeries& channels = isResize || convolution ? cfg.output : cfg.input;
  ImageSize size = GetReadSize(step);
  if (isResize) size = {step.output.h, step.output.w};
  uint32_t numChannels = step.input.c;
  if (isResize || convolution) numChannels = qir::GetValueShape(stored).Back();

  // The images of a 3-D input have a depth, and `shape` counts each layer of it as an image.
  const bool isFullyConnected = step.kind == Kind::FullyConnected;
  const uint32_t numImages = shape[Dimensions::N];
  const uint32_t depth = convolution ? GetInputDepth(convolution) : 1;
  const auto type = quiren::zuna::GetDataClass(shape.type);
  // On a flow, this annotation has two bits, like the field of the command.
  constexpr IntegerAnnotation kWalkerMode(annotations::BlkWalkerMode, /*width=*/2);

  // `Act` is the tensor, as far as it is read, `Tile` the size of a tile, and `FirstTile` that of
  // the first one. `FirstStep` tells where the second tile begins, and `Step` how far each further
  // tile is from the next one.
  SetAnnotations(flow,
                 {{annotations::ActN, numImages / depth},
                  {annotations::ActH, size.h},
                  {annotations::ActW, size.w},
                  {annotations::ActC, numChannels},
                  {annotations::TileN, isFullyConnected ? step.batch : 1},
                  {annotations::TileH, tiles.next.h},
                  {annotations::TileW, tiles.next.w},
                  {annotations::TileC, channels.next.c},
                  {annotations::FirstTileH, tiles.first.h},
                  {annotations::FirstTileW, tiles.first.w},
                  {annotations::FirstTileC, channels.first.c},
                  {annotations::StepX, tiles.step.w},
                  {annotations::StepY, tiles.step.h},
                  {annotations::FirstStepX, tiles.secondStart.w},
                  {annotations::FirstStepY, tiles.secondStart.h},
                  {kWalkerMode, static_cast<uint64_t>(context.connections.front().sb.walkerMode)},
                  {annotations::TileWalkerMode, static_cast<uint64_t>(cfg.mode)},
                  {annotations::PadLeft, step.padding.left},
                  {annotations::PadRight, step.padding.right},
                  {annotations::PadTop, step.padding.top},
                  {annotations::PadBottom, step.padding.bottom},
                  {annotations::DataType, type ? static_cast<uint64_t>(*type) : 0},
                  {annotations::DataTcEn, !quiren::qir::IsUnsignedInteger(shape.type)}});
  if (context.ReloadsTables()) SetFlag(flow, annotations::UseConstReload);
}

}  // namespace

// Writes what the search for tiles has decided to the operations, as annotations for later passes.
// The search has found tiles for several layers that are computed together. The operations of a
// layer form a flow, and flow `i` is step `i` of the search.
void WriteDecisions(const TileContext& context, const Delegation& delegation) {
  for (size_t i = 0; i < delegation.flows.size(); ++i) {
    for (Operation& op : *delegation.flows[i]) {
      // `zuna.SBLD_CFG` configures the loader for the share buffer, and `zuna.CBLD_CFG` the loaders
      // for the convolution buffer.
      if (auto loader = dyn_cast<SbldCfgOp>(op)) {
        WriteLoader(loader, context.cfgs[i]);
      } else if (isa<CbldCfgOp>(op)) {
        WriteWorkModes(&op, context, i);
      } else if (auto filter = dyn_cast<CbldWtOp>(op)) {
        WriteFilter(filter, context, i);
      } else if (auto convolution = dyn_cast<ConvOp>(op)) {
        WriteConvolution(convolution, context, i);
      } else if (auto resize = dyn_cast<ResizeOp>(op); resize && i > 0) {
        WriteResize(resize);  // in the first flow, the loader tells which pixels to read
      }
    }
  }
  WriteTables(context, delegation);
  WriteConnections(context, delegation);
  WriteFlow(context, delegation);
}

}  // namespace mlir::zuna::V3_0
