// Helpers for the operations of the vision DSP. They run the kernels of host/kernels/, and convert
// extents and factors from the form that command records have to the one that kernels take.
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

// Run a kernel. ComputeAll takes a list of outputs, and Compute a single output. Both functions use
// XNNPACK where that is faster. They throw a Failure if the kernel can't be computed, for example
// because it doesn't take these operands.
void ComputeAll(const kernels::Operation& operation, kernels::Operands inputs,
                kernels::Operands outputs);
inline void Compute(const kernels::Operation& operation,
                    std::initializer_list<const Tensor*> inputs, const Tensor& output) {
  const Tensor* const outputs[] = {&output};
  ComputeAll(operation, kernels::Operands(inputs.begin(), inputs.size()), outputs);
}

// Returns 2^shift. Only a faulty record has a shift beyond 1000, which counts as 1000.
inline double PowerOfTwo(int32_t shift) {
  constexpr int32_t kMaxShift = 1000;
  return std::ldexp(1, std::clamp(shift, -kMaxShift, kMaxShift));
}
// Return the factor that a record stores as two integers, `multiplier` and `shift`. The factor is
// multiplier / 2^31, shifted by `shift` bits. Some records shift to the right, which makes the
// factor smaller, and others to the left.
inline double FactorFromRightShift(int32_t multiplier, int32_t shift) {
  return std::ldexp(multiplier, -31) / PowerOfTwo(shift);
}
inline double FactorFromLeftShift(int32_t multiplier, int32_t shift) {
  return std::ldexp(multiplier, -31) * PowerOfTwo(shift);
}
// Returns the factor by which an 8-bit tensor is converted to another scale. The record's own
// factor is smaller, because the DSP shifts numbers 20 bits to the left before it multiplies them.
inline double GetRequantisingFactor(int32_t multiplier, int32_t shift) {
  return FactorFromRightShift(multiplier, shift) * (1 << 20);
}

// Returns the rounded `value` plus `zeroPoint`, limited to the range from `low` to `high`.
inline uint8_t ToUInt8(double value, int32_t zeroPoint, int32_t low = 0, int32_t high = 255) {
  Require(zeroPoint >= 0 && zeroPoint <= 255, "a zero point is no byte");
  const int32_t byte = kernels::Round<uint8_t>(value, zeroPoint);
  return static_cast<uint8_t>(std::max(low, std::min(high, byte)));
}

inline vpu::Dims4 WithBatch(const vpu::Dims3& dims, uint32_t batch) {
  return {dims.d, dims.w, dims.h, batch};
}

// Returns the extents in the order that kernels have: batch, rows, columns, channels.
inline kernels::Shape ToShape(const vpu::Dims4& dims) {
  kernels::Shape shape;
  for (const uint32_t extent : {dims.n, dims.h, dims.w, dims.d}) {
    Require(extent <= std::numeric_limits<int32_t>::max(), "an extent is too large");
    shape.Append(static_cast<int32_t>(extent));
  }
  return shape;
}

// Returns the axis as kernels count it: 0 is the batch. Many records count from the innermost one,
// as `fromInnermost` does: 0 is the channels.
inline int32_t ToAxis(uint32_t fromInnermost) {
  Require(fromInnermost < 4, "there is no such axis");
  return 3 - static_cast<int32_t>(fromInnermost);
}

// Return the operation's input or output number `slot` as a tensor. Throw a Failure if that
// isn't possible, for example because its buffer is too small.
inline Tensor GetInput(const Call& call, size_t slot, const vpu::Dims4& dims,
                       Type type = Type::kUInt8) {
  const void* data = call.GetInput(slot, Count(dims), SizeOf(type));
  return {type, ToShape(dims), const_cast<void*>(data)};
}
inline Tensor GetOutput(const Call& call, size_t slot, const vpu::Dims4& dims,
                        Type type = Type::kUInt8) {
  return {type, ToShape(dims), call.GetOutput(slot, Count(dims), SizeOf(type))};
}

// Sets the bounds to which a kernel limits its result. The record has these bounds as 8-bit values,
// from which the zero point is subtracted here. They aren't multiplied by a scale, so the result's
// tensor must have the scale 1.
template <class Params>
void SetBounds(const Params& params, kernels::Attributes& attributes) {
  Require(params.reluMin <= params.reluMax, "its bounds leave nothing");
  const double zeroPoint = params.zeroPtOutput;
  attributes.low = static_cast<float>(params.reluMin - zeroPoint);
  attributes.high = static_cast<float>(params.reluMax - zeroPoint);
}

// Computes each of the `count` 8-bit elements of the first output as f(element of the first input).
template <class F>
void Map8Bit(const Call& call, uint64_t count, F&& f) {
  const uint8_t* x = call.GetInput(0, count);
  uint8_t* y = call.GetOutput(0, count);
  uint8_t table[256];
  for (int byte = 0; byte < 256; ++byte) table[byte] = f(byte);
  for (uint64_t i = 0; i < count; ++i) y[i] = table[x[i]];
}

}  // namespace quiren::host::xrp
