// Runs operations of the simulated VPU, a DSP for images, that resize images or regions of them.

#include "tests/host/xrp/Cases.h"

namespace quiren::host::xrp {
namespace {

// Returns the parameters for a resize with nearest or bilinear sampling. Extents are in the order
// channels, width, height, images. A scale is the distance between neighbouring pixels of the
// result, in pixels of the input.
template <class Params>
Params MakeParams(const vpu::Dims4& input, const vpu::Dims4& output) {
  Params params;
  params.input = input;
  params.output = output;
  params.tileIn = WholeTile(input);
  params.tileOut = WholeTile(output);
  params.maxInTileSize = input.d * input.w * input.h;
  params.maxOutTileSize = output.d * output.w * output.h;
  params.fscaleW = static_cast<float>(input.w) / output.w;
  params.fscaleH = static_cast<float>(input.h) / output.h;
  return params;
}

constexpr auto kHalfPixelCenters = [](auto& changed) { changed.halfPixelCenters = 1; };

// Resizes a row of 3 pixels to 5. The comments behind the cases give the column of the input where
// each pixel of the result lies. This column is rounded down, or to the nearest one if corners are
// aligned.
TEST(Resizing, NearestTakesASinglePixel) {
  const auto params = MakeParams<vpu::NearestParams>({1, 3, 1, 1}, {1, 5, 1, 1});
  const auto run = [&](auto change) {
    return RunChanged(OpType::RESZNEARV2, params, change, {{10, 20, 30}}, 5);
  };
  const auto alignCorners = [](auto& changed) {
    changed.alignCorners = 1;
    changed.fscaleW = 0.5f;  // (3 - 1) / (5 - 1): the first and the last pixels coincide
  };
  Expect({
      {"plain", run([](auto&) {}), {10, 10, 20, 20, 30}},             // 0 0.6 1.2 1.8 2.4
      {"half pixels", run(kHalfPixelCenters), {10, 10, 20, 30, 30}},  // 0.3 0.9 1.5 2.1 2.7
      {"corners", run(alignCorners), {10, 20, 20, 30, 30}},           // 0 0.5 1 1.5 2
  });

  // With aligned corners, the scale may be 0 if the input has only one pixel.
  auto onePixel = MakeParams<vpu::NearestParams>({1, 1, 1, 1}, {1, 3, 1, 1});
  onePixel.alignCorners = 1;
  onePixel.fscaleW = 0;
  Expect({{"one pixel", RunOperation(OpType::RESZNEARV2, onePixel, {{7}}, {3}), {7, 7, 7}}});
}

// Tests both operations for bilinear resizes: RESZBILINR ("first"), and RESZBILINRV2, which can
// also use half pixels and align corners.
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
                               .inputBufferSize = 4,
                               .outputBufferOffset0 = 64,
                               .outputBufferOffset1 = 64,
                               .outputBufferSize = 4,
                               .totalAllocatedSizeInBank0 = 128,
                               .totalAllocatedSizeInBank1 = 128,
                               .workChannels = 1};
  const Bytes x = {0, 100, 20, 120};  // the first row, and then the second one
  const auto run = [&](auto change) {
    return RunChanged(OpType::RESZBILINRV2, params, change, {x}, 4);
  };
  const auto alignCorners = [](auto& changed) {
    changed.alignCorners = 1;
    changed.fscaleW = 1.0f / 3;  // (2 - 1) / (4 - 1)
  };
  // Requantising turns a result y into (y - 10) * 0.5 + 100, but at most 140. The record's factor
  // is 0.5 / 2^20, because the DSP shifts numbers 20 bits to the left before it multiplies them.
  const Factor half(std::ldexp(0.5, -20));
  const auto requantise = [&](auto& changed) {
    changed.doRequant = 1;
    changed.requantMax = 140;
    changed.zeroPtInput = 10;
    changed.zeroPtOutput = 100;
    changed.outMultiplier = half.multiplier;
    changed.outShift = half.GetRightShift();
  };
  // Without half pixels and aligned corners, the result lies on the first row, at the columns 0,
  // 0.5, 1 and 1.5. Column 1.5 is beyond the last pixel, and gets its value.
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

// RoiAlign resizes regions of images, which are given as boxes. Each pixel of its result is the
// mean of several samples. Here, two boxes are resized to two pixels each.
TEST(Resizing, RoiAlignResizesRegionsOfSeveralImages) {
  // The record holds the quotient of the scales of images and result, divided by 256. So this
  // factor stands for equal scales.
  const Factor factor(1.0 / 256);
  vpu::RoiAlignParams params{.input = {1, 4, 4},
                             .output = {1, 2, 1, 2},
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
  // Takes the first box from image number `image`, and the second box from image 0. `samples` is
  // the number of samples along each axis, or 0 for about one sample per pixel of the image.
  const auto run = [&](int samples, int image) {
    params.sampling_ratioX = params.sampling_ratioY = samples;
    return RunOperation(OpType::ROIALIGNV2, params, {images, boxes, ToBytes<int32_t>({image, 0})},
                        {4});
  };
  // The first pixel of a result covers columns 1 to 2 and rows 0 to 2 of its image, so its samples
  // have the mean column 1.5 and the mean row 1. The pixel is 1.5 * 10 + 1 * 40, plus the zero
  // point 5, and plus 1 in the second image. The second pixel lies one column further.
  Expect({
      {"as many samples as there are pixels", run(0, 1), {61, 71, 60, 70}},
      {"four samples", run(4, 1), {61, 71, 60, 70}},
  });

  EXPECT_EQ(run(0, /*image=*/2).code, kInvalidArgument);  // there are only the images 0 and 1
  EXPECT_EQ(run(/*samples=*/1 << 20, 0).code, kInvalidArgument);  // too many
  EXPECT_EQ(run(/*samples=*/-1, 0).code, kInvalidArgument);
}

}  // namespace
}  // namespace quiren::host::xrp
