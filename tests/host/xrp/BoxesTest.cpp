// Runs operations on boxes, such as the regions of an object detector, on the simulated VPU, a DSP
// for images. Expected numbers are computed by hand. A box is stored as left, top, right and
// bottom.

#include "qir/Float16.h"
#include "tests/host/xrp/Cases.h"

namespace quiren::host::xrp {
namespace {

// Return numbers as the DSP stores them: corners of boxes in units of 1/8 pixel, numbers of half
// precision, and 32-bit integers.
Bytes Eighths(std::initializer_list<double> pixels) {
  std::vector<uint16_t> eighths;
  for (double pixel : pixels) eighths.push_back(std::lround(pixel * 8));
  return ToBytes(eighths);
}
Bytes Halves(std::initializer_list<double> numbers) {
  std::vector<uint16_t> halves;
  for (double number : numbers) halves.push_back(Float16(static_cast<float>(number)).bits());
  return ToBytes(halves);
}
Bytes Ints(std::initializer_list<int32_t> numbers) {
  return ToBytes(std::vector<int32_t>(numbers));
}

TEST(Boxes, MoveAndResizeByDeltasAndStayInTheirImage) {
  const Factor step(1.0 / 32);  // a delta d is stored as 128 + 32 * d
  vpu::BoxTransformParams params{.tot_num_rois = 2,
                                 .batch = 2,
                                 .num_classes = 2,
                                 .delta_zeroPt = 128,
                                 .delta_scale = step.multiplier,
                                 .image_dims_shift = 3,  // extents of images are in 1/8 pixel, too
                                 .delta_shift = static_cast<uint8_t>(step.GetRightShift()),
                                 .elemSize = 1};
  // There are two boxes, and each has deltas for two classes. Those for the second class change
  // nothing. For its first class, the first box moves to the right by half of its width and up by a
  // quarter of its height, and becomes e times as high. The second one moves to the right by its
  // width. It is then cut at the edges of its image, which is 10 pixels high and 20 wide.
  //
  // The inputs are the boxes, their deltas, the image of each box, and the height and width of each
  // image.
  const std::vector<Bytes> bytes = {
      Eighths({8, 16, 24, 32, 0, 0, 16, 16}),
      {144, 120, 128, 160, 128, 128, 128, 128, 160, 128, 128, 128, 128, 128, 128, 128},
      Ints({0, 1}),
      Eighths({100, 100, 10, 20})};

  // Each box becomes one for each class. The first one is now 16 * e pixels high, and its middle
  // lies at y = 20. So it would begin above its image, and is cut there.
  Expect(
      {{"8 bits", RunOperation(OpType::BOXTRANSFORM, params, bytes, {32}),
        Eighths({16, 0, 32, 20 + 8 * std::exp(1), 8, 16, 24, 32, 16, 0, 20, 10, 0, 0, 16, 10})}});

  // The second box lies on image 2, but there are only the images 0 and 1.
  std::vector<Bytes> wrongImage = bytes;
  wrongImage[2] = Ints({0, 2});
  EXPECT_EQ(RunOperation(OpType::BOXTRANSFORM, params, wrongImage, {32}).code, kInvalidArgument);

  // The first box again, with its deltas for the first class. Now it lies on image 1.
  params.tot_num_rois = params.num_classes = 1;
  params.elemSize = 2;
  const std::vector<Bytes> halves = {Halves({8, 16, 24, 32}), Halves({0.5, -0.25, 0, 1}), Ints({1}),
                                     Halves({1, 1, 100, 100})};
  Expect({{"half precision", RunOperation(OpType::BOXTRANSFORM, params, halves, {8}),
           Halves({16, 0, 32, 20 + 8 * std::exp(1)})}});
}

// Non-maximum suppression: selects the boxes with the highest scores. Boxes that overlap a selected
// one are dropped ("hard"), or get a lower score ("linear" and "Gaussian").
//
// The tests have three boxes of image 3, one of image 5, and three classes, of which class 0 is the
// background. The intersection of the first two boxes is 3/4 of their union. That of the second and
// the third is 1/2, that of the first and the third 3/8.
//
// Scores have the zero point 100 in the input, and 50 in the result. So a score of 110 is 210 in
// the input, and becomes 160. Without the zero point, the scores of the three boxes are 100, 110
// and 50 in class 1, and 5, 80 and 90 in class 2. The box of image 5 has 20 and 60.
class BoxSelection : public testing::Test {
 protected:
  // Returns boxes that differ in their heights only, given in units of 1/8 pixel.
  static Bytes GetBoxes(std::initializer_list<int> heights) {
    std::vector<uint16_t> corners;
    for (int height : heights) corners.insert(corners.end(), {0, 0, 80, uint16_t(height)});
    return ToBytes(corners);
  }

