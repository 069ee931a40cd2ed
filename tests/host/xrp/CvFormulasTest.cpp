// Runs image operations of the simulated VPU, a DSP for images, on larger images. Their results are
// compared with the mathematical formulas that they approximate.

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "tests/host/xrp/Dsp.h"

namespace quiren::host::xrp {
namespace {

using testing::Le;
using vpu::CvOpType;

constexpr int kWidth = 160, kHeight = 120;
constexpr size_t kSize = kWidth * kHeight;

// Returns an image whose pixels are pixel(x, y), rounded to integers.
template <class T, class F>
std::vector<T> Paint(int width, int height, F&& pixel) {
  std::vector<T> image;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) image.push_back(static_cast<T>(std::lround(pixel(x, y))));
  }
  return image;
}

// Returns the largest difference between elements with the same index, or 1e9 if the sizes differ.
template <class T>
double GetLargestDifference(const std::vector<T>& a, const std::vector<T>& b) {
  double largest = a.size() == b.size() ? 0 : 1e9;
  for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) {
    largest = std::max(largest, std::abs(double(a[i]) - double(b[i])));
  }
  return largest;
}

// Return the tables of the bilateral filter: the weights by the difference of two pixels, and by
// their distance. `isWide` is for 16-bit images.
//
// For 8-bit images, entry i of the range table is the weight of the difference 4 * i. For 16-bit
// images, it is that of i / step, and entry 0 has 65536 * step. A Gaussian falls to 1/32768, one
// unit of these entries, at 4.560089 sigma. There the table ends.
Bytes GetRangeTable(bool isWide, double sigma) {
  std::vector<uint16_t> table(64);
  const double step = std::min(63 / sigma / 4.560089, 65535.0 / 65536);
  for (int i = 0; i < 64; ++i) {
    const double difference = isWide ? i / step : 4 * i;
    const double weight = std::exp(-0.5 * difference * difference / (sigma * sigma));
    table[i] = static_cast<uint16_t>(std::lround(weight * (isWide ? 32768 : 1024)));
  }
  if (isWide) {
    table[0] = static_cast<uint16_t>(std::lround(step * 65536));
    table[63] = 0;
  }
  return ToBytes(table);
}
Bytes GetSpaceTable(int size, double sigma) {
  const int radius = size / 2;
  std::vector<double> weights;
  double sum = 0;
  for (int i = 0; i < size * size; ++i) {
    const int x = i % size - radius, y = i / size - radius, distance = x * x + y * y;
    weights.push_back(distance > radius * radius ? 0 : std::exp(-0.5 * distance / sigma / sigma));
    sum += weights.back();
  }
  // The weights are scaled so that their sum is 65535. The table has room for the largest
  // window, which has 9 * 9 weights.
  std::vector<uint16_t> table(81);
  for (int i = 0; i < size * size; ++i) {
    table[i] = static_cast<uint16_t>(weights[i] / sum * 65535);
  }
  return ToBytes(table);
}

// Returns the result of the bilateral filter by its formula: each pixel becomes the mean of a round
// window, in which pixels that are near and similar have the greatest weights. Pixels outside of
// the image count as the nearest pixel of the image.
template <class T>
std::vector<T> FilterBilaterally(const std::vector<T>& image, int size, double colorSigma,
                                 double spaceSigma) {
  const int radius = size / 2;
  return Paint<T>(kWidth, kHeight, [&](int x, int y) {
    const double center = image[y * kWidth + x];
    double sum = 0, weights = 0;
    for (int dy = -radius; dy <= radius; ++dy) {
      for (int dx = -radius; dx <= radius; ++dx) {
        const int distance = dx * dx + dy * dy;
        if (distance > radius * radius) continue;
        const double pixel =
            image[std::clamp(y + dy, 0, kHeight - 1) * kWidth + std::clamp(x + dx, 0, kWidth - 1)];
        const double step = pixel - center;
        const double weight = std::exp(-0.5 * step * step / colorSigma / colorSigma -
                                       0.5 * distance / spaceSigma / spaceSigma);
        sum += weight * pixel;
        weights += weight;
      }
    }
    return sum / weights;
  });
}

