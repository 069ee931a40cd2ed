#include "proprietary/backends/zuna/v3/tiling/TileContext.h"

#include <algorithm>

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

// Returns whether a layer reads all rows and columns of its input. If the stride is greater than 1,
// the windows may not reach the last ones.
bool ReadsAll(const TileCtx& step) {
  switch (step.kind) {
    case Kind::ElementWise:
    case Kind::ElementWiseOfTwo:
    case Kind::FullyConnected:
    case Kind::Transpose:
    case Kind::TransposedConv:
    case Kind::Resize:
      return true;
    default:
      break;
  }

  // Returns whether the windows cover the whole input with its padding, along one axis.
  const auto reachesEnd = [](uint32_t kernel, uint32_t dilation, uint32_t stride, uint32_t output,
                             uint32_t padding, uint32_t input) {
    return uint64_t{kernel - 1} * dilation + 1 + uint64_t{output - 1} * stride >=
           uint64_t{padding} + input;
  };

  const NNPadding& padding = step.padding;
  return reachesEnd(step.kernel.width, step.dilation.width, step.stride.width, step.output.w,
                    padding.left + padding.right, step.input.w) &&
         reachesEnd(step.kernel.height, step.dilation.height, step.stride.height, step.output.h,
                    padding.top + padding.bottom, step.input.h);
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

// Returns StepStatus::Joined if the engines can compute several layers in one pass over each tile.
// From one convolution to the next, each engine can write once and read once. `connections` are the
// tensors that engines pass to each other.
StepStatus CheckEngines(const ConnectionList& connections) {
  // The engines that have written and read since the last convolution, with a bit for each.
  uint8_t writers = 0, readers = 0;
  for (const EngLinkCtx& connection : connections) {
    const SBCtx& sb = connection.sb;

    // Behind a convolution, the engines can write and read again.
    if (sb.producer == kConv) {
      writers = kConv;
      readers = sb.consumers;
      continue;
    }

    // The element-wise engine reads a second operand besides the first one, which doesn't count as
    // reading twice. This operand must be the only pixel of a global pool, or be loaded from
    // memory. It can only be loaded if no pool, transposer or resize has written since the last
    // convolution.
    const auto* ewe = sb.FindConsumerData<EweData>();
    if (ewe && ewe->isSecondInput) {
      const auto* pool = std::get_if<PoolData>(&sb.producerData);
      const bool isLoaded =
          sb.producer == kSbl && !(writers & (kAdec | kPool | kTnps | kResz | kSte));
      if (!isLoaded && !(pool && pool->isGlobal && ewe->broadcastsPixel)) {
        return StepStatus::SharedEngine;
      }
      writers |= sb.producer;
      continue;
    }

    if (sb.producer & writers) return StepStatus::SharedEngine;
    if (const uint8_t readTwice = sb.consumers & readers) {
      // The next step may need the last result on the chip only, so that it isn't stored.
      const bool isLast = &connection == &connections.back();
      return isLast && readTwice & kSte ? StepStatus::StoredTwice : StepStatus::SharedEngine;
    }
    writers |= sb.producer;
    readers |= sb.consumers;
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

// Adds a layer (a step) to those that are to be computed together. It is empty, and the caller then
// describes it. Returns the reason if no layer can be added: there are already too many, or the
// last one is a 3-D or transposed convolution.
StepStatus TileContext::AddStep() {
  if (!steps.empty()) {
    const Kind last = steps.back().kind;
    if (IsConv3D(last)) return StepStatus::BehindConv3D;
    if (last == Kind::TransposedConv) return StepStatus::BehindTransposedConv;
  }
  if (steps.size() == options.maxSteps) return StepStatus::TooManySteps;

  steps.push_back({.kind = Kind::ElementWise});
  cfgs.emplace_back();
  weightModes.push_back(ConvWeightMode::Wgt1OC);
  costBefore_ = flowCost;
  return StepStatus::Joined;
}

EngLinkCtx& TileContext::AddConnection() {
  EngLinkCtx& connection = connections.emplace_back();
  connection.step = &steps.back();
  connection.cfg = &cfgs.back();
  return connection;
}

// Moves a connection, which is data that one engine passes to others, from an earlier step to the
// last one. A step is a layer. This is for an engine that computes a part of both steps before it
// writes its result.
void TileContext::MoveConnection(EngLinkCtx& connection) {
  const auto position = std::ranges::find_if(
      connections, [&](const EngLinkCtx& other) { return &other == &connection; });
  connections.splice(connections.end(), connections, position);
  connection.step = &steps.back();
  connection.cfg = &cfgs.back();
}

// Returns whether the layer that was added last can be computed together with those before it. The
// caller must have described it.
StepStatus TileContext::CheckStep() {
  const TileCtx& step = steps.back();
  if (steps.size() > 1 && !ReadsAll(step)) return StepStatus::ReadsPart;
  if (!HasReadableTransposes(connections)) return StepStatus::BehindTransposer;
  const StepStatus status = CheckEngines(connections);
  if (status != StepStatus::Joined) return status;
  if (step.UsesConvolutionBuffer()) {
    ++countedSteps;
    if (steps.size() > 1) {
      ++fusedSteps;
      flowCost -= costBefore_;  // it only counts from the last convolution on
    }
  }
  return StepStatus::Joined;
}

void TileContext::SetMayBypassBuffer(bool mayBeDirect) {
  for (EngLinkCtx& connection : connections) connection.mayBeDirect = mayBeDirect;
}

bool TileContext::ReloadsTables() const {
  return std::ranges::any_of(
      tablePlaces, [](const auto& places) { return places.size() > 1 && places[0].isPingPong; });
}

}  // namespace quiren::zuna::V3_0
