#include "proprietary/backends/zuna/v3/tiling/TileContext.h"

#include <algorithm>

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

// Returns whether the last window of a layer reaches the end of its padded input, along one axis.
bool ReachesEnd(uint32_t kernel, uint32_t dilation, uint32_t stride, uint32_t windows,
                uint64_t paddedInput) {
  const uint64_t windowExtent = uint64_t{kernel - 1} * dilation + 1;
  const uint64_t lastWindow = uint64_t{windows - 1} * stride;
  return lastWindow + windowExtent >= paddedInput;
}

// Returns whether a layer reads its input up to the last row and column. If the stride is greater
// than 1, the windows may not reach these.
bool ReadsAll(const TileCtx& step) {
  constexpr Kind kReadAlways[] = {Kind::ElementWise, Kind::ElementWiseOfTwo, Kind::FullyConnected,
                                  Kind::Transpose,   Kind::TransposedConv,   Kind::Resize};
  if (llvm::is_contained(kReadAlways, step.kind)) return true;

  const NNSize &kernel = step.kernel, &dilation = step.dilation, &stride = step.stride;
  const NNPadding& padding = step.padding;
  const uint64_t paddedWidth = uint64_t{padding.left + padding.right} + step.input.w;
  const uint64_t paddedHeight = uint64_t{padding.top + padding.bottom} + step.input.h;
  return ReachesEnd(kernel.width, dilation.width, stride.width, step.output.w, paddedWidth) &&
         ReachesEnd(kernel.height, dilation.height, stride.height, step.output.h, paddedHeight);
}

// Returns whether the results of a transposer, and of all engines that follow it, are only read by
// the element-wise engine and the store engine.
bool HasReadableTransposes(const ConnectionList& connections) {
  bool isBehindTransposer = false;
  for (const EngLinkCtx& connection : connections) {
    isBehindTransposer |= connection.sb.producer == kTnps;
    if (isBehindTransposer && connection.sb.consumers & ~(kEwe | kSte)) return false;
  }
  return true;
}

// Returns whether the element-wise engine can read its second operand from the connection `sb`.
// `writers` are the engines that have written since the last convolution.
bool CanReadSecondOperand(const SBCtx& sb, const EweData& operand, uint8_t writers) {
  const auto* pool = std::get_if<PoolData>(&sb.producerData);
  const bool isPixelOfGlobalPool = pool && pool->isGlobal && operand.broadcastsPixel;
  const bool isLoaded = sb.producer == kSbl;
  const bool isLoaderBlocked = writers & (kAdec | kPool | kTnps | kResz | kSte);
  return isPixelOfGlobalPool || (isLoaded && !isLoaderBlocked);
}

// The engines that have written to a connection since the last convolution, and those that have
// read from one, with a bit for each engine.
struct UsedEngines {
  uint8_t writers = 0, readers = 0;
};

// Marks the engine that writes `operand`, the second operand of an element-wise operation, as used.
// Returns StepStatus::SharedEngine if the element-wise engine can't read this operand. The
// element-wise engine isn't marked as used, since it also reads the first operand over another
// connection.
StepStatus UseEnginesForSecondOperand(const SBCtx& sb, const EweData& operand, UsedEngines& used) {
  if (!CanReadSecondOperand(sb, operand, used.writers)) return StepStatus::SharedEngine;
  used.writers |= sb.producer;
  return StepStatus::Joined;
}

// Returns StepStatus::Joined if the engines of a connection are free, and otherwise why the layers
// can't be computed together. `used` are the engines of earlier connections.
StepStatus CheckFreeEngines(const SBCtx& sb, bool isLastConnection, const UsedEngines& used) {
  if (sb.producer & used.writers) return StepStatus::SharedEngine;
  const uint8_t readTwice = sb.consumers & used.readers;
  if (readTwice == 0) return StepStatus::Joined;

  // The store engine would have to store this tensor and an earlier one. But if the next layer is
  // computed together with these layers, it may read this tensor on the chip. Then only the earlier
  // tensor must be stored.
  const bool wouldStoreTwo = readTwice & kSte;
  return wouldStoreTwo && isLastConnection ? StepStatus::NeedsNextFlow : StepStatus::SharedEngine;
}

// A connection is data that one engine writes and others read. Marks these engines as used, since
// each can normally write only once and read only once. Returns StepStatus::Joined if they were
// free, and otherwise why the layers can't be computed together. `isLastConnection` only affects
// this reason.
StepStatus UseEngines(const SBCtx& connection, bool isLastConnection, UsedEngines& used) {
  // The element-wise engine can read from two connections, since it has two operands.
  const auto* operand = connection.FindConsumerData<EweData>();  // null if only others read
  const bool isSecondOperand = operand && operand->isSecondInput;
  if (isSecondOperand) return UseEnginesForSecondOperand(connection, *operand, used);

  const StepStatus status = CheckFreeEngines(connection, isLastConnection, used);
  if (status != StepStatus::Joined) return status;
  used.writers |= connection.producer;
  used.readers |= connection.consumers;
  return StepStatus::Joined;
}

