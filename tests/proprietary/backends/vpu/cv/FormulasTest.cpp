#include <gmock/gmock.h>

#include <cmath>
#include <numeric>
#include <random>

#include "tests/support/CvNetwork.h"

// Operations on small images, alone in a network on the simulated vision DSP, against numbers
// worked out by hand or formulas.
//
// Texts such as "u8a[1,5,5,1] -> i16s[1,5,5,1]" are the types and extents (batch, rows, columns,
// channels) of an operation's inputs and outputs. LayerText.h explains them. CvExamples.h explains
// the parameters of the operations, many of which are codes: "depth": 3, for example, stands for
// int16_t.

namespace quiren::vpu {
namespace {

using test::Elements;
using testing::ElementsAre;
using testing::ElementsAreArray;
using Bytes = std::vector<uint8_t>;
using Shorts = std::vector<int16_t>;
using Ints = std::vector<int32_t>;

// Returns the parameters that most operations ask for. Those in `more` win, because they come last.
std::string Describe(uint32_t width, uint32_t height, const std::string& more) {
  return fmt::format(
      R"("width": {0}, "height": {1}, "src_width": {0}, "src_height": {1}, "src_step": {0},
         "dst_step": {0}, "src1_step": {0}, "src2_step": {0}, "cn": 1, "depth": 0, "src_depth": 0,
         "dst_depth": 0, "src_type": 0, "border_type": 1, {2})",
      width, height, more);
}

// Describe() needs something behind its last comma. This parameter has no meaning.
const std::string kNothingMore = R"("any": 0)";

// Runs an operation on the elements of `images`, and returns those of one of its outputs.
template <typename T>
std::vector<T> Compute(const char* name, const std::string& tensors, const std::string& parameters,
                       const std::vector<Elements>& images, uint32_t output = 0) {
  const auto outputs = test::RunCv(name, tensors, parameters, images);
  EXPECT_GT(outputs.size(), output);
  return output < outputs.size() ? outputs[output].As<T>() : std::vector<T>();
}

const std::string k5x5To5x5 = "u8a[1,5,5,1] -> u8a[1,5,5,1]";

// Returns an image of 5 x 5 pixels that all have the value `background`, except for the middle one.
Bytes MakeDot(uint8_t background, uint8_t dot) {
  Bytes image(25, background);
  image[12] = dot;
  return image;
}

TEST(CvFormulasTest, FiltersSpreadOrRemoveADot) {
  // The weights are 1 2 1, 2 4 2 and 1 2 1, divided by 16. So the pixel above the dot gets
  // 255 * 2 / 16 = 32.
  EXPECT_THAT(
      Compute<uint8_t>("qcv_GaussianBlur", k5x5To5x5,
                       Describe(5, 5, R"("ksize_width": 3, "ksize_height": 3)"), {MakeDot(0, 255)}),
      ElementsAreArray({0, 0,  0,  0,  0,  //
                        0, 16, 32, 16, 0,  //
                        0, 32, 64, 32, 0,  //
                        0, 16, 32, 16, 0,  //
                        0, 0,  0,  0,  0}));

  // A dilation takes the largest of 3 x 3 pixels.
  const std::string kernel = R"("kernel_width": 3, "kernel_height": 3)";
  EXPECT_THAT(Compute<uint8_t>("qcv_Dilate", k5x5To5x5, Describe(5, 5, kernel), {MakeDot(1, 9)}),
              ElementsAreArray({1, 1, 1, 1, 1,  //
                                1, 9, 9, 9, 1,  //
                                1, 9, 9, 9, 1,  //
                                1, 9, 9, 9, 1,  //
                                1, 1, 1, 1, 1}));

  // An erosion takes the smallest of 3 x 3 pixels, so the dot disappears. Pixels at the edge become
  // 0, the value of the constant border.
  EXPECT_THAT(Compute<uint8_t>("qcv_Erode", k5x5To5x5,
                               Describe(5, 5, kernel + R"(, "border_type": 0)"), {MakeDot(5, 9)}),
              ElementsAreArray({0, 0, 0, 0, 0,  //
                                0, 5, 5, 5, 0,  //
                                0, 5, 5, 5, 0,  //
                                0, 5, 5, 5, 0,  //
                                0, 0, 0, 0, 0}));

  // The dot isn't the median of any 3 x 3 pixels.
  EXPECT_THAT(Compute<uint8_t>("qcv_MedianBlur", k5x5To5x5, Describe(5, 5, R"("ksize": 3)"),
                               {MakeDot(5, 9)}),
              testing::Each(5));

  // A box filter computes the sum or, with "normalize", the mean of 3 x 3 pixels. Pixel 6 lies in
  // row 1 and column 1, so that its window has the dot in a corner.
  const std::string window = R"("ksize_width": 3, "ksize_height": 3, "normalize": )";
  EXPECT_EQ(Compute<uint16_t>("qcv_BoxFilter", "u8a[1,5,5,1] -> u16a[1,5,5,1]",
                              Describe(5, 5, window + R"(false, "dst_depth": 2)"),
                              {MakeDot(200, 210)})[6],
            8 * 200 + 210);
  EXPECT_EQ(Compute<uint8_t>("qcv_BoxFilter", k5x5To5x5, Describe(5, 5, window + "true"),
                             {MakeDot(200, 214)})[6],
            202);  // (8 * 200 + 214) / 9, rounded
}

// These operations leave an image of one colour as it is. All its pixels are -300, a number that
// needs 16 bits.
TEST(CvFormulasTest, FiltersKeepPlainImagesOf16Bits) {
  const std::string window = R"("ksize_width": 5, "ksize_height": 5, )";
  const struct {
    const char* name;
    uint32_t size;  // the width and height of the result; the image has 4 x 4 pixels
    std::string parameters;
  } kCases[] = {
      {"qcv_GaussianBlur", 4, window},
      {"qcv_MedianBlur", 4, R"("ksize": 5, )"},
      {"qcv_Dilate", 4, R"("kernel_width": 5, "kernel_height": 5, )"},
      // A dilation takes the largest pixels, so a border of the smallest number has no effect.
      {"qcv_Dilate", 4,
       R"("kernel_width": 5, "kernel_height": 5, "border_type": 0, "border_value": -32768, )"},
      {"qcv_Erode", 4, R"("kernel_width": 5, "kernel_height": 5, )"},
      {"qcv_BoxFilter", 4, window + R"("normalize": true, "src_depth": 3, "dst_depth": 3, )"},
      // Only pixels that aren't above the threshold become 0.
      {"qcv_Threshold", 4, R"("thresh": -301, "type": 3, )"},
      {"qcv_PyrDown", 2, R"("dst_step": 2, "ksize": 3, )"},
      {"qcv_PyrUp", 8, R"("dst_step": 8, "ksize": 5, )"},
      {"qcv_Resize", 3,
       R"("dst_step": 3, "dst_width": 3, "dst_height": 3, "interpolation": 2, "src_type": 3, )"},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(
        Compute<int16_t>(test.name, fmt::format("i16s[1,4,4,1] -> i16s[1,{0},{0},1]", test.size),
                         Describe(4, 4, test.parameters + R"("depth": 3)"), {Shorts(16, -300)}),
        Shorts(test.size * test.size, -300))
        << test.name;
  }

  // Differences of 16-bit images: 32767 - -9 is too large, so the result is the largest int16_t.
  EXPECT_THAT(
      Compute<int16_t>("qcv_Absdiff", "i16s[1,1,2,1]x2 -> i16s[1,1,2,1]",
                       Describe(2, 1, kNothingMore), {Shorts{-300, 32767}, Shorts{200, -9}}),
      ElementsAre(500, 32767));
}

TEST(CvFormulasTest, SobelFindsTheSlope) {
  // The image rises by 3 from column to column, and by 7 from row to row.
  Bytes image(25);
  for (uint32_t i = 0; i < 25; ++i) image[i] = 3 * (i % 5) + 7 * (i / 5);
  const std::string tensors = "u8a[1,5,5,1] -> i16s[1,5,5,1]x2";
  const std::string parameters = Describe(5, 5, R"("dst_depth": 3, "ksize": 3)");
  // The outputs are the derivatives along the rows and along the columns. In the middle, at pixel
  // 12, they are twice the slope of the image, times weights that add up to 4: 2 * 3 * 4 and
  // 2 * 7 * 4.
  EXPECT_EQ(Compute<int16_t>("qcv_Sobel", tensors, parameters, {image}, 0)[12], 24);
  EXPECT_EQ(Compute<int16_t>("qcv_Sobel", tensors, parameters, {image}, 1)[12], 56);
}

// An image of 8 x 8 pixels is dark on the left and light on the right. The filter must draw a line
// of one pixel's width between both halves.
TEST(CvFormulasTest, CannyDrawsAThinLine) {
  Bytes bytes(64);
  for (uint32_t i = 0; i < 64; ++i) bytes[i] = i % 8 < 4 ? 10 : 200;
  const Shorts sameWith16Bits(bytes.begin(), bytes.end());
  const std::string parameters =
      R"("lowThreshold": 50, "highThreshold": 100, "ksize": 3, "L2gradient": false, "src_depth": )";
  const auto draw = [&](const char* type, const char* depth, const Elements& image) {
    return Compute<uint8_t>("qcv_Canny", type + std::string("[1,8,8,1] -> u8a[1,8,8,1]"),
                            Describe(8, 8, parameters + depth), {image});
  };
  const Bytes edges = draw("u8a", /*depth=*/"0", bytes);
  ASSERT_EQ(edges.size(), 64u);

  // Each row has one light pixel, in column 3 or 4. The rows near the border aren't checked.
  for (uint32_t y = 2; y < 6; ++y) {
    const Bytes row(edges.begin() + 8 * y, edges.begin() + 8 * (y + 1));
    EXPECT_EQ(std::count(row.begin(), row.end(), 255), 1);
    EXPECT_EQ(row[3] + row[4], 255);
  }
  EXPECT_EQ(draw("i16s", /*depth=*/"3", sameWith16Bits), edges);
}

TEST(CvFormulasTest, CornerHarrisFindsTheCorner) {
  // An image of 16 x 16 pixels is black, except for its lower right quarter.
  Bytes image(256);
  for (uint32_t i = 0; i < 256; ++i) image[i] = i % 16 >= 8 && i / 16 >= 8 ? 255 : 0;
  const auto response = Compute<int32_t>(
      "qcv_CornerHarris", "u8a[1,16,16,1] -> i32[1,16,16,1]",
      Describe(16, 16, R"("dst_depth": 4, "blockSize": 3, "ksize": 3, "k": 0.04)"), {image});

  // The response is largest at the corner of this quarter, between the pixels 7 and 8 of both axes.
  const auto largest = std::max_element(response.begin(), response.end()) - response.begin();
  EXPECT_NEAR(largest % 16, 7.5, 1);
  EXPECT_NEAR(largest / 16, 7.5, 1);

  // It is negative at an edge, and 0 where all pixels are black.
  EXPECT_LT(response[12 * 16 + 8], 0) << "an edge";
  EXPECT_EQ(response[3 * 16 + 3], 0);

  // An image of one colour has no corners, however large `k` is.
  EXPECT_THAT(
      Compute<int32_t>("qcv_CornerHarris", "u8a[1,5,5,1] -> i32[1,5,5,1]",
                       Describe(5, 5, R"("dst_depth": 4, "blockSize": 3, "ksize": 3, "k": 1e300)"),
                       {Bytes(25, 7)}),
      testing::Each(0));
}

// Differences of two images with 2 x 1 pixels.
TEST(CvFormulasTest, DifferencesStayInTheirRange) {
  const std::string parameters = Describe(2, 1, kNothingMore);

  // Absolute differences. The first image, {10,30}, is a constant.
  EXPECT_THAT(Compute<uint8_t>("qcv_Absdiff", "u8a[1,1,2,1]{10,30} u8a[1,1,2,1] -> u8a[1,1,2,1]",
                               parameters, {Bytes{20, 5}}),
              ElementsAre(10, 25));

  // Signed differences. 100 - -100 is too large, so the result is the largest int8_t.
  EXPECT_THAT(Compute<int8_t>("qcv_ImageDiff", "i8a[1,1,2,1] i8a[1,1,2,1] -> i8a[1,1,2,1]",
                              parameters, {Bytes{10, 100}, Bytes{20, uint8_t(-100)}}),
              ElementsAre(-10, 127));

  // Differences of uint8_t can be int16_t, which has room for all of them.
  EXPECT_THAT(Compute<int16_t>("qcv_ImageDiff", "u8a[1,1,2,1] u8a[1,1,2,1] -> i16s[1,1,2,1]",
                               parameters, {Bytes{10, 255}, Bytes{20, 0}}),
              ElementsAre(-10, 255));
}

TEST(CvFormulasTest, HistogramsSumsAndLabelsAreRight) {
  // The histogram of four pixels: 7 occurs twice.
  const auto histogram = Compute<int32_t>(
      "qcv_CalcHist", "u8a[1,2,2,1] -> i32[1,1,256,1]",
      Describe(2, 2, R"("dst_depth": 4, "channel": 0, "dim": 1, "histSize": 256, "lowerBound": 0,
                        "upperBound": 256)"),
      {Bytes{7, 7, 0, 255}});
  EXPECT_EQ(histogram[7], 2);
  EXPECT_EQ(std::accumulate(histogram.begin(), histogram.end(), 0), 4);

  // An element of an integral image is the sum of all pixels above and to the left of it.
  const Bytes image{1, 2, 3, 4,  //
                    5, 6, 7, 8};
  EXPECT_THAT(Compute<int32_t>("qcv_Integral", "u8a[1,2,4,1] -> i32[1,3,5,1]",
                               Describe(4, 2, R"("sdepth": 4, "sum_step": 5, "sum_flag": true,
                                     "sqsum_flag": false, "tilted_flag": false)"),
                               {image}),
              ElementsAre(0, 0, 0, 0, 0,   //
                          0, 1, 3, 6, 10,  //
                          0, 6, 14, 24, 36));

  // The sums of cells with 2 x 2 pixels are 1 + 2 + 5 + 6 and 3 + 4 + 7 + 8. If a cell has 4 x 1
  // pixels, they are the sums of the rows.
  EXPECT_THAT(Compute<int32_t>("qcv_CellBasedSum", "u8a[1,2,4,1] -> i32[1,1,2,1]",
                               Describe(4, 2, R"("sum_depth": 4, "sum_step": 2, "cell_width": 2,
                                             "cell_height": 2)"),
                               {image}),
              ElementsAre(14, 22));
  EXPECT_THAT(Compute<int32_t>("qcv_CellBasedSum", "u8a[1,2,4,1] -> i32[1,2,1,1]",
                               Describe(4, 2, R"("sum_depth": 4, "sum_step": 1, "cell_width": 4,
                                             "cell_height": 1)"),
                               {image}),
              ElementsAre(10, 26));

  // The sum of all pixels of this white image is larger than an int32_t, but those of the cells
  // aren't.
  EXPECT_THAT(Compute<int32_t>("qcv_CellBasedSum", "u8a[1,3000,3000,1] -> i32[1,3,1,1]",
                               Describe(3000, 3000, R"("sum_depth": 4, "sum_step": 1,
                                                       "cell_width": 3000, "cell_height": 1000)"),
                               {Bytes(3000 * 3000, 255)}),
              testing::Each(3000 * 1000 * 255));

  // Pixels that aren't 0 and touch each other get the same number. With a connectivity of 8, it is
  // enough if they touch at a corner, as the two pixels with the value 9 do.
  const auto label = [](const char* connectivity) {
    return Compute<uint16_t>(
        "qcv_ConnectedComponent", "u8a[1,2,4,1] -> u16a[1,2,4,1]",
        Describe(4, 2, R"("dst_depth": 2, "connectivity": )" + std::string(connectivity)),
        {Bytes{9, 0, 0, 1,  //
               0, 9, 0, 1}});
  };
  EXPECT_THAT(label("4"), ElementsAre(1, 0, 0, 2, 0, 3, 0, 2));
  EXPECT_THAT(label("8"), ElementsAre(1, 0, 0, 2, 0, 1, 0, 2));

  // Pixels that aren't above the threshold become 0.
  EXPECT_THAT(
      Compute<uint8_t>("qcv_Threshold", "u8a[1,1,3,1] -> u8a[1,1,3,1]",
                       Describe(3, 1, R"("thresh": 100, "type": 3)"), {Bytes{99, 100, 101}}),
      ElementsAre(0, 0, 101));
}

TEST(CvFormulasTest, ResizedRowsAreInterpolated) {
  // Two pixels become four. qcv_Resize aligns the edges of both images, so the new pixels lie at
  // -0.25, 0.25, 0.75 and 1.25 in the old row.
  EXPECT_THAT(Compute<uint8_t>("qcv_Resize", "u8a[1,1,2,1] -> u8a[1,1,4,1]",
                               Describe(2, 1, R"("dst_width": 4, "dst_height": 1, "dst_step": 4,
                                             "interpolation": 1)"),
                               {Bytes{0, 100}}),
              ElementsAre(0, 25, 75, 100));

  // qcv_UVResize aligns the first pixels of both images, so the new pixels lie at 0, 0.5, 1
  // and 1.5. Of the two channels, the second one is 7 everywhere.
  EXPECT_THAT(Compute<uint8_t>("qcv_UVResize", "u8a[1,1,2,2] -> u8a[1,1,4,2]",
                               Describe(2, 1, R"("dst_width": 4, "dst_height": 1, "dst_step": 4,
                                             "cn": 2, "interpolation": 1, "align_corners": false)"),
                               {Bytes{0, 7, 100, 7}}),
              ElementsAre(0, 7, 50, 7, 100, 7, 100, 7));

  // Rows can lie further apart in memory than they are long. Here, each row of the image has two
  // pixels and then two unused ones, which are 9. The rows of the result have four pixels and two
  // unused ones, so the second row begins at byte 6 * 2.
  const auto padded =
      Compute<uint8_t>("qcv_UVResize", "u8a[1,2,4,2] -> u8a[1,2,6,2]",
                       Describe(2, 2, R"("src_step": 4, "dst_width": 4, "dst_height": 2,
                                     "dst_step": 6, "cn": 2, "interpolation": 1,
                                     "align_corners": false)"),
                       {Bytes{0, 7, 100, 7, 9, 9, 9, 9, 100, 5, 0, 5, 9, 9, 9, 9}});
  ASSERT_EQ(padded.size(), 24u);
  EXPECT_THAT(Bytes(padded.begin(), padded.begin() + 8), ElementsAre(0, 7, 50, 7, 100, 7, 100, 7));
  EXPECT_THAT(Bytes(padded.begin() + 12, padded.begin() + 20),
              ElementsAre(100, 5, 50, 5, 0, 5, 0, 5));

  // qcv_PyrDown puts the weights 1 4 6 4 1, divided by 16, over the pixels 0, 2 and 4 of a row
  // whose border is repeated. Only the pixel in the middle isn't 0, so the results are
  // 160 * 1 / 16 = 10 and 160 * 6 / 16 = 60.
  EXPECT_THAT(
      Compute<uint8_t>("qcv_PyrDown", "u8a[1,1,5,1] -> u8a[1,1,3,1]",
                       Describe(5, 1, R"("dst_step": 3, "ksize": 5)"), {Bytes{0, 0, 160, 0, 0}}),
      ElementsAre(10, 60, 10));

  // qcv_PyrUp keeps the colour of an image that has only one. Pixel 27 lies near the middle.
  EXPECT_THAT(Compute<uint8_t>("qcv_PyrUp", "u8a[1,4,4,1] -> u8a[1,8,8,1]",
                               Describe(4, 4, R"("dst_step": 8, "ksize": 5)"), {Bytes(16, 80)})[27],
              80);
}

TEST(CvFormulasTest, RotationsAndWarpsMovePixels) {
  const Bytes image{1, 2, 3,  //
                    4, 5, 6};

  // Code 0 is a quarter turn clockwise.
  EXPECT_THAT(Compute<uint8_t>("qcv_RotateImage", "u8a[1,2,3,1] -> u8a[1,3,2,1]",
                               Describe(3, 2, R"("dst_step": 2, "rotate_code": 0)"), {image}),
              ElementsAre(4, 1,  //
                          5, 2,  //
                          6, 3));

  // The matrix {1, 0, 2, 0, 1, 0} moves the image two pixels to the right. The free pixels get the
  // value of the border, 9.
  const std::string parameters =
      Describe(3, 2, R"("dst_width": 3, "dst_height": 2, "interpolation": 1, "borderType": 0,
                        "borderValueC1": 9)");
  EXPECT_THAT(Compute<uint8_t>("qcv_WarpAffine", "u8a[1,2,3,1] f32[1,2,3,1] -> u8a[1,2,3,1]",
                               parameters, {image, std::vector<float>{1, 0, 2, 0, 1, 0}}),
              ElementsAre(9, 9, 1,  //
                          9, 9, 4));

  // Does the same with a constant matrix. It is written as the bits of floats: 1065353216 is 1.0,
  // and 1073741824 is 2.0.
  EXPECT_THAT(
      Compute<uint8_t>("qcv_WarpPerspective",
                       "u8a[1,2,3,1] f32[1,3,3,1]{1065353216,0,1073741824,0,1065353216,0,0,0,"
                       "1065353216} -> u8a[1,2,3,1]",
                       parameters, {image}),
      ElementsAre(9, 9, 1, 9, 9, 4));
}

// Converts an image of one colour to YUV and back. Rounding may change each channel by up to 2.
TEST(CvFormulasTest, ColorsSurviveTheWayThroughYuv) {
  const struct {
    const char *toYuv, *toRgb;     // the operations
    const char* planes;            // the tensors of the YUV image
    int32_t toYuvMode, toRgbMode;  // "cvtMode" of both operations
    int32_t channels;              // of the RGB image; the fourth one is always 255
  } kCases[] = {
      {"qcv_RGB2YUV420p", "qcv_YUV420p2RGB", "u8a[1,4,4,1] u8a[1,2,2,1]x2", 0, 4, 3},
      {"qcv_RGB2YUV420p", "qcv_YUV420p2RGB", "u8a[1,4,4,1] u8a[1,2,2,1]x2", 1, 5, 3},
      {"qcv_RGB2YUV420sp", "qcv_YUV420sp2RGB", "u8a[1,4,4,1] u8a[1,2,4,1]", 2, 6, 3},
      {"qcv_RGB2YUV420sp", "qcv_YUV420sp2RGB", "u8a[1,4,4,1] u8a[1,2,4,1]", 3, 7, 3},
      {"qcv_RGB2YUV420sp", "qcv_YUV420sp2RGB", "u8a[1,4,4,1] u8a[1,2,4,1]", 10, 11, 4},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.toYuvMode);
    const std::string rgb = fmt::format("u8a[1,4,4,{}]", test.channels);
    const auto describe = [&](int32_t mode) {
      return Describe(4, 4, fmt::format(R"("cvtMode": {}, "rgbCn": {})", mode, test.channels));
    };
    const Bytes color{200, 90, 30, 255};
    Bytes image;
    for (uint32_t i = 0; i < 16; ++i) {
      image.insert(image.end(), color.begin(), color.begin() + test.channels);
    }
    const auto yuv =
        test::RunCv(test.toYuv, rgb + " -> " + test.planes, describe(test.toYuvMode), {image});
    ASSERT_FALSE(yuv.empty());
    const auto back =
        Compute<uint8_t>(test.toRgb, test.planes + (" -> " + rgb), describe(test.toRgbMode), yuv);
    for (size_t i = 0; i < back.size(); ++i) EXPECT_NEAR(back[i], image[i], 2);
  }
}

