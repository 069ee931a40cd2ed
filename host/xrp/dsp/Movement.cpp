// Operations of the simulated vision DSP that copy elements to other places. Concat can also
// convert them to another scale and zero point.

#include <cstring>

#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"
#include "host/xrp/dsp/Tiles.h"

namespace quiren::host::xrp {
namespace {

vpu::Dims4 ToDims(const uint16_t (&extents)[4]) {
  return {extents[0], extents[1], extents[2], extents[3]};
}

// Returns `dims` with another extent along one axis. The innermost axis has the number 0.
vpu::Dims4 ReplaceExtent(const vpu::Dims4& dims, size_t fromInnermost, uint32_t extent) {
  uint32_t extents[] = {dims.d, dims.w, dims.h, dims.n};
  extents[fromInnermost] = extent;
  return {extents[0], extents[1], extents[2], extents[3]};
}

// Returns what each value of an 8-bit element in input number `input` becomes when it is converted
// to the scale and zero point of the result.
std::array<uint8_t, 256> ConvertAllBytes(const vpu::ConcatParams& params, size_t input) {
  const double factor = GetRequantisingFactor(params.multiplierInp[input], params.shiftInp[input]);
  std::array<uint8_t, 256> converted;
  for (int byte = 0; byte < 256; ++byte) {
    converted[byte] = ToUInt8((byte - params.zeroPtInput[input]) * factor, params.zeroPtOutput,
                              params.Min, params.Max);
  }
  return converted;
}

}  // namespace

// Joins up to six 8-bit tensors along an axis. Each can be converted to the scale and zero point of
// the result.
void Concat(const vpu::ConcatParams& params, const Call& call) {
  const uint32_t axis = ToAxis(params.axis);
  const kernels::Shape shape = ToShape(ToDims(params.output));

  // The result consists of rows, which have a part of each input. For instance, if tensors of 5x2x8
  // and 5x3x8 bytes are joined along the middle axis, there are 5 rows of 16 + 24 bytes.
  const uint64_t rows = shape.Count(0, axis);
  const uint64_t innerSize = shape.Count(axis + 1, shape.rank());  // 8 in the example
  const uint64_t rowSize = shape[axis] * innerSize;
  uint8_t* y = call.GetOutput(0, Count(ToDims(params.output)));
  Require(params.numInputs >= 1 && params.numInputs <= std::size(params.input),
          "a record has room for six inputs");

  uint64_t partBegin = 0;  // where the part of the current input begins in each row
  for (size_t i = 0; i < params.numInputs; ++i) {
    const uint64_t extent = Count(uint32_t{params.input[i]});  // throws a Failure if it is 0
    const uint64_t partSize = extent * innerSize;
    const uint8_t* x = call.GetInput(i, partSize * rows);
    Require(partBegin + partSize <= rowSize, "the inputs are larger than the result");

    const auto convertedBytes = ConvertAllBytes(params, i);
    for (uint64_t row = 0; row < rows; ++row) {
      const uint8_t* from = x + row * partSize;
      uint8_t* to = y + row * rowSize + partBegin;
      if (params.reQuantFlags[i]) {
        std::transform(from, from + partSize, to,
                       [&](uint8_t byte) { return convertedBytes[byte]; });
      } else {
        std::memmove(to, from, partSize);
      }
    }
    partBegin += partSize;
  }
  Require(partBegin == rowSize, "the inputs are smaller than the result");
}

void Reshape(const vpu::ConcatParams& params, const Call& call) {
  const uint64_t count = Count(ToDims(params.output));
  std::memmove(call.GetOutput(0, count), call.GetInput(0, count), count);
}

// Pads a tensor with a constant. The record has the same type as that of Concat, but its field
// `output` has the extents of the input.
void Pad(const vpu::ConcatParams& params, const Call& call) {
  vpu::Dims4 dims = ToDims(params.output);
  const Tensor x = GetInput(call, 0, dims);
  kernels::Attributes attributes{.padValue = static_cast<float>(params.padValue)};
  uint32_t* const extents[] = {&dims.d, &dims.w, &dims.h, &dims.n};
  for (size_t i = 4; i-- > 0;) {
    *extents[i] += params.output_pad_low[i] + params.output_pad_high[i];
    attributes.dimensions.push_back(params.output_pad_low[i]);
  }
  Compute({Op::kPad, attributes}, {&x}, GetOutput(call, 0, dims));
}

void BatchToSpace(const vpu::BatchNSpaceParams& params, const Call& call) {
  const Tensor x = GetInput(call, 0, params.input), y = GetOutput(call, 0, params.output);
  const kernels::Size block = {static_cast<int32_t>(params.blockSizeW),
                               static_cast<int32_t>(params.blockSizeH)};
  Compute({Op::kBatchToSpace, {.block = block}}, {&x}, y);
}

void DepthAndSpace(const vpu::DepthNSpaceParams& params, const Call& call) {
  const Tensor x = GetInput(call, 0, WithBatch(params.input, params.batch));
  const Tensor y = GetOutput(call, 0, WithBatch(params.output, params.batch));
  const auto block = static_cast<int32_t>(params.blockSize);
  Require(params.opType <= 1, "there is no such operation");
  Compute({params.opType == 1 ? Op::kDepthToSpace : Op::kSpaceToDepth, {.block = {block, block}}},
          {&x}, y);
}

void ShuffleChannels(const vpu::ChannelShuffleParams& params, const Call& call) {
  const Tensor x = GetInput(call, 0, params.input);
  const auto groups = static_cast<int32_t>(params.num_groups);
  Compute({Op::kChannelShuffle, {.groups = groups, .axis = ToAxis(params.axis)}}, {&x},
          GetOutput(call, 0, params.input));
}

// Copies slices of the first input to the result. The second input has their positions along an
// axis.
void Gather(const vpu::GatherParams& params, const Call& call) {
  // The record counts axes from the innermost one, but `axis` counts from the outermost one.
  const int32_t axis = ToAxis(params.axis);
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  const Tensor x = GetInput(call, 0, dims);
  const Tensor indexes = GetInput(call, 1, {params.inIndexSize, 1, 1, 1}, Type::kInt32);
  for (uint32_t i = 0; i < params.inIndexSize; ++i) {
    const int32_t index = indexes.As<int32_t>()[i];
    Require(index >= 0 && index < x.shape[axis], "an index lies outside of the input");
  }
  Compute({Op::kGather, {.axis = axis}}, {&x, &indexes},
          GetOutput(call, 0, ReplaceExtent(dims, params.axis, params.inIndexSize)));
}

// Copies a part of `x` to `part`. For each axis, outermost first, `begins` has the first index to
// copy, and `steps` the distance to the next one.
static void CopySlice(const Tensor& x, const std::vector<int32_t>& begins,
                      const std::vector<int32_t>& steps, const Tensor& part) {
  // The kernel expects `begins` in the field `dimensions`.
  Compute({Op::kStridedSlice, {.dimensions = begins, .steps = steps}}, {&x}, part);
}

// Cuts a part out of a tensor. It can also skip elements, or take them in reverse order.
void Slice(const vpu::SliceParams& params, const Call& call) {
  const vpu::Dims4 inputDims = WithBatch(params.input, params.batchIn);
  const vpu::Dims4 partDims = WithBatch(params.output, params.batchOut);
  const Tensor x = GetInput(call, 0, inputDims);

  // The record begins with the innermost axis. Go through its axes backwards, because CopySlice
  // takes the outermost one first.
  std::vector<int32_t> begins, steps;
  for (int axis = 3; axis >= 0; --axis) {
    // In this record, a negative position isn't counted from the end, so it is an error.
    Require(params.begins[axis] >= 0, "it begins before its input");
    begins.push_back(params.begins[axis]);
    steps.push_back(params.strides[axis]);
  }
  CopySlice(x, begins, steps, GetOutput(call, 0, partDims));
}

// Copies the part of `x` that begins at index `begin` along an axis. `part` has the extents of this
// part. The innermost axis has the number 0.
static void CopyPart(const Tensor& x, uint32_t fromInnermost, uint32_t begin, const Tensor& part) {
  std::vector<int32_t> begins = {0, 0, 0, 0};  // along all axes, outermost first
  begins[ToAxis(fromInnermost)] = static_cast<int32_t>(begin);
  CopySlice(x, begins, /*steps=*/{1, 1, 1, 1}, part);
}

// Cuts a tensor along an axis into up to six parts. The record counts axes from the innermost one.
void Split(const vpu::SplitParams& params, const Call& call) {
  const vpu::Dims4 dims = {params.input[0], params.input[1], params.input[2], params.input[3]};
  const Tensor x = GetInput(call, 0, dims);
  const uint32_t axis = params.axis;
  Require(axis < std::size(params.input), "there is no such axis");
  Require(params.numOutputs <= std::size(params.output), "a record has room for six results");

  uint32_t partBegin = 0;  // index along the axis where the current part begins
  for (size_t i = 0; i < params.numOutputs; ++i) {
    const uint32_t partExtent = params.output[i];
    const Tensor part = GetOutput(call, i, ReplaceExtent(dims, axis, partExtent));
    CopyPart(x, axis, partBegin, part);
    partBegin += partExtent;
  }
  Require(partBegin == params.input[axis], "the results are smaller than the input");
}

void Transpose(const vpu::TransposeParams& params, const Call& call) {
  Require(params.eleSize == 1 || params.eleSize == 2, "there are no such elements");
  const Type type = params.eleSize == 1 ? Type::kUInt8 : Type::kFloat16;
  const Tensor x = GetInput(call, 0, params.input, type);
  kernels::Attributes attributes;
  for (size_t i = std::size(params.order); i-- > 0;) {
    attributes.dimensions.push_back(ToAxis(params.order[i]));
  }
  Compute({Op::kTranspose, attributes}, {&x}, GetOutput(call, 0, params.output, type));
}

void Tile(const vpu::TileParams& params, const Call& call) {
  const Tensor x = GetInput(call, 0, params.input);
  Compute({Op::kTile}, {&x}, GetOutput(call, 0, params.output));
}

// Pads images, and cuts them into blocks. With blocks of 2x2 pixels, each image becomes four
// smaller ones: one with the top left pixels of all blocks, one with the top right ones, and so on.
void SpaceToBatch(const vpu::BatchNSpaceParams& params, const Call& call) {
  Tensor x = GetInput(call, 0, params.input), y = GetOutput(call, 0, params.output);
  x.zeroPoint = y.zeroPoint = params.zeroPtInput;  // this is also the value of the padding
  // The record's arrays have the padding of the width first, and then that of the height.
  const kernels::Padding padding = {.top = params.input_pad_low[1],
                                    .bottom = params.input_pad_high[1],
                                    .left = params.input_pad_low[0],
                                    .right = params.input_pad_high[0]};

  // Each image of the result has one pixel for each block. Together, the blocks must be exactly as
  // large as the padded input.
  const uint64_t paddedWidth = uint64_t{params.input.w} + padding.left + padding.right;
  const uint64_t paddedHeight = uint64_t{params.input.h} + padding.top + padding.bottom;
  const uint64_t widthOfBlocks = uint64_t{params.output.w} * params.blockSizeW;
  const uint64_t heightOfBlocks = uint64_t{params.output.h} * params.blockSizeH;
  Require(widthOfBlocks == paddedWidth && heightOfBlocks == paddedHeight,
          "its blocks don't cover the input");

  const kernels::Size block = {static_cast<int32_t>(params.blockSizeW),
                               static_cast<int32_t>(params.blockSizeH)};
  Compute({Op::kSpaceToBatch, {.padding = padding, .block = block}}, {&x}, y);
}

// Fills the result with a single value, the second input. The first input is the shape of the
// result, which is also in the record.
void Fill(const vpu::FillParams& params, const Call& call) {
  const Type type = params.elementSize == 1   ? Type::kUInt8
                    : params.elementSize == 2 ? Type::kFloat16
                                              : Type::kInt32;
  Require(params.elementSize == SizeOf(type), "there are no such elements");
  const Tensor value = GetInput(call, 1, {1, 1, 1, 1}, type);
  Compute({Op::kFill}, {&value},
          GetOutput(call, 0, WithBatch(params.output, params.batchOut), type));
}

// ---- Checks of tiles: see Tiles.h ---------------------------------------------------------------

// The DSP cuts the tensors of these operations by itself, so their records have no tiles.
void CheckTiles(const vpu::ConcatParams&, const Call&) {}
void CheckTiles(const vpu::SplitParams&, const Call&) {}

void CheckTiles(const vpu::TransposeParams& params, const Call& call) {
  const Extents tile = ToExtents(params.tile);
  const uint64_t tileCount = CountAllTiles("tile", ToExtents(params.input), tile);
  const uint64_t size = Multiply(GetVolume(tile), params.eleSize);
  constexpr uint64_t kLargestTile = 64000;  // in bytes
  Require(size <= kLargestTile, "the DSP can't transpose such a large tile");
  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"tile", size}, /*copies=*/tileCount > 1 ? 2 : 1);
  memory.ExpectReserved("memTileSize", params.memTileSize, params.bankInd);
}

