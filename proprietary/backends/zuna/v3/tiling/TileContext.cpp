#include "proprietary/backends/zuna/v3/tiling/TileContext.h"

#include <algorithm>

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

// Returns whether a step reads all rows and columns of its input. Strided windows may leave out the
// last ones.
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
  const auto reaches = [](uint32_t kernel, uint32_t dilation, uint32_t stride, uint32_t output,
                          uint32_t padding, uint32_t input) {
    return uint64_t{kernel - 1} * dilation + 1 + uint64_t{output - 1} * stride >=
           uint64_t{padding} + input;
  };
  const NNPadding& padding = step.padding;
  return reaches(step.kernel.width, step.dilation.width, step.stride.width, step.output.w,
                 padding.left + padding.right, step.input.w) &&
         reaches(step.kernel.height, step.dilation.height, step.stride.height, step.output.h,
                 padding.top + padding.bottom, step.input.h);
}

// Returns whether only the element-wise engine and stores read what a transposer and the engines
// behind it have written. Otherwise the flow can't join the others.
bool HasReadableTransposes(const EngLinks& links) {
  bool isBehindTransposer = false;
  for (const EngLinkCtx& link : links) {
    isBehindTransposer |= link.sb.producer == kTnps;
    if (isBehindTransposer && link.sb.consumers & ~(kEwe | kSte)) return false;
  }
  return true;
}

// From one convolution to the next, each engine can write once and read once.
StepStatus CheckEngines(const EngLinks& links) {
  uint8_t writers = 0, readers = 0;
  for (const EngLinkCtx& link : links) {
    const SBCtx& sb = link.sb;
    if (sb.producer == kConv) {
      writers = kConv;
      readers = sb.consumers;
      continue;
    }

    // The element-wise engine reads its second operand besides the first one. It must be the only
    // pixel of a global pool, or come from the loader. The latter is only possible if no pool,
    // transposer or resize has written since the last convolution.
    const auto* ewe = sb.FindConsumerData<EweData>();
    if (ewe && ewe->isSecondInput) {
      const auto* pool = std::get_if<PoolData>(&sb.producerData);
      const bool isLoaded =
          sb.producer == kSbl && !(writers & (kAdec | kPool | kTnps | kResz | kSte));
      if (!isLoaded && !(pool && pool->isGlobal && ewe->broadcastsPicture)) {
        return StepStatus::SharedEngine;
      }
      writers |= sb.producer;
      continue;
    }

    if (sb.producer & writers) return StepStatus::SharedEngine;
    if (sb.consumers & readers) {
      return &link == &links.back() && sb.consumers & readers & kSte ? StepStatus::StoredTwice
                                                                     : StepStatus::SharedEngine;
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

void TileContext::Reset() {
  links.clear();
  linkPlaces.clear();
  steps.clear();
  cfgs.clear();
  weightModes.clear();
  cbPlaces.clear();
  cb = {};
  for (auto& list : tables) list.clear();
  for (auto& list : tablePlaces) list.clear();
  countedSteps = fusedSteps = flowCost = 0;
}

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

EngLinkCtx& TileContext::AddLink() {
  EngLinkCtx& link = links.emplace_back();
  link.step = &steps.back();
  link.cfg = &cfgs.back();
  return link;
}

void TileContext::MoveLink(EngLinkCtx& link) {
  const auto position =
      std::ranges::find_if(links, [&](const EngLinkCtx& other) { return &other == &link; });
  links.splice(links.end(), links, position);
  link.step = &steps.back();
  link.cfg = &cfgs.back();
}

StepStatus TileContext::CheckStep() {
  const TileCtx& step = steps.back();
  if (steps.size() > 1 && !ReadsAll(step)) return StepStatus::ReadsPart;
  if (!HasReadableTransposes(links)) return StepStatus::BehindTransposer;
  const StepStatus status = CheckEngines(links);
  if (status != StepStatus::Joined) return status;
  if (step.UsesConvolutionBuffer()) {
    ++countedSteps;
    if (steps.size() > 1) {
      ++fusedSteps;
      flowCost -= costBefore_;
    }
  }
  return StepStatus::Joined;
}

void TileContext::SetLinksInFlow(bool mayBeDirect) {
  for (EngLinkCtx& link : links) link.mayBeDirect = mayBeDirect;
}

bool TileContext::ReloadsTables() const {
  return std::ranges::any_of(
      tablePlaces, [](const auto& places) { return places.size() > 1 && places[0].isPingPong; });
}

}  // namespace quiren::zuna::V3_0
