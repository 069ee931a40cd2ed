#pragma once

#include <fmt/ranges.h>

#include <string>

#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"

namespace quiren::test {

// Returns a line for each command of ZUNA 1.5 to 2.1. Offsets are left out if they are all 0, and
// steps if they are all 1:
//
//   LoadLayer 1x4x4x8 from 0,2,0,0 step 2,1,1 -> 1x4x4x8
inline std::string ToText(const zuna::V1_X::ci::CommandInfoList& commands) {
  using namespace zuna::V1_X::ci;  // NOLINT
  const auto getShape = [](const CIShape& shape) {
    return fmt::format("{}x{}x{}x{}", shape.n, shape.h, shape.w, shape.c);
  };
  const auto getOffsetAndSteps = [](const TensorView& view) {
    std::string text;
    if (view.offset != std::array<uint32_t, 4>{}) {
      text += fmt::format(" from {}", fmt::join(view.offset, ","));
    }
    if (view.pitchMultiplier != std::array<int32_t, 3>{1, 1, 1}) {
      text += fmt::format(" step {}", fmt::join(view.pitchMultiplier, ","));
    }
    return text;
  };
  const auto getName = [](const qir::Layer& layer) {
    const auto* group = layer.As<qir::CompositeLayer>();
    if (!group) return std::string(layer.GetKindName());
    std::string name;
    for (const qir::Layer& member : group->layers) {
      name += (name.empty() ? "" : "+") + std::string(member.GetKindName());
    }
    return name;
  };
  std::string text;
  for (const CommandInfo& command : commands) {
    text += fmt::format("{} {}{}{}{}{} -> {}{}{}", getName(*command.layer),
                        getShape(command.inputShape), getOffsetAndSteps(command.input()),
                        command.readsTransposed ? " transposed" : "",
                        command.second() ? " second" : "", command.weight() ? " weight" : "",
                        getShape(command.outputShape), getOffsetAndSteps(command.output()),
                        command.writesTransposed ? " transposed" : "");
    if (command.boxIndex != 0) text += fmt::format(" box {}", command.boxIndex);
    if (command.reshapeShape != CIShape()) text += " as " + getShape(command.reshapeShape);
    text += "\n";
  }
  return text;
}

}  // namespace quiren::test
