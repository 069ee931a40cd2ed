// Operations of the simulated vision DSP that reduce or normalise a tensor along some of its
// dimensions.

#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"
#include "host/xrp/dsp/Tiles.h"

namespace quiren::host::xrp {
namespace {

// Returns an input with `count` half-precision numbers, such as the factors of a normalisation.
Tensor GetParameters(const Call& call, size_t slot, uint32_t count) {
  return GetInput(call, slot, {count, 1, 1, 1}, Type::kFloat16);
}

}  // namespace

// Computes the mean of an 8-bit tensor along all dimensions that have the extent 1 in the result.
void Mean(const vpu::MeanParams& params, const Call& call) {
  Tensor x = GetInput(call, 0, params.input), y = GetOutput(call, 0, params.output);
  kernels::Attributes attributes;
  for (size_t i = 0; i < y.shape.rank(); ++i) {
    if (y.shape[i] == 1) {
      attributes.dimensions.push_back(static_cast<int32_t>(i));
    } else {
      Require(y.shape[i] == x.shape[i], "the result has other extents");
    }
  }
  x.zeroPoint = params.zeroPtInput;
  y.zeroPoint = params.zeroPtOutput;
  // qFlag is set if the input and the result have different scales or zero points.
  if (params.qFlag) {
    // The record doesn't hold the two scales, but only their quotient, input / result. The kernel
    // needs no more than this quotient, so use it as x.scale, and leave y.scale at 1.
    const double quotient = GetRequantisingFactor(params.multiplierOut, params.shiftOut);
    x.scale = static_cast<float>(quotient);
  }

  if (attributes.dimensions.empty()) {
    // No dimension is reduced, so only convert the scale and the zero point. With an empty list of
    // dimensions, Op::kMean would reduce all of them.
    Compute({Op::kConvert}, {&x}, y);
  } else {
    Compute({Op::kMean, attributes}, {&x}, y);
  }
}

// Reduces a tensor to its smallest or largest elements along some dimensions. For Booleans, that
// tells whether any element is true.
void Reduce(const vpu::ReduceParams& params, const Call& call) {
  enum ReduceType : uint8_t { kMinimum = 1, kMaximum = 2, kAny = 3 };
  Require(params.type >= kMinimum && params.type <= kAny, "there is no such operation");
  const Type type = params.type == kAny ? Type::kBool : Type::kUInt8;
  const Tensor x = GetInput(call, 0, params.input, type),
               y = GetOutput(call, 0, params.output, type);
  const bool isReduced[] = {params.axis.n != 0, params.axis.h != 0, params.axis.w != 0,
                            params.axis.d != 0};
  kernels::Attributes attributes;
  for (int32_t i = 0; i < 4; ++i) {
    if (isReduced[i]) attributes.dimensions.push_back(i);
    Require(y.shape[i] == (isReduced[i] ? 1 : x.shape[i]), "the result has other extents");
  }
  Require(!attributes.dimensions.empty(), "it has no axes");
  Compute({params.type == kMinimum ? Op::kReduceMin : Op::kReduceMax, attributes}, {&x}, y);
}

void TopK(const vpu::TopKParams& params, const Call& call) {
  vpu::Dims4 dims = WithBatch(params.input, params.batch);
  const Tensor x = GetInput(call, 0, dims);
  dims.d = params.numLargestVal;
  const Tensor values = GetOutput(call, 0, dims), indexes = GetOutput(call, 1, dims, Type::kInt32);
  const Tensor *const inputs[] = {&x}, *const outputs[] = {&values, &indexes};
  ComputeAll({Op::kTopK}, inputs, outputs);
}

void ArgMinMax(const vpu::ArgParams& params, const Call& call) {
  Require(params.inDataType == kDataUInt8 || params.inDataType == kDataInt8,
          "there are no such elements");
  Require(params.type <= 1, "there is no such operation");
  const Tensor x =
      GetInput(call, 0, params.input, params.inDataType == kDataUInt8 ? Type::kUInt8 : Type::kInt8);
  const Tensor y = GetOutput(call, 0, params.output, Type::kInt32);
  Compute({params.type == 1 ? Op::kArgMax : Op::kArgMin, {.axis = ToAxis(params.config)}}, {&x}, y);
}

// Divides an 8-bit tensor by its Euclidean length along an axis. The result has the zero point 128
// and the scale 1/128.
void L2Norm(const vpu::L2NormParams& params, const Call& call) {
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  Tensor x = GetInput(call, 0, dims), y = GetOutput(call, 0, dims);
  x.zeroPoint = params.zeroPtInput;
  y.scale = 1.0f / 128;
  y.zeroPoint = 128;
  Compute({Op::kL2Norm, {.axis = params.axis}}, {&x}, y);
}

void InstanceNorm(const vpu::InstanceNormParams& params, const Call& call) {
  Require(params.elemSize == 2, "there are no such elements");
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  const uint32_t count = params.perChannel ? dims.d : 1;
  const Tensor x = GetInput(call, 0, dims, Type::kFloat16);
  const Tensor gamma = GetParameters(call, 1, count), beta = GetParameters(call, 2, count);
  Compute({Op::kInstanceNorm, {.epsilon = params.epsilon}}, {&x, &gamma, &beta},
          GetOutput(call, 0, dims, Type::kFloat16));
}

void LayerNorm(const vpu::LayerNormParams& params, const Call& call) {
  Require(params.elemSize == 2, "there are no such elements");
  const auto isAxis = [](int8_t axis) { return axis >= -3 && axis <= -1; };
  Require(isAxis(params.beginNormAxis) && isAxis(params.beginParamsAxis), "there is no such axis");
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  const Tensor x = GetInput(call, 0, dims, Type::kFloat16);
  const auto count = static_cast<uint32_t>(x.shape.Count(4 + params.beginParamsAxis, 4));
  const Tensor gamma = GetParameters(call, 1, count), beta = GetParameters(call, 2, count);
  Compute({Op::kLayerNorm, {.axis = params.beginNormAxis}}, {&x, &gamma, &beta},
          GetOutput(call, 0, dims, Type::kFloat16));
}

// ---- Checks of tiles: see Tiles.h ---------------------------------------------------------------

void CheckTiles(const vpu::MeanParams& params, const Call& call) {
  const Extents input = ToExtents(params.input), output = ToExtents(params.output);
  const Extents tile = ToExtents(params.inTile);
  const Extents counts = CountTiles("inTile", input, tile);

  // From a tile of the input, the DSP computes a tile of the result, which has the extent 1 along
  // each reduced axis.
  Extents resultTile = tile;
  bool cutsReducedAxis = false;
  for (size_t axis = 0; axis < input.size(); ++axis) {
    const bool isReduced = output[axis] != input[axis];
    if (!isReduced) continue;
    resultTile[axis] = 1;
    cutsReducedAxis |= counts[axis] > 1;
  }
  ExpectEqual("outTile", ToExtents(params.outTile), resultTile);

  // If tiles cut a reduced axis, a mean needs several of them. Their sums are added up in 32-bit
  // accumulators, one for each mean.
  if (cutsReducedAxis) ExpectAtLeast("accSize", params.accSize, GetVolume(resultTile));
  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"accumulators", Multiply(params.accSize, sizeof(int32_t))});
  memory.Place(params.bankInd, {"inTile", GetVolume(tile)});
  memory.ExpectReserved("memTileSize", params.memTileSize, params.bankInd);
}

