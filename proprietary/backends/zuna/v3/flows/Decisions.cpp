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

// Blocks as commands name them.
uint32_t GetBlockCode(uint8_t block) {
  constexpr uint8_t kCodes[] = {0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 2, 3, 0, 1, 2, 3,
                                0, 1, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1,  2,  3, 4, 0, 1, 2};
  static_assert(std::size(kCodes) == quiren::zuna::V3_0::kNumBlocks);
  return kCodes[block];
}

// How many channels memory holds side by side for data that lies in such blocks.
uint32_t GetChannelMode(uint8_t block) {
  const uint32_t channels = quiren::zuna::V3_0::GetBlockInfo(block).c;
  return channels == 1 || channels == 4 ? channels : kDefaultCMode;
}

// Who reads, as commands count it.
uint32_t GetConsumerCode(uint8_t consumers) {
  using namespace quiren::zuna::V3_0;  // NOLINT: seven engines
  const auto reads = [&](uint8_t engines) { return (consumers & engines) != 0; };
  return reads(kPool | kResz) | reads(kEwe) << 1 | reads(kSte) << 2 | reads(kConv) << 3 |
         reads(kTnps) << 4 | reads(kHsfl) << 5 | reads(kAenc) << 6;
}

// What the tiles load from memory, in the order that is the better one.
const TileCfg::Traffic& SelectReload(const TileCfg& cfg) {
  const bool walksPictures = cfg.mode <= quiren::zuna::TileWalkMode::YXBC;
  const uint64_t pictures = cfg.picturesFirst.total(), channels = cfg.channelsFirst.total();
  if (walksPictures ? channels < pictures : pictures < channels) {
    quiren::LogWarning("The reload size is not matched with TileWalkerMode");
  }
  return pictures > channels ? cfg.channelsFirst : cfg.picturesFirst;
}

void SetReload(Operation* loader, uint64_t bytes) {
  if (bytes != 0) SetNotes(loader, {{notes::Reload, bytes}});
}

//===-- Loaders and the convolution --===//

void WriteSteps(Operation* op, const TileCfg& cfg) {
  SetNotes(op, {{notes::StepX, cfg.input.step.w},
                {notes::StepY, cfg.input.step.h},
                {notes::FirstStepX, cfg.input.secondStart.w},
                {notes::FirstStepY, cfg.input.secondStart.h}});
}

struct WorkModes {
  uint8_t activations, weights;
};
WorkModes GetWorkModes(const TileContext& context, size_t step) {
  const auto [activations, weights] = context.cb.placements;
  return {static_cast<uint8_t>(IsConv3D(context.steps[step].kind) ? 4
                               : activations == CBMode::Ping      ? 3
                                                                  : 0),
          static_cast<uint8_t>(weights == CBMode::Ring   ? 2
                               : weights == CBMode::Ping ? 3
                                                         : 0)};
}
void WriteWorkModes(Operation* op, const TileContext& context, size_t step) {
  const WorkModes modes = GetWorkModes(context, step);
  SetNotes(op, {{notes::ActWorkMode, modes.activations}, {notes::WgtWorkMode, modes.weights}});
}

void WriteConvolution(ConvOp convolution, const TileContext& context, size_t index) {
  const TileCtx& step = context.steps[index];
  const CBPlace& place = context.cbPlaces[index];
  const TileSeries& output = context.cfgs[index].output;
  // Without the channels before the first one, which encoders know from its address.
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
  SetReload(loader, SelectReload(context.cfgs[index]).weights);
  for (Operation* user : loader.getCfg().getUsers()) {
    if (!isa<CbldActOp>(user)) continue;
    SetReload(user, SelectReload(context.cfgs[index]).activations);
    if (mode == ConvWeightMode::WgtFCBatch1248) {
      SetNotes(user, {{notes::BufferCModeRequirement, kDefaultCMode}});
    }
  }
}

void WriteLoader(SbldCfgOp op, const TileCfg& cfg) {
  WriteSteps(op, cfg);
  for (Operation* user : op->getUsers()) {
    if (isa<SbldAct1Op, SbldAct2Op>(user)) SetReload(user, SelectReload(cfg).activations);
  }
}

// What a resize is told of its places when it reads what another flow has made. The result has as
// many rows and columns as follow from the scale in the command, and so many more.
void WriteResize(ResizeOp resize) {
  auto places = resize.getBilinear() ? resize.getBilinear().getDefiningOp<SbldBlOp>() : SbldBlOp();
  if (!places) return;
  const auto getRest = [](FloatAttr scale, uint32_t input, uint32_t output) {
    const uint64_t fixed = quiren::zuna::V3_0::EncodePoolRecip(scale.getValueAsDouble()).low;
    return fixed <= 1 ? output : output - quiren::DivideCeil(uint64_t{input - 1} << 23, fixed);
  };
  const quiren::NNSize input = places.getInputHW(), output = places.getOutputHW();
  resize->setAttr(notes::scaleFactorX, places.getScaleFactorXFPAttr());
  resize->setAttr(notes::scaleFactorY, places.getScaleFactorYFPAttr());
  SetNotes(resize, {{notes::outputExtendW,
                     getRest(places.getScaleFactorXFPAttr(), input.width, output.width)},
                    {notes::outputExtendH,
                     getRest(places.getScaleFactorYFPAttr(), input.height, output.height)}});
}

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

