#include <algorithm>
#include <cmath>

#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {

void Relu(const vpu::ReluParams& params, const Call& call) {
  MapBytes(call, Count(params.input, params.batch),
           [&](int x) { return std::min<int>(std::max<int>(x, params.reluMin), params.reluMax); });
}

void Logistic(const vpu::LogisticParams& params, const Call& call) {
  const double step = LeftShifted(params.input_multiplier, params.input_left_shift) / (1 << 27);
  MapBytes(call, Count(params.input, params.batch), [&](int x) {
    return ToByte(256 / (1 + std::exp((params.zeroPtInput - x) * step)), params.zeroPtOutput);
  });
}

void Tanh(const vpu::TanhParams& params, const Call& call) {
  const double step = LeftShifted(params.input_multiplier, params.input_left_shift) / (1 << 27);
  MapBytes(call, Count(params.input, params.batch), [&](int x) {
    return ToByte(128 * std::tanh((x - params.zeroPtInput) * step), params.zeroPtOutput);
  });
}

void HardSwish(const vpu::HardSwishParams& params, const Call& call) {
  const uint64_t count = Count(params.output, params.batchOut);
  Require(count == Count(params.input, params.batchIn), "the result has another size");
  constexpr int kUnit = 1 << 16;  // of the short multipliers
  const double step =
      LeftShifted(params.reluishMultiplier * kUnit, params.reluishShift) * 384 / 32768;
  const double outputSteps = LeftShifted(params.outMultiplier * kUnit, params.outShift) * 128;
  MapBytes(call, count, [&](int byte) {
    const int x = byte - params.zeroPtInput;
    const double gate = std::clamp(x * step + 3, 0.0, 6.0) / 6;
    return ToByte(x * gate * outputSteps, params.zeroPtOutput, params.min, params.max);
  });
}

// Bytes become 1/256ths.
void Softmax(const vpu::SoftmaxParams& params, const Call& call) {
  Require(params.elemSize == 1 || params.elemSize == 2, "there are no such elements");
  const bool isQuantised = params.elemSize == 1;
  const Type type = isQuantised ? Type::kUInt8 : Type::kFloat16;
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  Tensor x = In(call, 0, dims, type), y = Out(call, 0, dims, type);
  kernels::Attributes attributes{.axis = ToAxis(params.axis - 1), .beta = params.beta};
  if (isQuantised) {
    attributes.beta = 1;
    x.scale = static_cast<float>(
        LeftShifted(params.input_beta_multiplier, params.input_beta_left_shift) / (1 << 26));
    y.scale = 1.0f / 256;
  }
  Compute({Op::kSoftmax, attributes}, {&x}, y);
}

}  // namespace quiren::host::xrp
