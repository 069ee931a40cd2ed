#include <algorithm>
#include <cmath>

#include "host/kernels/Box.h"
#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {
namespace {

using vpu::Dims4;

// Calls f(i, j, k) for each element k of y, where i and j are the elements of a and b that belong
// to it. An operand is broadcast along the axes on which its extent is 1.
template <class F>
void ForEachPair(const Dims4& a, const Dims4& b, const Dims4& y, F&& f) {
  const kernels::Shape shapes[] = {ToShape(a), ToShape(b), ToShape(y)};
  const std::array<int64_t, kernels::kMaxRank> strides[] = {
      kernels::Strides(shapes[0]), kernels::Strides(shapes[1]), kernels::Strides(shapes[2])};
  kernels::Box<3> box;
  for (size_t i = 0; i < 4; ++i) {
    const int32_t extent = shapes[2][i];
    const auto step = [&](size_t operand) {
      Require(shapes[operand][i] == extent || shapes[operand][i] == 1,
              "its operands have extents that don't go together");
      return shapes[operand][i] == 1 ? 0 : strides[operand][i];
    };
    box.Add(extent, {step(0), step(1), strides[2][i]});
  }
  box.ForEachRow([&](const auto& begin, int64_t count, const auto& steps) {
    for (int64_t i = 0; i < count; ++i) {
      f(begin[0] + i * steps[0], begin[1] + i * steps[1], begin[2] + i * steps[2]);
    }
  });
}

// The field `type` of the record. Names with Halves are for half precision, the others for 8 bits.
enum ElementwiseType : uint8_t {
  kMultiply = 0,
  kAdd = 1,
  kDivide = 2,
  kSubtract = 3,
  kMaximum = 4,
  kMinimum = 5,
  kAddHalves = 6,
  kMultiplyHalves = 7,
  kDivideHalves = 8,
  kSquare = 9,
  kSquareHalves = 10,
};

void CombineHalves(const vpu::ElementwiseParams& params, const Call& call) {
  Require(params.elemSize == 2 && params.type <= kSquareHalves, "there is no such operation");
  const Tensor a = In(call, 0, WithBatch(params.inputA, params.batchA), Type::kFloat16);
  const Tensor b = params.type == kSquareHalves
                       ? a
                       : In(call, 1, WithBatch(params.inputB, params.batchB), Type::kFloat16);
  const Tensor y = Out(call, 0, WithBatch(params.output, params.batch), Type::kFloat16);
  const Op op = params.type == kAddHalves      ? Op::kAdd
                : params.type == kDivideHalves ? Op::kDiv
                                               : Op::kMul;
  Compute({op, {.low = params.minFloatVal, .high = params.maxFloatVal}}, {&a, &b}, y);
}

void CombineBytes(const vpu::ElementwiseParams& params, const Call& call) {
  Require(params.elemSize == 1, "there are no such elements");
  const Dims4 dimsA = WithBatch(params.inputA, params.batchA);
  const Dims4 dimsB = WithBatch(params.inputB, params.batchB);
  const Dims4 dims = WithBatch(params.output, params.batch);
  const uint8_t* a = call.In(0, Count(dimsA));
  const uint8_t* b = call.In(1, Count(dimsB));
  uint8_t* y = call.Out(0, Count(dims));

  // Tabulate the number that each byte of an operand stands for, in the scale of the result.
  // Products and quotients are scaled once, by the table of a.
  const bool isProduct = params.type == kMultiply || params.type == kDivide;
  const int zeroPointSign = params.type <= kSubtract ? 1 : -1;  // some records hold -(zero point)
  const double outputFactor = params.type == kDivide
                                  ? LeftShifted(params.multiplierOut, params.shiftOut)
                                  : RightShifted(params.multiplierOut, params.shiftOut);
  const double commonFactor = outputFactor * PowerOfTwo(params.leftShift);
  const double factorA = isProduct
                             ? outputFactor
                             : RightShifted(params.multiplierInpA, params.shiftInpA) * commonFactor;
  const double factorB =
      isProduct ? 1 : RightShifted(params.multiplierInpB, params.shiftInpB) * commonFactor;
  double valuesA[256], valuesB[256];
  for (int byte = 0; byte < 256; ++byte) {
    valuesA[byte] = (byte + zeroPointSign * params.zeroPtInputA) * factorA;
    valuesB[byte] = (byte + zeroPointSign * params.zeroPtInputB) * factorB;
  }

  const auto combine = [&](auto function) {
    ForEachPair(dimsA, dimsB, dims, [&](int64_t i, int64_t j, int64_t k) {
      y[k] = ToByte(function(valuesA[a[i]], valuesB[b[j]]), params.zeroPtOutput, params.minVal,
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

void SquareBytes(const vpu::ElementwiseParams& params, const Call& call) {
  Require(params.elemSize == 1, "there are no such elements");
  const uint64_t count = Count(params.output, params.batch);
  Require(count == Count(params.inputA, params.batchA), "the result has another size");
  const double factor = RightShifted(params.multiplierOut, params.shiftOut);
  MapBytes(call, count, [&](int byte) {
    const double x = byte + params.zeroPtInputA;
    return ToByte(x * x * factor, params.zeroPtOutput, params.minVal, params.maxVal);
  });
}

template <class T>
void CompareElements(const vpu::CompareParams& params, const Call& call) {
  const Dims4 dimsA = params.inp[0], dimsB = params.inp[1];
  const Dims4 dims = WithBatch(params.out, params.batch);
  const T* a = call.In<T>(0, Count(dimsA));
  const T* b = call.In<T>(1, Count(dimsB));
  uint8_t* y = call.Out(0, Count(dims));
  // Records hold the zero point of signed elements as an unsigned byte.
  const auto zeroA = static_cast<T>(params.zeroPtInputA),
             zeroB = static_cast<T>(params.zeroPtInputB);
  const double factorA = RightShifted(params.multiplierInpA, params.shiftInpA);
  const double factorB = RightShifted(params.multiplierInpB, params.shiftInpB);
  // The factors of 8-bit operands are rounded, so that equal numbers in two scales can differ a
  // little.
  constexpr double kTolerance = sizeof(T) == 1 ? 0x1p-22 : 0;
  const auto compare = [&](auto function) {
    ForEachPair(dimsA, dimsB, dims, [&](int64_t i, int64_t j, int64_t k) {
      const double x = (1.0 * a[i] - zeroA) * factorA, z = (1.0 * b[j] - zeroB) * factorB;
      const double margin = kTolerance * std::abs(x);
      // 1, 0 or -1. A branch would be slower, as the processor can't predict it.
      const int order = (x - z > margin) - (x - z < -margin);
      y[k] = function(order, 0);
    });
  };
  // Each comparison has two codes, of which the second is for operands that are broadcast.
  switch (params.eltOpType / 2) {
    case 0:
      return compare([](double x, double z) { return x > z; });
    case 1:
      return compare([](double x, double z) { return x >= z; });
    case 2:
      return compare([](double x, double z) { return x < z; });
    case 3:
      return compare([](double x, double z) { return x <= z; });
    case 4:
      return compare([](double x, double z) { return x == z; });
    case 5:
      return compare([](double x, double z) { return x != z; });
    default:
      throw Failure(Code::kInvalidArgument, "there is no such comparison");
  }
}

}  // namespace

void Elementwise(const vpu::ElementwiseParams& params, const Call& call) {
  if (params.type == kSquare) return SquareBytes(params, call);
  params.type < kAddHalves ? CombineBytes(params, call) : CombineHalves(params, call);
}

void Select(const vpu::SelectParams& params, const Call& call) {
  const Dims4 dims = WithBatch(params.input, params.batch);
  const Tensor condition = In(call, 0, dims, Type::kBool);
  Tensor a = In(call, 1, dims), b = In(call, 2, dims), y = Out(call, 0, dims);
  const double commonFactor =
      RightShifted(params.multiplierOut, params.shiftOut) * PowerOfTwo(params.leftShift);
  a.scale =
      static_cast<float>(RightShifted(params.multiplierInpA, params.shiftInpA) * commonFactor);
  b.scale =
      static_cast<float>(RightShifted(params.multiplierInpB, params.shiftInpB) * commonFactor);
  a.zeroPoint = params.zeroPtInpA;
  b.zeroPoint = params.zeroPtInpB;
  y.zeroPoint = params.zeroPtOut;
  Compute({Op::kSelect}, {&condition, &a, &b}, y);
}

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