struct Banks {
  uint32_t first, last;
};

void WriteBlocks(Operation* holder, const SBCtx& sb) {
  SmallVector<NoteValue, 19> values;
  for (const IntegerNote& block : notes::kBlocks) values.push_back({block, GetBlockCode(sb.block)});
  values.push_back({notes::BlkWalkerMode, static_cast<uint64_t>(sb.walkerMode)});
  SetNotes(holder, values);
}

void WriteWriter(Operation* writer, const SBCtx& sb, const Banks& banks) {
  const uint32_t consumers = GetConsumerCode(sb.consumers);
  const uint32_t channelMode = GetChannelMode(sb.block);
  if (isa<SbldAct1Op, SbldAct2Op>(writer)) {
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

void WriteReader(Operation* reader, const SBCtx& sb, const Banks& banks) {
  SetNotes(reader, {{notes::RSBufStartAddr, banks.first},
                    {notes::RSBufEndAddr, banks.last},
                    {notes::BlkWalkerMode, static_cast<uint64_t>(sb.walkerMode)}});
  if (!reader->hasAttr(notes::EnableReshapeForOutput)) {
    SetNotes(reader, {{notes::BufferCModeRequirement, GetChannelMode(sb.block)}});
  }
}

void WriteLinks(const TileContext& context, const Delegation& delegation) {
  llvm::DenseMap<const EngLinkCtx*, Banks> places;
  auto place = context.linkPlaces.begin();
  for (const EngLinkCtx& link : context.links) {
    places[&link] = {place->begin, place->end - 1};
    ++place;
  }
  for (const auto& [writer, link] : delegation.writers) {
    WriteWriter(writer, link->sb, places.lookup(link));
  }
  for (const auto& [reader, link] : delegation.readers) {
    WriteReader(reader, link->sb, places.lookup(link));
  }
}

//===-- The flow --===//

// Rows and columns of the input that windows reach.
struct Picture {
  uint32_t h, w;
};
Picture GetReadPicture(const TileCtx& step) {
  const auto get = [&](uint32_t output, uint32_t kernel, uint32_t stride, uint32_t dilation,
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
  return {get(step.output.h, step.kernel.height, step.stride.height, step.dilation.height,
              padding.top + padding.bottom, step.input.h),
          get(step.output.w, step.kernel.width, step.stride.width, step.dilation.width,
              padding.left + padding.right, step.input.w)};
}

struct FlowTensors {
  Value input, stored;
  ConvOp convolution;  // that reads the input, or null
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

// What the flow loads first tells its extents, but a resize tells what it makes.
void WriteFlow(const TileContext& context, const Delegation& delegation) {
  using quiren::qir::Dimensions;
  const TileCtx& step = context.steps[0];
  const TileCfg& cfg = context.cfgs[0];
  Block* const block = delegation.flows[0];
  Operation* const flow = block->getTerminator();
  const auto [input, stored, convolution, isResize] = FindFlowTensors(*block);
  const quiren::qir::Shape& shape = GetPictures(input);
  const TileSeries& tiles = isResize ? cfg.output : cfg.input;
  const TileSeries& channels = isResize || convolution ? cfg.output : cfg.input;
  Picture picture = GetReadPicture(step);
  uint32_t actC = step.input.c;
  if (isResize) picture = {step.output.h, step.output.w};
  if (isResize || convolution) actC = qir::GetValueShape(stored).Back();
  const bool isFullyConnected = step.kind == Kind::FullyConnected;
  const uint32_t pictures = shape[Dimensions::N];
  const uint32_t depth = convolution ? GetInputDepth(convolution) : 1;
  const auto type = quiren::zuna::GetDataClass(shape.type);
  constexpr IntegerNote kWalkerMode(notes::BlkWalkerMode, 2);  // as wide as the command's field
  SetNotes(flow, {{notes::ActN, pictures / depth},
                  {notes::ActH, picture.h},
                  {notes::ActW, picture.w},
                  {notes::ActC, actC},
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
        WriteResize(resize);
      }
    }
  }
  WriteTables(context, delegation);
  WriteLinks(context, delegation);
  WriteFlow(context, delegation);
}

}  // namespace mlir::zuna::V3_0
