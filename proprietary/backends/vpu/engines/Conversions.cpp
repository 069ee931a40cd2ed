#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that store the same numbers in another way.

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
  params.bankIdx = banks[1] <= banks[0];

  FieldCheck fit;
  const uint64_t total = 2 * CountElements(Dims4(params.input));
  const uint64_t largest = banks[params.bankIdx] / 64 * 64, tile = std::min(largest, total);
  params.TotInSize = fit(total);
  if (tile == 0 || !fit.ok) return "Quantize: TileSetup fails.";
  params.doubleBuf = total >= largest;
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
  params.lutDqSize = 512;
  params.inEleSize = 1;
  params.outEleSize = 2;
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  if (!PlanTiles(params)) return "Dequantize: TileSetup fails in BuildCommand.";
  SetOperation(record, OpType::DEQUANTIZE, params);
  return {};
}

namespace {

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
  // It only turns the highest bit of each byte.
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
  constexpr uint8_t kSizes[] = {1, 2, 4, 4};

  CastParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.inDataType = getCode(input);
  params.outDataType = getCode(job.GetOutput());
  const uint32_t inSize = kSizes[params.inDataType], outSize = kSizes[params.outDataType];
  params.inEleSize = inSize;
  params.outEleSize = outSize;

  // The side with the larger elements has the larger bank.
  const uint32_t banks[] = {job.memory.GetBank(0).size, job.memory.GetBank(1).size};
  params.dramSize[0] = banks[0];
  params.dramSize[1] = banks[1];
  params.bankInd = outSize >= inSize ? banks[1] <= banks[0] : banks[0] <= banks[1];
  // Two buffers on each.
  const uint64_t readable = banks[params.bankInd] / 64 * 64 / 2;
  const uint64_t writable = banks[1 - params.bankInd] / 64 * 64 / 2;
  if (readable == 0 || writable == 0) return kNoTiles;

  const uint64_t count = CountElements(Dims3(params.input));
  const uint64_t tiles =
      std::max(DivideCeil(count * inSize, readable), DivideCeil(count * outSize, writable));
  const uint64_t tile = DivideCeil(count, tiles);
  FieldCheck fit;
  params.TotInSize = fit(count * inSize);
  params.TotOutSize = fit(count * outSize);
  params.TotTiles = fit(tiles);
  params.MaxInTileSize = fit(tile * inSize);
  params.MaxOutTileSize = fit(tile * outSize);
  if (!fit.ok) return kNoTiles;
  SetOperation(record, OpType::CAST, params);
  return {};
}

}  // namespace quiren::vpu
