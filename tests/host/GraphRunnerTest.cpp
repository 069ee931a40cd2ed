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
  std::vector<GraphRunner::Values> Run() { return GraphRunner::Run(graph); }
};

// Gather, TopK, Select and Fill give elements of their inputs as they are.
TEST_F(GraphRunnerTest, ComputesLayersThatChooseElements) {
  qir::Constant* x = MakeRow({3, 9, -1, 9});
  const qir::Shape two{DataType::Float32, {1, 2}};
  AddOutput(Add<qir::GatherLayer>(two, {x, MakeInts({2, 0})}, 1u));
  auto* top = builder.Create<qir::TopKLayer>({two, {DataType::Int32, {1, 2}}}, {x, MakeInts({2})});
  AddOutput(top->GetOutput(0));
  AddOutput(top->GetOutput(1));
  qir::Tensor* isGreater =
      Add<qir::GreaterLayer>({DataType::Boolean, {1, 4}}, {x, MakeRow({4, 4, 4, 4})});
  AddOutput(Add<qir::SelectLayer>({x, MakeRow({5, 6, 7, 8}), isGreater}));
  AddOutput(Add<qir::FillLayer>(two, {MakeInts({1, 2}), MakeRow({7})}));
  EXPECT_THAT(Run(),
              testing::ElementsAre(testing::ElementsAre(-1, 3), testing::ElementsAre(9, 9),
                                   testing::ElementsAre(1, 3), testing::ElementsAre(5, 9, 7, 9),
                                   testing::ElementsAre(7, 7)));
}

// The layer normalises all axes from a first one on. Its parameters gamma and beta begin at an axis
// of their own.
TEST_F(GraphRunnerTest, NormalisesOverTheAxesOfTheLayer) {
  const qir::Shape shape{DataType::Float32, {2, 2, 2}};
  const std::vector<float> values{1, 3, 5, 5, 4, 0, 8, 2};
  const std::vector<float> factors{2, 10}, offsets{1, 100};
  qir::Constant* x = context.CreateConstant<float>(shape, values);
  const qir::Shape pair{DataType::Float32, {2}};
  qir::Constant *gamma = context.CreateConstant<float>(pair, factors),
                *beta = context.CreateConstant<float>(pair, offsets);
  AddOutput(Add<qir::LayerNormLayer>({x, gamma, beta}, -1, -1));
  AddOutput(Add<qir::LayerNormLayer>({x, gamma, beta}, 2, -2));
  AddOutput(Add<qir::LayerNormLayer>({x, gamma, beta}, -1, -3));
  EXPECT_THAT(Run(), testing::ElementsAre(testing::ElementsAre(-1, 110, 1, 100, 3, 90, 3, 90),
                                          testing::ElementsAre(-1, 3, 100, 100, 3, -1, 110, 90),
                                          testing::ElementsAre(-1, 3, 1, 1, 110, 90, 110, 90)));
}

// The first box is the whole second image. The second one has its corners between the pixels of the
// first image.
TEST_F(GraphRunnerTest, CropsAtFractionsOfAPixel) {
  const qir::Shape shape{DataType::Float32, {2, 2, 3, 1}};
  const std::vector<float> values{0, 1, 2, 10, 11, 12, 20, 21, 22, 30, 31, 32};
  const std::vector<float> corners{0, 0, 1, 1, 0.5f, 0.25f, 1, 0.75f};
  qir::Constant* boxes = context.CreateConstant<float>({DataType::Float32, {2, 4}}, corners);
  AddOutput(Add<qir::CropAndResizeLayer>(
      {DataType::Float32, {2, 2, 2, 1}},
      {context.CreateConstant<float>(shape, values), boxes, MakeInts({1, 0})}, 0.0f,
      qir::ResizeMode::kBilinear));
  EXPECT_THAT(Run(),
              testing::ElementsAre(testing::ElementsAre(20, 22, 30, 32, 5.5f, 6.5f, 10.5f, 11.5f)));
}

}  // namespace
}  // namespace quiren::test
