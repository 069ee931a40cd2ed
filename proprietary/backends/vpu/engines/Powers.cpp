#include <fmt/format.h>

#include <cmath>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"
#include "qir/LayerQueries.h"

// Layers that compute squares or square roots.

namespace quiren::vpu {

using namespace qir;

namespace {

// The messages for tensors that the DSP can't square. A SquareLayer has other messages than a
// PowLayer with an exponent of 2.
struct SquareMessages {
  const char *noFactor, *wrongType, *noTiles;
};
constexpr SquareMessages kSquareMessages = {
    " kernelSetup : SQUARE, failed output parameter initialization ",
    "Square : Unsupported data type!", "Square: TileSetup fails."};
constexpr SquareMessages kPowMessages = {"PowAsSquare: failed output parameter initialization ",
                                         "PowAsSquare: Unsupported data type!",
                                         "PowAsSquare: TileSetup fails."};

// Writes the command for a SquareLayer, or for a PowLayer with an exponent of 2, into `record`. For
// the DSP, it is an element-wise multiplication of the operand by itself. Returns one of the
// `messages` if the DSP can't compute this type or scale, or if no tile fits into the DSP's memory.
Failure PlanSquareAsProduct(const Job& job, const SquareMessages& messages, CommandRecord& record) {
  constexpr uint8_t kSquareOf8Bit = 9, kSquareOfFloat16 = 10;
  const Shape input = job.GetInput(), output = job.GetOutput();

  // The record describes two operands. Both are the input.
  ElementwiseParams params;
  params.inputA = params.inputB = GetDims3(input);
  params.output = GetDims3(output);
  params.batchA = params.batchB = input[0];
  params.batch = output[0];
  params.elemSize = GetDataTypeSize(input.type);

  // How the DSP converts the products to the scale and the range of the result.
  if (input.type == DataType::UInt8Asymmetric) {
    const double scale = input.GetScale();
    const auto factor = QuantizeMultiplierSmallerThanOne(scale * scale / output.GetScale());
    if (!factor) return messages.noFactor;
    params.type = kSquareOf8Bit;
    // The DSP adds these two fields to the operands, so they hold the negative zero point.
    params.zeroPtInputA = params.zeroPtInputB = -input.GetZeroPoint();
    params.zeroPtOutput = output.GetZeroPoint();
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
    return messages.wrongType;
  }

  params.bankInd = job.memory.GetSmallerBank().index;
  if (!PlanTiles(params, job.memory)) return messages.noTiles;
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

// The values of the record's field `type` for square roots (Sqrt) and their reciprocals (RSqrt).
enum RootOfFloat16 : uint8_t { kRSqrtOfFloat16 = 0, kSqrtOfFloat16 = 1 };
enum RootOf8Bit : int32_t {
  kRSqrtOfUInt8 = 2,
  kSqrtOfUInt8 = 3,
  kRSqrtOfInt8 = 4,
  kSqrtOfInt8 = 5,
};

RootOf8Bit GetRootOf8Bit(DataType type, bool isReciprocal) {
  if (type == DataType::Int8Asymmetric) return isReciprocal ? kRSqrtOfInt8 : kSqrtOfInt8;
  return isReciprocal ? kRSqrtOfUInt8 : kSqrtOfUInt8;
}

// Returns the factor that converts the root of a stored number, or its reciprocal, to the scale of
// the result. Without its zero point, a stored number q stands for scale * q, so its root is
// sqrt(scale) * sqrt(q).
double GetRootFactor(float inputScale, double outputScale, bool isReciprocal) {
  const double rootOfScale = std::sqrt(double{inputScale});
  return isReciprocal ? 1 / (rootOfScale * outputScale) : rootOfScale / outputScale;
}

// Writes the command that computes sqrt(x), or 1 / sqrt(x) if `isReciprocal`, for 8-bit numbers
// into `record`. Returns a message if the factor can't be stored or no tile fits into the DSP's
// memory.
Failure PlanRootOf8Bit(const Job& job, CommandRecord& record, bool isReciprocal, const char* name) {
  const Shape &input = job.layer.GetInput(0)->shape, &output = job.layer.GetOutput()->shape;
  const auto factor =
      QuantizeMultiplier(GetRootFactor(input.GetScale(), output.GetScale(), isReciprocal));
  if (!factor) return "Failed multiplier quantization";

  TensorArithmeticQuantParams params;
  params.type = GetRootOf8Bit(input.type, isReciprocal);
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();
  params.outMultiplier = factor->multiplier;
  params.outShift = factor->shift;
  const OpType operation = isReciprocal ? OpType::XFL_RSQRT_QUANT : OpType::XFL_SQRT_QUANT;
  return SetRootOperation(job, record, operation, name, params);
}

// Writes the command that computes sqrt(x), or 1 / sqrt(x) if `isReciprocal`, into `record`.
// Returns a message if the DSP can't compute the type or scale, or if no tile fits into the DSP's
// memory.
Failure PlanRoot(const Job& job, CommandRecord& record, bool isReciprocal) {
  const char* name = isReciprocal ? "RSqrt" : "Sqrt";  // for messages
  const DataType type = job.layer.GetInput(0)->shape.type;
  if (type == DataType::UInt8Asymmetric || type == DataType::Int8Asymmetric) {
    return PlanRootOf8Bit(job, record, isReciprocal, name);
  }
  if (type != DataType::Float16) {
    return fmt::format("ParamSetup doesn't support dataType: {}", type);
  }
  TensorArithmeticParams params;
  params.type = isReciprocal ? kRSqrtOfFloat16 : kSqrtOfFloat16;
  const OpType operation = isReciprocal ? OpType::RSQRT : OpType::SQRT;
  return SetRootOperation(job, record, operation, name, params);
}

}  // namespace

Failure PlanSquare(const Job& job, CommandRecord& record) {
  return PlanSquareAsProduct(job, kSquareMessages, record);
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
  if (exponent && HasOnlyValue(*exponent, 2)) {
    return PlanSquareAsProduct(job, kPowMessages, record);
  }
  // The support rule for PowLayer allows square roots only in half precision.
  if (exponent && HasOnlyValue(*exponent, 0.5) && !job.layer.GetInput(0)->shape.IsQuantized()) {
    record.opType = OpType::SQRT;  // for the log, if PlanRoot() fails
    return PlanRoot(job, record, /*isReciprocal=*/false);
  }
  return "unsupported operation";
}

}  // namespace quiren::vpu
