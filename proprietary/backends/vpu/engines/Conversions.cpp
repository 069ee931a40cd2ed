#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that store the same numbers as another type, or with another scale and zero point.

namespace quiren::vpu {

using namespace qir;

Failure PlanQuantize(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput(), output = job.GetOutput();

  QuantizeParams params;
  params.input = GetDims4(input);
  params.QuantData = {output.GetScale(), output.GetZeroPoint()};
  params.inEleSize = 2;
  params.outEleSize = 1;
  const uint32_t banks[] = {job.memory.GetBank(0).size, job.memory.GetBank(1).size};
  params.dramSize[0] = banks[0];
  params.dramSize[1] = banks[1];
  params.bankIdx = banks[1] <= banks[0];  // the smaller bank

  // A tile is as large as the bank, in bytes of the operand.
  FieldCheck toField;
  const uint64_t total = params.inEleSize * CountElements(Dims4(params.input));
  const uint64_t maxTile = AlignDown(banks[params.bankIdx]), tile = std::min(maxTile, total);
  params.TotInSize = toField(total);
  if (tile == 0 || !toField.ok) return "Quantize: TileSetup fails.";
  params.doubleBuf = total >= maxTile;
  params.TileSize = tile;
  params.OutTileSize = tile / 2;
  params.TotTiles = DivideCeil(total, tile);
  SetOperation(record, OpType::QUANTIZE, params);
  return {};
}

Failure PlanDequantize(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();

  DequantizeParams params;
  params.input = GetDims4(input);
  params.DeQuantData = {input.GetScale(), input.GetZeroPoint()};
  params.lutDqSize = 512;  // a table with the half-precision number for each of the 256 inputs
  params.inEleSize = 1;
  params.outEleSize = 2;
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  if (!PlanTiles(params)) return "Dequantize: TileSetup fails in BuildCommand.";
  SetOperation(record, OpType::DEQUANTIZE, params);
  return {};
}

namespace {

// Converts UInt8 to Int8, or back.
Failure PlanTypeConvert(const Job& job, CommandRecord& record) {
  record.opType = OpType::TYPECONVERT;
  const Shape input = job.GetInput(), output = job.GetOutput();
  const auto getCode = [](const Shape& shape) {
    const DataType type = BaseType(shape.type);
    return type == DataType::UInt8 ? kDataUInt8 : type == DataType::Int8 ? kDataInt8 : kDataOther;
  };

  TypeConvertParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.inDataType = getCode(input);
  params.outDataType = getCode(output);
  if (params.inDataType == params.outDataType || params.inDataType == kDataOther ||
      params.outDataType == kDataOther) {
    return "TypeConvert: Input data type is invalid.";
  }
  // The DSP only flips the highest bit of each byte, which adds or subtracts 128. Scale and zero
  // point have to fit that.
  const int32_t distance = params.inDataType == kDataUInt8 ? -128 : 128;
  if (!IsScaleEqual(input.GetScale(), output.GetScale()) ||
      input.GetZeroPoint() + distance != output.GetZeroPoint()) {
    return "TypeConvert: input and output should stand for the same numbers.";
  }
  if (!PlanTiles(params, job.memory)) return "TypeConvert: TileSetup fails in BuildCommand.";
  SetOperation(record, OpType::TYPECONVERT, params);
  return {};
}

}  // namespace

Failure PlanRequantize(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput(), output = job.GetOutput();
  if (input.type != DataType::UInt8Asymmetric || output.type != DataType::UInt8Asymmetric) {
    return PlanTypeConvert(job, record);
  }

  RequantParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();
  params.requantMax = 255;
  params.left_shift = kRescaleShift;
  const auto factor = QuantizeRescaling(input.GetScale(), output.GetScale());
  if (!factor) return "Requantize: failed output parameter initialization";
  params.outMultiplier = factor->multiplier;
  params.outShift = factor->shift;
  if (!PlanTiles(params, job.memory)) return "Requantize: TileSetup fails in BuildCommand.";
  SetOperation(record, OpType::REQUANT, params);
  return {};
}

// Converts between 8-bit, 32-bit integer and floating-point elements.
Failure PlanCast(const Job& job, CommandRecord& record) {
  constexpr char kNoTiles[] = "Cast: TileSetup fails.";
  const Shape input = job.GetInput();
  const auto getCode = [](const Shape& shape) {
    switch (BaseType(shape.type)) {
      case DataType::Float16:
        return kDataFloat16;
      case DataType::Float32:
        return kDataFloat32;
      case DataType::Int32:
        return kDataInt32;
      default:
        return kDataUInt8;
    }
  };
  constexpr uint8_t kElementSizes[] = {1, 2, 4, 4};  // by DataCode

  CastParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.inDataType = getCode(input);
  params.outDataType = getCode(job.GetOutput());
  const uint32_t inSize = kElementSizes[params.inDataType];
  const uint32_t outSize = kElementSizes[params.outDataType];
  params.inEleSize = inSize;
  params.outEleSize = outSize;

  // `bankInd` is the bank of the operand. The side with the larger elements has the larger bank.
  const uint32_t banks[] = {job.memory.GetBank(0).size, job.memory.GetBank(1).size};
  params.dramSize[0] = banks[0];
  params.dramSize[1] = banks[1];
  params.bankInd = outSize >= inSize ? banks[1] <= banks[0] : banks[0] <= banks[1];
  // Each bank has two buffers: one is transferred while the DSP works with the other.
  const uint64_t maxInput = AlignDown(banks[params.bankInd]) / 2;
  const uint64_t maxOutput = AlignDown(banks[1 - params.bankInd]) / 2;
  if (maxInput == 0 || maxOutput == 0) return kNoTiles;

  const uint64_t count = CountElements(Dims3(params.input));
  const uint64_t tiles =
      std::max(DivideCeil(count * inSize, maxInput), DivideCeil(count * outSize, maxOutput));
  const uint64_t elementsOfTile = DivideCeil(count, tiles);
  FieldCheck toField;
  params.TotInSize = toField(count * inSize);
  params.TotOutSize = toField(count * outSize);
  params.TotTiles = toField(tiles);
  params.MaxInTileSize = toField(elementsOfTile * inSize);
  params.MaxOutTileSize = toField(elementsOfTile * outSize);
  if (!toField.ok) return kNoTiles;
  SetOperation(record, OpType::CAST, params);
  return {};
}

}  // namespace quiren::vpu