// Converts an image of 4 x 2 pixels to YUV and back: a light row above a darker one. In memory, the
// rows lie further apart than they are long: 8 pixels in the RGB images, and 6 in the YUV image.
TEST(CvFormulasTest, ColorsInWiderRowsSurviveTheWayThroughYuv) {
  constexpr uint32_t kRgbStep = 8, kYuvStep = 6;
  const std::string rgb = "u8a[1,2,8,3]", planes = "u8a[1,2,6,1] u8a[1,1,6,1]";
  const auto describe = [](int32_t mode, uint32_t srcStep, uint32_t dstStep) {
    return Describe(4, 2,
                    fmt::format(R"("cvtMode": {}, "rgbCn": 3, "src_step": {}, "dst_step": {})",
                                mode, srcStep, dstStep));
  };

  // Make the image. Columns 4 to 7 are the unused pixels between the rows.
  Bytes image;
  for (uint32_t i = 0; i < 16; ++i) {
    const Bytes color = i % 8 >= 4 ? Bytes{1, 2, 3}
                        : i < 8    ? Bytes{200, 90, 30}
                                   : Bytes{190, 80, 20};
    image.insert(image.end(), color.begin(), color.end());
  }

  // The red, green and blue of the second row are 10 less, which makes about 9 less luma. Byte 9
  // lies in that row, at column 3.
  const auto yuv = test::RunCv("qcv_RGB2YUV420sp", rgb + " -> " + planes,
                               describe(/*mode=*/2, kRgbStep, kYuvStep), {image});
  ASSERT_FALSE(yuv.empty());
  EXPECT_NEAR(yuv[0].bytes[0] - yuv[0].bytes[9], 9, 1);

  // Convert the image back, and compare all pixels but the unused ones.
  const auto back = Compute<uint8_t>("qcv_YUV420sp2RGB", planes + " -> " + rgb,
                                     describe(/*mode=*/6, kYuvStep, kRgbStep), yuv);
  for (size_t i = 0; i < back.size(); ++i) {
    const size_t column = i / 3 % kRgbStep;  // a pixel has three channels
    if (column >= 4) continue;
    EXPECT_NEAR(back[i], image[i], 2) << i;
  }
}

