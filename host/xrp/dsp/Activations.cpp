#include <algorithm>
#include <cmath>

#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {
namespace {

// Returns the square root of x, or 1 divided by the root if `divides` is true.
double TakeRoot(double x, bool divides) {
  if (x <= 0) return divides ? std::numeric_limits<double>::infinity() : 0;
  return divides ? 1 / std::sqrt(x) : std::sqrt(x);
}

template <class T>
void TakeRoots(const vpu::TensorArithmeticQuantParams& params, const Call& call, bool divides) {
  const double factor = FactorFromLeftShift(params.outMultiplier, params.outShift);
  Require(static_cast<T>(params.zeroPtOutput) == params.zeroPtOutput, "a zero point is no byte");
  Map8Bit(call, Count(params.output, params.batchOut), [&](int byte) {
    const double x = 1.0 * static_cast<T>(byte) - params.zeroPtInput;
    return static_cast<uint8_t>(
        kernels::Round<T>(TakeRoot(x, divides) * factor, params.zeroPtOutput));
  });
}

// The values of the field `type` in records of root operations: the type of the elements, plus
// kDoesntDivide if the operation doesn't divide 1 by the root.
enum RootType { kFloat16Elements = 0, kUInt8 = 2, kInt8 = 4, kDoesntDivide = 1 };

template <class Params>
void CheckRootParams(const Params& params, size_t elementSize, bool divides) {
  Require(params.elemSize == elementSize, "there are no such elements");
  Require(((params.type & kDoesntDivide) == 0) == divides, "its type is another operation's");
  Require(Count(params.input, params.batchIn) == Count(params.output, params.batchOut),
          "the result has another size");
}

}  // namespace

void Relu(const vpu::ReluParams& params, const Call& call) {
  Map8Bit(call, Count(params.input, params.batch),
          [&](int x) { return std::min<int>(std::max<int>(x, params.reluMin), params.reluMax); });
}

// Logistic and Tanh multiply the elements of their input by a factor from the record. The products
// are in units of this size.
constexpr double kInputUnit = 1.0 / (1 << 27);

// Computes the logistic function of each 8-bit element. The result has the scale 1/256.
void Logistic(const vpu::LogisticParams& params, const Call& call) {
  const double inputScale =
      FactorFromLeftShift(params.input_multiplier, params.input_left_shift) * kInputUnit;
  Map8Bit(call, Count(params.input, params.batch), [&](double x) {
    return ToUInt8(256 / (1 + std::exp((params.zeroPtInput - x) * inputScale)),
                   params.zeroPtOutput);
  });
}

// Computes the hyperbolic tangent of each 8-bit element. The result has the scale 1/128.
void Tanh(const vpu::TanhParams& params, const Call& call) {
  const double inputScale =
      FactorFromLeftShift(params.input_multiplier, params.input_left_shift) * kInputUnit;
  Map8Bit(call, Count(params.input, params.batch), [&](int x) {
    return ToUInt8(128 * std::tanh((x - params.zeroPtInput) * inputScale), params.zeroPtOutput);
  });
}

// Computes the hard swish function, x * clamp(x + 3, 0, 6) / 6, of each 8-bit element. The record
// has a factor that brings x to a scale in which the function is computed, and one that brings the
// result to the scale of the output.
void HardSwish(const vpu::HardSwishParams& params, const Call& call) {
  const uint64_t count = Count(params.output, params.batchOut);
  Require(count == Count(params.input, params.batchIn), "the result has another size");

  // The multipliers of this record have 16 bits. Times kShortMultiplier, they are 32-bit
  // multipliers like those of other records.
  constexpr int kShortMultiplier = 1 << 16;
  const double inputFactor =
      FactorFromLeftShift(params.reluishMultiplier * kShortMultiplier, params.reluishShift);
  const double outputFactor =
      FactorFromLeftShift(params.outMultiplier * kShortMultiplier, params.outShift);

  // The DSP first multiplies x by kPreFactor. The record's factor then gives a 16-bit number, in
  // which kThree stands for 3.
  constexpr double kPreFactor = 128, kThree = 32768;
  const double inputScale = inputFactor * kPreFactor * 3 / kThree;
  Map8Bit(call, count, [&](int byte) {
    const int x = byte - params.zeroPtInput;
    const double gate = std::clamp(x * inputScale + 3, 0.0, 6.0) / 6;
    return ToUInt8(x * gate * (outputFactor * kPreFactor), params.zeroPtOutput, params.min,
                   params.max);
  });
}