// Filters a chequered image with noise on the DSP, for each window size and each of `colorSigmas`.
// Pixels lie between 0 and `contrast`. Each may differ from the formula by `tolerance`.
template <class T>
void CheckBilateralFilter(std::initializer_list<double> colorSigmas, double contrast,
                          double tolerance) {
  std::mt19937 random(1);
  std::normal_distribution<double> noise(0, contrast / 20);
  const std::vector<T> image = Paint<T>(kWidth, kHeight, [&](int x, int y) {
    const double pixel = (x / 40 + y / 40) % 2 ? 0.8 * contrast : 0.2 * contrast + y;
    return std::clamp(pixel + noise(random), 0.0, contrast);
  });
  for (const int size : {5, 9}) {
    for (const double sigma : colorSigmas) {
      auto params = ForImage<vpu::BilateralParams>(kWidth, kHeight);
      params.elemSize = sizeof(T);
      params.kernelSize = static_cast<uint8_t>(size);
      params.borderType = kNearestBorder;
      const double spaceSigma = size / 3.0;
      const Outputs outputs = RunRecord(
          ToRecord(CvOpType::qcv_BilateralFilter, params),
          {ToBytes(image), GetRangeTable(sizeof(T) == 2, sigma), GetSpaceTable(size, spaceSigma)},
          {image.size() * sizeof(T)});
      const std::vector<T> expected = FilterBilaterally(image, size, sigma, spaceSigma);
      EXPECT_THAT(GetLargestDifference(outputs.Get<T>(), expected), Le(tolerance))
          << size << " " << sigma;
    }
  }
}

TEST(CvFormulas, TheBilateralFilterWeighsPixelsByDifferenceAndDistance) {
  CheckBilateralFilter<uint8_t>({5, 20, 70, 200}, /*contrast=*/255, /*tolerance=*/1);
  CheckBilateralFilter<int16_t>({100, 700, 4000}, /*contrast=*/4000, /*tolerance=*/2);
}

// Converts all colours with three levels of red, green and blue to both forms of YUV, planar and
// semi-planar, and back. Planar images have a buffer each for Y, U and V. In semi-planar ones, U
// and V share a buffer. Both conversions round to integers, so colours may change by up to 2.
TEST(CvFormulas, ColorsSurviveTheConversionToYuvAndBack) {
  for (int color = 0; color < 3 * 3 * 3; ++color) {
    // An image of 4 x 4 pixels, all of this colour.
    const uint8_t levels[] = {0, 117, 255};
    Bytes image;
    for (int i = 0; i < 16; ++i) {
      for (const int divisor : {1, 3, 9}) image.push_back(levels[color / divisor % 3]);
    }
    for (const uint8_t spec : {0, 1}) {  // the standards BT.709 and BT.601
      vpu::ColorConversionParams params{.width = 4,
                                        .height = 4,
                                        .pitchRgb = 4,
                                        .pitchY = 4,
                                        .pitchUV = 2,
                                        .elemSize = 1,
                                        .rgbCn = 3,
                                        .spec = spec};
      // Returns the outputs of a conversion. Its record needs `mode` in addition to the type.
      const auto run = [&](CvOpType type, uint8_t mode, const std::vector<Bytes>& inputs,
                           const std::vector<size_t>& sizes) {
        params.mode = mode;
        return RunRecord(ToRecord(type, params), inputs, sizes).buffers;
      };

      // Y has 4 x 4 elements, and U and V have 2 x 2 each. An RGB image has 4 * 4 * 3 = 48.
      const auto planar = run(CvOpType::qcv_RGB2YUV420p, 0, {image}, {16, 4, 4});
      const Bytes fromPlanar = run(CvOpType::qcv_YUV420p2RGB, 2, planar, {48})[0];
      params.pitchUV = 4;  // a row has two elements of U and two of V
      const auto semiPlanar = run(CvOpType::qcv_RGB2YUV420sp, 1, {image}, {16, 8});
      const Bytes fromSemiPlanar = run(CvOpType::qcv_YUV420sp2RGB, 3, semiPlanar, {48})[0];
      EXPECT_THAT(GetLargestDifference(fromPlanar, image), Le(2)) << color;
      EXPECT_EQ(fromSemiPlanar, fromPlanar) << color;
    }
  }
}

