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

// Returns the code that commands use for a block, the unit in which a tensor lies in the share
// buffer. Blocks of different engines can have the same code.
uint32_t GetBlockCode(uint8_t block) {
  constexpr uint8_t kCodes[] = {0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 2, 3, 0, 1, 2, 3,
                                0, 1, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1,  2,  3, 4, 0, 1, 2};
  static_assert(std::size(kCodes) == quiren::zuna::V3_0::kNumBlocks);
  return kCodes[block];
}

// Returns how many channels of a pixel must lie side by side in memory if the tensor lies in these
// blocks on the chip: 1, 4 or 16.
uint32_t GetChannelMode(uint8_t block) {
  const uint32_t channels = quiren::zuna::V3_0::GetBlockInfo(block).c;
  return channels == 1 || channels == 4 ? channels : kDefaultCMode;
}

// Returns the bits by which a command tells the engines that read a link.
uint32_t GetConsumerCode(uint8_t consumers) {
  using namespace quiren::zuna::V3_0;  // NOLINT: seven engines
  const auto reads = [&](uint8_t engines) { return (consumers & engines) != 0; };
  return reads(kPool | kResz) | reads(kEwe) << 1 | reads(kSte) << 2 | reads(kConv) << 3 |
         reads(kTnps) << 4 | reads(kHsfl) << 5 | reads(kAenc) << 6;
}

// Returns how many bytes all tiles together load from memory. Tiles can go through a whole image
// before they go on to the next channels, or the other way round. The smaller of both numbers
// counts, and a warning is logged if the tiles were given the other order.
const TileCfg::Traffic& SelectReload(const TileCfg& cfg) {
  const bool walksImageFirst = cfg.mode <= quiren::zuna::TileWalkMode::YXBC;
  const uint64_t imageFirstBytes = cfg.picturesFirst.total();
  const uint64_t channelsFirstBytes = cfg.channelsFirst.total();
  if (walksImageFirst ? channelsFirstBytes < imageFirstBytes
                      : imageFirstBytes < channelsFirstBytes) {
    quiren::LogWarning("The reload size is not matched with TileWalkerMode");
  }
  return imageFirstBytes > channelsFirstBytes ? cfg.channelsFirst : cfg.picturesFirst;
}

void WriteReload(Operation* loader, uint64_t bytes) {
  if (bytes != 0) SetNotes(loader, {{notes::Reload, bytes}});
}

//===-- Loaders and the convolution --===//

// Writes where the second tile of the input begins, and how far it is from one tile to the next
// after that.
void WriteSteps(Operation* op, const TileCfg& cfg) {
  SetNotes(op, {{notes::StepX, cfg.input.step.w},
                {notes::StepY, cfg.input.step.h},
                {notes::FirstStepX, cfg.input.secondStart.w},
                {notes::FirstStepY, cfg.input.secondStart.h}});
}

// How tiles share the convolution buffer, as the notes ActWorkMode and WgtWorkMode tell it.
enum WorkMode : uint8_t {
  kInTurns = 0,  // tiles take turns in two halves, or stay where they are
  kRing = 2,     // what has been read makes room for what follows
  kOneTile = 3,  // there is room for one tile at a time
  kConv3D = 4
};
struct WorkModes {
  uint8_t activations, weights;
};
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
  SetNotes(op, {{notes::ActWorkMode, modes.activations}, {notes::WgtWorkMode, modes.weights}});
}

void WriteConvolution(ConvOp convolution, const TileContext& context, size_t index) {
  const TileCtx& step = context.steps[index];
  const CBPlace& place = context.cbPlaces[index];
  const TileSeries& output = context.cfgs[index].output;
  // If other channels lie before the tensor's first one in the same 16 bytes, the encoder adds
  // their number. It knows them from the tensor's address.
  const uint32_t channels = step.parts[0].count;
  WriteWorkModes(convolution, context, index);
  SetNotes(convolution, {{notes::Act0Start, place.activations.first.begin},
                         {notes::Act1Start, place.activations.second.begin},
                         {notes::ActCbShift, place.planeRows},
                         {notes::Wt0Start, place.weights.first.begin},
                         {notes::Wt1Start, place.weights.second.begin},
                         {notes::WtCbShift, place.sliceRows},
                         {notes::TileIC, channels},
                         {notes::TileIC1, step.IsConcatenated() ? step.parts[1].count : channels},
                         {notes::TileOC, std::max(output.first.c, output.next.c)}});
  if (context.cb.dropsLeadingChannels) SetMark(convolution, notes::CannotHaveInvalidC);
}

