// Operations of the simulated vision DSP that reduce or normalise a tensor along some of its
// dimensions.

#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {
namespace {

// Returns an input with `count` half-precision numbers, such as the factors of a normalisation.
Tensor GetParameters(const Call& call, size_t slot, uint32_t count) {
  return GetInput(call, slot, {count, 1, 1, 1}, Type::kFloat16);
}

}  // namespace

// Computes the mean of an 8-bit tensor along all dimensions that have the extent 1 in the result.
void Mean(const vpu::MeanParams& params, const Call& call) {
  Tensor x = GetInput(call, 0, params.input), y = GetOutput(call, 0, params.output);
  kernels::Attributes attributes;
  for (size_t i = 0; i < y.shape.rank(); ++i) {
    if (y.shape[i] == 1) {
      attributes.dimensions.push_back(static_cast<int32_t>(i));
    } else {
      Require(y.shape[i] == x.shape[i], "the result has other extents");
    }
  }
  x.zeroPoint = params.zeroPtInput;
  y.zeroPoint = params.zeroPtOutput;
  // qFlag is set if the input and the result have different scales or zero points.
  if (params.qFlag) {
    // The record doesn't hold the two scales, but only their quotient, input / result. The kernel
    // needs no more than this quotient, so use it as x.scale, and leave y.scale at 1.
    const double quotient = GetRequantisingFactor(params.multiplierOut, params.shiftOut);
    x.scale = static_cast<float>(quotient);
  }

  if (attributes.dimensions.empty()) {
    // No dimension is reduced, so only convert the scale and the zero point. With an empty list of
    // dimensions, Op::kMean would reduce all of them.
    Compute({Op::kConvert}, {&x}, y);
  } else {
    Compute({Op::kMean, attributes}, {&x}, y);
  }
}

// Reduces a tensor to its smallest or largest elements along some dimensions. For Booleans, that
// tells whether any element is true.
void Reduce(const vpu::ReduceParams& params, const Call& call) {
  enum ReduceType : uint8_t { kMinimum = 1, kMaximum = 2, kAny = 3 };
  Require(params.type >= kMinimum && params.type <= kAny, "there is no such operation");
  const Type type = params.type == kAny ? Type::kBool : Type::kUInt8;
  const Tensor x = GetInput(call, 0, params.input, type),
               y = GetOutput(call, 0, params.output, type);
  const bool isReduced[] = {params.axis.n != 0, params.axis.h != 0, params.axis.w != 0,
                            params.axis.d != 0};
  kernels::Attributes attributes;
  for (int32_t i = 0; i < 4; ++i) {
    if (isReduced[i]) attributes.dimensions.push_back(i);
    Require(y.shape[i] == (isReduced[i] ? 1 : x.shape[i]), "the result has other extents");
  }
  Require(!attributes.dimensions.empty(), "it has no axes");
  Compute({params.type == kMinimum ? Op::kReduceMin : Op::kReduceMax, attributes}, {&x}, y);
}

void TopK(const vpu::TopKParams& params, const Call& call) {
  vpu::Dims4 dims = WithBatch(params.input, params.batch);
  const Tensor x = GetInput(call, 0, dims);
  dims.d = params.numLargestVal;
  const Tensor values = GetOutput(call, 0, dims), indexes = GetOutput(call, 1, dims, Type::kInt32);
  const Tensor *const inputs[] = {&x}, *const outputs[] = {&values, &indexes};
  ComputeAll({Op::kTopK}, inputs, outputs);
}

void ArgMinMax(const vpu::ArgParams& params, const Call& call) {
  Require(params.inDataType == kDataUInt8 || params.inDataType == kDataInt8,
          "there are no such elements");
  Require(params.type <= 1, "there is no such operation");
  const Tensor x =
      GetInput(call, 0, params.input, params.inDataType == kDataUInt8 ? Type::kUInt8 : Type::kInt8);
  const Tensor y = GetOutput(call, 0, params.output, Type::kInt32);
  Compute({params.type == 1 ? Op::kArgMax : Op::kArgMin, {.axis = ToAxis(params.config)}}, {&x}, y);
}

// Divides an 8-bit tensor by its Euclidean length along an axis. The result has the zero point 128
// and the scale 1/128.
void L2Norm(const vpu::L2NormParams& params, const Call& call) {
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  Tensor x = GetInput(call, 0, dims), y = GetOutput(call, 0, dims);
  x.zeroPoint = params.zeroPtInput;
  y.scale = 1.0f / 128;
  y.zeroPoint = 128;
  Compute({Op::kL2Norm, {.axis = params.axis}}, {&x}, y);
}

void InstanceNorm(const vpu::InstanceNormParams& params, const Call& call) {
  Require(params.elemSize == 2, "there are no such elements");
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  const uint32_t count = params.perChannel ? dims.d : 1;
  const Tensor x = GetInput(call, 0, dims, Type::kFloat16);
  const Tensor gamma = GetParameters(call, 1, count), beta = GetParameters(call, 2, count);
  Compute({Op::kInstanceNorm, {.epsilon = params.epsilon}}, {&x, &gamma, &beta},
          GetOutput(call, 0, dims, Type::kFloat16));
}

void LayerNorm(const vpu::LayerNormParams& params, const Call& call) {
  Require(params.elemSize == 2, "there are no such elements");
  const auto isAxis = [](int8_t axis) { return axis >= -3 && axis <= -1; };
  Require(isAxis(params.beginNormAxis) && isAxis(params.beginParamsAxis), "there is no such axis");
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  const Tensor x = GetInput(call, 0, dims, Type::kFloat16);
  const auto count = static_cast<uint32_t>(x.shape.Count(4 + params.beginParamsAxis, 4));
  const Tensor gamma = GetParameters(call, 1, count), beta = GetParameters(call, 2, count);
  Compute({Op::kLayerNorm, {.axis = params.beginNormAxis}}, {&x, &gamma, &beta},
          GetOutput(call, 0, dims, Type::kFloat16));
}

}  // namespace quiren::host::xrp
