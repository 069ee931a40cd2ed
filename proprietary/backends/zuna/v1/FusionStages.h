#pragma once

#include <array>
#include <span>

#include "common/TargetId.h"
#include "proprietary/backends/zuna/Pooling.h"

namespace quiren::zuna::V1_X {

// One command can run up to four layers that follow one another ("fusion"). A stage says what a
// layer does in such a command.
enum class FusionStage : uint8_t {
  kNone = 0,  // the layer needs a command of its own
  kCw = 1,    // channel-wise arithmetic
  kConv = 2,  // convolution, transposed convolution, fully connected
  kEw = 5,    // element-wise arithmetic
  kUn = 6,    // abs, neg, square
  kAct = 7,   // activations such as ReLU, and exp, recip, sqrt
  kPRelu = 8,
  kPool = 10,  // two-dimensional pooling
  kResize = 12,
};

// The stages of up to four layers that follow one another, first layer first. The rest is kNone.
using FusionPattern = std::array<FusionStage, 4>;

inline FusionStage GetFusionStage(const qir::Layer& layer) {
  using enum FusionStage;
  using namespace qir;  // NOLINT: many of its layers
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

// Returns the layer that can follow this one in a command: the only user of its only result, in the
// same list of layers, which is the graph or a CompositeLayer. Returns nullptr if there is no such
// user, and for depthwise convolutions with more than 1023 output channels.
qir::Layer* GetNextInChain(const qir::Layer& layer);

// Returns the stages of `first` and of up to three layers that can follow it in a command.
FusionPattern GetChainStages(const qir::Layer& first);

// Returns the patterns of layers that the target can run in one command. They aren't sorted by
// length. If several match, callers should prefer the longest one.
std::span<const FusionPattern> GetFusionPatterns(compiler::TargetId::Kind target);
// Returns how many stages the pattern has, that is, how many layers it stands for.
size_t CountStages(const FusionPattern& pattern);

}  // namespace quiren::zuna::V1_X
