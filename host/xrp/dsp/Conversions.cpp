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

// ---- Checks of tiles: see Tiles.h ---------------------------------------------------------------

void CheckTiles(const vpu::RequantParams& params, const Call& call) {
  CheckTilesInPlace(params, call);
}

// The following conversions cut a tensor as if it had only one axis, so the size of a tile is a
// number of bytes or elements. The records name only one bank. If the result has a buffer of its
// own, it lies in another bank than the input.

// Checks the tiles of a conversion from floats to 8 bits.
void CheckTiles(const vpu::QuantizeParams& params, const Call& call) {
  const uint64_t count = GetVolume(ToExtents(params.input));
  ExpectEqual("TotInSize", params.TotInSize, Multiply(count, params.inEleSize));
  ExpectCoverage("TileSize", params.TileSize, params.TotTiles, params.TotInSize);
  const uint32_t elementsOfTile = params.TileSize / params.inEleSize;
  ExpectEqual("OutTileSize", params.OutTileSize, elementsOfTile * params.outEleSize);

  LocalMemory memory(call.bankSizes);
  memory.ExpectBankSizes("dramSize", params.dramSize[0], params.dramSize[1]);
  const size_t inputBank = params.bankIdx, resultBank = 1 - inputBank;
  memory.Place(inputBank, {"TileSize", params.TileSize});
  memory.Place(resultBank, {"OutTileSize", params.OutTileSize});
}

// Checks the tiles of a conversion from 8 bits to floats. Here, TileSize and bankIdx are about the
// result. The other bank also has a table.
void CheckTiles(const vpu::DequantizeParams& params, const Call& call) {
  const uint64_t count = GetVolume(ToExtents(params.input));
  ExpectEqual("TotOutSize", params.TotOutSize, Multiply(count, params.outEleSize));
  ExpectCoverage("TileSize", params.TileSize, params.TotTiles, params.TotOutSize);
  const uint32_t elementsOfTile = params.TileSize / params.outEleSize;
  ExpectEqual("InTileSize", params.InTileSize, elementsOfTile * params.inEleSize);

  LocalMemory memory(call.bankSizes);
  memory.ExpectBankSizes("dramSize", params.dramSize[0], params.dramSize[1]);
  const size_t resultBank = params.bankIdx, inputBank = 1 - resultBank;
  memory.Place(resultBank, {"TileSize", params.TileSize});
  memory.Place(inputBank, {"table", params.lutDqSize});
  memory.Place(inputBank, {"InTileSize", params.InTileSize});
}

// Checks the tiles of a conversion between signed and unsigned 8-bit elements.
void CheckTiles(const vpu::TypeConvertParams& params, const Call& call) {
  ExpectCoverage("tileShape", params.tileShape, params.tileNumber,
                 GetVolume(ToExtents(params.input)));
  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"tileShape", params.tileShape},
               /*copies=*/params.doubleBuffer ? 2 : 1);
}

// Checks the tiles of a conversion between any two types.
void CheckTiles(const vpu::CastParams& params, const Call& call) {
  const uint64_t count = GetVolume(ToExtents(params.input));
  ExpectEqual("TotInSize", params.TotInSize, Multiply(count, params.inEleSize));
  ExpectEqual("TotOutSize", params.TotOutSize, Multiply(count, params.outEleSize));
  ExpectCoverage("MaxInTileSize", params.MaxInTileSize, params.TotTiles, params.TotInSize);
  ExpectCoverage("MaxOutTileSize", params.MaxOutTileSize, params.TotTiles, params.TotOutSize);

  LocalMemory memory(call.bankSizes);
  memory.ExpectBankSizes("dramSize", params.dramSize[0], params.dramSize[1]);
  const size_t inputBank = params.bankInd, resultBank = 1 - inputBank;
  memory.Place(inputBank, {"MaxInTileSize", params.MaxInTileSize}, /*copies=*/2);
  memory.Place(resultBank, {"MaxOutTileSize", params.MaxOutTileSize}, /*copies=*/2);
}

}  // namespace quiren::host::xrp