// Canny's algorithm finds edges above a high threshold, and those above a low one that continue
// them. The left edge of this image is strong at the top and fades towards the bottom. The right
// edge is weak everywhere, so it doesn't count.
TEST(CvFormulas, CannyFindsWeakEdgesOnlyWhereTheyContinueStrongOnes) {
  const Bytes image = Paint<uint8_t>(kWidth, kHeight, [](int x, int y) {
    return x < 50 ? 0 : 100 - y / 2.0 + (x < 100 ? 0 : 40);
  });
  for (const uint8_t kernel : {0, 1, 2}) {  // windows of 3, 5 and 7 pixels
    // The gradient of an edge of height 1. The thresholds are those of edges with the heights 20
    // and 70. The left edge falls from 100 to about 40, and the right one is always 40 high.
    const int scale = kernel == 0 ? 4 : kernel == 1 ? 48 : 640;
    auto params = ForImage<vpu::CannyParams>(kWidth, kHeight);
    params.kernelSize = kernel;
    params.norm = 1;  // the gradient is |dx| + |dy|
    params.low_thresh = 20u * scale;
    params.high_thresh = 70u * scale;
    const Bytes edges =
        RunRecord(ToRecord(CvOpType::qcv_Canny, params), {image}, {kSize, kSize}).buffers[0];

    // Each row has one pixel of an edge. It belongs to the left edge, which lies at column 50.
    for (int y = 0; y < kHeight; ++y) {
      const auto row = edges.begin() + y * kWidth;
      EXPECT_EQ(std::count(row + 45, row + 55, 255), 1) << int{kernel} << " " << y;
      EXPECT_EQ(std::count(row, row + kWidth, 255), 1) << int{kernel} << " " << y;
    }
  }
}

// An edge from 0 to 255 has the largest possible gradient in the pixels next to it, and a share of
// that up to three pixels away.
TEST(CvFormulas, CannyAndHarrisComputeTheGradientsOfAnEdge) {
  const Bytes image = Paint<uint8_t>(kWidth, kHeight, [](int x, int) { return x < 80 ? 0 : 255; });
  const Bytes wide =
      ToBytes(Paint<int16_t>(kWidth, kHeight, [](int x, int) { return x < 80 ? -32768 : 32767; }));
  const struct {
    uint8_t size;      // of the window
    uint32_t largest;  // the gradient next to an edge of height 1
    double shares[3];  // of the largest gradient, by the distance from the edge
  } kCases[] = {{3, 4, {1, 0, 0}}, {5, 48, {1, 1 / 3., 0}}, {7, 640, {1, 0.5, 0.1}}};
  for (const auto& tested : kCases) {
    auto canny = ForImage<vpu::CannyParams>(kWidth, kHeight);
    canny.kernelSize = static_cast<uint8_t>((tested.size - 3) / 2);
    canny.norm = 1;
    // Returns how many pixels have a gradient above the threshold and belong to an edge.
    const auto countEdges = [&](uint32_t threshold) {
      canny.low_thresh = canny.high_thresh = threshold;
      const Outputs outputs =
          RunRecord(ToRecord(CvOpType::qcv_Canny, canny), {image}, {kSize, kSize});
      return std::ranges::count(outputs.buffers[0], 255);
    };
    // The edge has one pixel in each row. Its gradient is exactly 255 * largest, and must be
    // greater than the threshold.
    EXPECT_EQ(countEdges(255 * tested.largest - 1), kHeight) << int{tested.size};
    EXPECT_EQ(countEdges(255 * tested.largest), 0) << int{tested.size};

    // Harris' response is determinant - k * trace^2, for a matrix of the mean products of gradients
    // in a block of 3 x 3 pixels. Here only the gradient along x isn't 0. So the determinant is 0,
    // and the trace is the mean of its squares in three columns. k is 0.2^2 = 0.04.
    auto harris = ForImage<vpu::CornerHarrisParams>(kWidth, kHeight);
    harris.bytesPerPelDst = 4;
    harris.blockSize = 3;
    harris.kernelSize = tested.size;
    harris.k_sqrt = 0.2f;
    harris.borderType = kNearestBorder;
    // The means around columns 80 and 81. The edge lies between columns 79 and 80, which both have
    // the largest gradient.
    const auto getSquare = [&](int i) { return tested.shares[i] * tested.shares[i]; };
    const double first = (1 + getSquare(0) + getSquare(1)) / 3;
    const double second = (getSquare(0) + getSquare(1) + getSquare(2)) / 3;
    for (const uint8_t bytes : {1, 2}) {  // the size of a pixel
      harris.bytesPerPelSrc = bytes;
      const auto response = RunRecord(ToRecord(CvOpType::qcv_CornerHarris, harris),
                                      {bytes == 1 ? image : wide}, {4 * kSize})
                                .Get<int32_t>();
      // Row 1, columns 80 and 81. A response of 1 is stored as about 2^31.
      EXPECT_NEAR(response[kWidth + 80], -0.04 * first * first * 0x1p31, 100);
      EXPECT_NEAR(response[kWidth + 81], -0.04 * second * second * 0x1p31, 100);
    }
  }
}

