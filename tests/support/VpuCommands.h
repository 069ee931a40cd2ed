#pragma once

#include <functional>
#include <string>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "tests/support/LayerText.h"

namespace quiren::test {

// The local memory that the compiler assumes for an unknown DSP: two banks, with their sizes in
// bytes.
inline const vpu::LocalMemory kVpuMemory(/*bank0=*/101040, /*bank1=*/104448, /*isContiguous=*/true);

// The command for a layer, or the reason why there is none.
struct VpuCommand {
  template <typename Params>
  Params Get() const {
    return record.Get<Params>();
  }

  vpu::CommandRecord record;
  vpu::Failure failure;
};

// Returns the command that the vision DSP gets for a layer. `text` is written as for MakeLayer in
// LayerText.h, and `set` changes the layer's parameters.
template <typename Layer>
VpuCommand PlanVpuCommand(const std::string& text, const std::function<void(Layer&)>& set = {},
                          const vpu::LocalMemory& memory = kVpuMemory) {
  qir::Context context;
  qir::GraphBuilder builder(*context.GetModule().AddGraph());
  Layer& layer = *MakeLayer<Layer>(builder, text);
  if (set) set(layer);
  layer.DeriveParameters();
  VpuCommand command;
  command.failure = vpu::PlanCommand(layer, memory, command.record);
  return command;
}

// Returns an array of a record in a form that matchers such as ElementsAre can print.
template <typename T, size_t n>
std::vector<int64_t> ToVector(const T (&values)[n]) {
  return {values, values + n};
}

}  // namespace quiren::test
