#include <algorithm>
#include <cmath>

#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {
namespace {

// Returns the square root of x, or 1 divided by it if `divides`.
double TakeRoot(double x, bool divides) {
  if (x <= 0) return divides ? std::numeric_limits<double>::infinity() : 0;
  return divides ? 1 / std::sqrt(x) : std::sqrt(x);
}

template <class T>
void TakeRoots(const vpu::TensorArithmeticQuantParams& params, const Call& call, bool divides) {
  const double factor = LeftShifted(params.outMultiplier, params.outShift);
  Require(static_cast<T>(params.zeroPtOutput) == params.zeroPtOutput, "a zero point is no byte");
  MapBytes(call, Count(params.output, params.batchOut), [&](int byte) {
    const double x = 1.0 * static_cast<T>(byte) - params.zeroPtInput;
    return static_cast<uint8_t>(
        kernels::Round<T>(TakeRoot(x, divides) * factor, params.zeroPtOutput));
  });
}

// The field `type` of an operation that takes roots: the type of its elements, plus a flag unless
// it divides 1 by the root.
enum RootType { kHalves = 0, kUInt8 = 2, kInt8 = 4, kDoesntDivide = 1 };

template <class Params>
void CheckRootParams(const Params& params, size_t elementSize, bool divides) {
  Require(params.elemSize == elementSize, "there are no such elements");
  Require(((params.type & kDoesntDivide) == 0) == divides, "its type is another operation's");
  Require(Count(params.input, params.batchIn) == Count(params.output, params.batchOut),
          "the result has another size");
}

}  // namespace

void Relu(const vpu::ReluParams& params, const Call& call) {
  MapBytes(call, Count(params.input, params.batch),
           [&](int x) { return std::min<int>(std::max<int>(x, params.reluMin), params.reluMax); });
}

// The input of logistic functions and of tanh has 27 fractional bits once the record's factor is
// applied.
constexpr double kInputUnit = 1.0 / (1 << 27);

// The result has the scale 1/256.
void Logistic(const vpu::LogisticParams& params, const Call& call) {
  const double inputScale =
      LeftShifted(params.input_multiplier, params.input_left_shift) * kInputUnit;
  MapBytes(call, Count(params.input, params.batch), [&](double x) {
    return ToByte(256 / (1 + std::exp((params.zeroPtInput - x) * inputScale)), params.zeroPtOutput);
  });
}

// The result has the scale 1/128.
void Tanh(const vpu::TanhParams& params, const Call& call) {
  const double inputScale =
      LeftShifted(params.input_multiplier, params.input_left_shift) * kInputUnit;
  MapBytes(call, Count(params.input, params.batch), [&](int x) {
    return ToByte(128 * std::tanh((x - params.zeroPtInput) * inputScale), params.zeroPtOutput);
  });
}

void HardSwish(const vpu::HardSwishParams& params, const Call& call) {
  const uint64_t count = Count(params.output, params.batchOut);
  Require(count == Count(params.input, params.batchIn), "the result has another size");
  // The factor between a multiplier of 16 bits, as this record has, and the same one with 32 bits.
  constexpr int kShortMultiplier = 1 << 16;
  // The DSP multiplies inputs by this first. It computes with 16 bits, where 32768 stands for 3.
  constexpr int kInputFactor = 128;
  const double inputScale =
      LeftShifted(params.reluishMultiplier * kShortMultiplier, params.reluishShift) *
      (kInputFactor * 3) / 32768;
  const double outputFactor =
      LeftShifted(params.outMultiplier * kShortMultiplier, params.outShift) * kInputFactor;
  MapBytes(call, count, [&](int byte) {
    const int x = byte - params.zeroPtInput;
    const double gate = std::clamp(x * inputScale + 3, 0.0, 6.0) / 6;
    return ToByte(x * gate * outputFactor, params.zeroPtOutput, params.min, params.max);
  });
}

// There is one slope for each channel, or one for all.
void PRelu(const vpu::PReluParams& params, const Call& call) {
  const uint64_t count = Count(params.input, params.batch), slopes = Count(params.elementCount);
  Require(count % slopes == 0, "its slopes don't fit the input");
  const uint8_t *x = call.In(0, count), *alpha = call.In(1, slopes);
  uint8_t* y = call.Out(0, count);
  const double zeroX = params.zeroPtInput, zeroAlpha = params.zeroPtAlpha;
  const double positiveFactor =
      params.posOutMultiplier == 0 ? 1 : LeftShifted(params.posOutMultiplier, params.posOutShift);
  const double negativeFactor = RightShifted(params.negOutMultiplier, params.negOutShift);
  for (uint64_t i = 0; i < count; ++i) {
    const double value = x[i] - zeroX;
    const double factor =
        value >= 0 ? positiveFactor : (alpha[i % slopes] - zeroAlpha) * negativeFactor;
    y[i] = ToByte(value * factor, params.zeroPtOutput, params.min, params.max);
  }
}

void RootOfHalves(const vpu::TensorArithmeticParams& params, const Call& call) {
  const bool divides = call.record.opType == vpu::OpType::RSQRT;
  CheckRootParams(params, sizeof(Float16), divides);
  Require((params.type & ~kDoesntDivide) == kHalves, "there are no such elements");
  const vpu::Dims4 dims = WithBatch(params.output, params.batchOut);
  const Tensor in = In(call, 0, dims, Type::kFloat16), out = Out(call, 0, dims, Type::kFloat16);
  const kernels::Elements<Float16> x(in), y(out);
  constexpr double kMaxHalf = 65504;
  for (int64_t i = 0; i < out.Count(); ++i) {
    y.Set(i, static_cast<float>(std::min(TakeRoot(x[i], divides), kMaxHalf)));
  }
}

void RootOfBytes(const vpu::TensorArithmeticQuantParams& params, const Call& call) {
  const bool divides = call.record.opType == vpu::OpType::XFL_RSQRT_QUANT;
  CheckRootParams(params, 1, divides);
  switch (params.type & ~kDoesntDivide) {
    case kUInt8:
      return TakeRoots<uint8_t>(params, call, divides);
    case kInt8:
      return TakeRoots<int8_t>(params, call, divides);
    default:
      throw Failure(Code::kInvalidArgument, "there are no such elements");
  }
}

// A quantised result has the scale 1/256.
void Softmax(const vpu::SoftmaxParams& params, const Call& call) {
  Require(params.elemSize == 1 || params.elemSize == 2, "there are no such elements");
  const bool isQuantised = params.elemSize == 1;
  const Type type = isQuantised ? Type::kUInt8 : Type::kFloat16;
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  Tensor x = In(call, 0, dims, type), y = Out(call, 0, dims, type);
  kernels::Attributes attributes{.axis = ToAxis(static_cast<uint32_t>(params.axis) - 1),
                                 .beta = params.beta};
  if (isQuantised) {
    attributes.beta = 1;
    // With the record's factor, the input has 26 fractional bits.
    x.scale = static_cast<float>(
        LeftShifted(params.input_beta_multiplier, params.input_beta_left_shift) / (1 << 26));
    y.scale = 1.0f / 256;
  }
  Compute({Op::kSoftmax, attributes}, {&x}, y);
}

}  // namespace quiren::host::xrp
