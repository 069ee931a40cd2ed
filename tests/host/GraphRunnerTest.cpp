#include "tests/support/GraphTest.h"

namespace quiren::test {
namespace {

using qir::DataType;

// The plain reference of other tests, where kernels want whole numbers.
class GraphRunnerTest : public GraphTest {
 protected:
  qir::Constant* MakeRow(std::vector<float> values) {
    const qir::Dimensions dims{1, static_cast<uint32_t>(values.size())};
    return context.CreateConstant<float>({DataType::Float32, dims}, values);
  }
  std::vector<GraphRunner::Values> Run() { return GraphRunner::Run(graph); }
};

TEST_F(GraphRunnerTest, MovesByIndexesAndConditions) {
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

}  // namespace
}  // namespace quiren::test
