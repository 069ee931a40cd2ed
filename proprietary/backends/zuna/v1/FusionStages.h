#pragma once

#include <array>
#include <span>

#include "common/TargetId.h"
#include "proprietary/backends/zuna/Pooling.h"

namespace quiren::zuna::V1_X {

// What a layer does when the accelerator runs it in one go with its neighbours.
enum class FusionStage : uint8_t {
  kNone = 0,
  kCw = 1,    // channel-wise arithmetic
  kConv = 2,  // convolution, transposed convolution, fully connected
  kEw = 5,    // element-wise arithmetic
  kUn = 6,    // abs, neg, square
  kAct = 7,   // activation without parameters of its own
  kPRelu = 8,
  kPool = 10,  // two-dimensional pooling
  kResize = 12,
};

// The stages of two to four layers that follow one another, first layer first.
using FusionPattern = std::array<FusionStage, 4>;

// What the layer does in a command that runs it with its neighbours; kNone when it runs alone.
inline FusionStage GetFusionStage(const qir::Layer& layer) {
  using enum FusionStage;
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
FusionPattern GetStages(const qir::Layer& first);

// What an accelerator can run in one go, and of how many layers a pattern is.
std::span<const FusionPattern> GetFusionPatterns(compiler::TargetId::Kind target);
size_t GetLength(const FusionPattern& pattern);

}  // namespace quiren::zuna::V1_X
