#pragma once

#include "common/TargetId.h"
#include "compiler/graphite/FusionPatterns.h"
#include "proprietary/backends/zuna/Pooling.h"

namespace quiren::zuna::V1_X {

// What the layer does in a command that runs it with its neighbours; kNone when it runs alone.
inline compiler::FusionStage GetFusionStage(const qir::Layer& layer) {
  using enum compiler::FusionStage;
  using namespace qir;  // NOLINT: thirty kinds
  const auto* custom = layer.As<BackendCustomLayer>();
  if (custom) return IsCustomPoolingLayer(*custom) ? kPool : kNone;
  if (layer.Is<ChannelWiseBase>()) return kCw;
  if (layer.Is<Conv2DLayer, DepthwiseConv2DLayer, TransposeConv2DVariant, FullyConnectedLayer>()) {
    return kConv;
  }
  if (layer.Is<ElementWiseBase>() && !layer.Is<SquaredDifferenceLayer>()) return kEw;
  if (layer.Is<AbsLayer, NegLayer, SquareLayer>()) return kUn;
  if (layer.Is<ClipLayer, EluLayer, ExpLayer, HardSwishLayer, RecipLayer, ReLULayer, ReLU1Layer,
               ReLU6Layer, SigmoidLayer, SqrtLayer, TanhLayer>()) {
    return kAct;
  }
  if (layer.Is<PReluLayer>()) return kPRelu;
  if (layer.Is<Pool2DBase>()) return kPool;
  return layer.Is<ResizeLayer>() ? kResize : kNone;
}

// The layer that alone uses the result of this one, or null.
qir::Layer* GetNextInChain(const qir::Layer& layer);

// Layers that follow one another from here on, as long as they are alone in using a result.
compiler::FusionPattern GetStages(const qir::Layer& first);

// What an accelerator can run in one go, and of how many layers a pattern is.
std::span<const compiler::FusionPattern> GetFusionPatterns(compiler::TargetId::Kind target);
size_t GetLength(const compiler::FusionPattern& pattern);

}  // namespace quiren::zuna::V1_X