void WriteFilter(CbldWtOp loader, const TileContext& context, size_t index) {
  const TileSeries& output = context.cfgs[index].output;
  const ConvWeightMode mode = context.weightModes[index];
  loader.setWeightModeAttr(ConvWeightModeAttr::get(loader.getContext(), mode));
  SetNotes(loader, {{notes::TileC, output.next.c}, {notes::FirstTileC, output.first.c}});
  WriteReload(loader, SelectReload(context.cfgs[index]).weights);

  // The loader of the convolution's input has the same configuration.
  for (Operation* user : loader.getCfg().getUsers()) {
    if (!isa<CbldActOp>(user)) continue;
    WriteReload(user, SelectReload(context.cfgs[index]).activations);
    if (mode == ConvWeightMode::WgtFCBatch1248) {
      SetNotes(user, {{notes::BufferCModeRequirement, kDefaultCMode}});
    }
  }
}

void WriteLoader(SbldCfgOp op, const TileCfg& cfg) {
  WriteSteps(op, cfg);
  for (Operation* user : op->getUsers()) {
    if (isa<SbldAct1Op, SbldAct2Op>(user)) WriteReload(user, SelectReload(cfg).activations);
  }
}

// Writes the scale to a resize that reads the result of another flow. The pooling engine then
// computes by itself which input pixels it reads for each output pixel. By the scale it knows how
// many output columns and rows lie before the input's last one. The notes `outputExtendW` and
// `outputExtendH` tell it how many follow.
void WriteResize(ResizeOp resize) {
  auto positions =
      resize.getBilinear() ? resize.getBilinear().getDefiningOp<SbldBlOp>() : SbldBlOp();
  if (!positions) return;
  const auto countFollowing = [](FloatAttr scale, uint32_t input, uint32_t output) {
    constexpr uint32_t kFractionBits = 23;
    const uint64_t fixedPointScale =
        quiren::zuna::V3_0::EncodePoolRecip(scale.getValueAsDouble()).low;
    return fixedPointScale <= 1
               ? output
               : output - quiren::DivideCeil(uint64_t{input - 1} << kFractionBits, fixedPointScale);
  };
  const quiren::NNSize input = positions.getInputHW(), output = positions.getOutputHW();
  resize->setAttr(notes::scaleFactorX, positions.getScaleFactorXFPAttr());
  resize->setAttr(notes::scaleFactorY, positions.getScaleFactorYFPAttr());
  SetNotes(resize, {{notes::outputExtendW,
                     countFollowing(positions.getScaleFactorXFPAttr(), input.width, output.width)},
                    {notes::outputExtendH, countFollowing(positions.getScaleFactorYFPAttr(),
                                                          input.height, output.height)}});
}

// Writes to the loaders of tables where the tables lie on the chip.
void WriteTables(const TileContext& context, const Delegation& delegation) {
  for (size_t kind = 0; kind < delegation.tables.size(); ++kind) {
    for (const auto& [loader, place] :
         llvm::zip(delegation.tables[kind], context.tablePlaces[kind])) {
      SetNotes(loader, {{notes::SramPtr0, place.first}, {notes::SramPtr1, place.second}});
      if (place.isPingPong) SetMark(loader->getOperand(0).getDefiningOp(), notes::PingPongMode);
    }
  }
}

//===-- Share buffer --===//

// The banks of 4 KB that a link takes.
struct Banks {
  uint32_t first, last;
};