// The second image shows the first one moved by 12.5 columns and 7.25 rows.
TEST(CvFormulas, OpticalFlowFollowsPointsToTheSecondImage) {
  const auto getPixel = [](double x, double y) {
    return 128 + 50 * std::sin(x / 9 + y / 31) + 50 * std::cos(y / 11 - x / 40);
  };
  constexpr float kX = 12.5, kY = 7.25;
  // The operation takes both images in three sizes, each half as large as the one before.
  std::vector<Bytes> inputs;
  for (const bool isMoved : {false, true}) {
    for (int level = 0; level < 3; ++level) {
      inputs.push_back(Paint<uint8_t>(kWidth >> level, kHeight >> level, [&](int x, int y) {
        return getPixel((x << level) - isMoved * kX, (y << level) - isMoved * kY);
      }));
    }
  }

  // The points to follow form a grid. They are far enough from the edges to stay in the image.
  std::vector<float> points;
  for (float y = 30; y < kHeight - 30; y += 7.5f) {
    for (float x = 30; x < kWidth - 40; x += 7.75f) points.insert(points.end(), {x, y});
  }
  const size_t count = points.size() / 2;
  inputs.push_back(ToBytes(points));

  auto params = ForImage<vpu::OpticalFlowParams>(kWidth, kHeight);
  params.numPoints = static_cast<int32_t>(count);
  params.winWidth = 21;
  params.winHeight = 21;
  params.minEigThreshold = 1e-4f;
  params.criteria_epsilon = 0.01f;
  params.maxIters = 30;
  params.borderType = kMirroredBorder;
  params.numPryLevels = 3;
  const vpu::CommandRecord record = ToRecord(CvOpType::qcv_CalcOpticalFlowPyrLK, params);

  // The outputs are the new positions, of two floats each, and for each point whether it was found.
  const Outputs outputs = RunRecord(record, inputs, {8 * count, count});
  for (size_t i = 0; i < points.size(); ++i) points[i] += i % 2 ? kY : kX;
  EXPECT_THAT(GetLargestDifference(outputs.Get<float>(), points), Le(0.1));
  EXPECT_EQ(outputs.buffers[1], Bytes(count, 1));

  // In an image of a single colour, no point can be followed. The last input has the points.
  for (size_t i = 0; i + 1 < inputs.size(); ++i) std::ranges::fill(inputs[i], 77);
  EXPECT_EQ(RunRecord(record, inputs, {8 * count, count}).buffers[1], Bytes(count));
}

}  // namespace
}  // namespace quiren::host::xrp
