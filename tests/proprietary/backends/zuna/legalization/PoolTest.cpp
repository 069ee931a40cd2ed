#include "tests/support/ZunaGraph.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using qir::Tensor;
using test::ZunaGraph;

// Pools with random windows, many of which are too large for the engine. What they are rewritten to
// must give the same numbers.
TEST(PoolLegalization, RandomWindowsKeepTheirNumbers) {
  test::Picker pick;
  int compared = 0;
  for (int i = 0; i < 300; ++i) {
    ZunaGraph graph(i % 2 ? DataType::Float16 : DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
    Tensor* x = graph.AddInput({1, pick(1, 24), pick(1, 24), 4});
    ZunaGraph::Window window{pick(1, 18), pick(1, 18)};
    const auto pickRows = [&] { return pick(0, window.height - 1); };
    const auto pickColumns = [&] { return pick(0, window.width - 1); };
    window.padding = {pickRows(), pickColumns(), pickRows(), pickColumns()};
    const qir::Dimensions result = ZunaGraph::Slide(x->shape, window, 4);
    if (result[qir::Dimensions::H] == 0 || result[qir::Dimensions::W] == 0) continue;
    ++compared;
    graph.AddOutput(graph.Pool<qir::MaxPool2DLayer>(x, window));
    SCOPED_TRACE(i);
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare(/*steps=*/0));
  }
  EXPECT_GT(compared, 150);
}

// A large window is averaged in smaller ones first. The option --cascaded-pooling says from which
// size on.
TEST(PoolLegalization, RandomAveragesKeepTheirNumbers) {
  test::Picker pick;
  for (int i = 0; i < 100; ++i) {
    ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
    const std::string arguments[] = {"", fmt::format("--cascaded-pooling={}", pick(0, 12))};
    graph.options.parsed = *GlobalOptions().Parse(arguments);
    const ZunaGraph::Window window{pick(2, 24), pick(2, 24)};
    graph.AddOutput(graph.Pool<qir::AvgPool2DLayer>(
        graph.AddInput({1, window.height, window.width, 4}), window));
    SCOPED_TRACE(arguments[1]);
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare());
  }
}

// If there is padding, a window that is as large as the image only sees a part of it. The average
// of the whole image would be wrong.
TEST(PoolLegalization, RefusesALargeAverageWithPadding) {
  ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
  graph.options.parsed =
      *GlobalOptions().Parse(std::vector<std::string>{"", "--cascaded-pooling=8"});
  const ZunaGraph::Window window{20, 20, /*stride=*/{2, 2}, {.top = 1, .left = 1}};
  graph.AddOutput(graph.Pool<qir::AvgPool2DLayer>(graph.AddInput({1, 20, 20, 4}), window));
  EXPECT_FALSE(graph.Legalize());
}

// Minima and sums along any axes, which the result keeps with an extent of 1 or drops.
TEST(PoolLegalization, RandomReductionsKeepTheirNumbers) {
  test::Picker pick;
  constexpr DataType kTypes[] = {DataType::UInt8Asymmetric, DataType::Float16,
                                 DataType::Int16Symmetric};
  for (int i = 0; i < 300; ++i) {
    ZunaGraph graph(kTypes[i % 3], TargetId::ZUNA_2_0);
    qir::Dimensions from, kept, dropped;
    std::vector<int32_t> axes;
    for (int32_t axis = 0, rank = pick(1, 4); axis < rank; ++axis) {
      from.push_back(pick(1, 6));
      const bool isReduced = pick(0, 1) || (axes.empty() && axis + 1 == rank);
      if (isReduced) axes.push_back(pick(0, 1) ? axis : axis - rank);
      kept.push_back(isReduced ? 1 : from.Back());
      if (!isReduced) dropped.push_back(from.Back());
    }
    Tensor* x = graph.AddInput(from);
    graph.AddOutput(
        graph.Add<qir::ReduceMinLayer>(graph.Type(kept), {x, graph.MakeInts(axes)}, true));
    graph.AddOutput(graph.Add<qir::SumLayer>(graph.Type(dropped, from.GetNumElements()),
                                             {x, graph.MakeInts(axes)}, false));
    SCOPED_TRACE(i);
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare(2));
  }
}

}  // namespace
}  // namespace quiren::zuna