// Writes in which blocks the link's data lies, and in which order they are walked. The command has
// 18 fields for blocks, which all get the same one.
void WriteBlocks(Operation* holder, const SBCtx& sb) {
  SmallVector<NoteValue, 19> values;
  for (const IntegerNote& block : notes::kBlocks) values.push_back({block, GetBlockCode(sb.block)});
  values.push_back({notes::BlkWalkerMode, static_cast<uint64_t>(sb.walkerMode)});
  SetNotes(holder, values);
}

// Writes to the operation that fills a link where the link lies and which engines read it.
void WriteWriter(Operation* writer, const SBCtx& sb, const Banks& banks) {
  const uint32_t consumers = GetConsumerCode(sb.consumers);
  const uint32_t channelMode = GetChannelMode(sb.block);
  if (isa<SbldAct1Op, SbldAct2Op>(writer)) {
    // Both loaders have the same configuration, whose command tells where they write.
    Operation* const cfg = writer->getOperand(0).getDefiningOp();
    auto second = dyn_cast<SbldAct2Op>(writer);
    SetNotes(writer, {{notes::BufferCModeRequirement,
                       second && second.getEnableCBroadcast() ? 1 : channelMode}});
    if (second) {
      SetNotes(cfg, {{notes::WSBufStartAddr2, banks.first},
                     {notes::WSBufEndAddr2, banks.last},
                     {notes::WSBufConsumers2, consumers}});
    } else {
      SetNotes(cfg, {{notes::WSBufStartAddr1, banks.first},
                     {notes::WSBufEndAddr1, banks.last},
                     {notes::WSBufConsumers1, consumers}});
    }
    return WriteBlocks(cfg, sb);
  }
  SetNotes(writer, {{notes::WSBufStartAddr, banks.first},
                    {notes::WSBufEndAddr, banks.last},
                    {notes::WSBufConsumers, consumers}});
  if (isa<ConvToSbOp>(writer)) {
    if (sb.isDirectLink) SetMark(writer, notes::IsDirectLink);
    WriteBlocks(writer->getOperand(0).getDefiningOp(), sb);
  } else if (isa<PoolOp>(writer)) {
    SetNotes(writer, {{notes::PoolOutBlock, GetBlockCode(sb.block)}});
  }
}

// Writes to an operation that reads a link where the link lies.
void WriteReader(Operation* reader, const SBCtx& sb, const Banks& banks) {
  SetNotes(reader, {{notes::RSBufStartAddr, banks.first},
                    {notes::RSBufEndAddr, banks.last},
                    {notes::BlkWalkerMode, static_cast<uint64_t>(sb.walkerMode)}});
  if (!reader->hasAttr(notes::EnableReshapeForOutput)) {
    SetNotes(reader, {{notes::BufferCModeRequirement, GetChannelMode(sb.block)}});
  }
}

void WriteLinks(const TileContext& context, const Delegation& delegation) {
  llvm::DenseMap<const EngLinkCtx*, Banks> banks;
  auto place = context.linkPlaces.begin();
  for (const EngLinkCtx& link : context.links) {
    banks[&link] = {place->begin, place->end - 1};
    ++place;
  }
  for (const auto& [writer, link] : delegation.writers) {
    WriteWriter(writer, link->sb, banks.lookup(link));
  }
  for (const auto& [reader, link] : delegation.readers) {
    WriteReader(reader, link->sb, banks.lookup(link));
  }
}

//===-- The flow --===//

