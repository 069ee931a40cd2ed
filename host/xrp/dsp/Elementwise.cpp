#include <algorithm>
#include <cmath>

#include "host/kernels/LoopNest.h"
#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"
#include "host/xrp/dsp/Tiles.h"

namespace quiren::host::xrp {
namespace {

using vpu::Dims4;

// Returns how far the index into an input moves when the position in the result moves by one along
// each axis. That is 0 where the input is broadcast, since it has only one element there.
std::array<int64_t, kernels::kMaxRank> GetIndexSteps(const kernels::Shape& input,
                                                     const kernels::Shape& result) {
  std::array<int64_t, kernels::kMaxRank> steps = kernels::Strides(input);
  for (size_t axis = 0; axis < 4; ++axis) {
    Require(input[axis] == result[axis] || input[axis] == 1,
            "its operands have extents that don't go together");
    if (input[axis] == 1) steps[axis] = 0;
  }
  return steps;
}

// Calls f(indexA, indexB, indexY) for each element of a result. Element number indexY is computed
// from element indexA of the first input and element indexB of the second one. An input is
// broadcast along the axes on which its extent is 1.
template <class F>
void ForEachPair(const Dims4& dimsA, const Dims4& dimsB, const Dims4& dimsY, F&& f) {
  const kernels::Shape a = ToShape(dimsA), b = ToShape(dimsB), y = ToShape(dimsY);
  // Along an axis where an input is broadcast, its index moves by 0, that is, stays the same.
  const auto stepsA = GetIndexSteps(a, y), stepsB = GetIndexSteps(b, y);
  const auto stepsY = kernels::Strides(y);

  kernels::LoopNest<3> loops;  // counts the three indices
  for (size_t axis = 0; axis < 4; ++axis) {
    loops.AddLoop(y[axis], {stepsA[axis], stepsB[axis], stepsY[axis]});
  }
  // LoopNest leaves the innermost loop, which goes through a row of elements, to its caller.
  loops.ForEachRow([&](const auto& firstIndices, int64_t count, const auto& steps) {
    auto [indexA, indexB, indexY] = firstIndices;
    for (int64_t i = 0; i < count; ++i) {
      f(indexA, indexB, indexY);
      indexA += steps[0];
      indexB += steps[1];
      indexY += steps[2];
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

  // Make a table for each input: valuesA[byte] is factorA * (byte - the zero point of `a`). The
  // factors bring the result to the scale of `y`. In a product or quotient, factorA alone does
  // that, so factorB is 1.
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

// A comparison of two numbers a and b, such as a <= b. The members tell whether it is true if a is
// less than b, if a equals b, and if a is greater than b.
struct Comparison {
  bool ifLess, ifEqual, ifGreater;
};

// Returns the comparison that a record asks for. Each comparison has two codes. The second one is
// for inputs with different numbers of rows, columns or channels.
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

// Returns whether the comparison is true for `a` and `b`. They count as equal if they differ by at
// most `tolerance` times the absolute value of `a`.
bool IsTrue(const Comparison& comparison, double a, double b, double tolerance) {
  const double margin = tolerance * std::abs(a);
  if (a - b > margin) return comparison.ifGreater;
  return a - b < -margin ? comparison.ifLess : comparison.ifEqual;
}

// An input of a comparison, with elements of the type T.
template <class T>
struct ComparedInput {
  const T* elements;
  T zeroPoint;
  double factor;  // brings numbers to the scale in which both inputs are compared

  double GetNumber(int64_t index) const { return (1.0 * elements[index] - zeroPoint) * factor; }
};

// Compares two tensors element by element. Both have elements of the type T, which can be
// quantised. The result is 1 where the comparison is true, and otherwise 0.
template <class T>
void CompareElements(const vpu::CompareParams& params, const Call& call) {
  const Dims4 dimsA = params.inp[0], dimsB = params.inp[1];
  const Dims4 dimsY = WithBatch(params.out, params.batch);
  // Records have the zero point of signed elements as an unsigned number.
  const ComparedInput<T> a = {
      .elements = call.GetInput<T>(0, Count(dimsA)),
      .zeroPoint = static_cast<T>(params.zeroPtInputA),
      .factor = FactorFromRightShift(params.multiplierInpA, params.shiftInpA)};
  const ComparedInput<T> b = {
      .elements = call.GetInput<T>(1, Count(dimsB)),
      .zeroPoint = static_cast<T>(params.zeroPtInputB),
      .factor = FactorFromRightShift(params.multiplierInpB, params.shiftInpB)};
  uint8_t* y = call.GetOutput(0, Count(dimsY));

  // Only 8-bit inputs have scales. These are 32-bit floats, which are rounded by up to 2^-24 of
  // their value. So numbers that should be equal can differ by a few times as much.
  constexpr double kTolerance = sizeof(T) == 1 ? 4 * 0x1p-24 : 0;

  const Comparison comparison = GetComparison(params.eltOpType);
  // Inputs can be broadcast, so the elements that belong together can have different indices.
  ForEachPair(dimsA, dimsB, dimsY, [&](int64_t indexA, int64_t indexB, int64_t indexY) {
    y[indexY] = IsTrue(comparison, a.GetNumber(indexA), b.GetNumber(indexB), kTolerance);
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

  // The record only has quotients of scales. factorA * commonFactor is the scale of `a` divided by
  // the scale of the result `y`, and factorB * commonFactor is the same for `b`. So `a` and `b` get
  // these quotients as their scales, and `y` keeps the scale 1.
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

// ---- Checks of tiles: see Tiles.h ---------------------------------------------------------------

// Returns the part of an operand that a tile of the result needs. Along an axis where the operand
// is broadcast, it has the extent 1, whatever the extent of the tile.
static Extents GetOperandTile(const Extents& operand, const Extents& tile) {
  Extents part;
  for (size_t i = 0; i < part.size(); ++i) part[i] = std::min(operand[i], tile[i]);
  return part;
}

void CheckTiles(const vpu::ElementwiseParams& params, const Call& call) {
  const Extents tile = ToExtents(params.outpTile);
  const uint64_t tileCount =
      CountAllTiles("outpTile", ToExtents(params.output, params.batch), tile);
  const size_t resultBank = params.bankInd;
  const size_t operandBank = GetBankOfSecondBuffer(resultBank, tileCount);
  LocalMemory memory(call.bankSizes);
  for (const Extents& operand : {ToExtents(params.inputA), ToExtents(params.inputB)}) {
    const uint64_t volume = GetVolume(GetOperandTile(operand, tile));
    memory.Place(operandBank, {"operand", Multiply(volume, params.elemSize)});
  }

  // To find the larger or smaller elements of two tensors, the DSP needs a second buffer that is as
  // large as the result.
  const bool findsExtremes = params.type == kMaximum || params.type == kMinimum;
  memory.Place(resultBank, {"result", Multiply(GetVolume(tile), params.elemSize)},
               /*copies=*/findsExtremes ? 2 : 1);
  // This record reserves memory in both banks together.
  ExpectRoom("memTileSize", params.memTileSize, memory.GetUsed(0) + memory.GetUsed(1));
}

// Checks the tiles of a comparison. Its record also tells which part of each operand the DSP loads
// for a tile.
void CheckTiles(const vpu::CompareParams& params, const Call& call) {
  const Extents tile = ToExtents(params.tileOut);
  ExpectEqual("tileOutNo", ToExtents(params.tileOutNo),
              CountTiles("tileOut", ToExtents(params.out), tile));
  ExpectEqual("TotTiles", params.TotTiles, GetVolume(ToExtents(params.tileOutNo)));

  LocalMemory memory(call.bankSizes);
  const uint64_t copies = params.doubleBuf ? 2 : 1;
  const size_t operandBank = params.inBankIdx, resultBank = 1 - operandBank;
  for (size_t i = 0; i < std::size(params.inp); ++i) {
    const Extents operand = ToExtents(params.inp[i]), loaded = ToExtents(params.tileIn[i]);
    ExpectTile("tileIn", operand, loaded);
    ExpectLoaded("tileIn", loaded, GetOperandTile(operand, tile));
    memory.Place(operandBank, {"tileIn", Multiply(GetVolume(loaded), params.eleSize)}, copies);
  }
  // The buffer for the next tile of the result begins in the middle of the bank. That needn't be a
  // multiple of 64 bytes, so both tiles count as one buffer here.
  memory.Place(resultBank, {"tileOut", copies * GetVolume(tile)});
}

void CheckTiles(const vpu::SelectParams& params, const Call& call) {
  const Extents tile = ToExtents(params.tile);
  CountTiles("tile", ToExtents(params.input, params.batch), tile);
  constexpr uint64_t kTensors = 4;  // three operands and the result, one behind the other
  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"tile", Multiply(kTensors, GetVolume(tile))});
  memory.ExpectReserved("memTileSize", params.memTileSize, params.bankInd);
}

}  // namespace quiren::host::xrp