void CheckTiles(const vpu::ReduceParams& params, const Call& call) {
  const Extents tile = ToExtents(params.tile);
  const uint64_t tileCount = CountAllTiles("tile", ToExtents(params.input), tile);
  // The result has the extent 1 along each reduced axis.
  const Extents resultTile = {params.axis.d ? 1 : tile[kChannels],
                              params.axis.w ? 1 : tile[kColumns], params.axis.h ? 1 : tile[kRows],
                              params.axis.n ? 1 : tile[kImages]};
  ExpectEqual("outTile", ToExtents(params.outTile), resultTile);
  ExpectEqual("tileSize", params.tileSize, GetVolume(tile));
  ExpectEqual("outTileSize", params.outTileSize, GetVolume(resultTile));

  const size_t inputBank = params.bankInd;
  const size_t resultBank = GetBankOfSecondBuffer(inputBank, tileCount);
  LocalMemory memory(call.bankSizes);
  memory.Place(inputBank, {"tile", GetVolume(tile)});
  memory.Place(resultBank, {"outTile", GetVolume(resultTile)});
  // This record reserves memory in both banks together.
  ExpectRoom("memSize", params.memSize, memory.GetUsed(0) + memory.GetUsed(1));
}

void CheckTiles(const vpu::ArgParams& params, const Call& call) {
  const Extents tile = ToExtents(params.tile);
  const Extents counts = CountTiles("tile", ToExtents(params.input), tile);
  const size_t reducedAxis = params.config;
  ExpectWholeAxis("tile", reducedAxis, counts);
  const uint64_t indexCount = GetVolume(tile) / tile[reducedAxis];

  const size_t inputBank = params.bankInd;
  const size_t resultBank = GetBankOfSecondBuffer(inputBank, /*tileCount=*/GetVolume(counts));
  LocalMemory memory(call.bankSizes);
  memory.Place(inputBank, {"tile", GetVolume(tile)});
  memory.Place(resultBank, {"indexes", Multiply(indexCount, sizeof(int32_t))});
  memory.ExpectReserved("memTileSize", params.memTileSize, inputBank);
}