  // The selected boxes. Each list has an element for each box.
  struct Expected {
    Bytes scores;
    std::initializer_list<int> heights;
    std::vector<int32_t> classes, images;
  };
  // Runs the selection, and compares all four outputs. Elements behind the selected boxes are 0.
  void Expect(const Expected& expected) {
    const size_t room = 14;  // for two more boxes than the 4 rows of the input have
    const size_t count = expected.scores.size();
    const Outputs outputs = RunOperation(OpType::BOXWITHNMS, params_, inputs_,
                                         {room, 8 * room, 4 * room, 4 * room}, /*filling=*/7);
    ASSERT_EQ(outputs.code, 0u);
    EXPECT_EQ(outputs.record.Get<vpu::BoxNmsParams>().outNumRois, count);
    Bytes all[] = {expected.scores, GetBoxes(expected.heights), ToBytes(expected.classes),
                   ToBytes(expected.images)};
    for (size_t i = 0; i < 4; ++i) {
      all[i].resize(outputs.buffers[i].size());
      EXPECT_EQ(outputs.buffers[i], all[i]) << "output " << i;
    }
  }

  vpu::BoxNmsParams params_{.detectionsPerImage = -1,  // no limit
                            .totNumRois = 4,
                            .numClasses = 3,
                            .outNumRois = 77,  // a limit, replaced by the number of selected boxes
                            .roiDims = 4,
                            .elemSize = 1,
                            .inputZeroPoint = 100,
                            .outputZeroPoint = 50,
                            .scoreThreshold = 110,  // a score of 10
                            .nmsThreshold = 110,    // the same for scores that were lowered
                            .IoUThreshold = 19661,  // an overlap of 0.6, times 32768
                            .sigma = 0.5};
  // The scores of each box for the classes 0 to 2, the boxes for these classes, and their images.
  const std::vector<Bytes> inputs_ = {{255, 200, 105, 255, 210, 180, 255, 150, 190, 255, 120, 160},
                                      GetBoxes({80, 80, 80, 60, 60, 60, 30, 30, 30, 40, 40, 40}),
                                      Ints({3, 3, 3, 5})};
};

TEST_F(BoxSelection, DropsOverlappingBoxes) {
  // In class 1, the first box is dropped, since it overlaps the second one by 3/4. In class 2, its
  // score is too low from the start. All other overlaps are below 0.6.
  Expect({{160, 100, 140, 130, 70, 110},
          {60, 30, 30, 60, 40, 40},
          {1, 1, 2, 2, 1, 2},
          {3, 3, 3, 3, 5, 5}});

  // Only the two best boxes of each image.
  params_.detectionsPerImage = 2;
  Expect({{160, 140, 70, 110}, {60, 30, 40, 40}, {1, 2, 1, 2}, {3, 3, 5, 5}});

  // The output for scores only has room for three boxes, but four are selected.
  EXPECT_EQ(RunOperation(OpType::BOXWITHNMS, params_, inputs_, {3, 96, 48, 48}).code,
            kOutsideOfBuffer);
}

TEST_F(BoxSelection, CanLowerScoresLinearly) {
  params_.softNmsKernel = 1;  // linear
  // In class 1, the second-best box overlaps the best one by 3/4. Its score of 100 becomes 25,
  // which is stored as 75.
  Expect({{160, 100, 75, 140, 130, 70, 110},
          {60, 30, 80, 30, 60, 40, 40},
          {1, 1, 1, 2, 2, 1, 2},
          {3, 3, 3, 3, 3, 5, 5}});
}

TEST_F(BoxSelection, CanLowerScoresByAGaussian) {
  params_.softNmsKernel = 2;   // Gaussian
  params_.nmsThreshold = 123;  // a score of 23
  // An overlap of o multiplies a score by e^(-2 o^2). In class 1, 100 e^(-2 * 9/16) is 32.5, while
  // 50 e^(-1/2) is 30.3 and falls below the threshold of 23 when the next box is selected. In class
  // 2, 80 e^(-1/2) is 48.5.
  Expect({{160, 82, 140, 99, 70, 110},
          {60, 80, 30, 60, 40, 40},
          {1, 1, 2, 2, 1, 2},
          {3, 3, 3, 3, 5, 5}});
}

TEST_F(BoxSelection, WorksInHalfPrecision) {
  vpu::BoxNmsParams params = params_;
  params.totNumRois = 2;
  params.numClasses = 2;
  params.elemSize = 2;
  params.F32_scoreThreshold = 0.25;
  params.F32_IoUThreshold = 0.5;
  // In class 1, two boxes of 3 x 3 pixels share 2 x 2 pixels. That is 4/14 of their union, so both
  // are selected, the better one first. The score of the other one just reaches the threshold.
  const std::vector<Bytes> inputs = {Halves({1, 0.25, 1, 0.5}),
                                     Halves({0, 0, 0, 0, 1, 1, 4, 4, 0, 0, 0, 0, 2, 2, 5, 5}),
                                     Ints({0, 0})};
  const Outputs outputs = RunOperation(OpType::BOXWITHNMS, params, inputs, {4, 16, 8, 8});
  ASSERT_EQ(outputs.code, 0u);
  EXPECT_EQ(outputs.buffers[0], Halves({0.5, 0.25}));
  EXPECT_EQ(outputs.buffers[1], Halves({2, 2, 5, 5, 1, 1, 4, 4}));
}

// The highest element of a heat map shows where a keypoint lies. Its neighbours tell how far the
// point lies from the element's centre.
TEST(Keypoints, LieBetweenElementsOfTheHeatMap) {
  const Factor eight(8);  // a score s is stored as 100 + 8 * s
  // Three keypoints of one box, with a map of 4 x 4 elements each. The highest element lies inside
  // of the first map and in a corner of the second one. In the third map, all elements are equal.
  vpu::HeatmapParams params{.input = {3, 4, 4, 1},
                            .output = {2, 3, 1, 1},
                            .heatMapZeroPt = 128,
                            .outScoreZeroPt = 100,
                            .outScoreMultiplier = eight.multiplier,
                            .outScoreShift = eight.GetLeftShift(),
                            .oneByHeatmapSizeScale = 16384,  // 16384 / 2^16 is 1/4
                            .oneByHeatmapSizeShift = 16,
                            .elemSize = 1,
                            .fpRtol = 1e-5};
  const int inside[] = {-10, -1, 4, -5, -8, -2, 9, 1, 7, -2, 3, -7, -2, 2, -3, 5};
  // The maps are interleaved: the first elements of all maps come first.
  Bytes maps;
  std::vector<uint16_t> halves;
  for (int i = 0; i < 16; ++i) {
    for (int number : {inside[i], i == 15 ? 12 : 0, 5}) {
      maps.push_back(128 + number);
      halves.push_back(Float16(static_cast<float>(number)).bits());
    }
  }

  // At the highest element of the first map, in row 1 and column 2, the second derivatives are -19
  // and -11, the mixed one is -1/4, and the gradient is (3/2, -1/2). So the peak lies further right
  // by 16.625 columns and higher by 9.875 rows, both divided by 208.9375.
  //
  // The box begins at (4, 2), and is 5 pixels wide and 8 high. Its map has 4 columns and rows,
  // whose centres lie at 0.5, 1.5 and so on.
  const double x = 4 + 5 * (2.5 + 16.625 / 208.9375) / 4, y = 2 + 8 * (1.5 - 9.875 / 208.9375) / 4;
  const double top = 9 + (1.5 * 16.625 + 0.5 * 9.875) / 208.9375 / 2;
  // The other two keypoints lie in the centres of elements: the last one of the second map, and the
  // first one of the third map.
  const std::initializer_list<double> points = {x, y, 4 + 5 * 3.5 / 4, 9, 4 + 5 * 0.5 / 4, 3};
  const Outputs bytes =
      RunOperation(OpType::HEATMAXKEY, params, {maps, Eighths({4, 2, 9, 10})}, {3, 12});
  ASSERT_EQ(bytes.code, 0u);
  EXPECT_EQ(bytes.buffers[0],
            (Bytes{uint8_t(std::lround(100 + 8 * top)), 100 + 8 * 12, 100 + 8 * 5}));
  EXPECT_EQ(bytes.buffers[1], Eighths(points));

  // The same in half precision, where scores are stored as they are.
  params.elemSize = 2;
  const Outputs reals =
      RunOperation(OpType::HEATMAXKEY, params, {ToBytes(halves), Halves({4, 2, 9, 10})}, {6, 12});
  ASSERT_EQ(reals.code, 0u);
  EXPECT_EQ(reals.buffers[0], Halves({top, 12, 5}));
  EXPECT_EQ(reals.buffers[1], Halves(points));
}

}  // namespace
}  // namespace quiren::host::xrp
