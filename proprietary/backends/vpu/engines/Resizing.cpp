#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that resize an image, or regions of it.

namespace quiren::vpu {

using namespace qir;

namespace {

// Fills in how the DSP converts elements to the scale and the zero point of the result, if these
// differ from the operand's. Returns false if the factor can't be stored.
template <typename Params>
bool SetRequantisation(const Job& job, Params& params) {
  const Shape input = job.GetInput(), output = job.GetOutput();
  if (HasSameQuantization(input, output)) return true;
  const auto factor = QuantizeRescaling(input.GetScale(), output.GetScale());
  if (!factor) return false;
  params.doRequant = 1;
  params.outMultiplier = factor->multiplier;
  params.outShift = factor->shift;
  params.requantMin = 0;
  params.requantMax = 255;
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();
  // The records have two names for this field.
  if constexpr (requires { params.leftShift; }) {
    params.leftShift = kRescaleShift;
  } else {
    params.left_shift = kRescaleShift;
  }
  return true;
}

// Fills in what NearestParams and BilinearParams have in common, except the fields about tiles.
template <typename Params>
void SetResizing(const Job& job, Params& params) {
  const auto& layer = static_cast<const ResizeLayer&>(job.layer);
  params.input = GetDims4(job.GetInput());
  params.output = GetDims4(job.GetOutput());
  params.alignCorners = layer.alignCorners;
  params.halfPixelCenters = layer.halfPixelCenters;
  params.bankIdx = job.memory.GetSmaller().index;
  // The distance between pixels. Aligned corners leave one less of them than there are pixels.
  const auto getScale = [&](uint32_t in, uint32_t out) {
    const uint32_t corner = layer.alignCorners && out > 1;
    return static_cast<float>(in - corner) / static_cast<float>(out - corner);
  };
  params.fscaleW = getScale(params.input.w, params.output.w);
  params.fscaleH = getScale(params.input.h, params.output.h);
}

// Fills in the fields about tiles. Returns a message if there are too many tiles for them.
template <typename Params>
Failure SetTiles(const Dims3& in, const Dims3& out, const char* name, Params& params) {
  const Dims4 output = params.output;
  const Dims3 counts = {static_cast<uint32_t>(DivideCeil(output.d, out.d)),
                        static_cast<uint32_t>(DivideCeil(output.w, out.w)),
                        static_cast<uint32_t>(DivideCeil(output.h, out.h))};
  FieldCheck toField;
  params.tileIn = in;
  params.tileOut = out;
  params.tileNo = counts;
  params.maxInTileSize = toField(CountElements(in));
  params.maxOutTileSize = toField(CountElements(out));
  params.totTiles = toField(CountElements(counts));
  params.doubleBuf = params.totTiles > 1 || params.input.n > 1;
  return toField.ok ? Failure() : std::string(name) + ": TileSetup fails.";
}

// Operand and result lie in different banks, the larger one in the larger bank. The side that takes
// the larger part of its bank limits the tile. The tile of the other side follows from that. If the
// result limits it, a tile of the result takes at most half of the smaller bank in any case.
Failure PlanNearest(const Job& job, CommandRecord& record) {
  NearestParams params;
  SetResizing(job, params);
  if (!SetRequantisation(job, params)) {
    return "ResizeNearest: QuantizeMultiplierSmallerThanOne on output's multiplier fails.";
  }

  const Dims4 in = params.input, out = params.output;
  const uint32_t smallBank = job.memory.GetSmaller().size, largeBank = job.memory.GetLarger().size;
  const auto getSize = [](const Dims4& dims) {
    return AlignBuffer(uint64_t{dims.d} * dims.w * dims.h);
  };
  const uint64_t operandSize = getSize(in), resultSize = getSize(out);
  const bool doesSmallerLimit = static_cast<float>(std::max(operandSize, resultSize)) /
                                    static_cast<float>(std::min(operandSize, resultSize)) <=
                                static_cast<float>(largeBank) / static_cast<float>(smallBank);
  const float scaleW = params.fscaleW, scaleH = params.fscaleH;
  const bool doesOperandLimit =
      (doesSmallerLimit ? operandSize <= resultSize : operandSize >= resultSize) && scaleW != 0 &&
      scaleH != 0;
  uint64_t size = doesOperandLimit ? operandSize : resultSize;
  const uint32_t budget = (doesOperandLimit && !doesSmallerLimit ? largeBank : smallBank) / 2;
  if (budget < size) size = AlignDown(budget);
  if (size == 0) return "ResizeNearest: TileSetup fails.";

  // All channels, then as many columns and rows as fit.
  const auto d = static_cast<uint32_t>(std::min<uint64_t>(in.d, size));
  const uint64_t pixels = size / d;
  const auto cut = [&](const Dims4& whole) {
    const auto w = static_cast<uint32_t>(std::min<uint64_t>(whole.w, pixels));
    return Dims3{d, w, static_cast<uint32_t>(std::min<uint64_t>(whole.h, pixels / w))};
  };

  // An image that gets larger has repeated pixels. If there are several tiles, one can begin in the
  // middle of such a repetition: then it covers one more pixel of the operand.
  Dims3 tileIn, tileOut;
  if (doesOperandLimit) {
    const auto getResultExtent = [](uint32_t tile, float scale, uint32_t extent) {
      float count = tile / scale;
      if (count < extent) count = std::min(count, (tile - 1) / scale + 1);
      return static_cast<uint32_t>(std::clamp<float>(count, 1, extent));
    };
    tileIn = cut(in);
    tileOut = {d, getResultExtent(tileIn.w, scaleW, out.w),
               getResultExtent(tileIn.h, scaleH, out.h)};
  } else {
    const auto getOperandExtent = [](uint32_t tile, float scale, uint32_t extent) {
      const float last = std::max(scale * tile, std::ceil(scale * (tile - 1)));
      return std::min(extent, static_cast<uint32_t>(last + 1));
    };
    tileOut = cut(out);
    tileIn = {d, getOperandExtent(tileOut.w, scaleW, in.w),
              getOperandExtent(tileOut.h, scaleH, in.h)};
  }
  if (Failure failure = SetTiles(tileIn, tileOut, "ResizeNearest", params); !failure.empty()) {
    return failure;
  }
  SetOperation(record, OpType::RESZNEARV2, params);
  return {};
}

// PlanResize() only takes this operation without aligned corners and half-pixel centres. Its tiles
// have whole rows.
Failure PlanBilinear(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput(), output = job.GetOutput();
  FirstResizeParams params;
  params.inputN = input[0];
  params.inputH = input[1];
  params.inputW = input[2];
  params.inputC = input[3];
  params.outputH = output[1];
  params.outputW = output[2];
  if (!SetRequantisation(job, params)) {
    return "ResizeBilinear kernelSetup: failed output parameter initialization";
  }
  if (!PlanTiles(params, job.memory.GetSmaller().size)) return "ResizeBilinear: TileSetup fails.";
  SetOperation(record, OpType::RESZBILINR, params);
  return {};
}

constexpr uint32_t kBlock = 64;  // channels; a tile that doesn't fit loses so many at a time

// Finds a tile with as many channels as possible, then with as many rows and columns as possible.
bool FindTiles(const BilinearParams& params, const LocalMemory& memory, Dims3& in, Dims3& out) {
  const Dims4 input = params.input, output = params.output;
  const float scaleW = params.fscaleW, scaleH = params.fscaleH;
  const uint32_t smallBank = memory.GetSmaller().size, largeBank = memory.GetLarger().size;
  const auto fits = [&](const Dims3& tile) {
    // The pixels of the operand that `extent` pixels of the result lie between.
    const auto getCovered = [](float scale, uint32_t extent, uint32_t whole) {
      return std::min(whole, static_cast<uint32_t>(scale * extent + 1) + 2);
    };
    out = tile;
    in = {tile.d, getCovered(scaleW, tile.w, input.w), getCovered(scaleH, tile.h, input.h)};
    // Both sides have two buffers, the larger side in the larger bank.
    const auto [smaller, larger] =
        std::minmax({AlignBuffer(CountElements(in)), AlignBuffer(CountElements(out))});
    return 2 * smaller <= smallBank && 2 * larger <= largeBank;
  };
  const auto searchFrom = [&](int64_t start, uint32_t step) {
    for (int64_t channels = start; channels >= 1; channels -= step) {
      const auto d = static_cast<uint32_t>(channels);
      if (!fits({d, 1, 1})) continue;
      for (uint32_t h = output.h; h > 1; --h) {
        if (fits({d, output.w, h})) return true;
      }
      for (uint32_t w = output.w; w > 1; --w) {
        if (fits({d, w, 1})) return true;
      }
      return fits({d, 1, 1});
    }
    return false;
  };
  return searchFrom(output.d, kBlock) || searchFrom(std::min({output.d, kBlock}), 1);
}

Failure PlanBilinearV2(const Job& job, CommandRecord& record) {
  BilinearParams params;
  SetResizing(job, params);
  params.scalePrecision = 12;  // bits behind the point
  const DataType type = BaseType(job.GetOutput().type);
  if (type != DataType::UInt8 && type != DataType::Int8) {
    return "ResizeBilinearV2: Unsupported data type.";
  }
  params.dataType = type == DataType::UInt8 ? kDataUInt8 : kDataInt8;
  if (!SetRequantisation(job, params)) {
    return "ResizeBilinearV2: QuantizeMultiplierSmallerThanOne on output's multiplier fails";
  }
  Dims3 in, out;
  if (!FindTiles(params, job.memory, in, out)) return "No allow tiling for resizeBilinear";
  if (Failure failure = SetTiles(in, out, "ResizeBilinearV2", params); !failure.empty()) {
    return failure;
  }
  SetOperation(record, OpType::RESZBILINRV2, params);
  return {};
}

}  // namespace

Failure PlanResize(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const ResizeLayer&>(job.layer);
  if (layer.mode == ResizeMode::kNearest) {
    record.opType = OpType::RESZNEARV2;
    return PlanNearest(job, record);
  }
  // RESZBILINR needs room for a row of the result and two rows of the operand.
  const uint64_t channels = std::min(job.GetInput()[3], kBlock);
  const uint64_t row =
      AlignBuffer(channels * job.GetOutput()[2]) + AlignBuffer(2 * channels * job.GetInput()[2]);
  const bool fitsRows = row <= job.memory.GetSmaller().size;
  if (layer.alignCorners || layer.halfPixelCenters || !fitsRows) {
    record.opType = OpType::RESZBILINRV2;
    return PlanBilinearV2(job, record);
  }
  record.opType = OpType::RESZBILINR;
  return PlanBilinear(job, record);
}

Failure PlanRoiAlign(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kImage, kBoxes, kImageOfBox };
  const auto& layer = static_cast<const RoiAlignLayer&>(job.layer);
  const Shape input = job.GetInput(kImage), output = job.GetOutput();

