#include "host/platform/LogRecords.h"
#include "tests/support/ZunaGraph.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using qir::Dimensions;
using qir::Tensor;
using test::ZunaGraph;

// Sums, differences and maxima of two tensors. The smaller one has extents of 1 or lacks the first
// axes, and is repeated (broadcast) to the extents of the larger one. The layers that replace these
// operations must compute the same numbers.
TEST(ElementWiseLegalization, RandomBroadcastsKeepTheirNumbers) {
  test::Picker pick;
  for (int i = 0; i < 400; ++i) {
    const DataType type = i % 2 ? DataType::Float16 : DataType::Int8Asymmetric;
    ZunaGraph graph(type, i % 4 < 2 ? TargetId::ZUNA_1_5 : TargetId::ZUNA_2_0);

    // Choose the extents of both tensors. For example, `large` is {3, 5, 2}, and `small` is {1, 2}.
    Dimensions large, small;
    const uint32_t rank = pick(1, 4), missingAxes = pick(0, rank - 1);
    for (uint32_t axis = 0; axis < rank; ++axis) {
      large.push_back(pick(1, 6));
      if (axis >= missingAxes) small.push_back(pick(0, 1) ? 1 : large.Back());
    }

    // Compute a + b or a - b, and sometimes the maximum of that and b.
    Tensor* a = graph.AddInput(large);
    Tensor* b = pick(0, 1) ? graph.AddInput(small) : graph.MakeConstant(small);
    if (pick(0, 1)) std::swap(a, b);
    const qir::Shape result = graph.Type(large, /*range=*/2);
    Tensor* sum = pick(0, 1) ? graph.Add<qir::ElementWiseAddLayer>(result, {a, b})
                             : graph.Add<qir::ElementWiseSubLayer>(result, {a, b});
    graph.AddOutput(pick(0, 1) ? graph.Add<qir::ElementWiseMaxLayer>(result, {sum, b}) : sum);
    SCOPED_TRACE(i);
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare());
  }
}

// Computes 100 / 100 as 100 * 0.01. The divisor has a scale of about 0.4, in which its reciprocal,
// 0.01, would be rounded to 0. So the reciprocal needs another type.
TEST(ElementWiseLegalization, ReciprocalsHaveAScaleOfTheirOwn) {
  for (bool isDivisorConstant : {true, false}) {
    ZunaGraph graph(DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
    const qir::Shape hundred(DataType::UInt8Asymmetric, {1}, 100.0f / 255);
    Tensor* x = graph.MakeConstant(hundred, [](size_t) { return 100; });
    // The ReLU doesn't change the number, but its result isn't a constant.
    Tensor* divisor = isDivisorConstant ? x : graph.Add<qir::ReLULayer>({x});
    graph.AddOutput(
        graph.Add<qir::ElementWiseDivLayer>({DataType::UInt8Asymmetric, {1}, 0.01f}, {x, divisor}));
    ASSERT_TRUE(graph.Legalize());
    EXPECT_THAT(test::GraphRunner::Run(graph.graph)[0],
                testing::ElementsAre(testing::FloatNear(1, 0.01f)));
  }
}

// Only an extent of 1 can be repeated, so <2 x 3> and <4 x 3> can't be added.
TEST(ElementWiseLegalization, LogsTheExtentsThatDontGoTogether) {
  ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
  graph.AddOutput(graph.Add<qir::ElementWiseAddLayer>(
      graph.Type({4, 3}), {graph.AddInput({2, 3}), graph.AddInput({4, 3})}));
  host::TakeLogTexts();  // drops what was logged before
  EXPECT_FALSE(graph.Legalize());
  EXPECT_THAT(host::TakeLogTexts(),
              testing::ElementsAre(testing::HasSubstr(
                  "Dimensions are not compatible: input1<2 x 3> input2<4 x 3>")));
}

}  // namespace
}  // namespace quiren::zuna