void CheckTiles(const vpu::SliceParams& params, const Call& call) {
  const Extents tile = ToExtents(params.tile);
  ExpectTile("tile", ToExtents(params.input, params.batchIn), tile);
  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"tile", GetVolume(tile)}, /*copies=*/2);
  memory.ExpectReserved("memTileSize", params.memTileSize, params.bankInd);
}

void CheckTiles(const vpu::ChannelShuffleParams& params, const Call& call) {
  const Extents tile = ToExtents(params.tile);
  const Extents counts = CountTiles("tile", ToExtents(params.input), tile);
  ExpectWholeAxis("tile", params.axis, counts);
  // In this record, memTileSize has room for one tile, even if there are buffers for two.
  ExpectRoom("memTileSize", params.memTileSize, GetVolume(tile));
  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"tile", GetVolume(tile)}, /*copies=*/GetVolume(counts) > 1 ? 2 : 1);
}

// Returns the extents of the tile that an operation makes from a tile of its input. The operation
// moves elements between the pixels of an image and another axis, `axis`: the channels or the
// images. With `toSpace`, it makes a block of `width` x `height` pixels from as many channels or
// images. Without `toSpace`, it does the reverse.
//
// For example, if blocks have 2 x 2 pixels, a tile with 8 channels and 5 x 3 pixels becomes one
// with 2 channels and 10 x 6 pixels.
static Extents GetTileOfMovedBlocks(const Extents& tile, uint32_t width, uint32_t height, Axis axis,
                                    bool toSpace) {
  Extents block = {1, width, height, 1}, pixels = {1, 1, 1, 1};
  pixels[axis] = Multiply(width, height);
  const Extents &factors = toSpace ? block : pixels, &divisors = toSpace ? pixels : block;
  Extents result;
  for (size_t i = 0; i < tile.size(); ++i) {
    Require(divisors[i] > 0 && tile[i] % divisors[i] == 0, "inTile doesn't have whole blocks");
    result[i] = Multiply(tile[i] / divisors[i], factors[i]);
  }
  return result;
}

