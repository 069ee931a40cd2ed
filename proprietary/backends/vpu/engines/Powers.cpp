#include <fmt/format.h>

#include <cmath>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"
#include "qir/LayerQueries.h"

// Layers that compute squares or square roots.

namespace quiren::vpu {

using namespace qir;

namespace {

// Plans a SquareLayer, or a PowLayer with an exponent of 2, as the product of the operand and
// itself.
Failure PlanProduct(const Job& job, CommandRecord& record) {
  constexpr uint8_t kSquareOf8Bit = 9, kSquareOfFloat16 = 10;
  const bool isSquare = job.layer.Is<SquareLayer>();
  const Shape input = job.GetInput(), output = job.GetOutput();
  ElementwiseParams params;
  params.inputA = params.inputB = GetDims3(input);
  params.output = GetDims3(output);
  params.batchA = params.batchB = input[0];
  params.batch = output[0];
  params.elemSize = GetDataTypeSize(input.type);
  if (input.type == DataType::UInt8Asymmetric) {
    params.type = kSquareOf8Bit;
    params.zeroPtInputA = params.zeroPtInputB = -input.GetZeroPoint();
    params.zeroPtOutput = output.GetZeroPoint();
    const double scale = input.GetScale();
    const auto factor = QuantizeMultiplierSmallerThanOne(scale * scale / output.GetScale());
    if (!factor) {
      return isSquare ? " kernelSetup : SQUARE, failed output parameter initialization "
                      : "PowAsSquare: failed output parameter initialization ";
    }
    params.multiplierOut = factor->multiplier;
    params.shiftOut = factor->shift;
    params.maxVal = 255;
  } else if (input.type == DataType::Float16) {
    params.type = kSquareOfFloat16;
    params.multiplierInpA = params.multiplierInpB = params.multiplierOut = 1;
    const auto [low, high] = GetBounds<float>(Activation::kNone);
    params.minFloatVal = low;
    params.maxFloatVal = high;
  } else {
    return isSquare ? "Square : Unsupported data type!" : "PowAsSquare: Unsupported data type!";
  }
  params.bankInd = job.memory.GetSmaller().index;
  if (!PlanTiles(params, job.memory)) {
    return isSquare ? "Square: TileSetup fails." : "PowAsSquare: TileSetup fails.";
  }
  SetOperation(record, OpType::ELEWISE, params);
  return {};
}

// `params` has the fields in which the records of 8-bit and half-precision roots differ.
template <typename Params>
Failure PlanRootOf(const Job& job, CommandRecord& record, OpType type, const char* name,
                   Params params) {
  const Shape input = job.GetInput(), output = job.GetOutput();
  params.input = GetDims3(input);
  params.output = GetDims3(output);
  params.batchIn = input[0];
  params.batchOut = output[0];
  params.elemSize = GetDataTypeSize(input.type);
  const auto tiles = PlanPairedTiles(params.output, params.batchIn, params.elemSize, job.memory);
  if (!tiles) return fmt::format("{}: TileSetup fails.", name);
  params.outpTile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  params.bankInd = job.memory.GetSmaller().index;
  SetOperation(record, type, params);
  return {};
}

// Plans 1 / sqrt(x) if `isReciprocal`, else sqrt(x).
Failure PlanRoot(const Job& job, CommandRecord& record, bool isReciprocal) {
  const char* name = isReciprocal ? "RSqrt" : "Sqrt";
  const Shape &input = job.layer.GetInput(0)->shape, &output = job.layer.GetOutput()->shape;
  if (input.type == DataType::Float16) {
    return PlanRootOf(job, record, isReciprocal ? OpType::RSQRT : OpType::SQRT, name,
                      TensorArithmeticParams{.type = !isReciprocal});
  }
  if (input.type != DataType::UInt8Asymmetric && input.type != DataType::Int8Asymmetric) {
    return fmt::format("ParamSetup doesn't support dataType: {}", input.type);
  }
  // `type` is even for a reciprocal and odd for a root: from 2 on for UInt8, from 4 on for Int8.
  const double root = std::sqrt(double{input.GetScale()}), scale = output.GetScale();
  const auto factor = QuantizeMultiplier(isReciprocal ? 1 / (root * scale) : root / scale);
  if (!factor) return "Failed multiplier quantization";
  return PlanRootOf(job, record, isReciprocal ? OpType::XFL_RSQRT_QUANT : OpType::XFL_SQRT_QUANT,
                    name,
                    TensorArithmeticQuantParams{
                        .type = (input.type == DataType::Int8Asymmetric ? 4 : 2) + !isReciprocal,
                        .zeroPtInput = input.GetZeroPoint(),
                        .zeroPtOutput = output.GetZeroPoint(),
                        .outMultiplier = factor->multiplier,
                        .outShift = factor->shift});
}

}  // namespace

Failure PlanSquare(const Job& job, CommandRecord& record) { return PlanProduct(job, record); }
Failure PlanSqrt(const Job& job, CommandRecord& record) {
  return PlanRoot(job, record, /*isReciprocal=*/false);
}
Failure PlanRSqrt(const Job& job, CommandRecord& record) {
  return PlanRoot(job, record, /*isReciprocal=*/true);
}

Failure PlanPow(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kExponent };
  const Constant* exponent = AsConstant(job.layer.GetInput(kExponent));
  if (exponent && HasOnlyValue(*exponent, 2)) return PlanProduct(job, record);
  // The support rule for PowLayer only allows square roots in half precision.
  if (exponent && HasOnlyValue(*exponent, 0.5) && !job.layer.GetInput(0)->shape.IsQuantized()) {
    record.opType = OpType::SQRT;
    return PlanRoot(job, record, /*isReciprocal=*/false);
  }
  return "unsupported operation";
}

}  // namespace quiren::vpu
