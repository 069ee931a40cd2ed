#include <algorithm>

#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {

void Relu(const vpu::ReluParams& params, const Call& call) {
  const uint64_t count = Count(params.input, params.batch);
  const uint8_t* x = call.In(0, count);
  uint8_t* y = call.Out(0, count);
  for (uint64_t i = 0; i < count; ++i) {
    y[i] = std::min(std::max(x[i], params.reluMin), params.reluMax);
  }
}

}  // namespace quiren::host::xrp
