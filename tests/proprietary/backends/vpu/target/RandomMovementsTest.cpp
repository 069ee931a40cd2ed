#include <fmt/ranges.h>

#include "tests/proprietary/backends/vpu/target/RandomLayers.h"

// Random layers that move, resize or select numbers.

namespace quiren::vpu {
namespace {

using namespace qir;
using test::Dice;
using test::MakeVpuLayer;
using test::RandomVpuLayer;
using test::VpuLayer;
using test::WriteBytes;

using Numbers = std::vector<int64_t>;

std::string WriteVector(const Numbers& values) {
  return fmt::format("i32{{{}}}", fmt::join(values, ","));
}

// Makes a layer that copies a random part of a tensor. A StridedSliceLayer also skips elements,
// or goes backwards.
template <typename T>
VpuLayer RollSlice(Dice& dice) {
  const Dimensions in = dice.RollExtents(dice.Roll(1, 4));
  Dimensions out = in;
  Numbers begins, second;
  for (uint32_t i = 0; i < in.GetRank(); ++i) {
    const uint32_t begin = dice.Roll(0, in[i] - 1);
    const bool isBackward = std::is_same_v<T, StridedSliceLayer> && dice.Roll(0, 1);
    const uint32_t stride = std::is_same_v<T, StridedSliceLayer> ? dice.Roll(1, 4) : 1;
    const uint32_t most = (isBackward ? begin : in[i] - 1 - begin) / stride + 1;
    out[i] = dice.Roll(1, most);
    begins.push_back(begin);
    second.push_back(std::is_same_v<T, SliceLayer> ? int64_t{out[i]}
                     : isBackward                  ? -int64_t{stride}
                                                   : int64_t{stride});
  }
  const QuantInfo quantisation = dice.RollQuantisation();
  return MakeVpuLayer<T>(
      fmt::format("{} {} {} -> {}", WriteBytes(in, quantisation), WriteVector(begins),
                  WriteVector(second), WriteBytes(out, quantisation)),
      0);
}

VpuLayer RollSplit(Dice& dice) {
  Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  const uint32_t axis = dice.Roll(0, extents.GetRank() - 1), count = dice.Roll(1, 6);
  const QuantInfo quantisation = dice.RollQuantisation();
  const std::string part = WriteBytes(extents, quantisation);
  extents[axis] *= count;
  return MakeVpuLayer<SplitLayer>(
      fmt::format("{} -> {}x{}", WriteBytes(extents, quantisation), part, count), 0,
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
      fmt::format("{} {} -> {}", WriteBytes(in, quantisation), WriteVector(order),
                  WriteBytes(out, quantisation)),
      0);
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
  return MakeVpuLayer<TileLayer>(fmt::format("{} {} -> {}", WriteBytes(in, quantisation),
                                             WriteVector(multiples), WriteBytes(out, quantisation)),
                                 0);
}

// Makes a layer that moves the pixels of each block to different images of the batch. Begins
// with the extents of one such image, and computes the operand's from them.
VpuLayer RollSpaceToBatch(Dice& dice) {
  const Dimensions out = dice.RollExtents(4);
  const uint32_t height = dice.Roll(1, 3), width = dice.Roll(1, 3);
  Dimensions in = out, batches = out;
  batches[0] *= height * width;
  in[1] *= height, in[2] *= width;
  uint32_t pads[4];
  for (uint32_t i = 0; i < 4; ++i) {
    uint32_t& extent = in[1 + i / 2];
    pads[i] = dice.Roll(0, std::min(extent - 1, 5u));
    extent -= pads[i];
  }
  const QuantInfo quantisation = dice.RollQuantisation();
  return MakeVpuLayer<SpaceToBatchLayer>(
      fmt::format("{} i32{{{},{}}} i32[2,2]{{{}}} -> {}", WriteBytes(in, quantisation), height,
                  width, fmt::join(pads, ","), WriteBytes(batches, quantisation)),
      0);
}

template <typename T>
VpuLayer RollDepth(Dice& dice) {
  const int32_t block = dice.Roll(1, 4);
  Dimensions space = dice.RollExtents(4), depth = space;
  space[1] *= block, space[2] *= block, depth[3] *= block * block;
  const QuantInfo quantisation = dice.RollQuantisation();
  if (std::is_same_v<T, DepthToSpaceLayer>) std::swap(space, depth);
  return MakeVpuLayer<T>(WriteBytes(space, quantisation) + " -> " + WriteBytes(depth, quantisation),
                         0, [=](T& layer) { layer.blockSize = block; });
}

// Makes a layer that copies up to 20 elements of an axis, in any order and perhaps several
// times.
VpuLayer RollGather(Dice& dice) {
  Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  const uint32_t axis = dice.Roll(0, extents.GetRank() - 1), count = dice.Roll(1, 20);
  const QuantInfo quantisation = dice.RollQuantisation();
  const std::string input = WriteBytes(extents, quantisation);
  Numbers indexes;
  for (uint32_t i = 0; i < count; ++i) indexes.push_back(dice.Roll(0, extents[axis] - 1));
  extents[axis] = count;
  return MakeVpuLayer<GatherLayer>(
      fmt::format("{} {} -> {}", input, WriteVector(indexes), WriteBytes(extents, quantisation)), 0,
      [=](GatherLayer& layer) { layer.axis = axis; });
}

// Makes a layer that joins tensors of the same extents along a new axis.
VpuLayer RollPack(Dice& dice) {
  Dimensions extents = dice.RollExtents(dice.Roll(1, 3));
  const uint32_t axis = dice.Roll(0, extents.GetRank()), count = dice.Roll(1, 6);
  const QuantInfo quantisation = dice.RollQuantisation();
  const std::string input = WriteBytes(extents, quantisation);
  Dimensions out;
  for (uint32_t i = 0; i < extents.GetRank() + 1; ++i) {
    out.push_back(i == axis ? count : extents[i - (i > axis)]);
  }
  return MakeVpuLayer<PackLayer>(
      fmt::format("{}x{} -> {}", input, count, WriteBytes(out, quantisation)), 0,
      [=](PackLayer& layer) { layer.axis = axis; });
}

VpuLayer RollTopK(Dice& dice) {
  Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  const QuantInfo quantisation = dice.RollQuantisation();
  const std::string input = WriteBytes(extents, quantisation);
  extents[extents.GetRank() - 1] = dice.Roll(1, extents.Back());
  return MakeVpuLayer<TopKLayer>(
      fmt::format("{} i32[]{{{}}} -> {} i32{}", input, extents.Back(),
                  WriteBytes(extents, quantisation), test::Write(extents)),
      0);
}

VpuLayer RollPRelu(Dice& dice) {
  const Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  Numbers slopes;
  for (uint32_t i = dice.Roll(0, 1) ? extents.Back() : 1; i > 0; --i) {
    slopes.push_back(dice.Roll(0, 255));
  }
  return MakeVpuLayer<PReluLayer>(fmt::format(
      "{} u8a{{{}}}*0.01+{} -> {}", WriteBytes(extents, dice.RollQuantisation()),
      fmt::join(slopes, ","), dice.Roll(0, 200), WriteBytes(extents, dice.RollQuantisation())));
}

VpuLayer RollSelect(Dice& dice) {
  const Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  const std::string first = WriteBytes(extents, dice.RollQuantisation()),
                    second = WriteBytes(extents, dice.RollQuantisation());
  return MakeVpuLayer<SelectLayer>(fmt::format("{} {} bool{} -> {}", first, second,
                                               test::Write(extents),
                                               WriteBytes(extents, dice.RollQuantisation())));
}

// Makes a layer that resizes an image to up to 60 x 60 pixels, in one of the ways that the DSP
// supports.
VpuLayer RollResize(Dice& dice) {
  const Dimensions in = dice.RollExtents(4);
  const Dimensions out = {in[0], dice.Roll(1, 60), dice.Roll(1, 60), in[3]};
  const QuantInfo quantisation = dice.RollQuantisation();
  const QuantInfo result = dice.Roll(0, 1) ? quantisation : dice.RollQuantisation();
  const auto mode = dice.Roll(0, 1) ? ResizeMode::kNearest : ResizeMode::kBilinear;
  const uint32_t flag = dice.Roll(0, 2);
  return MakeVpuLayer<ResizeLayer>(
      WriteBytes(in, quantisation) + " -> " + WriteBytes(out, result), 1, [=](ResizeLayer& layer) {
        layer.mode = mode, layer.alignCorners = flag == 1, layer.halfPixelCenters = flag == 2;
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
      fmt::format("{} u16a[{},4]{{{}}}*0.125 {} -> {}", WriteBytes(in, dice.RollQuantisation()),
                  count, fmt::join(corners, ","), WriteVector(images),
                  WriteBytes(out, dice.RollQuantisation())),
      1, [=](RoiAlignLayer& layer) {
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
    {"SpaceToDepth", RollDepth<SpaceToDepthLayer>},
    {"DepthToSpace", RollDepth<DepthToSpaceLayer>},
    {"Gather", RollGather},
    {"Pack", RollPack},
    {"TopK", RollTopK},
    {"PRelu", RollPRelu},
    {"Select", RollSelect},
    {"Resize", RollResize},
    {"RoiAlign", RollRoiAlign},
};

class VpuRandomMovementsTest : public testing::TestWithParam<RandomVpuLayer> {};

TEST_P(VpuRandomMovementsTest, SupportedLayersGiveRightNumbers) { GetParam().ExpectRuns(); }

INSTANTIATE_TEST_SUITE_P(, VpuRandomMovementsTest, testing::ValuesIn(kKinds),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace quiren::vpu
