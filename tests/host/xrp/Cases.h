// Helps to test operations of the simulated VPU, a DSP for images, by tables of small examples.
#pragma once

#include <gmock/gmock.h>

#include <cmath>

#include "tests/host/xrp/Dsp.h"

namespace quiren::host::xrp {

using vpu::OpType;

// A factor as records hold it: a multiplier with 31 fractional bits, and a shift to the right or,
// in other records, to the left. For example, 8 is 0.5 * 2^4: the multiplier is 2^30, and the shift
// to the left is 4.
struct Factor {
  explicit Factor(double factor) {
    const double fraction = std::frexp(factor, &exponent);
    multiplier = static_cast<int32_t>(std::lround(std::ldexp(fraction, 31)) - (fraction == 1));
  }
  int32_t GetRightShift() const { return -exponent; }
  int32_t GetLeftShift() const { return exponent; }
  int32_t multiplier;
  int exponent;
};

// What an operation has written, and what it should have written.
struct Case {
  const char* name;
  Outputs outputs;
  Bytes expected;  // of all outputs, one behind the other
};

// Checks that the DSP has accepted each case, and written the expected bytes.
inline void Expect(std::initializer_list<Case> cases) {
  for (const Case& tested : cases) {
    EXPECT_EQ(tested.outputs.code, 0u) << tested.name;
    Bytes bytes;
    for (const Bytes& buffer : tested.outputs.buffers) {
      bytes.insert(bytes.end(), buffer.begin(), buffer.end());
    }
    EXPECT_EQ(bytes, tested.expected) << tested.name;
  }
}

// Runs an operation with the parameters `base` after change(parameters) has changed some of them.
// `size` is that of its only output, in bytes.
template <class Params, class F>
Outputs RunChanged(OpType type, const Params& base, F change, const std::vector<Bytes>& inputs,
                   size_t size) {
  Params params = base;
  change(params);
  return RunOperation(type, params, inputs, {size});
}

}  // namespace quiren::host::xrp