// Compares with the formula of the filter, on an image of noise and an edge.
TEST(CvFormulasTest, BilateralFilterMatchesTheFormula) {
  constexpr int32_t kSize = 24;  // the width and height of the image

  // Filters an image with elements of the type T, and compares each pixel of the result with the
  // formula. `color` and `space` are the sigmas of the filter. The larger `range` is, the larger
  // are the pixels, the noise and the step at the edge.
  const auto run = [&]<typename T>(int32_t diameter, float color, float space, T range,
                                   const char* type, const char* depth, float tolerance) {
    SCOPED_TRACE(fmt::format("{} {} {}", diameter, color, depth));
    std::mt19937 random(3);
    std::vector<T> image(kSize * kSize);
    for (int32_t i = 0; i < kSize * kSize; ++i) {
      image[i] = range * (i % kSize < 12 ? 0.3 : 0.6) + random() % (range / 8);
    }
    const auto result = Compute<T>(
        "qcv_BilateralFilter", fmt::format("{0}[1,24,24,1] -> {0}[1,24,24,1]", type),
        Describe(kSize, kSize,
                 fmt::format(R"("diameter": {}, "sigma_color": {}, "sigma_space": {}, "depth": {})",
                             diameter, color, space, depth)),
        {image});
    ASSERT_FALSE(result.empty());

    // Each pixel becomes a weighted mean of those around it, up to a distance of `radius`. The
    // weight of a pixel falls with its distance, and with the difference of its value.
    const int32_t radius = diameter / 2;
    for (int32_t y = 0; y < kSize; ++y) {
      for (int32_t x = 0; x < kSize; ++x) {
        const double middle = image[y * kSize + x];
        double sum = 0, weights = 0;
        for (int32_t v = -radius; v <= radius; ++v) {
          for (int32_t u = -radius; u <= radius; ++u) {
            if (u * u + v * v > radius * radius) continue;
            const double value =
                image[std::clamp(y + v, 0, kSize - 1) * kSize + std::clamp(x + u, 0, kSize - 1)];
            const double weight =
                std::exp(-0.5 * ((u * u + v * v) / (space * space) +
                                 (value - middle) * (value - middle) / (color * color)));
            sum += weight * value;
            weights += weight;
          }
        }
        ASSERT_NEAR(result[y * kSize + x], sum / weights, tolerance + 0.5) << x << ", " << y;
      }
    }
  };
  for (const int32_t diameter : {5, 9}) {
    for (const float sigma : {5, 30, 200}) {
      run(diameter, sigma, /*space=*/3, /*range=*/uint8_t{250}, "u8a", /*depth=*/"0",
          /*tolerance=*/1);
    }
    for (const float sigma : {100, 1000, 4000}) {
      run(diameter, sigma, /*space=*/2, /*range=*/int16_t{8000}, "i16s", /*depth=*/"3",
          /*tolerance=*/2);
    }
  }
}

