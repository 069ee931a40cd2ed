// The plain kernels of layers that find objects by boxes, on small examples computed by hand.

#include "tests/support/GraphTest.h"

namespace quiren::test {
namespace {

using qir::DataType;

using BoxKernels = GraphTest;

TEST_F(BoxKernels, ComputeWhatBoxLayersDescribe) {
  const auto make = [&](const qir::Dimensions& dims, std::vector<float> values) {
    return context.CreateConstant<float>({DataType::Float32, dims}, values);
  };
  const qir::Shape two{DataType::Float32, {2}};
  qir::Constant* images = MakeInts({0, 0});
  qir::Constant* boxes = make({2, 4}, {0, 0, 8, 8, 0, 0, 8, 4});
  // Both boxes move to the right by half of their width, and are cut at the edges of an image that
  // is 10 pixels high and 9 wide.
  AddOutput(Add<qir::BboxTransformLayer>(
      {boxes, make({2, 4}, {0.5, 0, 0, 0, 0.5, 0, 0, 0}), images, make({1, 2}, {10, 9})}));
  // The second box overlaps the first one by half. This halves its score of 0.5, which then is
  // below the threshold of 0.3.
  auto* found = builder.Create<qir::BoxNmsLimitLayer>(
      {two, {DataType::Float32, {2, 4}}, two, two},
      {make({2, 2}, {1, 0.75, 1, 0.5}),
       make({2, 8}, {0, 0, 0, 0, 0, 0, 8, 8, 0, 0, 0, 0, 0, 0, 8, 4}), images});
  found->scoreThreshold = 0.25;
  found->maxNumBox = -1;
  found->kernelKind = 1;
  found->IoUThreshold = 0.5;
  found->nmsScoreThreshold = 0.3;
  for (uint32_t i = 0; i < 4; ++i) AddOutput(found->GetOutput(i));
  auto* keypoint = builder.Create<qir::HeatmapMaxKeyLayer>(
      {{DataType::Float32, {1, 1}}, {DataType::Float32, {1, 1, 2}}},
      {make({1, 2, 2, 1}, {0, 0, 0, 3}), make({1, 4}, {0, 0, 8, 8})});
  AddOutput(keypoint->GetOutput(0));
  AddOutput(keypoint->GetOutput(1));
  using testing::ElementsAre;
  EXPECT_THAT(GraphRunner::Run(graph),
              ElementsAre(ElementsAre(4, 0, 9, 8, 4, 0, 9, 4), ElementsAre(0.75, 0),
                          ElementsAre(0, 0, 8, 8, 0, 0, 0, 0), ElementsAre(1, 0), ElementsAre(0, 0),
                          ElementsAre(3), ElementsAre(6, 6)));
}

}  // namespace
}  // namespace quiren::test
