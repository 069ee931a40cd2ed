// Helpers for operations: they run kernels of host/kernels/, and convert what records hold, such as
// extents and factors, to what kernels take.
#pragma once

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "host/kernels/Elements.h"
#include "host/kernels/Kernels.h"
#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

using kernels::Op;
using kernels::Tensor;
using kernels::Type;

using enum vpu::DataCode;

// Runs a kernel, with XNNPACK where that is faster. Throws a Failure if the kernel doesn't take
// these operands.
void ComputeAll(const kernels::Operation& operation, kernels::Operands inputs,
                kernels::Operands outputs);
inline void Compute(const kernels::Operation& operation,
                    std::initializer_list<const Tensor*> inputs, const Tensor& output) {
  const Tensor* const outputs[] = {&output};
  ComputeAll(operation, kernels::Operands(inputs.begin(), inputs.size()), outputs);
}

// Returns 2^shift. A shift beyond 1000, which only a faulty record has, counts as 1000.
inline double PowerOfTwo(int32_t shift) {
  constexpr int32_t kMaxShift = 1000;
  return std::ldexp(1, std::clamp(shift, -kMaxShift, kMaxShift));
}
// Return the factor that a record holds as a multiplier with 31 fractional bits and a shift to the
// right or to the left.
inline double RightShifted(int32_t multiplier, int32_t shift) {
  return std::ldexp(multiplier, -31) / PowerOfTwo(shift);
}
inline double LeftShifted(int32_t multiplier, int32_t shift) {
  return std::ldexp(multiplier, -31) * PowerOfTwo(shift);
}
// Returns the factor between the scales of two quantised 8-bit tensors. Here the DSP shifts numbers
// 20 bits to the left before it multiplies them.
inline double RequantisingFactor(int32_t multiplier, int32_t shift) {
  return RightShifted(multiplier, shift) * (1 << 20);
}

// Returns value + zeroPoint, rounded, and limited to the range from `low` to `high`.
inline uint8_t ToByte(double value, int32_t zeroPoint, int32_t low = 0, int32_t high = 255) {
  Require(zeroPoint >= 0 && zeroPoint <= 255, "a zero point is no byte");
  const int32_t byte = kernels::Round<uint8_t>(value, zeroPoint);
  return static_cast<uint8_t>(std::max(low, std::min(high, byte)));
}

inline vpu::Dims4 WithBatch(const vpu::Dims3& dims, uint32_t batch) {
  return {dims.d, dims.w, dims.h, batch};
}

// Returns the extents in the order of kernels: batch, rows, columns, channels.
inline kernels::Shape ToShape(const vpu::Dims4& dims) {
  kernels::Shape shape;
  for (const uint32_t extent : {dims.n, dims.h, dims.w, dims.d}) {
    Require(extent <= std::numeric_limits<int32_t>::max(), "an extent is too large");
    shape.Append(static_cast<int32_t>(extent));
  }
  return shape;
}

// Returns the axis as kernels count it, from the batch on. Records count from the channels on.
inline int32_t ToAxis(uint32_t fromInnermost) {
  Require(fromInnermost < 4, "there is no such axis");
  return 3 - static_cast<int32_t>(fromInnermost);
}

// Return the input or output in a slot as a tensor.
inline Tensor In(const Call& call, size_t slot, const vpu::Dims4& dims, Type type = Type::kUInt8) {
  const void* data = call.In(slot, Count(dims), SizeOf(type));
  return {type, ToShape(dims), const_cast<void*>(data)};
}
inline Tensor Out(const Call& call, size_t slot, const vpu::Dims4& dims, Type type = Type::kUInt8) {
  return {type, ToShape(dims), call.Out(slot, Count(dims), SizeOf(type))};
}

// Sets the bounds to which a kernel clamps its result. Those of the record include the zero point.
template <class Params>
void SetBounds(const Params& params, kernels::Attributes& attributes) {
  Require(params.reluMin <= params.reluMax, "its bounds leave nothing");
  const double zeroPoint = params.zeroPtOutput;
  attributes.low = static_cast<float>(params.reluMin - zeroPoint);
  attributes.high = static_cast<float>(params.reluMax - zeroPoint);
}

// Writes f(byte) to the first output for each of the `count` bytes of the first input.
template <class F>
void MapBytes(const Call& call, uint64_t count, F&& f) {
  const uint8_t* x = call.In(0, count);
  uint8_t* y = call.Out(0, count);
  uint8_t table[256];
  for (int byte = 0; byte < 256; ++byte) table[byte] = f(byte);
  for (uint64_t i = 0; i < count; ++i) y[i] = table[x[i]];
}

}  // namespace quiren::host::xrp
