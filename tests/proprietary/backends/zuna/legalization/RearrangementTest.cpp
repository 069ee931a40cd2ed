#include "tests/support/ZunaGraph.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using qir::Dimensions;
using qir::Tensor;
using test::ZunaGraph;

TEST(RearrangementLegalization, RandomSlicesAndTransposesKeepTheirNumbers) {
  test::Picker pick;
  for (int i = 0; i < 400; ++i) {
    ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
    Dimensions from, to;
    std::vector<int32_t> begin, strides, order;
    for (uint32_t rank = pick(1, 4); rank != 0; --rank) {
      from.push_back(pick(1, 7));
      begin.push_back(pick(0, from.Back() - 1));
      strides.push_back(pick(1, 3));
      to.push_back((from.Back() - begin.back() - 1) / strides.back() + 1);
      order.push_back(order.size());
    }
    Tensor* x = graph.AddInput(from);
    graph.AddOutput(graph.Add<qir::StridedSliceLayer>(
        graph.Type(to), {x, graph.MakeInts(begin), graph.MakeInts(strides)}));
    if (order.size() == 4) {
      std::shuffle(order.begin(), order.end(), pick.random);
      for (size_t axis = 0; axis < 4; ++axis) to[axis] = from[order[axis]];
      graph.AddOutput(graph.Add<qir::TransposeLayer>(graph.Type(to), {x, graph.MakeInts(order)}));
    }
    SCOPED_TRACE(i);
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare(/*steps=*/0));
  }
}

// A command counts up to 255 images. The 600 images here come in several parts.
TEST(RearrangementLegalization, BatchToSpaceTakesLargeBatchesInParts) {
  ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
  Tensor* x = graph.AddInput({600, 1, 2, 3});
  graph.AddOutput(graph.Add<qir::BatchToSpaceLayer>(
      graph.Type({300, 1, 4, 3}), {x, graph.MakeInts({1, 2}), graph.MakePairs({0, 0, 0, 0})}));
  graph.LegalizeAndCompare(/*steps=*/0);
}

// The accelerator writes a single channel in a layout that callers read, but none of its own
// layers.
TEST(RearrangementLegalization, DepthToSpaceStaysOnlyWhereNoLayerReadsItsSingleChannel) {
  const struct {
    uint32_t channels;
    bool isRead;
    const char* kinds;
  } cases[] = {{1, false, "DepthToSpaceLayer"},
               {4, true, "DepthToSpaceLayer ReLULayer"},
               {1, true, "LoadLayer LoadLayer LoadLayer LoadLayer StoreLayer ReLULayer"}};
  for (const auto& c : cases) {
    ZunaGraph graph(DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
    graph.questions.supportsDepthToSpace = [](const qir::DepthToSpaceLayer&) { return true; };
    Tensor* x = graph.AddInput({1, 3, 4, 4 * c.channels});
    Tensor* y = graph.Add<qir::DepthToSpaceLayer>(graph.Type({1, 6, 8, c.channels}), {x}, 2);
    graph.AddOutput(c.isRead ? graph.Add<qir::ReLULayer>({y}) : y);
    graph.LegalizeAndCompare();
    EXPECT_EQ(graph.Kinds(), c.kinds);
  }
}

}  // namespace
}  // namespace quiren::zuna