// Returns StepStatus::Joined if the engines can pass on data over all connections while they
// compute a tile, and otherwise why they can't. Normally, each engine can write only once and read
// only once between two convolutions.
StepStatus CheckEngines(const ConnectionList& connections) {
  UsedEngines used;
  for (const EngLinkCtx& connection : connections) {
    // By a rule of this compiler, engines that have written or read before a convolution may do so
    // again behind it. So forget the engines of all earlier connections.
    const bool isWrittenByConvolution = connection.sb.producer == kConv;
    if (isWrittenByConvolution) {
      used = {.writers = kConv, .readers = connection.sb.consumers};
      continue;
    }
    // Whether a connection is the last one only affects the reason that is returned.
    const bool isLastConnection = &connection == &connections.back();
    const StepStatus status = UseEngines(connection.sb, isLastConnection, used);
    if (status != StepStatus::Joined) return status;
  }
  return StepStatus::Joined;
}

}  // namespace

TileContext::TileContext(const TileOptions& tileOptions) : options(tileOptions) {
  steps.reserve(options.maxSteps);
  cfgs.reserve(options.maxSteps);
  weightModes.reserve(options.maxSteps);
}

// Removes all layers and results of the search, so that the object can be used for other layers.
// The options stay.
void TileContext::Reset() {
  connections.clear();
  connectionPlaces.clear();
  steps.clear();
  cfgs.clear();
  weightModes.clear();
  cbPlaces.clear();
  cb = {};
  for (auto& list : tables) list.clear();
  for (auto& list : tablePlaces) list.clear();
  countedSteps = fusedSteps = flowCost = 0;
}

// Adds a layer, called a step, to those that are to be computed together. The caller describes it
// afterwards, in `steps.back()`. Returns StepStatus::Joined, or why no layer can be added.
StepStatus TileContext::AddStep() {
  if (!steps.empty()) {
    const Kind last = steps.back().kind;
    if (IsConv3D(last)) return StepStatus::BehindConv3D;
    if (last == Kind::TransposedConv) return StepStatus::BehindTransposedConv;
  }
  if (steps.size() == options.maxSteps) return StepStatus::TooManySteps;

  steps.push_back({.kind = Kind::ElementWise});  // unless the caller sets another kind
  cfgs.emplace_back();
  weightModes.push_back(ConvWeightMode::Wgt1OC);
  flowCostBeforeLastStep_ = flowCost;  // the time to set up the earlier layers, without the new one
  return StepStatus::Joined;
}

EngLinkCtx& TileContext::AddConnection() {
  EngLinkCtx& connection = connections.emplace_back();
  connection.step = &steps.back();
  connection.cfg = &cfgs.back();
  return connection;
}

// Moves a connection, which is data that one engine passes to others, from an earlier step to the
// last one. A step is a layer. This is needed if an engine computes a part of both steps before it
// writes its result.
void TileContext::MoveToLastStep(EngLinkCtx& connection) {
  const auto position = std::ranges::find_if(
      connections, [&](const EngLinkCtx& other) { return &other == &connection; });
  connections.splice(connections.end(), connections, position);
  connection.step = &steps.back();
  connection.cfg = &cfgs.back();
}

// Adds the last step, which is a convolution or a fully connected layer, to the counts of such
// steps. From these counts, the compiler decides which steps to compute together.
void TileContext::CountConvolution() {
  ++countedSteps;
  const bool followsOtherStep = steps.size() > 1;
  if (!followsOtherStep) return;
  ++fusedSteps;
  // `flowCost`, the time to set up the engines, only counts the steps from the last convolution on.
  // This is now the step that was added last, so take away the cost of all steps before it.
  flowCost -= flowCostBeforeLastStep_;
}

// Returns StepStatus::Joined if the layer that was added last can be computed together with those
// before it, and otherwise why it can't. The caller must have described the layer. Call this only
// once for each layer, since it also counts convolutions.
StepStatus TileContext::CheckStep() {
  const TileCtx& step = steps.back();
  if (steps.size() > 1 && !ReadsAll(step)) return StepStatus::ReadsPart;
  if (!HasReadableTransposes(connections)) return StepStatus::BehindTransposer;
  const StepStatus status = CheckEngines(connections);
  const bool isConvolution = step.UsesConvolutionBuffer();  // or a fully connected layer
  if (status == StepStatus::Joined && isConvolution) CountConvolution();
  return status;
}

void TileContext::SetLinksInFlow(bool mayBeDirect) {
  for (EngLinkCtx& connection : connections) connection.mayBeDirect = mayBeDirect;
}

bool TileContext::ReloadsTables() const {
  return std::ranges::any_of(
      tablePlaces, [](const auto& places) { return places.size() > 1 && places[0].isPingPong; });
}

}  // namespace quiren::zuna::V3_0