// Checks the tiles of BatchToSpace and SpaceToBatch.
void CheckTiles(const vpu::BatchNSpaceParams& params, const Call& call) {
  const Extents tile = ToExtents(params.inTile);
  // The tiles cover the input with its padding, which has the order width, height.
  Extents paddedInput = ToExtents(params.input);
  for (size_t i = 0; i < std::size(params.input_pad_low); ++i) {
    paddedInput[kColumns + i] += params.input_pad_low[i] + params.input_pad_high[i];
  }
  const Extents counts = CountTiles("inTile", paddedInput, tile);
  ExpectWholeAxis("inTile", kImages, counts);
  const bool toSpace = call.record.opType == vpu::OpType::BATCH2SPACE;
  ExpectEqual("outTile", ToExtents(params.outTile),
              GetTileOfMovedBlocks(tile, params.blockSizeW, params.blockSizeH, kImages, toSpace));

  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"inTile", GetVolume(tile)});
  // If there is only one tile, memTileSize doesn't count its padding, so it can't be checked.
  if (GetVolume(counts) > 1) {
    memory.ExpectReserved("memTileSize", params.memTileSize, params.bankInd);
  }
}

// Checks the tiles of DepthAndSpace.
void CheckTiles(const vpu::DepthNSpaceParams& params, const Call& call) {
  const Extents tile = ToExtents(params.inTile);
  const Extents input = ToExtents(params.input, params.batch);
  ExpectWholeAxis("inTile", kChannels, CountTiles("inTile", input, tile));
  const bool toSpace = params.opType == 1;
  ExpectEqual("outTile", ToExtents(params.outTile),
              GetTileOfMovedBlocks(tile, params.blockSize, params.blockSize, kChannels, toSpace));
  LocalMemory memory(call.bankSizes);
  memory.Place(params.bankInd, {"inTile", GetVolume(tile)});
  memory.ExpectReserved("memTileSize", params.memTileSize, params.bankInd);
}

