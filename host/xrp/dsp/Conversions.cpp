#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"
#include "host/xrp/dsp/Tiles.h"

namespace quiren::host::xrp {

void Requantize(const vpu::RequantParams& params, const Call& call) {
  const double factor = GetRequantisingFactor(params.outMultiplier, params.outShift);
  Map8Bit(call, Count(params.input, params.batch), [&](int x) {
    return ToUInt8((x - params.zeroPtInput) * factor, params.zeroPtOutput, params.requantMin,
                   params.requantMax);
  });
}

void Quantize(const vpu::QuantizeParams& params, const Call& call) {
  const Tensor x = GetInput(call, 0, params.input, Type::kFloat16);
  Tensor y = GetOutput(call, 0, params.input);
  y.scale = params.QuantData.scale;
  y.zeroPoint = params.QuantData.offset;
  Compute({Op::kConvert}, {&x}, y);
}

void Dequantize(const vpu::DequantizeParams& params, const Call& call) {
  Tensor x = GetInput(call, 0, params.input);
  x.scale = params.DeQuantData.scale;
  x.zeroPoint = params.DeQuantData.offset;
  Compute({Op::kConvert}, {&x}, GetOutput(call, 0, params.input, Type::kFloat16));
}

// Converts a tensor from signed to unsigned 8-bit elements, or the other way round. The zero points
// of the two differ by 128.
void ConvertType(const vpu::TypeConvertParams& params, const Call& call) {
  const auto isByte = [](int32_t type) { return type == kDataUInt8 || type == kDataInt8; };
  Require(isByte(params.inDataType) && isByte(params.outDataType) &&
              params.inDataType != params.outDataType,
          "there is no such conversion");
  Map8Bit(call, Count(params.input, params.batch), [](int x) { return x ^ 0x80; });
}

void Cast(const vpu::CastParams& params, const Call& call) {
  const auto getType = [](int32_t code) {
    constexpr Type kTypes[] = {Type::kUInt8, Type::kFloat16, Type::kFloat32, Type::kInt32};
    Require(code >= kDataUInt8 && code <= kDataInt32, "there are no such elements");
    return kTypes[code];
  };
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  const Tensor x = GetInput(call, 0, dims, getType(params.inDataType));
  Compute({Op::kCast}, {&x}, GetOutput(call, 0, dims, getType(params.outDataType)));
}

// ---- Schedules ----------------------------------------------------------------------------------

void FollowSchedule(const vpu::RequantParams& params, const Call& call) {
  FollowInPlace(params, call);
}

// The tiles of the following operations are parts of a tensor that counts as flat.

void FollowSchedule(const vpu::QuantizeParams& params, const Call& call) {
  const uint64_t count = GetVolume(ToExtents(params.input));
  ExpectEqual("TotInSize", params.TotInSize, Multiply(count, params.inEleSize));
  ExpectFlatTiles("TileSize", params.TileSize, params.TotTiles, params.TotInSize);
  ExpectEqual("OutTileSize", params.OutTileSize,
              params.TileSize / params.inEleSize * params.outEleSize);
  LocalMemory memory(call.bankSizes);
  memory.ExpectSizes("dramSize", params.dramSize[0], params.dramSize[1]);
  memory.Place(params.bankIdx, {"TileSize", params.TileSize});
  memory.Place(1 - params.bankIdx, {"OutTileSize", params.OutTileSize});
}

void FollowSchedule(const vpu::DequantizeParams& params, const Call& call) {
  const uint64_t count = GetVolume(ToExtents(params.input));
  ExpectEqual("TotOutSize", params.TotOutSize, Multiply(count, params.outEleSize));
  ExpectFlatTiles("TileSize", params.TileSize, params.TotTiles, params.TotOutSize);
  ExpectEqual("InTileSize", params.InTileSize,
              params.TileSize / params.outEleSize * params.inEleSize);
  LocalMemory memory(call.bankSizes);
  memory.ExpectSizes("dramSize", params.dramSize[0], params.dramSize[1]);
  memory.Place(params.bankIdx, {"TileSize", params.TileSize});
  memory.Place(1 - params.bankIdx, {"table", params.lutDqSize});
  memory.Place(1 - params.bankIdx, {"InTileSize", params.InTileSize});
}

void FollowSchedule(const vpu::TypeConvertParams& params, const Call& call) {
  ExpectFlatTiles("tileShape", params.tileShape, params.tileNumber,
                  GetVolume(ToExtents(params.input)));
  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"tileShape", params.tileShape}, params.doubleBuffer ? 2 : 1);
}

void FollowSchedule(const vpu::CastParams& params, const Call& call) {
  const uint64_t count = GetVolume(ToExtents(params.input));
  ExpectEqual("TotInSize", params.TotInSize, Multiply(count, params.inEleSize));
  ExpectEqual("TotOutSize", params.TotOutSize, Multiply(count, params.outEleSize));
  ExpectFlatTiles("MaxInTileSize", params.MaxInTileSize, params.TotTiles, params.TotInSize);
  ExpectFlatTiles("MaxOutTileSize", params.MaxOutTileSize, params.TotTiles, params.TotOutSize);
  LocalMemory memory(call.bankSizes);
  memory.ExpectSizes("dramSize", params.dramSize[0], params.dramSize[1]);
  memory.Place(params.bankInd, {"MaxInTileSize", params.MaxInTileSize}, /*copies=*/2);
  memory.Place(1 - params.bankInd, {"MaxOutTileSize", params.MaxOutTileSize}, /*copies=*/2);
}

}  // namespace quiren::host::xrp
