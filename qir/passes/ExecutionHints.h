#pragma once

#include <unordered_map>

#include "common/TargetId.h"

namespace quiren::qir {

class Layer;

// Tells where a caller or a pass would like a layer to run. The planner follows the hint if it can.
struct ExecutionHint {
  compiler::TargetId::Kind target = compiler::TargetId::UnknownTarget;
  uint8_t group = 0;  // layers of different groups are compiled separately
};

class ExecutionHintMap {
 public:
  // Does nothing if the layer has a hint already.
  void AddHint(const Layer& layer, ExecutionHint hint) { hints_.emplace(&layer, hint); }

  // Return what the layer's hint says, or UnknownTarget and 0 if it has none.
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
