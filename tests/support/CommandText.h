#pragma once

#include <fmt/ranges.h>

#include <string>

#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"

namespace quiren::test {

// Returns a line for each command of ZUNA 1.5 to 2.1. It has the command's layer, the extents
// (N, H, W, C) that the command reads, and those that it writes:
//
//   LoadLayer 1x4x4x8 from 0,2,0,0 step 2,1,1 -> 1x4x4x8
//
// Other words are there only where a command needs them:
//
//   A+B         the layers of a command that runs several
//   from        where the part that is read or written begins: N, H, W, C
//   step        the steps over rows, batch and columns, in this order: 2,1,1 takes every second row
//   transposed  the command exchanges rows and columns while it reads or writes
//   second      the command has a second input, such as that of an addition
//   weight      the command has a filter that isn't constant
//   box         the box that the command of a CropAndResizeLayer computes, unless it is box 0
//   as          the extents in which a reshape writes the result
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
