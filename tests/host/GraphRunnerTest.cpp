// GraphRunner, which computes the expected results of other tests with plain kernels. Its own
// results are compared with numbers computed by hand.

#include "tests/support/GraphTest.h"

namespace quiren::test {
namespace {

using qir::DataType;

class GraphRunnerTest : public GraphTest {
 protected:
  qir::Constant* MakeRow(std::vector<float> values) {
    const qir::Dimensions dims{1, static_cast<uint32_t>(values.size())};
    return context.CreateConstant<float>({DataType::Float32, dims}, values);
  }
  // Returns the numbers of each output of the graph.
  std::vector<GraphRunner::Values> Run() { return GraphRunner::Run(graph); }
};

// Gather, TopK, Select and Fill give elements of their inputs as they are.
TEST_F(GraphRunnerTest, ComputesLayersThatChooseElements) {
  qir::Constant* x = MakeRow({3, 9, -1, 9});
  const qir::Shape two{DataType::Float32, {1, 2}};

  AddOutput(Add<qir::GatherLayer>(two, {x, MakeInts({2, 0})}, /*axis=*/1u));

  // Finds the two greatest elements, and their indexes.
  auto* top = builder.Create<qir::TopKLayer>({two, {DataType::Int32, {1, 2}}}, {x, MakeInts({2})});
  AddOutput(top->GetOutput(0));
  AddOutput(top->GetOutput(1));

  // Takes the elements of `x` that are greater than 4, and the others from the second row.
  qir::Tensor* isGreater =
      Add<qir::GreaterLayer>({DataType::Boolean, {1, 4}}, {x, MakeRow({4, 4, 4, 4})});
  AddOutput(Add<qir::SelectLayer>({x, MakeRow({5, 6, 7, 8}), isGreater}));

  // Fills a tensor of the extents {1, 2} with 7.
  AddOutput(Add<qir::FillLayer>(two, {MakeInts({1, 2}), MakeRow({7})}));

  EXPECT_THAT(Run(),
              testing::ElementsAre(testing::ElementsAre(-1, 3), testing::ElementsAre(9, 9),
                                   testing::ElementsAre(1, 3), testing::ElementsAre(5, 9, 7, 9),
                                   testing::ElementsAre(7, 7)));
}

// A LayerNormLayer normalises its input over all axes from `beginNormAxis` on: it makes their mean
// 0 and their variance 1. Then it multiplies by gamma and adds beta, which are spread over the axes
// from `beginParamsAxis` on. Negative axes count from the end.
TEST_F(GraphRunnerTest, NormalisesOverTheAxesOfTheLayer) {
  const qir::Shape shape{DataType::Float32, {2, 2, 2}};
  // Normalised over the last axis, these pairs are {-1, 1}, {0, 0}, {1, -1} and {1, -1}.
  const std::vector<float> values{1, 3, 5, 5, 4, 0, 8, 2};
  const std::vector<float> factors{2, 10}, offsets{1, 100};
  qir::Constant* x = context.CreateConstant<float>(shape, values);
  const qir::Shape pair{DataType::Float32, {2}};
  qir::Constant *gamma = context.CreateConstant<float>(pair, factors),
                *beta = context.CreateConstant<float>(pair, offsets);

  // All three layers normalise over the last axis. A normalised number n becomes 2 * n + 1 where
  // the first elements of gamma and beta apply, and 10 * n + 100 where the second ones do. They
  // take turns in the first layer. In the second layer, each applies to two numbers in a row, and
  // in the third layer to four.
  AddOutput(
      Add<qir::LayerNormLayer>({x, gamma, beta}, /*beginNormAxis=*/-1, /*beginParamsAxis=*/-1));
  AddOutput(
      Add<qir::LayerNormLayer>({x, gamma, beta}, /*beginNormAxis=*/2, /*beginParamsAxis=*/-2));
  AddOutput(
      Add<qir::LayerNormLayer>({x, gamma, beta}, /*beginNormAxis=*/-1, /*beginParamsAxis=*/-3));
  EXPECT_THAT(Run(), testing::ElementsAre(testing::ElementsAre(-1, 110, 1, 100, 3, 90, 3, 90),
                                          testing::ElementsAre(-1, 3, 100, 100, 3, -1, 110, 90),
                                          testing::ElementsAre(-1, 3, 1, 1, 110, 90, 110, 90)));
}

// Cuts two boxes out of two images, and resizes each to 2 x 2 pixels. The first box is the whole
// second image. The second one has its corners between the pixels of the first image.
TEST_F(GraphRunnerTest, CropsAtFractionsOfAPixel) {
  const qir::Shape shape{DataType::Float32, {2, 2, 3, 1}};
  // Two images of 2 x 3 pixels. In the first one, the pixel in row r and column c is 10 * r + c.
  const std::vector<float> values{0, 1, 2, 10, 11, 12, 20, 21, 22, 30, 31, 32};
  // The top, left, bottom and right of each box: 0 is the first row or column, and 1 the last one.
  // So the second box reaches from row 0.5 to row 1, and from column 0.5 to column 1.5.
  const std::vector<float> corners{0, 0, 1, 1, 0.5f, 0.25f, 1, 0.75f};
  qir::Constant* boxes = context.CreateConstant<float>({DataType::Float32, {2, 4}}, corners);
  AddOutput(Add<qir::CropAndResizeLayer>(
      {DataType::Float32, {2, 2, 2, 1}},
      {context.CreateConstant<float>(shape, values), boxes, /*imageIndexes=*/MakeInts({1, 0})},
      /*extrapolationValue=*/0.0f, qir::ResizeMode::kBilinear));
  EXPECT_THAT(Run(),
              testing::ElementsAre(testing::ElementsAre(20, 22, 30, 32, 5.5f, 6.5f, 10.5f, 11.5f)));
}

}  // namespace
}  // namespace quiren::test
