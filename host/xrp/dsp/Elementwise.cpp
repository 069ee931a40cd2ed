#include <algorithm>
#include <cmath>

#include "host/kernels/LoopNest.h"
#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {
namespace {

using vpu::Dims4;

// Returns how many elements an input goes on when the result goes on by one along each axis. That
// is 0 where the input is broadcast, since it has only one element there.
std::array<int64_t, kernels::kMaxRank> GetSteps(const kernels::Shape& input,
                                                const kernels::Shape& result) {
  std::array<int64_t, kernels::kMaxRank> steps = kernels::Strides(input);
  for (size_t axis = 0; axis < 4; ++axis) {
    Require(input[axis] == result[axis] || input[axis] == 1,
            "its operands have extents that don't go together");
    if (input[axis] == 1) steps[axis] = 0;
  }
  return steps;
}

// Calls f(i, j, k) for each element k of a result, which is computed from element i of the first
// input and element j of the second one. `a`, `b` and `y` are the extents of the inputs and of the
// result. An input is broadcast along the axes on which its extent is 1.
template <class F>
void ForEachPair(const Dims4& a, const Dims4& b, const Dims4& y, F&& f) {
  const kernels::Shape shapeA = ToShape(a), shapeB = ToShape(b), result = ToShape(y);
  const auto stepsA = GetSteps(shapeA, result), stepsB = GetSteps(shapeB, result);
  const auto resultSteps = kernels::Strides(result);

  kernels::LoopNest<3> loops;  // over the elements of both inputs and of the result
  for (size_t axis = 0; axis < 4; ++axis) {
    loops.AddLoop(result[axis], {stepsA[axis], stepsB[axis], resultSteps[axis]});
  }
  loops.ForEachRow([&](const auto& begin, int64_t count, const auto& steps) {
    for (int64_t i = 0; i < count; ++i) {
      f(begin[0] + i * steps[0], begin[1] + i * steps[1], begin[2] + i * steps[2]);
    }
  });
}

// The values of the field `type` in a record. Names with Float16 are for half precision, and all
// others for 8-bit elements.
enum ElementwiseType : uint8_t {
  kMultiply = 0,
  kAdd = 1,
  kDivide = 2,
  kSubtract = 3,
  kMaximum = 4,
  kMinimum = 5,
  kAddFloat16 = 6,
  kMultiplyFloat16 = 7,
  kDivideFloat16 = 8,
  kSquare = 9,
  kSquareFloat16 = 10,
};

// Adds, multiplies, divides or squares half-precision elements.
void CombineFloat16(const vpu::ElementwiseParams& params, const Call& call) {
  Require(params.elemSize == 2 && params.type <= kSquareFloat16, "there is no such operation");
  const Tensor a = GetInput(call, 0, WithBatch(params.inputA, params.batchA), Type::kFloat16);
  Tensor b = a;  // a square is the product of the input and itself
  if (params.type != kSquareFloat16) {
    b = GetInput(call, 1, WithBatch(params.inputB, params.batchB), Type::kFloat16);
  }
  const Tensor y = GetOutput(call, 0, WithBatch(params.output, params.batch), Type::kFloat16);

  Op op = Op::kMul;
  if (params.type == kAddFloat16) op = Op::kAdd;
  if (params.type == kDivideFloat16) op = Op::kDiv;
  Compute({op, {.low = params.minFloatVal, .high = params.maxFloatVal}}, {&a, &b}, y);
}

void Combine8Bit(const vpu::ElementwiseParams& params, const Call& call) {
  Require(params.elemSize == 1, "there are no such elements");
  const Dims4 dimsA = WithBatch(params.inputA, params.batchA);
  const Dims4 dimsB = WithBatch(params.inputB, params.batchB);
  const Dims4 dims = WithBatch(params.output, params.batch);
  const uint8_t* a = call.GetInput(0, Count(dimsA));
  const uint8_t* b = call.GetInput(1, Count(dimsB));
  uint8_t* y = call.GetOutput(0, Count(dims));

  // Make tables of the numbers that the 8-bit elements of both inputs stand for, in the scale of
  // the result. For products and quotients, one factor is enough: the numbers of `a` are multiplied
  // by it, and those of `b` aren't scaled.
  const bool isProduct = params.type == kMultiply || params.type == kDivide;
  const int zeroPointSign = params.type <= kSubtract ? 1 : -1;  // some records hold -(zero point)
  const double outputFactor = params.type == kDivide
                                  ? FactorFromLeftShift(params.multiplierOut, params.shiftOut)
                                  : FactorFromRightShift(params.multiplierOut, params.shiftOut);
  const double commonFactor = outputFactor * PowerOfTwo(params.leftShift);
  const double factorA =
      isProduct ? outputFactor
                : FactorFromRightShift(params.multiplierInpA, params.shiftInpA) * commonFactor;
  const double factorB =
      isProduct ? 1 : FactorFromRightShift(params.multiplierInpB, params.shiftInpB) * commonFactor;
  double valuesA[256], valuesB[256];
  for (int byte = 0; byte < 256; ++byte) {
    valuesA[byte] = (byte + zeroPointSign * params.zeroPtInputA) * factorA;
    valuesB[byte] = (byte + zeroPointSign * params.zeroPtInputB) * factorB;
  }

  const auto combine = [&](auto function) {
    ForEachPair(dimsA, dimsB, dims, [&](int64_t i, int64_t j, int64_t k) {
      y[k] = ToUInt8(function(valuesA[a[i]], valuesB[b[j]]), params.zeroPtOutput, params.minVal,
                     params.maxVal);
    });
  };
  switch (params.type) {
    case kMultiply:
      return combine([](double x, double z) { return x * z; });
    case kAdd:
      return combine([](double x, double z) { return x + z; });
    case kDivide:
      return combine([](double x, double z) { return x / z; });
    case kSubtract:
      return combine([](double x, double z) { return x - z; });
    case kMaximum:
      return combine([](double x, double z) { return std::max(x, z); });
    default:
      return combine([](double x, double z) { return std::min(x, z); });
  }
}

void Square8Bit(const vpu::ElementwiseParams& params, const Call& call) {
  Require(params.elemSize == 1, "there are no such elements");
  const uint64_t count = Count(params.output, params.batch);
  Require(count == Count(params.inputA, params.batchA), "the result has another size");
  const double factor = FactorFromRightShift(params.multiplierOut, params.shiftOut);
  Map8Bit(call, count, [&](int byte) {
    const double x = byte + params.zeroPtInputA;
    return ToUInt8(x * x * factor, params.zeroPtOutput, params.minVal, params.maxVal);
  });
}

// The result of a comparison of two numbers a and b: whether it is true if a is less than b, if
// both are equal, and if a is greater.
struct Comparison {
  bool ifLess, ifEqual, ifGreater;
};

// Returns the comparison that a record asks for. Each comparison has two codes: one for inputs with
// the same extents, and one for inputs that are broadcast.
Comparison GetComparison(uint8_t code) {
  constexpr Comparison kComparisons[] = {
      {.ifLess = false, .ifEqual = false, .ifGreater = true},  // codes 0 and 1: a > b
      {.ifLess = false, .ifEqual = true, .ifGreater = true},   // codes 2 and 3: a >= b
      {.ifLess = true, .ifEqual = false, .ifGreater = false},  // codes 4 and 5: a < b
      {.ifLess = true, .ifEqual = true, .ifGreater = false},   // codes 6 and 7: a <= b
      {.ifLess = false, .ifEqual = true, .ifGreater = false},  // codes 8 and 9: a == b
      {.ifLess = true, .ifEqual = false, .ifGreater = true},   // codes 10 and 11: a != b
  };
  Require(code / 2u < std::size(kComparisons), "there is no such comparison");
  return kComparisons[code / 2];
}

// Returns whether the comparison is true for `a` and `b`, which were computed from elements of type
// T.
template <class T>
bool IsTrue(const Comparison& comparison, double a, double b) {
  // The factors of 8-bit inputs are rounded. So numbers that are equal, but have different scales,
  // can seem to differ a little.
  constexpr double kTolerance = sizeof(T) == 1 ? 0x1p-22 : 0;
  const double margin = kTolerance * std::abs(a);
  if (a - b > margin) return comparison.ifGreater;
  return a - b < -margin ? comparison.ifLess : comparison.ifEqual;
}

// Compares the elements of two tensors, which have the type T. The result is 1 where the comparison
// is true, and otherwise 0. Both inputs can be quantised, so they are first brought to the same
// scale.
template <class T>
void CompareElements(const vpu::CompareParams& params, const Call& call) {
  const Dims4 dimsA = params.inp[0], dimsB = params.inp[1];
  const Dims4 dims = WithBatch(params.out, params.batch);
  const T* a = call.GetInput<T>(0, Count(dimsA));
  const T* b = call.GetInput<T>(1, Count(dimsB));
  uint8_t* y = call.GetOutput(0, Count(dims));
  // Records have the zero point of signed elements as an unsigned number.
  const auto zeroA = static_cast<T>(params.zeroPtInputA);
  const auto zeroB = static_cast<T>(params.zeroPtInputB);
  const double factorA = FactorFromRightShift(params.multiplierInpA, params.shiftInpA);
  const double factorB = FactorFromRightShift(params.multiplierInpB, params.shiftInpB);

  const Comparison comparison = GetComparison(params.eltOpType);
  ForEachPair(dimsA, dimsB, dims, [&](int64_t i, int64_t j, int64_t k) {
    const double numberA = (1.0 * a[i] - zeroA) * factorA;
    const double numberB = (1.0 * b[j] - zeroB) * factorB;
    y[k] = IsTrue<T>(comparison, numberA, numberB);
  });
}

}  // namespace