// Computes a PReLU: negative elements are multiplied by a slope, which is the operation's second
// input. There is one slope for each channel, or a single one for all.
void PRelu(const vpu::PReluParams& params, const Call& call) {
  const uint64_t count = Count(params.input, params.batch), slopes = Count(params.elementCount);
  Require(count % slopes == 0, "its slopes don't fit the input");
  const uint8_t *x = call.GetInput(0, count), *alpha = call.GetInput(1, slopes);
  uint8_t* y = call.GetOutput(0, count);
  const double zeroX = params.zeroPtInput, zeroAlpha = params.zeroPtAlpha;
  // If the record has no multiplier for elements that aren't negative, they keep their scale.
  const double positiveFactor =
      params.posOutMultiplier == 0
          ? 1
          : FactorFromLeftShift(params.posOutMultiplier, params.posOutShift);
  const double negativeFactor = FactorFromRightShift(params.negOutMultiplier, params.negOutShift);
  for (uint64_t i = 0; i < count; ++i) {
    const double value = x[i] - zeroX;
    const double factor =
        value >= 0 ? positiveFactor : (alpha[i % slopes] - zeroAlpha) * negativeFactor;
    y[i] = ToUInt8(value * factor, params.zeroPtOutput, params.min, params.max);
  }
}

// Computes the square root of each half-precision element, or 1 divided by it for RSQRT. Results
// that are too large become the largest half-precision number.
void RootOfFloat16(const vpu::TensorArithmeticParams& params, const Call& call) {
  const bool divides = call.record.opType == vpu::OpType::RSQRT;
  CheckRootParams(params, sizeof(Float16), divides);
  Require((params.type & ~kDoesntDivide) == kFloat16Elements, "there are no such elements");
  const vpu::Dims4 dims = WithBatch(params.output, params.batchOut);
  const Tensor in = GetInput(call, 0, dims, Type::kFloat16),
               out = GetOutput(call, 0, dims, Type::kFloat16);
  const kernels::Elements<Float16> x(in), y(out);
  constexpr double kMaxHalf = 65504;
  for (int64_t i = 0; i < out.Count(); ++i) {
    y.Set(i, static_cast<float>(std::min(TakeRoot(x[i], divides), kMaxHalf)));
  }
}

// Computes the square root of each 8-bit element, or 1 divided by it for XFL_RSQRT_QUANT.
void RootOf8Bit(const vpu::TensorArithmeticQuantParams& params, const Call& call) {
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

// Computes a softmax along one axis, with 8-bit or half-precision elements. An 8-bit result has the
// scale 1/256.
void Softmax(const vpu::SoftmaxParams& params, const Call& call) {
  Require(params.elemSize == 1 || params.elemSize == 2, "there are no such elements");
  const bool isQuantised = params.elemSize == 1;
  const Type type = isQuantised ? Type::kUInt8 : Type::kFloat16;
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  Tensor x = GetInput(call, 0, dims, type), y = GetOutput(call, 0, dims, type);
  kernels::Attributes attributes{.axis = ToAxis(static_cast<uint32_t>(params.axis) - 1),
                                 .beta = params.beta};
  if (isQuantised) {
    // The record's factor already includes beta. Its products with the input have 26 fractional
    // bits.
    attributes.beta = 1;
    x.scale = static_cast<float>(
        FactorFromLeftShift(params.input_beta_multiplier, params.input_beta_left_shift) /
        (1 << 26));
    y.scale = 1.0f / 256;
  }
  Compute({Op::kSoftmax, attributes}, {&x}, y);
}

}  // namespace quiren::host::xrp
