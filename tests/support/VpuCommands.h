#pragma once

#include <functional>
#include <string>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "tests/support/LayerText.h"

namespace quiren::test {

// The memory of a DSP that nothing is known about.
inline const vpu::LocalMemory kVpuMemory(101040, 104448, /*isContiguous=*/true);

// A single layer's command.
struct VpuCommand {
  template <typename Params>
  Params Get() const {
    return record.Get<Params>();
  }

  vpu::CommandRecord record;
  vpu::Failure failure;
};

// The command for a layer that is written as for MakeLayer. `set` sets its parameters.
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

// The array of a record, for matchers.
template <typename T, size_t n>
std::vector<int64_t> ToVector(const T (&values)[n]) {
  return {values, values + n};
}

}  // namespace quiren::test
