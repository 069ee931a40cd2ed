#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that convert numbers to another type, or to another scale and zero point.

namespace quiren::vpu {

using namespace qir;

namespace {

// Cuts the half-precision operand of a QuantizeLayer into tiles, and writes these into the record.
// Returns false if no tile fits into the DSP's memory, or if the operand is too large for the
// record.
bool PlanQuantizeTiles(const LocalMemory& memory, QuantizeParams& params) {
  // Despite its name, `dramSize` has the sizes of both banks of the local memory.
  const uint32_t bankSizes[] = {memory.GetBank(0).size, memory.GetBank(1).size};
  params.dramSize[0] = bankSizes[0];
  params.dramSize[1] = bankSizes[1];
  params.bankIdx = bankSizes[1] <= bankSizes[0] ? 1 : 0;  // the smaller bank

  // A tile can fill the smaller bank, whose index is `bankIdx`. All sizes are in bytes.
  const uint64_t inputSize = params.inEleSize * CountElements(Dims4(params.input));
  const uint64_t maxTileSize = AlignDown(bankSizes[params.bankIdx]);
  const uint64_t tileSize = std::min(maxTileSize, inputSize);
  if (tileSize == 0) return false;
  params.TileSize = tileSize;
  params.OutTileSize = tileSize / params.inEleSize * params.outEleSize;
  params.TotTiles = DivideCeil(inputSize, tileSize);

  // The DSP uses double buffering unless the operand is smaller than the largest tile. Memory for
  // the second buffer isn't planned here.
  params.doubleBuf = inputSize >= maxTileSize;

  CheckedNarrowing narrow;
  params.TotInSize = narrow(inputSize);
  return narrow.allFit;
}

}  // namespace

// Writes the command for a QuantizeLayer, which converts half-precision numbers to 8-bit ones, into
// `record`. Returns a message if the operand is too large for the record, or if no tile fits into
// the DSP's memory.
Failure PlanQuantize(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput(), output = job.GetOutput();

  QuantizeParams params;
  params.input = GetDims4(input);
  params.QuantData = {output.GetScale(), output.GetZeroPoint()};
  params.inEleSize = 2;  // bytes
  params.outEleSize = 1;
  if (!PlanQuantizeTiles(job.memory, params)) return "Quantize: TileSetup fails.";
  SetOperation(record, OpType::QUANTIZE, params);
  return {};
}

// Writes the command for a DequantizeLayer, which converts 8-bit numbers to half precision, into
// `record`. Returns a message if the result is too large for the record, or if no tile fits into
// the DSP's memory.
Failure PlanDequantize(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();

  DequantizeParams params;
  params.input = GetDims4(input);
  params.DeQuantData = {input.GetScale(), input.GetZeroPoint()};
  params.lutDqSize = 512;  // a table with the half-precision number for each of the 256 inputs
  params.inEleSize = 1;
  params.outEleSize = 2;

  // Despite its name, `dramSize` has the sizes of both banks of the local memory.
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  if (!PlanTiles(params)) return "Dequantize: TileSetup fails in BuildCommand.";
  SetOperation(record, OpType::DEQUANTIZE, params);
  return {};
}

namespace {

// Returns the DSP's number for UInt8 or Int8, and kDataOther for all other types.
DataCode GetCodeOf8Bit(const Shape& shape) {
  switch (BaseType(shape.type)) {
    case DataType::UInt8:
      return kDataUInt8;
    case DataType::Int8:
      return kDataInt8;
    default:
      return kDataOther;
  }
}

// Writes the command that converts UInt8 to Int8, or back, into `record`. Returns a message if the
// layer asks for any other conversion, such as one that also changes the scale, or if no tile fits
// into the DSP's memory.
Failure PlanTypeConvert(const Job& job, CommandRecord& record) {
  record.opType = OpType::TYPECONVERT;  // the log names this operation if a check below fails
  const Shape input = job.GetInput(), output = job.GetOutput();
  const DataCode inputCode = GetCodeOf8Bit(input), outputCode = GetCodeOf8Bit(output);
  if (inputCode == outputCode || inputCode == kDataOther || outputCode == kDataOther) {
    return "TypeConvert: Input data type is invalid.";
  }

  TypeConvertParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.inDataType = inputCode;
  params.outDataType = outputCode;

  // The DSP only flips the highest bit of each byte, which adds or subtracts 128. So the result
  // needs the scale of the operand, and a zero point that differs by the same 128.
  const int32_t distance = inputCode == kDataUInt8 ? -128 : 128;
  if (!IsScaleEqual(input.GetScale(), output.GetScale()) ||
      input.GetZeroPoint() + distance != output.GetZeroPoint()) {
    return "TypeConvert: input and output should stand for the same numbers.";
  }
  if (!PlanTiles(params, job.memory)) return "TypeConvert: TileSetup fails in BuildCommand.";
  SetOperation(record, OpType::TYPECONVERT, params);
  return {};
}

}  // namespace

// Writes the command for a RequantizeLayer, which stores 8-bit numbers with another scale and zero
// point or in another type, into `record`. The DSP has one operation that rescales UInt8 data, and
// another one that converts between UInt8 and Int8.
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