  if (!(layer.widthRatio > 0 && layer.heightRatio > 0)) {
    return "RoiAlignV2: ratios of pictures and maps have to be above 0";
  }

  RoiAlignParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.output = Dims4{output[3], output[2], output[1], layer.GetInput(kImageOfBox)->shape[0]};
  params.widthStride = layer.widthRatio;
  params.heightStride = layer.heightRatio;
  params.sampling_ratioX = layer.samplingWidth;
  params.sampling_ratioY = layer.samplingHeight;
  params.dataType = input.type == DataType::UInt8Asymmetric ? kDataUInt8 : kDataOther;
  params.elemSize = GetDataTypeSize(input.type);
  params.bankInd = job.memory.GetSmaller().index;
  if (input.IsQuantized()) {
    params.zeroPointIn = input.GetZeroPoint();
    params.zeroPointOut = output.GetZeroPoint();
    // 1 / extent, with 31 bits behind the point. For an extent of 1, it is a little less.
    const auto getReciprocal = [](uint32_t extent) {
      return static_cast<uint32_t>(std::min(std::round(0x1p31 / extent), 0x1p31 - 1));
    };
    params.oneByPooledWidthScale = getReciprocal(output[2]);
    params.oneByPooledHeightScale = getReciprocal(output[1]);
    // Interpolated elements have 8 bits behind the point.
    const auto factor = QuantizeMultiplier(double{input.GetScale()} / 256 / output.GetScale());
    if (!factor) return "RoiAlignV2: failed quantize multiplier for (input / output)";
    params.multiplierScale = factor->multiplier;
    params.multiplierShift = factor->shift;
    const auto width = QuantizeMultiplier(1 / double{layer.widthRatio});
    if (!width) return "RoiAlignV2: failed quantize multiplier for (1 / widthStride)";
    params.widthScale = width->multiplier;
    params.widthScaleShift = width->shift;
    const auto height = QuantizeMultiplier(1 / double{layer.heightRatio});
    if (!height) return "RoiAlignV2: failed quantize multiplier for (1 / heightStride)";
    params.heightScale = height->multiplier;
    params.heightScaleShift = height->shift;
  }
  if (!PlanTiles(params, job.memory)) return "RoiAlignV2: TileSetup fails.";
  SetOperation(record, OpType::ROIALIGNV2, params);
  return {};
}

}  // namespace quiren::vpu
