#include <fmt/ranges.h>

#include "tests/proprietary/backends/vpu/target/RandomLayers.h"

// Random layers that move, resize or select numbers.

namespace quiren::vpu {
namespace {

using namespace qir;
using test::Dice;
using test::GetUInt8Text;
using test::kExact;
using test::kOneStep;
using test::MakeVpuLayer;
using test::RandomVpuLayer;
using test::VpuLayer;

using Numbers = std::vector<int64_t>;

// Returns the text with which MakeVpuLayer() makes a constant of integers, such as "i32{3,0,2}".
std::string GetInt32Text(const Numbers& values) {
  return fmt::format("i32{{{}}}", fmt::join(values, ","));
}

// Makes a layer that copies a random part of a tensor. A StridedSliceLayer also skips elements,
// or goes backwards.
template <typename T>
VpuLayer RollSlice(Dice& dice) {
  const Dimensions in = dice.RollExtents(dice.Roll(1, 4));
  Dimensions out = in;
  // The last operand of a SliceLayer has the extents of the slice, and that of a StridedSliceLayer
  // the strides, which are negative where the slice goes backwards.
  Numbers begins, extentsOrStrides;
  for (uint32_t i = 0; i < in.GetRank(); ++i) {
    const uint32_t begin = dice.Roll(0, in[i] - 1);
    const bool isBackward = std::is_same_v<T, StridedSliceLayer> && dice.Roll(0, 1);
    const uint32_t stride = std::is_same_v<T, StridedSliceLayer> ? dice.Roll(1, 4) : 1;
    const uint32_t maxExtent = (isBackward ? begin : in[i] - 1 - begin) / stride + 1;
    out[i] = dice.Roll(1, maxExtent);
    begins.push_back(begin);
    extentsOrStrides.push_back(std::is_same_v<T, SliceLayer> ? int64_t{out[i]}
                               : isBackward                  ? -int64_t{stride}
                                                             : int64_t{stride});
  }
  const QuantInfo quantisation = dice.RollQuantisation();
  return MakeVpuLayer<T>(
      fmt::format("{} {} {} -> {}", GetUInt8Text(in, quantisation), GetInt32Text(begins),
                  GetInt32Text(extentsOrStrides), GetUInt8Text(out, quantisation)),
      kExact);
}

// Makes a layer that cuts a tensor into up to six equal parts along a random axis.
VpuLayer RollSplit(Dice& dice) {
  Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  const uint32_t axis = dice.Roll(0, extents.GetRank() - 1), count = dice.Roll(1, 6);
  const QuantInfo quantisation = dice.RollQuantisation();
  const std::string part = GetUInt8Text(extents, quantisation);
  extents[axis] *= count;
  return MakeVpuLayer<SplitLayer>(
      fmt::format("{} -> {}x{}", GetUInt8Text(extents, quantisation), part, count), kExact,
      [=](SplitLayer& layer) { layer.axis = axis, layer.equalSize = true; });
}

// Makes a layer that puts the axes of a tensor into a random order.
VpuLayer RollTranspose(Dice& dice) {
  const Dimensions in = dice.RollExtents(dice.Roll(1, 4));
  Numbers order;
  for (uint32_t i = 0; i < in.GetRank(); ++i) {
    order.insert(order.begin() + dice.Roll(0, i), i);
  }
  Dimensions out;
  for (const int64_t axis : order) out.push_back(in[static_cast<size_t>(axis)]);
  const QuantInfo quantisation = dice.RollQuantisation();
  return MakeVpuLayer<TransposeLayer>(
      fmt::format("{} {} -> {}", GetUInt8Text(in, quantisation), GetInt32Text(order),
                  GetUInt8Text(out, quantisation)),
      kExact);
}

// Makes a layer that repeats a tensor up to three times along each axis.
VpuLayer RollTile(Dice& dice) {
  const Dimensions in = dice.RollExtents(dice.Roll(1, 4));
  Dimensions out = in;
  Numbers multiples;
  for (uint32_t i = 0; i < in.GetRank(); ++i) {
    multiples.push_back(dice.Roll(1, 3));
    out[i] *= multiples.back();
  }
  const QuantInfo quantisation = dice.RollQuantisation();
  return MakeVpuLayer<TileLayer>(
      fmt::format("{} {} -> {}", GetUInt8Text(in, quantisation), GetInt32Text(multiples),
                  GetUInt8Text(out, quantisation)),
      kExact);
}

// Makes a layer that moves the pixels of each block to different images of the batch. Begins
// with the extents of one such image, and computes the operand's from them.
VpuLayer RollSpaceToBatch(Dice& dice) {
  const Dimensions out = dice.RollExtents(4);
  const uint32_t height = dice.Roll(1, 3), width = dice.Roll(1, 3);
  Dimensions in = out, batches = out;
  batches[0] *= height * width;
  in[1] *= height, in[2] *= width;

  // The layer pads each side of the images by up to five rows or columns. The operand has that much
  // less.
  uint32_t pads[4];
  for (uint32_t i = 0; i < 4; ++i) {
    uint32_t& extent = in[1 + i / 2];
    pads[i] = dice.Roll(0, std::min(extent - 1, 5u));
    extent -= pads[i];
  }
  const QuantInfo quantisation = dice.RollQuantisation();
  return MakeVpuLayer<SpaceToBatchLayer>(
      fmt::format("{} i32{{{},{}}} i32[2,2]{{{}}} -> {}", GetUInt8Text(in, quantisation), height,
                  width, fmt::join(pads, ","), GetUInt8Text(batches, quantisation)),
      kExact);
}

// Makes a SpaceToDepthLayer, which turns each block of pixels into a single pixel with more
// channels, or a DepthToSpaceLayer, which does the opposite.
template <typename T>
VpuLayer RollSpaceAndDepth(Dice& dice) {
  const int32_t block = dice.Roll(1, 4);
  Dimensions space = dice.RollExtents(4), depth = space;
  space[1] *= block, space[2] *= block, depth[3] *= block * block;
  const QuantInfo quantisation = dice.RollQuantisation();
  if (std::is_same_v<T, DepthToSpaceLayer>) std::swap(space, depth);
  return MakeVpuLayer<T>(
      GetUInt8Text(space, quantisation) + " -> " + GetUInt8Text(depth, quantisation), kExact,
      [=](T& layer) { layer.blockSize = block; });
}

// Makes a layer that copies up to 20 elements of an axis, in any order and perhaps several
// times.
VpuLayer RollGather(Dice& dice) {
  Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  const uint32_t axis = dice.Roll(0, extents.GetRank() - 1), count = dice.Roll(1, 20);
  const QuantInfo quantisation = dice.RollQuantisation();
  const std::string input = GetUInt8Text(extents, quantisation);
  Numbers indexes;
  for (uint32_t i = 0; i < count; ++i) indexes.push_back(dice.Roll(0, extents[axis] - 1));
  extents[axis] = count;
  return MakeVpuLayer<GatherLayer>(
      fmt::format("{} {} -> {}", input, GetInt32Text(indexes), GetUInt8Text(extents, quantisation)),
      kExact, [=](GatherLayer& layer) { layer.axis = axis; });
}

// Makes a layer that joins tensors of the same extents along a new axis.
VpuLayer RollPack(Dice& dice) {
  Dimensions extents = dice.RollExtents(dice.Roll(1, 3));
  const uint32_t axis = dice.Roll(0, extents.GetRank()), count = dice.Roll(1, 6);
  const QuantInfo quantisation = dice.RollQuantisation();
  const std::string input = GetUInt8Text(extents, quantisation);
  Dimensions out;
  for (uint32_t i = 0; i < extents.GetRank() + 1; ++i) {
    out.push_back(i == axis ? count : extents[i - (i > axis)]);
  }
  return MakeVpuLayer<PackLayer>(
      fmt::format("{}x{} -> {}", input, count, GetUInt8Text(out, quantisation)), kExact,
      [=](PackLayer& layer) { layer.axis = axis; });
}

// Makes a layer that finds the largest elements along the last axis, and their positions.
VpuLayer RollTopK(Dice& dice) {
  Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  const QuantInfo quantisation = dice.RollQuantisation();
  const std::string input = GetUInt8Text(extents, quantisation);
  extents[extents.GetRank() - 1] = dice.Roll(1, extents.Back());
  return MakeVpuLayer<TopKLayer>(
      fmt::format("{} i32[]{{{}}} -> {} i32{}", input, extents.Back(),
                  GetUInt8Text(extents, quantisation), test::GetExtentsText(extents)),
      kExact);
}

// Makes a layer that multiplies negative numbers by a constant slope. There is a slope for each
// channel, or one for all.
VpuLayer RollPRelu(Dice& dice) {
  const Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  Numbers slopes;
  for (uint32_t i = dice.Roll(0, 1) ? extents.Back() : 1; i > 0; --i) {
    slopes.push_back(dice.Roll(0, 255));
  }
  return MakeVpuLayer<PReluLayer>(fmt::format(
      "{} u8a{{{}}}*0.01+{} -> {}", GetUInt8Text(extents, dice.RollQuantisation()),
      fmt::join(slopes, ","), dice.Roll(0, 200), GetUInt8Text(extents, dice.RollQuantisation())));
}

// Makes a layer that takes each element from one of two tensors. A third one tells from which.
VpuLayer RollSelect(Dice& dice) {
  const Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  const std::string first = GetUInt8Text(extents, dice.RollQuantisation()),
                    second = GetUInt8Text(extents, dice.RollQuantisation());
  return MakeVpuLayer<SelectLayer>(fmt::format("{} {} bool{} -> {}", first, second,
                                               test::GetExtentsText(extents),
                                               GetUInt8Text(extents, dice.RollQuantisation())));
}

// Makes a layer that resizes an image to up to 60 x 60 pixels, in one of the ways that the DSP
// supports.
VpuLayer RollResize(Dice& dice) {
  const Dimensions in = dice.RollExtents(4);
  const Dimensions out = {in[0], dice.Roll(1, 60), dice.Roll(1, 60), in[3]};
  const QuantInfo quantisation = dice.RollQuantisation();
  const QuantInfo result = dice.Roll(0, 1) ? quantisation : dice.RollQuantisation();
  const auto mode = dice.Roll(0, 1) ? ResizeMode::kNearest : ResizeMode::kBilinear;
  enum Option : uint32_t { kNone, kAlignCorners, kHalfPixelCenters };
  const uint32_t option = dice.Roll(kNone, kHalfPixelCenters);
  return MakeVpuLayer<ResizeLayer>(
      GetUInt8Text(in, quantisation) + " -> " + GetUInt8Text(out, result), kOneStep,
      [=](ResizeLayer& layer) {
        layer.mode = mode;
        layer.alignCorners = option == kAlignCorners;
        layer.halfPixelCenters = option == kHalfPixelCenters;
      });
}

// Makes a layer that resizes up to five random boxes of an image to the same extents. Corners
// are in eighths of a pixel.
VpuLayer RollRoiAlign(Dice& dice) {
  const Dimensions in = dice.RollExtents(4);
  const uint32_t count = dice.Roll(1, 5);
  const Dimensions out = {count, dice.Roll(1, 9), dice.Roll(1, 9), in[3]};
  const float ratio = 0.5f * dice.Roll(1, 8);
  const int32_t samples = dice.Roll(1, 4);
  Numbers corners, images;
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t x = dice.Roll(0, 200), y = dice.Roll(0, 200);
    for (const uint32_t corner : {x, y, x + dice.Roll(0, 300), y + dice.Roll(0, 300)}) {
      corners.push_back(corner);
    }
    images.push_back(dice.Roll(0, in[0] - 1));
  }
  return MakeVpuLayer<RoiAlignLayer>(
      fmt::format("{} u16a[{},4]{{{}}}*0.125 {} -> {}", GetUInt8Text(in, dice.RollQuantisation()),
                  count, fmt::join(corners, ","), GetInt32Text(images),
                  GetUInt8Text(out, dice.RollQuantisation())),
      kOneStep, [=](RoiAlignLayer& layer) {
        layer.heightRatio = layer.widthRatio = ratio;
        layer.samplingHeight = layer.samplingWidth = samples;
      });
}

constexpr RandomVpuLayer kKinds[] = {
    {"Slice", RollSlice<SliceLayer>},
    {"StridedSlice", RollSlice<StridedSliceLayer>},
    {"Split", RollSplit},
    {"Transpose", RollTranspose},
    {"Tile", RollTile},
    {"SpaceToBatch", RollSpaceToBatch},
    {"SpaceToDepth", RollSpaceAndDepth<SpaceToDepthLayer>},
    {"DepthToSpace", RollSpaceAndDepth<DepthToSpaceLayer>},
    {"Gather", RollGather},
    {"Pack", RollPack},
    {"TopK", RollTopK},
    {"PRelu", RollPRelu},
    {"Select", RollSelect},
    {"Resize", RollResize},
    {"RoiAlign", RollRoiAlign},
};

class VpuRandomMovementsTest : public testing::TestWithParam<RandomVpuLayer> {};

// Runs random layers of one kind on the simulated DSP, and compares their results with those of the
// plain kernels. A failure names the seed of the layer.
TEST_P(VpuRandomMovementsTest, SupportedLayersGiveRightNumbers) { GetParam().ExpectRuns(); }

INSTANTIATE_TEST_SUITE_P(, VpuRandomMovementsTest, testing::ValuesIn(kKinds),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace quiren::vpu
