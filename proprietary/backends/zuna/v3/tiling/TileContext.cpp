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
// Returns StepStatus::SharedEngine if the element-wise engine can't read this operand. Doesn't mark
// the element-wise engine as used, because it must still be free to read the first operand.
StepStatus UseEnginesForSecondOperand(const SBCtx& sb, const EweData& operand, UsedEngines& used) {
  if (!CanReadSecondOperand(sb, operand, used.writers)) return StepStatus::SharedEngine;
  used.writers |= sb.producer;
  return StepStatus::Joined;
}

// Checks the connection `sb`, over which one engine passes data to others. `used` tells which
// engines have already written or read other data. Returns StepStatus::Joined if the writer of `sb`
// hasn't written yet, and its readers haven't read yet. Otherwise returns why the layers can't be
// computed together.
StepStatus CheckFreeEngines(const SBCtx& sb, bool mayNextLayerRead, const UsedEngines& used) {
  if (sb.producer & used.writers) return StepStatus::SharedEngine;
  const uint8_t readTwice = sb.consumers & used.readers;
  if (readTwice == 0) return StepStatus::Joined;

  // If `readTwice` contains the store engine, this engine would have to store two tensors: the
  // tensor of `sb`, and that of an earlier connection. NeedsNextFlow means that the next layer may
  // help: if it reads the tensor of `sb` on the chip, this tensor needn't be stored.
  const bool wouldStoreTwo = readTwice & kSte;
  return wouldStoreTwo && mayNextLayerRead ? StepStatus::NeedsNextFlow : StepStatus::SharedEngine;
}

// Marks the engine that writes the data of a connection, and those that read it, as used. Returns
// StepStatus::Joined if they were free, and otherwise why the layers can't be computed together.
// `mayNextLayerRead` tells whether the next layer may read the data on the chip, so that the data
// needn't be stored. If the store engine isn't free, the reason can then be
// StepStatus::NeedsNextFlow instead of StepStatus::SharedEngine.
StepStatus UseEngines(const SBCtx& connection, bool mayNextLayerRead, UsedEngines& used) {
  // Normally, an engine can read only one connection between two convolutions. But the element-wise
  // engine can read a second operand from another connection, for which there are other rules.
  const auto* operand = connection.FindConsumerData<EweData>();  // null if only other engines read
  const bool isSecondOperand = operand && operand->isSecondInput;
  if (isSecondOperand) return UseEnginesForSecondOperand(connection, *operand, used);

  const StepStatus status = CheckFreeEngines(connection, mayNextLayerRead, used);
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
    // Behind a convolution, all engines are free again, even if they have written or read before
    // it. So replace `used`: only the engines of the convolution's own connection are used now.
    const bool isWrittenByConvolution = connection.sb.producer == kConv;
    if (isWrittenByConvolution) {
      used = {.writers = kConv, .readers = connection.sb.consumers};
      continue;
    }
    // If another layer follows, it normally reads the data of the last connection.
    const bool mayNextLayerRead = &connection == &connections.back();
    const StepStatus status = UseEngines(connection.sb, mayNextLayerRead, used);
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

// Moves a connection, over which one engine passes its result to others, from an earlier step to
// the last step. This is needed if the element-wise engine computes an operation of each of these
// two steps in one pass: for example, first an addition and then a ReLU. The connection then has
// the result of the ReLU.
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
  // `flowCost` is the time to set up the last convolution and the steps behind it. The step that
  // was just added is now the last convolution, so subtract the time to set up all earlier steps.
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