// Checks the tiles of the operation Tile, which repeats a tensor.
void CheckTiles(const vpu::TileParams& params, const Call& call) {
  const Extents tile = ToExtents(params.tile);
  const Extents counts = CountTiles("tile", ToExtents(params.input), tile);
  ExpectEqual("TileNo", ToExtents(params.TileNo), counts);
  ExpectEqual("TotTiles", params.TotTiles, GetVolume(counts));
  ExpectEqual("MaxInTileSize", params.MaxInTileSize, GetVolume(tile));
  LocalMemory memory(call.bankSizes);
  memory.ExpectBankSizes("dramSize", params.dramSize[0], params.dramSize[1]);
  memory.Place(params.bankInd, {"tile", GetVolume(tile)});
}

void CheckTiles(const vpu::GatherParams& params, const Call& call) {
  const Extents input = ToExtents(params.input), tile = ToExtents(params.tile);
  const Extents counts = CountTiles("tile", input, tile);
  ExpectWholeAxis("tile", params.axis, counts);
  ExpectEqual("tileNo", ToExtents(params.tileNo), counts);
  ExpectEqual("totTiles", params.totTiles, GetVolume(counts));
  ExpectEqual("maxInTileSize", params.maxInTileSize, GetVolume(tile));

  // indexSize and tileIndexSize are the numbers of elements that are copied from a whole image, and
  // from a tile. For each index, the operation copies all elements that lie there on the axis.
  const uint64_t extent = input[params.axis], indexes = params.inIndexSize;
  ExpectEqual("indexSize", params.indexSize, Multiply(GetVolume(input) / extent, indexes));
  ExpectEqual("tileIndexSize", params.tileIndexSize, Multiply(GetVolume(tile) / extent, indexes));

  LocalMemory memory(call.bankSizes);
  memory.ExpectBankSizes("dramSize", params.dramSize[0], params.dramSize[1]);
  // The buffer for the next tile begins in the middle of the bank. That needn't be a multiple of 64
  // bytes, so both tiles count as one buffer here.
  const uint64_t tilesInBank = params.doubleBuf ? 2 : 1;
  memory.Place(params.bankInd, {"tile", Multiply(tilesInBank, GetVolume(tile))});
}

void CheckTiles(const vpu::FillParams& params, const Call& call) {
  const Extents tile = ToExtents(params.outpTile);
  ExpectTile("outpTile", ToExtents(params.output, params.batchOut), tile);
  const Buffer buffers[] = {{"outpTile", Multiply(GetVolume(tile), params.elementSize)}};
  LocalMemory(call.bankSizes).PlaceAsRecorded(params.banksInfo, buffers);
}

}  // namespace quiren::host::xrp
