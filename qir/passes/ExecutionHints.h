#pragma once

#include <unordered_map>

#include "common/TargetId.h"

namespace quiren::qir {

class Layer;

// Where a caller or a pass before planning wants a layer to run.
struct ExecutionHint {
  compiler::TargetId::Kind target = compiler::TargetId::UnknownTarget;
  uint8_t group = 0;
};

class ExecutionHintMap {
 public:
  // A hint that is there already stays.
  void AddHint(const Layer& layer, ExecutionHint hint) { hints_.emplace(&layer, hint); }

  // UnknownTarget, and 0, for a layer without a hint.
  compiler::TargetId::Kind GetHintTarget(const Layer& layer) const { return Get(layer).target; }
  uint8_t GetHintGroup(const Layer& layer) const { return Get(layer).group; }

  bool empty() const { return hints_.empty(); }

 private:
  ExecutionHint Get(const Layer& layer) const {
    const auto found = hints_.find(&layer);
    return found == hints_.end() ? ExecutionHint() : found->second;
  }

  std::unordered_map<const Layer*, ExecutionHint> hints_;
};

}  // namespace quiren::qir
