#pragma once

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

}  // namespace quiren::zuna::V1_X
