#include "tests/support/ZunaGraph.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using qir::Dimensions;
using qir::Tensor;
using test::ZunaGraph;

// Slices begin at a random element, and take every first, second or third one up to the end of each
// axis. Tensors with four axes are also transposed. The layers that replace both only move numbers,
// so these must stay exactly as they are.
TEST(RearrangementLegalization, RandomSlicesAndTransposesKeepTheirNumbers) {
  test::Picker pick;
  for (int i = 0; i < 400; ++i) {
    ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);

    // For each axis, choose the extent of the input, the first element of the slice, and the stride
    // between its elements. That gives the extent of the slice.
    Dimensions from, slice;
    std::vector<int32_t> begin, strides, order;
    for (uint32_t rank = pick(1, 4); rank != 0; --rank) {
      from.push_back(pick(1, 7));
      begin.push_back(pick(0, from.Back() - 1));
      strides.push_back(pick(1, 3));
      slice.push_back((from.Back() - begin.back() - 1) / strides.back() + 1);
      order.push_back(order.size());
    }
    Tensor* x = graph.AddInput(from);
    graph.AddOutput(graph.Add<qir::StridedSliceLayer>(
        graph.Type(slice), {x, graph.MakeInts(begin), graph.MakeInts(strides)}));

    // Transpose the input, too: axis i of the result is axis order[i] of the input.
    if (order.size() == 4) {
      std::shuffle(order.begin(), order.end(), pick.random);
      Dimensions transposed;
      for (int32_t axis : order) transposed.push_back(from[axis]);
      graph.AddOutput(
          graph.Add<qir::TransposeLayer>(graph.Type(transposed), {x, graph.MakeInts(order)}));
    }
    SCOPED_TRACE(i);
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare(/*steps=*/0));
  }
}

// Interleaves the columns of 600 images, which gives 300 images of twice the width. A command
// copies up to 255 images, so the result is put together from several parts.
TEST(RearrangementLegalization, BatchToSpaceTakesLargeBatchesInParts) {
  ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
  Tensor* x = graph.AddInput({600, 1, 2, 3});
  graph.AddOutput(graph.Add<qir::BatchToSpaceLayer>(
      graph.Type({300, 1, 4, 3}),
      {x, /*block=*/graph.MakeInts({1, 2}), /*crops=*/graph.MakePairs({0, 0, 0, 0})}));
  graph.LegalizeAndCompare(/*steps=*/0);
}

// ZUNA's command for a DepthToSpaceLayer writes a result with a single channel in a layout that
// callers can read, but no other command of ZUNA. So if another layer reads such a result, the
// layer is replaced by loads and a store: a load for each of the 2 x 2 pixels that a pixel becomes.
TEST(RearrangementLegalization, DepthToSpaceStaysOnlyWhereNoLayerReadsItsSingleChannel) {
  const struct {
    uint32_t channels;  // of the result
    bool isRead;        // by another layer, here a ReLU
    const char* kinds;  // the layers that are expected
  } cases[] = {{1, false, "DepthToSpaceLayer"},
               {4, true, "DepthToSpaceLayer ReLULayer"},
               {1, true, "LoadLayer LoadLayer LoadLayer LoadLayer StoreLayer ReLULayer"}};
  for (const auto& c : cases) {
    ZunaGraph graph(DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
    // Assume that ZUNA's command can compute the layer, apart from the layout of its result.
    graph.questions.supportsDepthToSpace = [](const qir::DepthToSpaceLayer&) { return true; };
    Tensor* x = graph.AddInput({1, 3, 4, 4 * c.channels});
    Tensor* y =
        graph.Add<qir::DepthToSpaceLayer>(graph.Type({1, 6, 8, c.channels}), {x}, /*blockSize=*/2);
    graph.AddOutput(c.isRead ? graph.Add<qir::ReLULayer>({y}) : y);
    graph.LegalizeAndCompare();
    EXPECT_EQ(graph.Kinds(), c.kinds);
  }
}

}  // namespace
}  // namespace quiren::zuna