  // The factor that converts elements to the scale of the result.
  const auto factor = QuantizeRescaling(input.GetScale(), output.GetScale());
  if (!factor) return "Requantize: failed output parameter initialization";
  params.outMultiplier = factor->multiplier;
  params.outShift = factor->shift;
  if (!PlanTiles(params, job.memory)) return "Requantize: TileSetup fails in BuildCommand.";
  SetOperation(record, OpType::REQUANT, params);
  return {};
}

namespace {

// Returns the DSP's number for the type of a CastLayer's operand or result. All types but Float16,
// Float32 and Int32 count as UInt8.
auto GetCastType(const Shape& shape) {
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
}

// Returns the index of the bank in which the operand of a CastLayer lies. The result lies in the
// other one. The operand gets the larger bank only if its elements are larger than those of the
// result. If both banks have the same size, the operand lies in bank 1.
uint8_t ChooseOperandBank(const uint32_t (&bankSizes)[2], bool areOperandElementsLarger) {
  if (bankSizes[0] == bankSizes[1]) return 1;
  const uint8_t largerBank = bankSizes[1] > bankSizes[0] ? 1 : 0;
  const uint8_t smallerBank = 1 - largerBank;
  return areOperandElementsLarger ? largerBank : smallerBank;
}

// Cuts the operand and the result of a CastLayer into tiles, and writes these into the record. The
// operand and the result lie in different memory banks. Returns false if no tile fits, or if a
// number is too large for the record.
bool PlanCastTiles(const LocalMemory& memory, CastParams& params) {
  const uint64_t inSize = params.inEleSize, outSize = params.outEleSize;  // bytes
  const uint32_t bankSizes[] = {memory.GetBank(0).size, memory.GetBank(1).size};
  const uint8_t operandBank =
      ChooseOperandBank(bankSizes, /*areOperandElementsLarger=*/inSize > outSize);
  const uint8_t resultBank = 1 - operandBank;
  params.bankInd = operandBank;

  // Each bank has two buffers: one is transferred while the DSP works with the other.
  const uint64_t maxInputTile = AlignDown(bankSizes[operandBank]) / 2;
  const uint64_t maxOutputTile = AlignDown(bankSizes[resultBank]) / 2;
  if (maxInputTile == 0 || maxOutputTile == 0) return false;

  // The operand or the result, whichever needs more tiles, determines how many tiles an image of
  // the batch has. All tiles have about the same size.
  const uint64_t elements = CountElements(Dims3(params.input));
  const uint64_t tiles = std::max(DivideCeil(elements * inSize, maxInputTile),
                                  DivideCeil(elements * outSize, maxOutputTile));
  const uint64_t elementsOfTile = DivideCeil(elements, tiles);
  CheckedNarrowing narrow;
  params.TotInSize = narrow(elements * inSize);
  params.TotOutSize = narrow(elements * outSize);
  params.TotTiles = narrow(tiles);
  params.MaxInTileSize = narrow(elementsOfTile * inSize);
  params.MaxOutTileSize = narrow(elementsOfTile * outSize);
  return narrow.allFit;
}

}  // namespace

// Writes the command for a CastLayer into `record`. The command can convert between UInt8, Int32,
// Float16 and Float32, but the support rule for CastLayer allows only UInt8 and Int32. Returns a
// message if the tensors are too large for the record, or if no tile fits into the DSP's memory.
Failure PlanCast(const Job& job, CommandRecord& record) {
  constexpr uint8_t kElementSizes[] = {1, 2, 4, 4};  // in bytes, by the code of the type
  const Shape input = job.GetInput();

  CastParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.inDataType = GetCastType(input);
  params.outDataType = GetCastType(job.GetOutput());
  params.inEleSize = kElementSizes[params.inDataType];
  params.outEleSize = kElementSizes[params.outDataType];

  // Despite its name, `dramSize` has the sizes of both banks of the local memory.
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  if (!PlanCastTiles(job.memory, params)) return "Cast: TileSetup fails.";
  SetOperation(record, OpType::CAST, params);
  return {};
}

}  // namespace quiren::vpu
