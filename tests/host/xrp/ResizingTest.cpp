// Runs operations of the simulated VPU, a DSP for images, that resize images or regions of them.

#include "tests/host/xrp/Cases.h"

namespace quiren::host::xrp {
namespace {

// Returns the parameters for a resize with nearest or bilinear sampling.
template <class Params>
Params MakeParams(const vpu::Dims4& input, const vpu::Dims4& output) {
  Params params;
  params.input = input;
  params.output = output;
  params.tileIn = params.tileOut = kTile;
  params.fscaleW = static_cast<float>(input.w) / output.w;
  params.fscaleH = static_cast<float>(input.h) / output.h;
  return params;
}

constexpr auto kHalfPixelCenters = [](auto& changed) { changed.halfPixelCenters = 1; };

// Comments give the column of the input where each pixel of the result lies.
TEST(Resizing, NearestTakesASinglePixel) {
  const auto params = MakeParams<vpu::NearestParams>({1, 3, 1, 1}, {1, 5, 1, 1});
  const auto run = [&](auto change) {
    return RunChanged(OpType::RESZNEARV2, params, change, {{10, 20, 30}}, 5);
  };
  const auto alignCorners = [](auto& changed) {
    changed.alignCorners = 1;
    changed.fscaleW = 0.5f;
  };
  Expect({
      {"plain", run([](auto&) {}), {10, 10, 20, 20, 30}},             // 0 0.6 1.2 1.8 2.4
      {"half pixels", run(kHalfPixelCenters), {10, 10, 20, 30, 30}},  // 0.3 0.9 1.5 2.1 2.7
      {"corners", run(alignCorners), {10, 20, 20, 30, 30}},           // 0 0.5 1 1.5 2
  });

  auto onePixel = MakeParams<vpu::NearestParams>({1, 1, 1, 1}, {1, 3, 1, 1});
  onePixel.alignCorners = 1;
  onePixel.fscaleW = 0;
  Expect({{"one pixel", RunOperation(OpType::RESZNEARV2, onePixel, {{7}}, {3}), {7, 7, 7}}});
}

TEST(Resizing, BilinearInterpolatesAndCanRequantise) {
  // Two rows become one, and two columns become four.
  const auto params = MakeParams<vpu::BilinearParams>({1, 2, 2, 1}, {1, 4, 1, 1});
  vpu::FirstResizeParams first{.outputTileHeight = 1,
                               .inputN = 1,
                               .inputH = 2,
                               .inputW = 2,
                               .inputC = 1,
                               .outputH = 1,
                               .outputW = 4,
                               .workChannels = 1};
  const Bytes x = {0, 100, 20, 120};
  const auto run = [&](auto change) {
    return RunChanged(OpType::RESZBILINRV2, params, change, {x}, 4);
  };
  const auto alignCorners = [](auto& changed) {
    changed.alignCorners = 1;
    changed.fscaleW = 1.0f / 3;
  };
  const Factor half(std::ldexp(0.5, -20));
  const auto requantise = [&](auto& changed) {
    changed.doRequant = 1;
    changed.requantMax = 140;
    changed.zeroPtInput = 10;
    changed.zeroPtOutput = 100;
    changed.outMultiplier = half.multiplier;
    changed.outShift = half.GetRightShift();
  };
  Expect({
      {"first", RunOperation(OpType::RESZBILINR, first, {x}, {4}), {0, 50, 100, 100}},
      {"first, requantised",
       RunChanged(OpType::RESZBILINR, first, requantise, {x}, 4),
       {95, 120, 140, 140}},
      {"plain", run([](auto&) {}), {0, 50, 100, 100}},
      {"half pixels", run(kHalfPixelCenters), {10, 35, 85, 110}},  // the mean of both rows
      {"corners", run(alignCorners), {0, 33, 67, 100}},
      {"requantised", run(requantise), {95, 120, 140, 140}},
  });
  EXPECT_EQ(run([](auto& changed) { changed.fscaleW = -1; }).code, kInvalidArgument);
  EXPECT_EQ(run([](auto& changed) { changed.fscaleH = INFINITY; }).code, kInvalidArgument);
}

// RoiAlign resizes regions of images. Each pixel of its result is the mean of several samples.
TEST(Resizing, RoiAlignResizesRegionsOfSeveralImages) {
  const Factor factor(1.0 / 256);
  vpu::RoiAlignParams params{.input = {1, 4, 4},
                             .output = {1, 2, 1, 2},
                             .inTile = kTile,
                             .outTile = kTile4,
                             .batch = 2,
                             .widthStride = 8,
                             .heightStride = 4,
                             .multiplierScale = factor.multiplier,
                             .multiplierShift = factor.GetLeftShift(),
                             .zeroPointOut = 5,
                             .elemSize = 1};
  // Pixels increase by 10 with each column and by 40 with each row. Those of the second image are
  // larger by 1.
  Bytes images(32);
  for (int i = 0; i < 32; ++i) images[i] = static_cast<uint8_t>(i % 16 * 10 + i / 16);
  // Both boxes reach from column 1 to 3 and from row 0 to 2. They are given in units of 1/8 pixel
  // of an image that is 8 times as wide and 4 times as high.
  const Bytes boxes = ToBytes<uint16_t>({64, 0, 192, 64, 64, 0, 192, 64});
  const auto run = [&](int samples, int batch) {
    params.sampling_ratioX = params.sampling_ratioY = samples;
    return RunOperation(OpType::ROIALIGNV2, params, {images, boxes, ToBytes<int32_t>({batch, 0})},
                        {4});
  };
  Expect({
      {"as many samples as there are pixels", run(0, 1), {61, 71, 60, 70}},
      {"four samples", run(4, 1), {61, 71, 60, 70}},
  });
  EXPECT_EQ(run(0, 2).code, kInvalidArgument);
  EXPECT_EQ(run(1 << 20, 0).code, kInvalidArgument);
  EXPECT_EQ(run(-1, 0).code, kInvalidArgument);
}

}  // namespace
}  // namespace quiren::host::xrp
