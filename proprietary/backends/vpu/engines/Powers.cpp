#include <fmt/format.h>

#include <cmath>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"
#include "qir/LayerQueries.h"

// Layers that compute squares or square roots.

namespace quiren::vpu {

using namespace qir;

namespace {

// Writes the command for a SquareLayer, or for a PowLayer with an exponent of 2, into `record`. For
// the DSP, it is an element-wise multiplication of the operand by itself. Returns a message if the
// DSP can't compute this type or scale, or if no tile fits into the DSP's memory.
Failure PlanSquareAsProduct(const Job& job, CommandRecord& record) {
  constexpr uint8_t kSquareOf8Bit = 9, kSquareOfFloat16 = 10;
  const bool isSquare = job.layer.Is<SquareLayer>();
  const Shape input = job.GetInput(), output = job.GetOutput();

  // The multiplication gets the input as both operands.
  ElementwiseParams params;
  params.inputA = params.inputB = GetDims3(input);
  params.output = GetDims3(output);
  params.batchA = params.batchB = input[0];
  params.batch = output[0];
  params.elemSize = GetDataTypeSize(input.type);

  // How the DSP converts the products to the scale and the range of the result.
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

  params.bankInd = job.memory.GetSmallerBank().index;
  if (!PlanTiles(params, job.memory)) {
    return isSquare ? "Square: TileSetup fails." : "PowAsSquare: TileSetup fails.";
  }
  SetOperation(record, OpType::ELEWISE, params);
  return {};
}

// Completes `params`, the parameter record of a square root, with the extents and tiles, and writes
// it into `record`. The caller has filled in the fields in which 8-bit and half-precision roots
// differ. Returns a message that begins with `name` if no tile fits into the DSP's memory.
template <typename Params>
Failure SetRootOperation(const Job& job, CommandRecord& record, OpType type, const char* name,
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
  params.bankInd = job.memory.GetSmallerBank().index;
  SetOperation(record, type, params);
  return {};
}

// Writes the command that computes sqrt(x), or 1 / sqrt(x) if `isReciprocal`, into `record`.
// Returns a message if the DSP can't compute the type or scale, or if no tile fits into the DSP's
// memory.
Failure PlanRoot(const Job& job, CommandRecord& record, bool isReciprocal) {
  const char* name = isReciprocal ? "RSqrt" : "Sqrt";
  const Shape &input = job.layer.GetInput(0)->shape, &output = job.layer.GetOutput()->shape;
  if (input.type == DataType::Float16) {
    return SetRootOperation(job, record, isReciprocal ? OpType::RSQRT : OpType::SQRT, name,
                            TensorArithmeticParams{.type = !isReciprocal});
  }

  if (input.type != DataType::UInt8Asymmetric && input.type != DataType::Int8Asymmetric) {
    return fmt::format("ParamSetup doesn't support dataType: {}", input.type);
  }

  // The DSP's numbers for the reciprocal root. The number for the root is one higher.
  enum : int32_t { kRSqrtOfUInt8 = 2, kRSqrtOfInt8 = 4 };
  const int32_t typeOfReciprocal =
      input.type == DataType::Int8Asymmetric ? kRSqrtOfInt8 : kRSqrtOfUInt8;
  const double rootOfScale = std::sqrt(double{input.GetScale()}), outputScale = output.GetScale();
  const auto factor = QuantizeMultiplier(isReciprocal ? 1 / (rootOfScale * outputScale)
                                                      : rootOfScale / outputScale);
  if (!factor) return "Failed multiplier quantization";
  return SetRootOperation(job, record,
                          isReciprocal ? OpType::XFL_RSQRT_QUANT : OpType::XFL_SQRT_QUANT, name,
                          TensorArithmeticQuantParams{.type = typeOfReciprocal + !isReciprocal,
                                                      .zeroPtInput = input.GetZeroPoint(),
                                                      .zeroPtOutput = output.GetZeroPoint(),
                                                      .outMultiplier = factor->multiplier,
                                                      .outShift = factor->shift});
}

}  // namespace

Failure PlanSquare(const Job& job, CommandRecord& record) {
  return PlanSquareAsProduct(job, record);
}
Failure PlanSqrt(const Job& job, CommandRecord& record) {
  return PlanRoot(job, record, /*isReciprocal=*/false);
}
Failure PlanRSqrt(const Job& job, CommandRecord& record) {
  return PlanRoot(job, record, /*isReciprocal=*/true);
}

// Writes the command for a PowLayer, which raises the elements to a constant power, into `record`.
// Returns a message if this fails, for example because the layer computes neither squares nor
// square roots.
Failure PlanPow(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kExponent };
  const Constant* exponent = AsConstant(job.layer.GetInput(kExponent));
  if (exponent && HasOnlyValue(*exponent, 2)) return PlanSquareAsProduct(job, record);
  // The support rule for PowLayer allows square roots only in half precision.
  if (exponent && HasOnlyValue(*exponent, 0.5) && !job.layer.GetInput(0)->shape.IsQuantized()) {
    record.opType = OpType::SQRT;
    return PlanRoot(job, record, /*isReciprocal=*/false);
  }
  return "unsupported operation";
}

}  // namespace quiren::vpu
