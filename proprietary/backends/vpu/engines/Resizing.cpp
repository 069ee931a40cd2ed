#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that read pictures between their pixels.

namespace quiren::vpu {

using namespace qir;

namespace {

// Results that are quantised as the picture need none of it.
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
  if constexpr (requires { params.leftShift; }) {
    params.leftShift = kRescaleShift;
  } else {
    params.left_shift = kRescaleShift;
  }
  return true;
}

// What the records of NearestParams and BilinearParams have in common. `tileIn` and `tileOut` are
// still to be found.
template <typename Params>
void SetPictures(const Job& job, Params& params) {
  const auto& layer = static_cast<const ResizeLayer&>(job.layer);
  params.input = GetDims4(job.GetInput());
  params.output = GetDims4(job.GetOutput());
  params.alignCorners = layer.alignCorners;
  params.halfPixelCenters = layer.halfPixelCenters;
  params.bankIdx = job.memory.GetSmaller().index;
  const auto getScale = [&](uint32_t in, uint32_t out) {
    const uint32_t edge = layer.alignCorners && out > 1;
    return static_cast<float>(in - edge) / static_cast<float>(out - edge);
  };
  params.fscaleW = getScale(params.input.w, params.output.w);
  params.fscaleH = getScale(params.input.h, params.output.h);
}

template <typename Params>
Failure SetTiles(const Dims3& in, const Dims3& out, const char* name, Params& params) {
  const Dims4 output = params.output;
  const Dims3 counts = {static_cast<uint32_t>(DivideCeil(output.d, out.d)),
                        static_cast<uint32_t>(DivideCeil(output.w, out.w)),
                        static_cast<uint32_t>(DivideCeil(output.h, out.h))};
  FieldCheck fit;
  params.tileIn = in;
  params.tileOut = out;
  params.tileNo = counts;
  params.maxInTileSize = fit(CountElements(in));
  params.maxOutTileSize = fit(CountElements(out));
  params.totTiles = fit(CountElements(counts));
  params.doubleBuf = params.totTiles > 1 || params.input.n > 1;
  return fit.ok ? Failure() : std::string(name) + ": TileSetup fails.";
}

// The side that is the larger part of its bank says how large tiles can be; the other one follows.
Failure PlanNearest(const Job& job, CommandRecord& record) {
  NearestParams params;
  SetPictures(job, params);
  if (!SetRequantisation(job, params)) {
    return "ResizeNearest: QuantizeMultiplierSmallerThanOne on output's multiplier fails.";
  }

  const Dims4 in = params.input, out = params.output;
  const uint32_t smallBank = job.memory.GetSmaller().size, largeBank = job.memory.GetLarger().size;
  const auto getSize = [](const Dims4& dims) {
    return AlignBuffer(uint64_t{dims.d} * dims.w * dims.h);
  };
  const uint64_t read = getSize(in), written = getSize(out);
  const bool isSmallBinding =
      static_cast<float>(std::max(read, written)) / static_cast<float>(std::min(read, written)) <=
      static_cast<float>(largeBank) / static_cast<float>(smallBank);
  const float scaleW = params.fscaleW, scaleH = params.fscaleH;
  const bool isInputDriven =
      (isSmallBinding ? read <= written : read >= written) && scaleW != 0 && scaleH != 0;
  uint64_t size = isInputDriven ? read : written;
  const uint32_t budget = (isInputDriven && !isSmallBinding ? largeBank : smallBank) / 2;
  if (budget < size) size = budget / 64 * 64;
  if (size == 0) return "ResizeNearest: TileSetup fails.";

  const auto d = static_cast<uint32_t>(std::min<uint64_t>(in.d, size));
  const uint64_t pixels = size / d;
  const auto cut = [&](const Dims4& whole) {
    const auto w = static_cast<uint32_t>(std::min<uint64_t>(whole.w, pixels));
    return Dims3{d, w, static_cast<uint32_t>(std::min<uint64_t>(whole.h, pixels / w))};
  };
  // Where a picture grows, a tile may begin within a repeated pixel, unless it is the only one.
  Dims3 tileIn, tileOut;
  if (isInputDriven) {
    const auto follow = [](uint32_t tile, float scale, uint32_t extent) {
      float count = tile / scale;
      if (count < extent) count = std::min(count, (tile - 1) / scale + 1);
      return static_cast<uint32_t>(std::clamp<float>(count, 1, extent));
    };
    tileIn = cut(in);
    tileOut = {d, follow(tileIn.w, scaleW, out.w), follow(tileIn.h, scaleH, out.h)};
  } else {
    const auto follow = [](uint32_t tile, float scale, uint32_t extent) {
      const float last = std::max(scale * tile, std::ceil(scale * (tile - 1)));
      return std::min(extent, static_cast<uint32_t>(last + 1));
    };
    tileOut = cut(out);
    tileIn = {d, follow(tileOut.w, scaleW, in.w), follow(tileOut.h, scaleH, in.h)};
  }
  if (Failure failure = SetTiles(tileIn, tileOut, "ResizeNearest", params); !failure.empty()) {
    return failure;
  }
  SetOperation(record, OpType::RESZNEARV2, params);
  return {};
}

// Knows no flags, and no more than rows as tiles.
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

// As many channels as possible, then as many rows and as many columns.
bool FindTiles(const BilinearParams& params, const LocalMemory& memory, Dims3& in, Dims3& out) {
  const Dims4 input = params.input, output = params.output;
  const float scaleW = params.fscaleW, scaleH = params.fscaleH;
  const uint32_t smallBank = memory.GetSmaller().size, largeBank = memory.GetLarger().size;
  const auto fits = [&](const Dims3& tile) {
    const auto cover = [](float scale, uint32_t extent, uint32_t whole) {
      return std::min(whole, static_cast<uint32_t>(scale * extent + 1) + 2);
    };
    out = tile;
    in = {tile.d, cover(scaleW, tile.w, input.w), cover(scaleH, tile.h, input.h)};
    const auto [less, more] =
        std::minmax({AlignBuffer(CountElements(in)), AlignBuffer(CountElements(out))});
    return 2 * less <= smallBank && 2 * more <= largeBank;
  };
  const auto search = [&](int64_t start, uint32_t step) {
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
  return search(output.d, 64) || search(std::min({output.d, 64u}), 1);
}

Failure PlanBilinearV2(const Job& job, CommandRecord& record) {
  BilinearParams params;
  SetPictures(job, params);
  params.scalePrecision = 12;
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
  const uint64_t channels = std::min(job.GetInput()[3], 64u);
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
  const auto& layer = static_cast<const RoiAlignLayer&>(job.layer);
  const Shape input = job.GetInput(), output = job.GetOutput();

  if (!(layer.widthRatio > 0 && layer.heightRatio > 0)) {
    return "RoiAlignV2: ratios of pictures and maps have to be above 0";
  }

  RoiAlignParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.output = Dims4{output[3], output[2], output[1], layer.GetInput(2)->shape[0]};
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
    const auto getReciprocal = [](uint32_t extent) {
      return static_cast<uint32_t>(std::min(std::round(0x1p31 / extent), 0x1p31 - 1));
    };
    params.oneByPooledWidthScale = getReciprocal(output[2]);
    params.oneByPooledHeightScale = getReciprocal(output[1]);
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
