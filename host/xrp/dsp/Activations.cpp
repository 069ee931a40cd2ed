#include <algorithm>
#include <cmath>

#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"
#include "host/xrp/dsp/Tiles.h"

namespace quiren::host::xrp {
namespace {

// Returns the square root of x, or 1 divided by the root if `divides` is true. Negative numbers
// count as 0.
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

// The reason to refuse a record whose elements have a type or a size that the operation lacks.
constexpr char kWrongElements[] = "there are no such elements";

// The field `type` in records of square-root operations. For 1 / sqrt(x), it is an ElementType. For
// sqrt(x), it is an ElementType plus kDoesntDivide.
enum ElementType { kFloat16Elements = 0, kUInt8Elements = 2, kInt8Elements = 4 };
constexpr int kDoesntDivide = 1;

// Returns the type of the elements from the record of a square-root operation.
template <class Params>
int GetElementType(const Params& params) {
  return params.type & ~kDoesntDivide;
}

template <class Params>
void CheckRootParams(const Params& params, size_t elementSize, bool divides) {
  Require(params.elemSize == elementSize, kWrongElements);
  Require(((params.type & kDoesntDivide) == 0) == divides, "its type is another operation's");
  Require(Count(params.input, params.batchIn) == Count(params.output, params.batchOut),
          "the result has another size");
}

// Returns a factor that a record has as a 16-bit multiplier with 15 fractional bits and a shift to
// the left.
double FactorFromShortMultiplier(int16_t multiplier, int32_t shift) {
  return FactorFromLeftShift(multiplier * (1 << 16), shift);
}

// Returns by what a PReLU multiplies elements that aren't negative: the input's scale divided by
// that of the result. If both are equal, the record has no multiplier.
double GetPositiveFactor(const vpu::PReluParams& params) {
  if (params.posOutMultiplier == 0) return 1;
  return FactorFromLeftShift(params.posOutMultiplier, params.posOutShift);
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

// Computes the hard swish function, x * clamp(x + 3, 0, 6) / 6, of each 8-bit element.
void HardSwish(const vpu::HardSwishParams& params, const Call& call) {
  const uint64_t count = Count(params.output, params.batchOut);
  Require(count == Count(params.input, params.batchIn), "the result has another size");

  // The record holds inputScale * 32768 / 384.
  const double inputScale =
      FactorFromShortMultiplier(params.reluishMultiplier, params.reluishShift) * 384 / 32768;
  // `resultFactor` is the input's scale divided by the result's scale. The record holds
  // resultFactor / 128.
  const double resultFactor =
      FactorFromShortMultiplier(params.outMultiplier, params.outShift) * 128;

  Map8Bit(call, count, [&](int byte) {
    const int unscaled = byte - params.zeroPtInput;
    const double x = unscaled * inputScale;
    const double gate = std::clamp(x + 3, 0.0, 6.0) / 6;
    return ToUInt8(unscaled * gate * resultFactor, params.zeroPtOutput, params.min, params.max);
  });
}

// Computes a PReLU: negative elements are multiplied by a slope, which is the operation's second
// input. There is one slope for each channel, or a single one for all.
void PRelu(const vpu::PReluParams& params, const Call& call) {
  const uint64_t count = Count(params.input, params.batch);
  const uint64_t slopeCount = Count(params.elementCount);
  Require(count % slopeCount == 0, "its slopes don't fit the input");
  const uint8_t* x = call.GetInput(0, count);
  const uint8_t* slopes = call.GetInput(1, slopeCount);
  uint8_t* y = call.GetOutput(0, count);

  // Both factors convert numbers to the scale of the result. The second one is for numbers that
  // were multiplied by a slope, and also includes the scale of the slopes.
  const double positiveFactor = GetPositiveFactor(params);
  const double negativeFactor = FactorFromRightShift(params.negOutMultiplier, params.negOutShift);
  const double zeroX = params.zeroPtInput, zeroSlope = params.zeroPtAlpha;
  for (uint64_t i = 0; i < count; ++i) {
    double value = x[i] - zeroX;
    if (value >= 0) {
      value *= positiveFactor;
    } else {
      const double slope = slopes[i % slopeCount] - zeroSlope;
      value *= slope * negativeFactor;
    }
    y[i] = ToUInt8(value, params.zeroPtOutput, params.min, params.max);
  }
}

// Computes the square root of each half-precision element, or 1 divided by it for RSQRT. Results
// that are too large become the largest half-precision number.
void RootOfFloat16(const vpu::TensorArithmeticParams& params, const Call& call) {
  const bool divides = call.record.opType == vpu::OpType::RSQRT;
  CheckRootParams(params, /*elementSize=*/sizeof(Float16), divides);
  Require(GetElementType(params) == kFloat16Elements, kWrongElements);

  const uint64_t count = Count(params.output, params.batchOut);
  const Float16* x = call.GetInput<Float16>(/*slot=*/0, count);
  Float16* y = call.GetOutput<Float16>(/*slot=*/0, count);
  for (uint64_t i = 0; i < count; ++i) {
    constexpr double kMaxFloat16 = 65504;
    const double root = TakeRoot(static_cast<float>(x[i]), divides);
    y[i] = Float16(static_cast<float>(std::min(root, kMaxFloat16)));
  }
}

// Computes the square root of each 8-bit element, or 1 divided by it for XFL_RSQRT_QUANT.
void RootOf8Bit(const vpu::TensorArithmeticQuantParams& params, const Call& call) {
  const bool divides = call.record.opType == vpu::OpType::XFL_RSQRT_QUANT;
  CheckRootParams(params, /*elementSize=*/1, divides);
  switch (GetElementType(params)) {
    case kUInt8Elements:
      return TakeRoots<uint8_t>(params, call, divides);
    case kInt8Elements:
      return TakeRoots<int8_t>(params, call, divides);
    default:
      throw Failure(Code::kInvalidArgument, kWrongElements);
  }
}

// Computes a softmax along one axis, with 8-bit or half-precision elements. An 8-bit result has the
// scale 1/256.
void Softmax(const vpu::SoftmaxParams& params, const Call& call) {
  Require(params.elemSize == 1 || params.elemSize == 2, kWrongElements);
  const bool isQuantised = params.elemSize == 1;
  const Type type = isQuantised ? Type::kUInt8 : Type::kFloat16;
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  Tensor x = GetInput(call, 0, dims, type), y = GetOutput(call, 0, dims, type);

  // The record numbers the axes from 1, which is the innermost one. ToAxis numbers them from 0.
  const uint32_t axisFromInnermost = static_cast<uint32_t>(params.axis) - 1;

  // The kernel multiplies the elements by x.scale and by beta. For 8-bit elements, the record only
  // has the product of both, times 2^26. So x.scale becomes this product, and beta becomes 1.
  const float beta = isQuantised ? 1 : params.beta;
  if (isQuantised) {
    const double recordedScale =
        FactorFromLeftShift(params.input_beta_multiplier, params.input_beta_left_shift);
    x.scale = static_cast<float>(recordedScale / (1 << 26));
    y.scale = 1.0f / 256;
  }
  Compute({Op::kSoftmax, {.axis = ToAxis(axisFromInnermost), .beta = beta}}, {&x}, y);
}

// ---- Checks of tiles: see Tiles.h ---------------------------------------------------------------

void CheckTiles(const vpu::ReluParams& params, const Call& call) {
  CheckTilesInPlace(params, call);
}

// The DSP looks up the results of the next two operations in a table with an entry for each of the
// 256 values of an 8-bit element.
void CheckTiles(const vpu::LogisticParams& params, const Call& call) {
  CheckTilesInPlace(params, call, /*tableSize=*/256);
}
void CheckTiles(const vpu::TanhParams& params, const Call& call) {
  CheckTilesInPlace(params, call, /*tableSize=*/256);
}

// Here, the table has the slope of each channel.
void CheckTiles(const vpu::PReluParams& params, const Call& call) {
  CheckTilesInPlace(params, call, /*tableSize=*/params.tile.d);
}

// Checks the tiles of an operation with one operand, which writes its result into a buffer of its
// own.
template <class Params>
static void CheckTilesOfUnary(const Params& params, uint64_t elementSize, const Call& call) {
  const Extents tile = ToExtents(params.outpTile);
  const uint64_t tileCount =
      CountAllTiles("outpTile", ToExtents(params.output, params.batchOut), tile);
  const uint64_t size = Multiply(GetVolume(tile), elementSize);
  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"result", size});
  memory.Place(GetBankOfSecondBuffer(params.bankInd, tileCount), {"operand", size});
  memory.ExpectReserved("memTileSize", params.memTileSize, params.bankInd);
}

void CheckTiles(const vpu::HardSwishParams& params, const Call& call) {
  CheckTilesOfUnary(params, /*elementSize=*/1, call);
}
void CheckTiles(const vpu::TensorArithmeticParams& params, const Call& call) {
  CheckTilesOfUnary(params, params.elemSize, call);
}
void CheckTiles(const vpu::TensorArithmeticQuantParams& params, const Call& call) {
  CheckTilesOfUnary(params, params.elemSize, call);
}

void CheckTiles(const vpu::SoftmaxParams& params, const Call& call) {
  const Extents tile = ToExtents(params.outTile);
  const Extents counts = CountTiles("outTile", ToExtents(params.input, params.batch), tile);
  ExpectWholeAxis("outTile", params.axis - 1, counts);  // the record counts axes from 1

  constexpr uint64_t kTableSize = 1024;
  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"outTile", Multiply(GetVolume(tile), params.elemSize)},
               /*copies=*/params.doubleBuf ? 2 : 1);
  memory.Place(params.bankInd, {"table", kTableSize});
  memory.ExpectReserved("memTileSize", params.memTileSize, params.bankInd);
}

}  // namespace quiren::host::xrp
