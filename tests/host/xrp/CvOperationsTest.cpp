// Runs image operations of the simulated VPU, a DSP for images: on small images with results that
// are computed by hand, and with damaged records.

#include <gmock/gmock.h>

#include "tests/host/xrp/Dsp.h"

namespace quiren::host::xrp {
namespace {

using vpu::CvOpType;

// A record with the contents of its inputs, and those that its outputs should get.
struct Case {
  const char* name;
  vpu::CommandRecord record;
  std::vector<Bytes> inputs, expected;
};

std::vector<size_t> GetSizes(const std::vector<Bytes>& buffers) {
  std::vector<size_t> sizes;
  for (const Bytes& buffer : buffers) sizes.push_back(buffer.size());
  return sizes;
}

// An image of 3 x 3 pixels, black but for the one in the middle.
const Bytes kDot = {0, 0, 0, 0, 255, 0, 0, 0, 0};

// Operations that compute each pixel from a window of 3 x 3 pixels around it, or of 5 x 5 pixels
// for the bilateral filter.
std::vector<Case> GetFilters() {
  auto gaussian = ForImage<vpu::GaussianParams>(3, 3);
  gaussian.borderType = kNearestBorder;
  auto sum = ForImage<vpu::BoxFilterParams>(3, 2);
  sum.dstElemSize = 2;
  sum.borderType = kMirroredBorder;
  vpu::BoxFilterParams mean = sum;
  mean.dstElemSize = 1;
  const auto median = ForImage<vpu::MedianParams>(3, 2);
  auto morphology = ForImage<vpu::MorphologyParams>(3, 2);
  morphology.borderValue = 4;
  morphology.borderType = kFixedBorder;
  auto sobel = ForImage<vpu::SobelParams>(3, 2);
  sobel.dstElemSize = 2;
  sobel.borderType = kNearestBorder;
  auto bilateral = ForImage<vpu::BilateralParams>(3, 3);
  bilateral.kernelSize = 5;
  bilateral.borderType = kNearestBorder;
  const Bytes alike = ToBytes(std::vector<uint16_t>(81, 1024));
  const Bytes x = {1, 2, 3, 4, 5, 60};  // an image with the rows 1 2 3 and 4 5 60
  return {
      // The window of each pixel contains the dot once, so the mean is 255 / 25.
      {"bilateral, with equal weights",
       ToRecord(CvOpType::qcv_BilateralFilter, bilateral),
       {kDot, alike, alike},
       {Bytes(9, 10)}},
      // The dot, multiplied by the weights 1 2 1, 2 4 2 and 1 2 1, and divided by their sum, 16.
      {"Gaussian",
       ToRecord(CvOpType::qcv_GaussianBlur, gaussian),
       {kDot},
       {{16, 32, 16, 32, 64, 32, 16, 32, 16}}},
      // The border repeats the image mirrored. With it, the columns add up to 9 12 123 for the
      // first row of the result, and to 6 9 66 for the second one.
      {"box sum",
       ToRecord(CvOpType::qcv_BoxFilter, sum),
       {x},
       {ToBytes<uint16_t>({33, 144, 147, 24, 81, 84})}},
      // The same sums, divided by 9.
      {"box mean", ToRecord(CvOpType::qcv_BoxFilter, mean), {x}, {{4, 16, 16, 3, 9, 9}}},
      {"median", ToRecord(CvOpType::qcv_MedianBlur, median), {x}, {{2, 3, 3, 4, 4, 5}}},
      // Outside of the image, all pixels are 4.
      {"largest", ToRecord(CvOpType::qcv_Dilate, morphology), {x}, {{5, 60, 60, 5, 60, 60}}},
      {"smallest", ToRecord(CvOpType::qcv_Erode, morphology), {x}, {{1, 1, 2, 1, 1, 2}}},
      // The slopes along x, and those along y. For example, the columns of the first pixel's window
      // add up to 7 7 11 with the weights 1 2 1. So its slope along x is 11 - 7.
      {"Sobel",
       ToRecord(CvOpType::qcv_Sobel, sobel),
       {x},
       {ToBytes<int16_t>({4, 62, 58, 4, 170, 166}), ToBytes<int16_t>({12, 66, 174, 12, 66, 174})}},
  };
}

// Operations that compute each pixel by itself.
std::vector<Case> GetPixels() {
  const vpu::AbsdiffParams absdiff{
      .width = 2, .height = 2, .src0_pitch = 2, .src1_pitch = 3, .dstPitch = 2, .elemSize = 1};
  vpu::AbsdiffParams wide{
      .width = 2, .height = 1, .src0_pitch = 2, .src1_pitch = 2, .dstPitch = 2, .elemSize = 2};
  // In these records, the types of elements are 0 for UInt8, 1 for Int16 and 2 for Int8.
  const vpu::SubtractParams subtract{
      .width = 2, .height = 1, .src0_pitch = 2, .src1_pitch = 2, .dstPitch = 2, .dstKernelType = 1};
  vpu::SubtractParams narrow = subtract;
  narrow.src0_kernelType = narrow.src1_kernelType = narrow.dstKernelType = 2;
  auto threshold = ForImage<vpu::ThresholdParams>(3, 1);
  threshold.cn = 0;  // records of this operation don't have the number of channels
  threshold.threshold = 100;
  threshold.maxValue = 255;
  threshold.thresholdType = 2;  // sets pixels to 0 that aren't above the threshold
  return {
      // The rows of the second image have a pitch of 3. So 99 lies between them, and is ignored.
      {"absolute difference",
       ToRecord(CvOpType::qcv_Absdiff, absdiff),
       {{10, 20, 30, 0}, {20, 10, 99, 30, 255}},
       {{10, 10, 0, 255}}},
      // The second difference is 32768, and is limited to 32767.
      {"absolute difference of 16 bits",
       ToRecord(CvOpType::qcv_Absdiff, wide),
       {ToBytes<int16_t>({-300, 32767}), ToBytes<int16_t>({300, -1})},
       {ToBytes<int16_t>({600, 32767})}},
      {"difference",
       ToRecord(CvOpType::qcv_ImageDiff, subtract),
       {{10, 255}, {20, 0}},
       {ToBytes<int16_t>({-10, 255})}},
      // 10 - 20 is -10, or 246 as a byte. -128 - 127 is limited to -128, or 128 as a byte.
      {"difference of Int8",
       ToRecord(CvOpType::qcv_ImageDiff, narrow),
       {{10, 128}, {20, 127}},
       {{246, 128}}},
      {"threshold",
       ToRecord(CvOpType::qcv_Threshold, threshold),
       {{100, 101, 255}},
       {{0, 101, 255}}},
  };
}

// Operations that look for edges, corners and motion.
std::vector<Case> GetSlopes() {
  auto canny = ForImage<vpu::CannyParams>(5, 3);
  canny.norm = 1;
  canny.low_thresh = 100;
  canny.high_thresh = 799;  // just below the gradient of the edge, which is 800
  vpu::CannyParams high = canny;
  high.high_thresh = 800;
  auto harris = ForImage<vpu::CornerHarrisParams>(3, 3);
  harris.bytesPerPelSrc = 1;
  harris.bytesPerPelDst = 2;
  harris.blockSize = 3;
  harris.kernelSize = 3;
  harris.k_sqrt = 0.2f;
  harris.borderType = kNearestBorder;
  auto flow = ForImage<vpu::OpticalFlowParams>(8, 8);
  flow.numPoints = 2;
  flow.winWidth = 5;
  flow.winHeight = 4;
  flow.minEigThreshold = 1e-4f;
  flow.criteria_epsilon = 0.01f;
  flow.maxIters = 10;
  flow.borderType = kNearestBorder;
  flow.numPryLevels = 2;

  // An edge, and an image with a single maximum: whole, and every second pixel of it.
  const Bytes step = {0, 0, 200, 200, 200, 0, 0, 200, 200, 200, 0, 0, 200, 200, 200};
  Bytes hill(64), foot(16);
  for (int i = 0; i < 64; ++i) hill[i] = 250 - 3 * ((i % 8 - 3) * (i % 8 - 3) + (i / 8) * (i / 8));
  for (int i = 0; i < 16; ++i) foot[i] = hill[i / 4 * 16 + i % 4 * 2];
  const Bytes points = ToBytes<float>({3.25f, 4, 100, 4});  // (3.25, 4) and (100, 4)
  return {
      // The gradient is 4 * 200 on both sides of the edge. Only one of them is marked. The second
      // output is working memory, which the simulator leaves as it is.
      {"Canny",
       ToRecord(CvOpType::qcv_Canny, canny),
       {step},
       {{0, 255, 0, 0, 0, 0, 255, 0, 0, 0, 0, 255, 0, 0, 0}, Bytes(15)}},
      {"Canny below its threshold",
       ToRecord(CvOpType::qcv_Canny, high),
       {step},
       {Bytes(15), Bytes(15)}},
      // In the middle, both means of squared gradients are 12/144. So the result is (12 * 12 - 0.04
      // * 24 * 24) / 144 / 144 * 32767 = 191.
      {"Harris",
       ToRecord(CvOpType::qcv_CornerHarris, harris),
       {kDot},
       {ToBytes<int16_t>({32, 79, 32, 79, 191, 79, 32, 79, 32})}},
      // Looks for the points of one image in the next one. Both images are the same, so the first
      // point stays where it is. The second point lies outside of the image, so it isn't found.
      {"optical flow",
       ToRecord(CvOpType::qcv_CalcOpticalFlowPyrLK, flow),
       {hill, foot, hill, foot, points},
       {points, {1, 0}}},
  };
}

// Conversions between RGB and YUV. Modes and types tell how the channels are ordered. A planar YUV
// image has a buffer for each channel. A semi-planar one has a buffer for Y, and another one in
// which U and V alternate.
std::vector<Case> GetColors() {
  const vpu::ColorConversionParams params{
      .width = 2, .height = 2, .pitchRgb = 2, .pitchY = 2, .pitchUV = 2, .elemSize = 1, .rgbCn = 3};
  // Returns the record of a conversion. `spec` is 0 for the standard BT.709, and has other values
  // for BT.601. `channels` is the number of RGB channels: 3, or 4 with an opacity.
  const auto make = [&](CvOpType type, uint8_t mode, uint8_t spec, uint8_t channels) {
    vpu::ColorConversionParams changed = params;
    changed.mode = mode;
    changed.spec = spec;
    changed.rgbCn = channels;
    return ToRecord(type, changed);
  };

  // Images of 2 x 2 red pixels. In BT.601, red has Y = 81, U = 90 and V = 240. In BT.709, it has
  // Y = 63, U = 102 and V = 240. These numbers are rounded, so the way back gives (254, 0, 0)
  // or (255, 1, 0).
  const Bytes red = {255, 0, 0, 255, 0, 0, 255, 0, 0, 255, 0, 0};
  const Bytes opaque = {255, 0, 0, 7, 255, 0, 0, 7, 255, 0, 0, 7, 255, 0, 0, 7};
  const Bytes luma601 = {81, 81, 81, 81}, luma709 = {63, 63, 63, 63};
  return {
      {"to planar", make(CvOpType::qcv_RGB2YUV420p, 0, 1, 3), {red}, {luma601, {90}, {240}}},
      {"to semi-planar", make(CvOpType::qcv_RGB2YUV420sp, 1, 0, 3), {red}, {luma709, {102, 240}}},
      {"from four channels",
       make(CvOpType::qcv_RGB2YUV420sp, 6, 255, 4),
       {opaque},
       {luma601, {90, 240}}},
      // U and V are 128, so all pixels are grey. Y = 16 is black, and Y from 235 on is white.
      {"from planar",
       make(CvOpType::qcv_YUV420p2RGB, 2, 1, 3),
       {{16, 126, 235, 255}, {128}, {128}},
       {{0, 0, 0, 128, 128, 128, 255, 255, 255, 255, 255, 255}}},
      {"from semi-planar",
       make(CvOpType::qcv_YUV420sp2RGB, 3, 0, 3),
       {luma709, {102, 240}},
       {{255, 1, 0, 255, 1, 0, 255, 1, 0, 255, 1, 0}}},
      {"V before U",
       make(CvOpType::qcv_YUV420sp2RGB, 4, 0, 3),
       {luma709, {240, 102}},
       {{255, 1, 0, 255, 1, 0, 255, 1, 0, 255, 1, 0}}},
      {"to four channels",
       make(CvOpType::qcv_YUV420sp2RGB, 8, 255, 4),
       {luma601, {90, 240}},
       {{254, 0, 0, 255, 254, 0, 0, 255, 254, 0, 0, 255, 254, 0, 0, 255}}},
  };
}

// Rotations, and images that are moved or resized by a matrix.
std::vector<Case> GetTransforms() {
  // Returns the record to rotate an image of 3 x 2 pixels. `turn` is 0 for 90 degrees clockwise, 1
  // for 180 degrees, and 2 for 90 degrees counter-clockwise. The result has the extents `width` and
  // `height`.
  const auto rotate = [](uint8_t turn, int32_t width, int32_t height) {
    return ToRecord(CvOpType::qcv_RotateImage, vpu::RotationParams{.srcPitch = 3,
                                                                   .srcWidth = 3,
                                                                   .srcHeight = 2,
                                                                   .dstPitch = width,
                                                                   .dstWidth = width,
                                                                   .dstHeight = height,
                                                                   .degree = turn});
  };
  // Pixels from outside of the image are 90. The others are interpolated linearly.
  const vpu::WarpParams warp{.srcPitch = 4,
                             .srcWidth = 4,
                             .srcHeight = 1,
                             .dstPitch = 4,
                             .dstWidth = 4,
                             .dstHeight = 1,
                             .elemSize = 1,
                             .cn = 1,
                             .interpolationType = 1,
                             .borderType = kFixedBorder,
                             .borderValueC1 = 90};
  vpu::WarpParams nearest = warp;
  nearest.interpolationType = 0;  // takes the nearest pixel instead
  const Bytes x = {1, 2, 3, 4, 5, 6}, row = {10, 20, 30, 40};
  // Matrices, row by row. They map a point of the image to one of the result: 2 or 0.5 pixels
  // further to the right, or with halved coordinates.
  const Bytes moved = ToBytes<float>({1, 0, 2, 0, 1, 0}),
              half = ToBytes<float>({1, 0, .5, 0, 1, 0}),
              smaller = ToBytes<float>({1, 0, 0, 0, 1, 0, 0, 0, 2});
  return {
      {"clockwise", rotate(0, 2, 3), {x}, {{4, 1, 5, 2, 6, 3}}},
      {"half a turn", rotate(1, 3, 2), {x}, {{6, 5, 4, 3, 2, 1}}},
      {"counter-clockwise", rotate(2, 2, 3), {x}, {{3, 6, 2, 5, 1, 4}}},
      {"moved", ToRecord(CvOpType::qcv_WarpAffine, warp), {row, moved}, {{90, 90, 10, 20}}},
      {"moved by half a pixel",
       ToRecord(CvOpType::qcv_WarpAffine, warp),
       {row, half},
       {{50, 15, 25, 35}}},
      {"to the nearest pixel",
       ToRecord(CvOpType::qcv_WarpAffine, nearest),
       {row, half},
       {{10, 20, 30, 40}}},
      {"half as large",
       ToRecord(CvOpType::qcv_WarpPerspective, warp),
       {row, smaller},
       {{10, 30, 90, 90}}},
  };
}

// Operations that count or add up pixels, or number connected regions.
std::vector<Case> GetCounts() {
  const vpu::HistogramParams histogram{
      .width = 3, .height = 2, .histSize = 256, .histDims = 1, .upperBound = 256};
  std::vector<int32_t> counts(256);
  counts[0] = 1;
  counts[7] = 3;
  counts[255] = 2;
  const vpu::IntegralParams integral{
      .srcWidth = 3, .srcHeight = 2, .srcStride = 3, .dstStride = 4, .cn = 1};
  const vpu::CellSumParams cells{.srcWidth = 5,
                                 .srcHeight = 3,
                                 .srcStride = 5,
                                 .dstStride = 2,
                                 .cn = 1,
                                 .cellWidth = 2,
                                 .cellHeight = 2,
                                 .srcKernelType = 4,   // Int32
                                 .dstKernelType = 4};  // Int32
  vpu::ComponentParams components{.srcWidth = 4, .srcHeight = 3, .srcStride = 4, .dstStride = 4};
  const vpu::CommandRecord edges = ToRecord(CvOpType::qcv_ConnectedComponent, components);
  components.connectivityType = 1;  // pixels that touch at a corner are connected, too

  const Bytes regions = {0, 1, 0, 9,  //
                         1, 0, 0, 9,  //
                         1, 1, 0, 0};
  return {
      {"histogram",
       ToRecord(CvOpType::qcv_CalcHist, histogram),
       {{7, 0, 7, 255, 255, 7}},
       {ToBytes(counts)}},
      // Each number is the sum of all pixels above it and to its left. So the first row and the
      // first column of the 4 x 3 numbers are 0.
      {"integral",
       ToRecord(CvOpType::qcv_Integral, integral),
       {{1, 2, 3, 4, 5, 255}},
       {ToBytes<int32_t>({0, 0, 0, 0, 0, 1, 3, 6, 0, 5, 12, 270})}},
      // The input is the integral image of 1 2 3 4 and 5 6 7 8. A cell has 2 x 2 pixels.
      {"cell sums",
       ToRecord(CvOpType::qcv_CellBasedSumExtract, cells),
       {ToBytes<int32_t>({0, 0, 0, 0, 0, 0, 1, 3, 6, 10, 0, 6, 14, 24, 36})},
       {ToBytes<int32_t>({14, 22})}},
      // Each pixel gets the number of its region. Pixel 1 of the first row only touches a corner of
      // the region below it.
      {"regions connected by edges",
       edges,
       {regions},
       {ToBytes<uint16_t>({0, 1, 0, 2, 3, 0, 0, 2, 3, 3, 0, 0})}},
      {"regions connected by corners, too",
       ToRecord(CvOpType::qcv_ConnectedComponent, components),
       {regions},
       {ToBytes<uint16_t>({0, 1, 0, 2, 1, 0, 0, 2, 1, 1, 0, 0})}},
  };
}

// Operations that make images smaller or larger.
std::vector<Case> GetSizeChanges() {
  const vpu::PyramidDownParams down{.srcWidth = 3,
                                    .srcHeight = 3,
                                    .srcPitch = 3,
                                    .dstPitch = 2,
                                    .elemSize = 1,
                                    .cn = 1,
                                    .kernelType = 1,
                                    .borderType = kNearestBorder};
  const vpu::PyramidUpParams up{.srcWidth = 2,
                                .srcHeight = 1,
                                .srcPitch = 2,
                                .dstPitch = 4,
                                .elemSize = 1,
                                .cn = 1,
                                .kernelType = 1,
                                .borderType = kMirroredBorder};
  vpu::ImageResizeParams resize{.srcStride = 2,
                                .srcWidth = 2,
                                .srcHeight = 1,
                                .dstStride = 4,
                                .dstWidth = 4,
                                .dstHeight = 1,
                                .elemSize = 1,
                                .cn = 1};
  // Returns a case that resizes the image 0 100 to four pixels. `interpolation` is 0 for the
  // nearest pixel, 1 for linear and 2 for cubic.
  const auto resized = [&](const char* name, uint8_t interpolation, Bytes expected) {
    resize.interpolation = interpolation;
    return Case{name, ToRecord(CvOpType::qcv_Resize, resize), {{0, 100}}, {std::move(expected)}};
  };
  // Resizes an image with two channels from two to four pixels.
  vpu::UvResizeParams channels{.outputTileHeight = 1,
                               .inputN = 1,
                               .inputH = 1,
                               .inputW = 2,
                               .inputC = 2,
                               .outputH = 1,
                               .outputW = 4,
                               .inputBufferSize = 4,
                               .outputBufferOffset0 = 64,
                               .outputBufferOffset1 = 64,
                               .outputBufferSize = 8,
                               .totalAllocatedSizeInBank0 = 128,
                               .totalAllocatedSizeInBank1 = 128,
                               .workChannels = 2,
                               .srcPitchUV = 2,
                               .dstPitchUV = 4};
  const vpu::CommandRecord plain = ToRecord(CvOpType::qcv_UVResize, channels);
  channels.alignCorners = 1;
  return {
      // Each pixel of the result lies on a corner of the input, and gets the dot with a weight of 4
      // * 4 / 256.
      {"halved", ToRecord(CvOpType::qcv_PyrDown, down), {kDot}, {{16, 16, 16, 16}}},
      // Pixels get weights of 1/8, 6/8, 1/8 or of 4/8, 4/8 in turn. The border has 80 on the left
      // and 0 on the right.
      {"doubled", ToRecord(CvOpType::qcv_PyrUp, up), {{0, 80}}, {{20, 40, 60, 40, 20, 40, 60, 40}}},
      resized("nearest", 0, {0, 0, 100, 100}),
      resized("linear", 1, {0, 25, 75, 100}),
      // A quarter of a pixel behind a pixel, the weights are -27, 225, 67 and -9, divided by 256.
      resized("cubic", 2, {0, 23, 77, 111}),
      // The pixels of the result lie at 0, 0.5, 1 and 1.5 in the image.
      {"channels", plain, {{0, 200, 100, 0}}, {{0, 200, 50, 100, 100, 0, 100, 0}}},
      // Here, they lie at 0, 1/3, 2/3 and 1.
      {"channels with aligned corners",
       ToRecord(CvOpType::qcv_UVResize, channels),
       {{0, 210, 90, 0}},
       {{0, 210, 30, 140, 60, 70, 90, 0}}},
  };
}

// Images of a single pixel, whose neighbours all lie outside. They have the same value as the
// pixel, so it doesn't change.
std::vector<Case> GetSinglePixels() {
  auto gaussian = ForImage<vpu::GaussianParams>(1, 1);
  gaussian.elemSize = 2;
  gaussian.kernelType = 1;  // a window of 5 x 5 pixels
  gaussian.borderType = kMirroredBorder;
  const vpu::PyramidDownParams down{.srcWidth = 1,
                                    .srcHeight = 1,
                                    .srcPitch = 1,
                                    .dstPitch = 1,
                                    .elemSize = 1,
                                    .cn = 1,
                                    .borderType = kMirroredBorder};
  const vpu::PyramidUpParams up{.srcWidth = 1,
                                .srcHeight = 1,
                                .srcPitch = 1,
                                .dstPitch = 2,
                                .elemSize = 1,
                                .cn = 1,
                                .kernelType = 1,
                                .borderType = kMirroredBorder};
  const vpu::UvResizeParams channels{.outputTileHeight = 1,
                                     .inputN = 1,
                                     .inputH = 1,
                                     .inputW = 1,
                                     .inputC = 2,
                                     .outputH = 1,
                                     .outputW = 1,
                                     .inputBufferSize = 2,
                                     .outputBufferOffset0 = 64,
                                     .outputBufferOffset1 = 64,
                                     .outputBufferSize = 2,
                                     .totalAllocatedSizeInBank0 = 128,
                                     .totalAllocatedSizeInBank1 = 128,
                                     .workChannels = 2,
                                     .alignCorners = 1,
                                     .srcPitchUV = 2,
                                     .dstPitchUV = 2};
  const Bytes wide = ToBytes<int16_t>({-1234});
  return {
      {"Gaussian of a pixel", ToRecord(CvOpType::qcv_GaussianBlur, gaussian), {wide}, {wide}},
      {"half a pixel", ToRecord(CvOpType::qcv_PyrDown, down), {{77}}, {{77}}},
      {"a pixel doubled", ToRecord(CvOpType::qcv_PyrUp, up), {{77}}, {{77, 77, 77, 77}}},
      {"a pixel's channels",
       ToRecord(CvOpType::qcv_UVResize, channels),
       {{7, 8, 0, 0}},
       {{7, 8, 0, 0}}},
  };
}

std::vector<Case> GetCases() {
  std::vector<Case> cases;
  for (const auto& family : {GetPixels(), GetFilters(), GetSlopes(), GetCounts(), GetSizeChanges(),
                             GetColors(), GetTransforms(), GetSinglePixels()}) {
    cases.insert(cases.end(), family.begin(), family.end());
  }
  return cases;
}

TEST(CvOperations, ComputeSmallImages) {
  for (const Case& tested : GetCases()) {
    const Outputs outputs = RunRecord(tested.record, tested.inputs, GetSizes(tested.expected));
    EXPECT_EQ(outputs.code, 0u) << tested.name;
    EXPECT_EQ(outputs.buffers, tested.expected) << tested.name;
  }
}

// Replaces each byte of the parameters by several values, one at a time. The DSP must answer a
// damaged record, and must not access memory outside of its buffers, which sanitizers would notice.
TEST(CvOperations, SurviveDamagedRecords) {
  for (const Case& tested : GetCases()) {
    for (size_t i = 0; i < vpu::kParameterBytes; ++i) {
      for (const uint8_t value : {0, 1, 2, 3, 7, 127, 128, 255}) {
        vpu::CommandRecord record = tested.record;
        record.params[i] = value;
        RunRecord(record, tested.inputs, GetSizes(tested.expected));
      }
    }
  }
}

TEST(CvOperations, AnswerWrongRecordsWithACode) {
  auto params = ForImage<vpu::GaussianParams>(3, 3);
  params.borderType = kNearestBorder;
  // Returns the code for a Gaussian whose parameters are changed by change(parameters).
  const auto run = [&](auto change) {
    vpu::GaussianParams changed = params;
    change(changed);
    return RunRecord(ToRecord(CvOpType::qcv_GaussianBlur, changed), {kDot}, {9}).code;
  };
  EXPECT_EQ(run([](auto&) {}), 0u);  // without a change, the record is right

  // The buffers have room for 3 x 3 pixels.
  EXPECT_EQ(run([](auto& changed) { changed.height = 4; }), kOutsideOfBuffer);
  EXPECT_EQ(run([](auto& changed) { changed.dstPitch = 0x7FFFFFFF; }), kOutsideOfBuffer);
  // There is no such window, and no such border.
  EXPECT_EQ(run([](auto& changed) { changed.kernelType = 255; }), kInvalidArgument);
  EXPECT_EQ(run([](auto& changed) { changed.borderType = 4; }), kInvalidArgument);

  // The DSP has the operation in version 1.0, not 2.0.
  vpu::CommandRecord record = ToRecord(CvOpType::qcv_GaussianBlur, params);
  auto head = record.Get<vpu::CvOperation>();
  head.version = 0x200;
  record.Set(head);
  EXPECT_EQ(RunRecord(record, {kDot}, {9}).code, kOtherVersion);

  // A warp needs the inverse of its matrix. This one has none, because its second column is twice
  // the first one.
  const vpu::WarpParams warp{.srcPitch = 3,
                             .srcWidth = 3,
                             .srcHeight = 3,
                             .dstPitch = 3,
                             .dstWidth = 3,
                             .dstHeight = 3,
                             .elemSize = 1,
                             .cn = 1};
  const Bytes singular = ToBytes<float>({0.1f, 0.2f, 0, 0.3f, 0.6f, 0});
  EXPECT_EQ(RunRecord(ToRecord(CvOpType::qcv_WarpAffine, warp), {kDot, singular}, {9}).code,
            kSingularTransform);
}

}  // namespace
}  // namespace quiren::host::xrp