struct ImageSize {
  uint32_t h, w;
};
// Returns how many rows and columns of its input a layer reads. Windows may leave out the last ones
// if the stride is greater than 1.
ImageSize GetReadSize(const TileCtx& step) {
  const auto getExtent = [&](uint32_t output, uint32_t kernel, uint32_t stride, uint32_t dilation,
                             uint32_t padding, uint32_t input) -> uint32_t {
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

struct FlowTensors {
  Value input;         // the flow's first operand
  Value stored;        // its result
  ConvOp convolution;  // the convolution that reads `input`, or nullptr
  bool isResize = false;
};
FlowTensors FindFlowTensors(Block& block) {
  FlowTensors tensors;
  for (Operation& op : block) {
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

// Writes the extents and the tiles of the joined flow to its `zuna.flow_indicator`. They are those
// of the tensor that the first flow loads. If that flow is a resize, they are those of its result.
// If it is a convolution, only the channels are those of its result.
void WriteFlow(const TileContext& context, const Delegation& delegation) {
  using quiren::qir::Dimensions;
  const TileCtx& step = context.steps[0];
  const TileCfg& cfg = context.cfgs[0];
  Block* const block = delegation.flows[0];
  Operation* const flow = block->getTerminator();
  const auto [input, stored, convolution, isResize] = FindFlowTensors(*block);
  const quiren::qir::Shape& shape = GetImageShape(input);

  // A convolution is cut by the channels of its result, since each of them needs all input
  // channels.
  const TileSeries& tiles = isResize ? cfg.output : cfg.input;
  const TileSeries& channels = isResize || convolution ? cfg.output : cfg.input;
  ImageSize size = GetReadSize(step);
  if (isResize) size = {step.output.h, step.output.w};
  uint32_t numChannels = step.input.c;
  if (isResize || convolution) numChannels = qir::GetValueShape(stored).Back();

  const bool isFullyConnected = step.kind == Kind::FullyConnected;
  const uint32_t numImages = shape[Dimensions::N];
  const uint32_t depth = convolution ? GetInputDepth(convolution) : 1;
  const auto type = quiren::zuna::GetDataClass(shape.type);
  // The note has two bits here, as the field of the flow's command.
  constexpr IntegerNote kWalkerMode(notes::BlkWalkerMode, /*width=*/2);
  SetNotes(flow, {{notes::ActN, numImages / depth},
                  {notes::ActH, size.h},
                  {notes::ActW, size.w},
                  {notes::ActC, numChannels},
                  {notes::TileN, isFullyConnected ? step.batch : 1},
                  {notes::TileH, tiles.next.h},
                  {notes::TileW, tiles.next.w},
                  {notes::TileC, channels.next.c},
                  {notes::FirstTileH, tiles.first.h},
                  {notes::FirstTileW, tiles.first.w},
                  {notes::FirstTileC, channels.first.c},
                  {notes::StepX, tiles.step.w},
                  {notes::StepY, tiles.step.h},
                  {notes::FirstStepX, tiles.secondStart.w},
                  {notes::FirstStepY, tiles.secondStart.h},
                  {kWalkerMode, static_cast<uint64_t>(context.links.front().sb.walkerMode)},
                  {notes::TileWalkerMode, static_cast<uint64_t>(cfg.mode)},
                  {notes::PadLeft, step.padding.left},
                  {notes::PadRight, step.padding.right},
                  {notes::PadTop, step.padding.top},
                  {notes::PadBottom, step.padding.bottom},
                  {notes::DataType, type ? static_cast<uint64_t>(*type) : 0},
                  {notes::DataTcEn, !quiren::qir::IsUnsignedInteger(shape.type)}});
  if (context.ReloadsTables()) SetMark(flow, notes::UseConstReload);
}

}  // namespace

void WriteDecisions(const TileContext& context, const Delegation& delegation) {
  for (size_t i = 0; i < delegation.flows.size(); ++i) {
    for (Operation& op : *delegation.flows[i]) {
      if (auto loader = dyn_cast<SbldCfgOp>(op)) {
        WriteLoader(loader, context.cfgs[i]);
      } else if (isa<CbldCfgOp>(op)) {
        WriteWorkModes(&op, context, i);
      } else if (auto filter = dyn_cast<CbldWtOp>(op)) {
        WriteFilter(filter, context, i);
      } else if (auto convolution = dyn_cast<ConvOp>(op)) {
        WriteConvolution(convolution, context, i);
      } else if (auto resize = dyn_cast<ResizeOp>(op); resize && i > 0) {
        WriteResize(resize);  // the first flow reads memory, and its loader has the scale
      }
    }
  }
  WriteTables(context, delegation);
  WriteLinks(context, delegation);
  WriteFlow(context, delegation);
}

}  // namespace mlir::zuna::V3_0