// The second of two images shows the same as the first, but moved. The operation must find out
// where four points of the first image are in the second one.
TEST(CvFormulasTest, OpticalFlowFollowsPoints) {
  constexpr int32_t kSize = 128, kLevels = 3;
  constexpr double kMoveX = 12.5, kMoveY = 7.25;  // in pixels

  // Draws a smooth image that is moved by (dx, dy), in the size of a level of the pyramid.
  const auto draw = [](double dx, double dy, int32_t level) {
    const int32_t size = kSize >> level, step = 1 << level;
    Bytes image(size * size);
    for (int32_t i = 0; i < size * size; ++i) {
      const double x = i % size * step - dx, y = double(i / size) * step - dy;
      image[i] = std::lround(128 + 50 * std::sin(x * 0.11 + 0.3 * std::sin(y * 0.07)) +
                             50 * std::cos(y * 0.13 + 0.4 * std::sin(x * 0.05)));
    }
    return image;
  };

  // The inputs are all levels of the first image, all levels of the second one, and the points,
  // twice.
  std::vector<Elements> inputs;
  for (int32_t i = 0; i < kLevels; ++i) inputs.push_back(draw(0, 0, i));
  for (int32_t i = 0; i < kLevels; ++i) inputs.push_back(draw(kMoveX, kMoveY, i));
  const std::vector<float> points{45, 50, 60, 60, 70, 48, 52, 75};  // x and y of each
  inputs.push_back(points);
  inputs.push_back(points);
  const std::string pyramid = "u8a[1,128,128,1] u8a[1,64,64,1] u8a[1,32,32,1] ";
  const auto outputs =
      test::RunCv("qcv_CalcOpticalFlowPyrLK",
                  pyramid + pyramid + "f32[1,1,1,8] f32[1,1,1,8] -> f32[1,1,1,8] u8a[1,1,1,4]",
                  Describe(kSize, kSize, R"("num_points": 4, "num_pryLevels": 3, "win_width": 21,
                                "win_height": 21, "maxIters": 256, "criteria": 0.001,
                                "minEigThreshold": 0.0001)"),
                  inputs);

  // The outputs are the points in the second image, and a 1 for each point that was found.
  ASSERT_EQ(outputs.size(), 2u);
  EXPECT_THAT(outputs[1].bytes, testing::Each(1));
  const auto found = outputs[0].As<float>();
  for (size_t i = 0; i < points.size(); ++i) {
    EXPECT_NEAR(found[i], points[i] + (i % 2 ? kMoveY : kMoveX), 0.1);
  }
}

}  // namespace
}  // namespace quiren::vpu
