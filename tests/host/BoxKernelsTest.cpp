// The plain kernels of layers that find objects by boxes, on small examples computed by hand.

#include "tests/support/GraphTest.h"

namespace quiren::test {
namespace {

using qir::DataType;

using BoxKernels = GraphTest;

// A box has four numbers: its left, top, right and bottom edge.
TEST_F(BoxKernels, MoveBoxesDropOverlapsAndFindPeaks) {
  const auto makeFloats = [&](const qir::Dimensions& dims, std::vector<float> values) {
    return context.CreateConstant<float>({DataType::Float32, dims}, values);
  };
  const qir::Shape onePerBox{DataType::Float32, {2}};
  qir::Constant* imageIndexes = MakeInts({0, 0});  // both boxes belong to image 0

  // Both boxes move to the right by half of their width, that is, by 4. Then they are cut at the
  // edges of an image that is 10 pixels high and 9 wide.
  qir::Constant* boxes = makeFloats({2, 4}, {0, 0, 8, 8, 0, 0, 8, 4});
  qir::Constant* moves = makeFloats({2, 4}, {0.5, 0, 0, 0, 0.5, 0, 0, 0});
  qir::Constant* imageSize = makeFloats({1, 2}, {10, 9});
  AddOutput(Add<qir::BboxTransformLayer>({boxes, moves, imageIndexes, imageSize}));

  // There are two classes. Class 0 is the background, which the layer ignores. In class 1, the
  // second box overlaps the first one by half. This halves its score of 0.5, which then is below
  // the threshold of 0.3, so that only the first box is left.
  qir::Constant* scores = makeFloats({2, 2}, {1, 0.75, 1, 0.5});
  qir::Constant* boxesOfClasses =
      makeFloats({2, 8}, {0, 0, 0, 0, 0, 0, 8, 8, 0, 0, 0, 0, 0, 0, 8, 4});
  auto* found = builder.Create<qir::BoxNmsLimitLayer>(
      {onePerBox, {DataType::Float32, {2, 4}}, onePerBox, onePerBox},
      {scores, boxesOfClasses, imageIndexes});
  found->scoreThreshold = 0.25;
  found->maxNumBox = -1;  // no limit
  found->kernelKind = 1;  // overlaps lower the score: it is multiplied by 1 - overlap
  found->IoUThreshold = 0.5;
  found->nmsScoreThreshold = 0.3;
  for (uint32_t i = 0; i < 4; ++i) AddOutput(found->GetOutput(i));

  // The greatest element of a map of 2 x 2 elements is at the bottom right. The map covers the box,
  // so the centre of this element is at three quarters of the box's width and height.
  auto* keypoint = builder.Create<qir::HeatmapMaxKeyLayer>(
      {{DataType::Float32, {1, 1}}, {DataType::Float32, {1, 1, 2}}},
      {makeFloats({1, 2, 2, 1}, {0, 0, 0, 3}), makeFloats({1, 4}, {0, 0, 8, 8})});
  AddOutput(keypoint->GetOutput(0));
  AddOutput(keypoint->GetOutput(1));

  using testing::ElementsAre;
  EXPECT_THAT(GraphRunner::Run(graph),
              ElementsAre(
                  // The moved boxes.
                  ElementsAre(4, 0, 9, 8, 4, 0, 9, 4),
                  // The scores, boxes, classes and image indexes of the boxes that are left: those
                  // of the first box, followed by zeros.
                  ElementsAre(0.75, 0), ElementsAre(0, 0, 8, 8, 0, 0, 0, 0), ElementsAre(1, 0),
                  ElementsAre(0, 0),
                  // The value of the peak, and its x and y.
                  ElementsAre(3), ElementsAre(6, 6)));
}

}  // namespace
}  // namespace quiren::test
