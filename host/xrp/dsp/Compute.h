// What the operations take from host/kernels/, and the numbers that their records are full of.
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

// Runs the kernel, on XNNPACK where that is faster; refuses what it refuses.
void ComputeAll(const kernels::Operation& operation, kernels::Operands inputs,
                kernels::Operands outputs);
inline void Compute(const kernels::Operation& operation,
                    std::initializer_list<const Tensor*> inputs, const Tensor& output) {
  const Tensor* const outputs[] = {&output};
  ComputeAll(operation, kernels::Operands(inputs.begin(), inputs.size()), outputs);
}

// What a shift multiplies by.
inline double PowerOfTwo(int32_t shift) {
  constexpr int32_t kMost = 1000;  // beyond which nothing is left of a number
  return std::ldexp(1, std::clamp(shift, -kMost, kMost));
}
// A multiplier with 31 fractional bits, and how far it is shifted to the right or to the left.
inline double RightShifted(int32_t multiplier, int32_t shift) {
  return std::ldexp(multiplier, -31) / PowerOfTwo(shift);
}
inline double LeftShifted(int32_t multiplier, int32_t shift) {
  return std::ldexp(multiplier, -31) * PowerOfTwo(shift);
}
// The same for bytes that get another quantisation: the DSP shifts them 20 bits to the left first.
inline double RequantisingFactor(int32_t multiplier, int32_t shift) {
  return RightShifted(multiplier, shift) * (1 << 20);
}

inline uint8_t ToByte(double value, int32_t zeroPoint, int32_t low = 0, int32_t high = 255) {
  Require(zeroPoint >= 0 && zeroPoint <= 255, "a zero point is no byte");
  const int32_t byte = kernels::Round<uint8_t>(value, zeroPoint);
  return static_cast<uint8_t>(std::max(low, std::min(high, byte)));
}

inline vpu::Dims4 WithBatch(const vpu::Dims3& dims, uint32_t batch) {
  return {dims.d, dims.w, dims.h, batch};
}

// Outermost first.
inline kernels::Shape ToShape(const vpu::Dims4& dims) {
  kernels::Shape shape;
  for (const uint32_t extent : {dims.n, dims.h, dims.w, dims.d}) {
    Require(extent <= std::numeric_limits<int32_t>::max(), "an extent is too large");
    shape.Append(static_cast<int32_t>(extent));
  }
  return shape;
}

// Records count dimensions from the innermost one.
inline int32_t ToAxis(uint32_t fromInnermost) {
  Require(fromInnermost < 4, "there is no such axis");
  return 3 - static_cast<int32_t>(fromInnermost);
}

// A buffer as a tensor of bytes, or of another type.
inline Tensor In(const Call& call, size_t slot, const vpu::Dims4& dims, Type type = Type::kUInt8) {
  const void* data = call.In(slot, Count(dims), SizeOf(type));
  return {type, ToShape(dims), const_cast<void*>(data)};
}
inline Tensor Out(const Call& call, size_t slot, const vpu::Dims4& dims, Type type = Type::kUInt8) {
  return {type, ToShape(dims), call.Out(slot, Count(dims), SizeOf(type))};
}

// What the record lets through of the result.
template <class Params>
void SetBounds(const Params& params, kernels::Attributes& attributes) {
  Require(params.reluMin <= params.reluMax, "its bounds leave nothing");
  const double zeroPoint = params.zeroPtOutput;
  attributes.low = static_cast<float>(params.reluMin - zeroPoint);
  attributes.high = static_cast<float>(params.reluMax - zeroPoint);
}

// Writes f(byte) for each byte of a buffer.
template <class F>
void MapBytes(const Call& call, uint64_t count, F&& f) {
  const uint8_t* x = call.In(0, count);
  uint8_t* y = call.Out(0, count);
  uint8_t table[256];
  for (int byte = 0; byte < 256; ++byte) table[byte] = f(byte);
  for (uint64_t i = 0; i < count; ++i) y[i] = table[x[i]];
}

}  // namespace quiren::host::xrp
