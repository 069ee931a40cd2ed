#include "tests/support/ZunaGraph.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using qir::Tensor;
using test::ZunaGraph;

// Max pools with random windows of up to 18 x 18 pixels. The engine only moves windows of up to 8 x
// 8, so a larger one that doesn't cover the whole image is replaced by several pools. These must
// compute the same numbers.
TEST(PoolLegalization, RandomWindowsKeepTheirNumbers) {
  test::Picker pick;
  int compared = 0;
  for (int i = 0; i < 300; ++i) {
    ZunaGraph graph(i % 2 ? DataType::Float16 : DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
    Tensor* x = graph.AddInput({1, pick(1, 24), pick(1, 24), 4});

    // Choose a window, and padding that is smaller than the window.
    ZunaGraph::Window window{.height = pick(1, 18), .width = pick(1, 18)};
    const auto pickRows = [&] { return pick(0, window.height - 1); };
    const auto pickColumns = [&] { return pick(0, window.width - 1); };
    window.padding = {pickRows(), pickColumns(), pickRows(), pickColumns()};
    const qir::Dimensions result = ZunaGraph::Slide(x->shape, window, /*channels=*/4);
    // Skip windows that are larger than the padded image.
    if (result[qir::Dimensions::H] == 0 || result[qir::Dimensions::W] == 0) continue;
    ++compared;

    graph.AddOutput(graph.Pool<qir::MaxPool2DLayer>(x, window));
    SCOPED_TRACE(i);
    // A maximum is one of the input's numbers, so nothing may be rounded.
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare(/*steps=*/0));
  }
  EXPECT_GT(compared, 150);  // more than half of the windows must fit
}

// Averages of whole images. With the option --cascaded-pooling=N, images with more than max(N, 8)
// rows or columns are averaged in small windows first, and then the averages of these windows are
// averaged. But for rounding, that must give the same numbers as a single pool.
TEST(PoolLegalization, RandomAveragesKeepTheirNumbers) {
  test::Picker pick;
  for (int i = 0; i < 100; ++i) {
    ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
    const std::string arguments[] = {"", fmt::format("--cascaded-pooling={}", pick(0, 12))};
    graph.options.parsed = *GlobalOptions().Parse(arguments);
    const ZunaGraph::Window window{.height = pick(2, 24), .width = pick(2, 24)};
    graph.AddOutput(graph.Pool<qir::AvgPool2DLayer>(
        graph.AddInput({1, window.height, window.width, 4}), window));
    SCOPED_TRACE(arguments[1]);
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare());
  }
}

// The window is as large as the image, but begins in the padding, and so covers only 19 x 19 of the
// 20 x 20 pixels. ZUNA can average a whole image, but that would be wrong here. Other windows may
// have at most 8 x 8 pixels.
TEST(PoolLegalization, RefusesALargeAverageWithPadding) {
  ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
  graph.options.parsed =
      *GlobalOptions().Parse(std::vector<std::string>{"", "--cascaded-pooling=8"});
  const ZunaGraph::Window window{
      .height = 20, .width = 20, .stride = {2, 2}, .padding = {.top = 1, .left = 1}};
  graph.AddOutput(graph.Pool<qir::AvgPool2DLayer>(graph.AddInput({1, 20, 20, 4}), window));
  EXPECT_FALSE(graph.Legalize());
}

// Minima and sums along random axes. The minima keep these axes with an extent of 1, and the sums
// drop them. The layers that replace both must compute the same numbers.
TEST(PoolLegalization, RandomReductionsKeepTheirNumbers) {
  test::Picker pick;
  constexpr DataType kTypes[] = {DataType::UInt8Asymmetric, DataType::Float16,
                                 DataType::Int16Symmetric};
  for (int i = 0; i < 300; ++i) {
    ZunaGraph graph(kTypes[i % 3], TargetId::ZUNA_2_0);

    // Choose the extents of the input, and at least one axis to reduce. `kept` and `dropped` are
    // the extents of the two results.
    qir::Dimensions from, kept, dropped;
    std::vector<int32_t> axes;
    for (int32_t axis = 0, rank = pick(1, 4); axis < rank; ++axis) {
      from.push_back(pick(1, 6));
      const bool isReduced = pick(0, 1) || (axes.empty() && axis + 1 == rank);
      // A negative number counts from the last axis: -1 is the last one.
      if (isReduced) axes.push_back(pick(0, 1) ? axis : axis - rank);
      kept.push_back(isReduced ? 1 : from.Back());
      if (!isReduced) dropped.push_back(from.Back());
    }

    Tensor* x = graph.AddInput(from);
    graph.AddOutput(graph.Add<qir::ReduceMinLayer>(graph.Type(kept), {x, graph.MakeInts(axes)},
                                                   /*keepDims=*/true));
    // The elements lie between -1 and 1, so no sum is larger than their number.
    graph.AddOutput(graph.Add<qir::SumLayer>(graph.Type(dropped, /*range=*/from.GetNumElements()),
                                             {x, graph.MakeInts(axes)}, /*keepDims=*/false));
    SCOPED_TRACE(i);
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare(/*steps=*/2));
  }
}

}  // namespace
}  // namespace quiren::zuna