// Checks the tiles of TopK, which finds the largest elements in each row of channels, that is, in
// the channels of each pixel.
void CheckTiles(const vpu::TopKParams& params, const Call& call) {
  const Extents input = ToExtents(params.input), tile = ToExtents(params.tile);
  ExpectWholeAxis("tile", kChannels, CountTiles("tile", input, tile));
  ExpectEqual("MaxInTileSize", params.MaxInTileSize, GetVolume(tile));
  ExpectCoverage("MaxInTileSize", params.MaxInTileSize, params.TotTiles, GetVolume(input));

  // The results of a tile are 8-bit values and their 32-bit indexes. Behind them, the DSP needs two
  // more bytes for each row of channels.
  const uint64_t rows = Multiply(tile[kColumns], tile[kRows]);
  const uint64_t values = Multiply(rows, params.numLargestVal);
  const uint64_t results = Align(values, 64) + Align(sizeof(int32_t) * values, 64) + 2 * rows;

  // With doubleBuf, there are buffers for two tiles, and for the results of two tiles. The scratch
  // memory has two buffers, of two bytes and of one byte for each channel.
  const uint64_t copies = params.doubleBuf ? 2 : 1;
  const size_t resultBank = params.bankInd, inputBank = 1 - resultBank;
  LocalMemory memory(call.bankSizes);
  memory.ExpectBankSizes("dramSize", params.dramSize[0], params.dramSize[1]);
  memory.Place(inputBank, {"tile", GetVolume(tile)}, copies);
  memory.Place(resultBank, {"scratch memory", 2 * tile[kChannels]});
  memory.Place(resultBank, {"scratch memory", tile[kChannels]});
  memory.Place(resultBank, {"results", copies * results});
}

void CheckTiles(const vpu::L2NormParams& params, const Call& call) {
  // In this record, -1 and 3 stand for the innermost axis, the channels. In Extents, it is axis 0.
  const int normalisedAxis = params.axis < 0 ? -1 - params.axis : 3 - params.axis;
  const Extents input = ToExtents(params.input, params.batch);
  ExpectWholeAxis("tile", normalisedAxis, CountTiles("tile", input, ToExtents(params.tile)));
  CheckTilesInPlace(params, call);
}

void CheckTiles(const vpu::InstanceNormParams& params, const Call& call) {
  const Extents tile = ToExtents(params.tile);
  const Extents counts = CountTiles("tile", ToExtents(params.input, params.batch), tile);
  ExpectEqual("tileSize", params.tileSize, GetVolume(tile));

  // The operation normalises each channel of an image. So if a tile has only some of its pixels, it
  // only yields a partial sum.
  ExpectEqual("partialSum", params.partialSum, counts[kColumns] > 1 || counts[kRows] > 1);

  // The record doesn't tell in which bank the tile lies, so it may use both.
  const uint64_t size = Multiply(GetVolume(tile), params.elemSize, params.doubleBuf ? 2 : 1);
  ExpectRoom("local memory", uint64_t{call.bankSizes[0]} + call.bankSizes[1], size);
}

void CheckTiles(const vpu::LayerNormParams& params, const Call& call) {
  const Extents input = ToExtents(params.input), tile = ToExtents(params.tile);
  const Extents counts = CountTiles("tile", ToExtents(params.input, params.batch), tile);
  const uint64_t tileSize = Multiply(GetVolume(tile), params.elemSize);
  ExpectEqual("tileSize", params.tileSize, tileSize);

  // beginNormAxis tells what is normalised together: the channels of a pixel (-1), a row of pixels
  // (-2) or a whole image (-3). Tiles mustn't cut that. In the same way, beginParamsAxis tells how
  // many factors there are: one for each element of a pixel, of a row of pixels or of an image.
  uint64_t factorsSize = params.elemSize;
  for (int axis = 0; axis < 3; ++axis) {
    if (params.beginNormAxis < -axis) ExpectWholeAxis("tile", axis, counts);
    if (params.beginParamsAxis < -axis) factorsSize = Multiply(factorsSize, input[axis]);
  }
  LocalMemory memory(call.bankSizes);
  memory.Place(memory.GetSmallerBank(), {"factors", factorsSize});
  memory.Place(memory.GetSmallerBank(), {"tile", tileSize});
}

}  // namespace quiren::host::xrp
