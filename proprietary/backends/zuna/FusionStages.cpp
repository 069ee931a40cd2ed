/*
 * Follows a chain of layers through results that have a single use, and notes each layer's stage
 * in the form that the targets' pattern tables use.
 */
#include "proprietary/backends/zuna/FusionStages.h"

namespace quiren::zuna::V1_X {

using compiler::FusionPattern;
using compiler::FusionStage;
using compiler::TargetId;
using qir::Layer;

std::span<const FusionPattern> GetFusionPatterns(TargetId::Kind target) {
  if (target == TargetId::ZUNA_1_5) return compiler::kFusionPatterns1_5;
  if (target == TargetId::ZUNA_1_7) return compiler::kFusionPatterns1_7;
  return compiler::kFusionPatterns2_0;
}

// A pattern without kNone has the full length of the array, because the search then stops at its
// end.
size_t GetLength(const FusionPattern& pattern) {
  return llvm::find(pattern, FusionStage::kNone) - pattern.begin();
}

Layer* GetNextInChain(const Layer& layer) {
  constexpr uint32_t kMaxDepthwiseChannels = 1023;
  if (!layer.HasSingleOutput() || !layer.GetOutput()->HasSingleUse()) return nullptr;
  const bool isDepthwise = layer.Is<qir::DepthwiseConv2DLayer>();
  // A depthwise result with 1023 channels can continue the chain, but one with 1024 ends it.
  if (isDepthwise && layer.GetOutput()->shape.Back() > kMaxDepthwiseChannels) return nullptr;
  Layer* next = layer.GetOutput()->uses.begin()->user;
  return next->GetOwner() == layer.GetOwner() ? next : nullptr;
}

FusionPattern GetStages(const Layer& first) {
  FusionPattern stages{};
  const Layer* layer = &first;
  // A kNone layer doesn't end the walk, so later stages can follow it, but GetLength doesn't count
  // them.
  for (size_t i = 0; i < stages.size() && layer; ++i, layer = GetNextInChain(*layer)) {
    stages[i] = GetFusionStage(*layer);
  }
  return stages;
}

}  // namespace quiren::zuna::V1_X
