#include "proprietary/backends/zuna/v1/FusionStages.h"

namespace quiren::zuna::V1_X {

using compiler::TargetId;
using qir::Layer;

namespace {

using enum FusionStage;

// Which layers one command can compute, in this order. ZUNA 1.7 and 2.0 each add patterns to those
// of the version before.
// clang-format off
constexpr FusionPattern kPatterns[] = {
    {kConv, kCw}, {kConv, kUn}, {kConv, kAct}, {kConv, kPRelu}, {kConv, kPool}, {kEw, kPool},
    {kUn, kPool}, {kCw, kPool}, {kEw, kAct}, {kCw, kAct}, {kUn, kAct}, {kCw, kPRelu}, {kUn, kPRelu},
    {kAct, kCw}, {kAct, kUn}, {kPRelu, kCw}, {kPRelu, kUn}, {kAct, kPool}, {kPRelu, kPool},
    {kPool, kCw}, {kPool, kUn}, {kPool, kAct}, {kPool, kPRelu}, {kResize, kCw}, {kResize, kUn},
    {kResize, kAct}, {kResize, kPRelu},
    {kConv, kCw, kAct}, {kConv, kUn, kAct}, {kConv, kCw, kPRelu}, {kConv, kUn, kPRelu},
    {kConv, kCw, kPool}, {kConv, kUn, kPool}, {kConv, kAct, kPool}, {kConv, kPRelu, kPool},
    {kConv, kAct, kCw}, {kConv, kAct, kUn}, {kConv, kPRelu, kCw}, {kConv, kPRelu, kUn},
    {kConv, kPool, kAct}, {kConv, kPool, kPRelu}, {kConv, kPool, kCw}, {kConv, kPool, kUn},
    {kEw, kAct, kPool}, {kUn, kAct, kPool}, {kCw, kAct, kPool}, {kCw, kPRelu, kPool},
    {kUn, kPRelu, kPool}, {kAct, kCw, kPool}, {kAct, kUn, kPool}, {kPRelu, kCw, kPool},
    {kPRelu, kUn, kPool}, {kPool, kCw, kAct}, {kPool, kUn, kAct}, {kPool, kCw, kPRelu},
    {kPool, kUn, kPRelu}, {kPool, kAct, kCw}, {kPool, kPRelu, kCw}, {kPool, kPRelu, kUn},
    {kResize, kCw, kAct}, {kResize, kUn, kAct}, {kResize, kCw, kPRelu}, {kResize, kUn, kPRelu},
    {kResize, kAct, kCw}, {kResize, kPRelu, kCw}, {kResize, kPRelu, kUn},
    {kConv, kCw, kAct, kPool}, {kConv, kUn, kAct, kPool}, {kConv, kCw, kPRelu, kPool},
    {kConv, kUn, kPRelu, kPool}, {kConv, kAct, kCw, kPool}, {kConv, kAct, kUn, kPool},
    {kConv, kPRelu, kCw, kPool}, {kConv, kPRelu, kUn, kPool}, {kConv, kPool, kCw, kAct},
    {kConv, kPool, kUn, kAct}, {kConv, kPool, kCw, kPRelu}, {kConv, kPool, kUn, kPRelu},
    {kConv, kPool, kAct, kCw}, {kConv, kPool, kAct, kUn}, {kConv, kPool, kPRelu, kCw},
    {kConv, kPool, kPRelu, kUn},
    // ZUNA 1.7 and later versions can also run these patterns.
    {kConv, kEw},
    {kConv, kEw, kAct}, {kConv, kEw, kPRelu},
    // ZUNA 2.0 and 2.1 can also run these patterns.
    {kConv, kAct, kEw}, {kConv, kPRelu, kEw},
};
// clang-format on
// How many of these patterns ZUNA 1.5 and 1.7 have: the first ones of the list.
constexpr size_t kPatterns1_5 = 82, kPatterns1_7 = 85;
static_assert(std::size(kPatterns) == 87);

}  // namespace

std::span<const FusionPattern> GetFusionPatterns(TargetId::Kind target) {
  const std::span all = kPatterns;
  return target == TargetId::ZUNA_1_5   ? all.first(kPatterns1_5)
         : target == TargetId::ZUNA_1_7 ? all.first(kPatterns1_7)
                                        : all;
}

size_t CountStages(const FusionPattern& pattern) {
  return llvm::find(pattern, FusionStage::kNone) - pattern.begin();
}

// Returns whether the layer is a depthwise convolution that needs a command of its own.
static bool IsLargeDepthwise(const Layer& layer) {
  constexpr uint32_t kMaxSharedChannels = 1023;
  return layer.Is<qir::DepthwiseConv2DLayer>() &&
         layer.GetOutput()->shape.Back() > kMaxSharedChannels;
}

// Returns the layer that may follow this one in the same command: the only reader of its only
// result. Returns nullptr if there is none, or if this layer is a large depthwise convolution.
Layer* GetNextInChain(const Layer& layer) {
  if (!layer.HasSingleOutput() || !layer.GetOutput()->HasSingleUse()) return nullptr;
  if (IsLargeDepthwise(layer)) return nullptr;

  // Layers with different owners belong to different commands.
  Layer* reader = layer.GetOutput()->uses.begin()->user;
  return reader->GetOwner() == layer.GetOwner() ? reader : nullptr;
}

// Returns what kinds of layers `first` and up to three layers behind it are, to compare them with
// the patterns that one command can compute.
FusionPattern GetChainStages(const Layer& first) {
  FusionPattern stages{};
  const Layer* layer = &first;
  for (size_t i = 0; i < stages.size() && layer; ++i, layer = GetNextInChain(*layer)) {
    stages[i] = GetFusionStage(*layer);
  }
  return stages;
}

}  // namespace quiren::zuna::V1_X