void Elementwise(const vpu::ElementwiseParams& params, const Call& call) {
  if (params.type == kSquare) return Square8Bit(params, call);
  params.type < kAddFloat16 ? Combine8Bit(params, call) : CombineFloat16(params, call);
}

// Takes each element of the result from `a` where `condition` is true, and otherwise from `b`.
// These two inputs have 8-bit elements, and can have other scales than the result.
void Select(const vpu::SelectParams& params, const Call& call) {
  const Dims4 dims = WithBatch(params.input, params.batch);
  const Tensor condition = GetInput(call, 0, dims, Type::kBool);
  Tensor a = GetInput(call, 1, dims), b = GetInput(call, 2, dims), y = GetOutput(call, 0, dims);

  // The record doesn't have the scales themselves, but factors that convert the inputs to the scale
  // of the result: one for each input, and two that apply to both. So each input gets the product
  // of its factors as its scale, and the result keeps the scale 1.
  const double factorA = FactorFromRightShift(params.multiplierInpA, params.shiftInpA);
  const double factorB = FactorFromRightShift(params.multiplierInpB, params.shiftInpB);
  const double commonFactor =
      FactorFromRightShift(params.multiplierOut, params.shiftOut) * PowerOfTwo(params.leftShift);
  a.scale = static_cast<float>(factorA * commonFactor);
  b.scale = static_cast<float>(factorB * commonFactor);
  a.zeroPoint = params.zeroPtInpA;
  b.zeroPoint = params.zeroPtInpB;
  y.zeroPoint = params.zeroPtOut;
  Compute({Op::kSelect}, {&condition, &a, &b}, y);
}

// Compares two tensors element by element.
void Compare(const vpu::CompareParams& params, const Call& call) {
  switch (params.dataType) {
    case kDataUInt8:
      return CompareElements<uint8_t>(params, call);
    case kDataInt8:
      return CompareElements<int8_t>(params, call);
    case kDataInt32:
      return CompareElements<int32_t>(params, call);
    default:
      throw Failure(Code::kInvalidArgument, "there are no such elements");
  }
}

}  // namespace quiren::host::xrp
