#include <cstdlib>
#include <random>
#include <thread>

#include "proprietary/backends/zuna/v1/tiling/TileBuffers.h"
#include "proprietary/backends/zuna/v1/tiling/TileRules.h"
#include "proprietary/backends/zuna/v1/tiling/Tiling.h"
#include "tests/support/TileTest.h"

// Searches tiles for random commands. The environment variable QUIREN_RANDOM_COMMANDS sets the
// number of these commands.

namespace quiren::zuna::V1_X::tile {
namespace {

using compiler::TargetId;

class RandomTilingTest : public test::TileTest {
 protected:
  static uint32_t CountCommands() {
    const char* count = std::getenv("QUIREN_RANDOM_COMMANDS");
    return count ? std::atoi(count) : 300;
  }

  uint32_t Draw(uint32_t from, uint32_t to) {
    return std::uniform_int_distribution<uint32_t>(from, to)(random_);
  }
  template <typename T>
  T Pick(std::initializer_list<T> values) {
    return values.begin()[Draw(0, values.size() - 1)];
  }

  // The height or width of an image, and a window that moves along it.
  struct Side {
    uint32_t CountResults() const { return (input + before + behind - GetReach()) / stride + 1; }
    uint32_t GetReach() const { return (window - 1) * dilation + 1; }

    uint32_t input, window, stride, dilation;
    uint32_t before, behind;  // padding
  };
  // Returns a side with a random window of up to 5 pixels, which fits in the image.
  Side DrawSide(uint32_t input, uint32_t dilation = 1) {
    const uint32_t window = Draw(1, std::min((input - 1) / dilation + 1, 5u));
    return {.input = input,
            .window = window,
            .stride = dilation == 1 ? Draw(1, 4) : 1,
            .dilation = dilation,
            .before = Draw(0, window - 1),
            .behind = Draw(0, window - 1)};
  }
  // Copies the windows along the width and the height to the parameters of a convolution or a pool.
  template <typename T>
  static void SetWindow(const Side& w, const Side& h, T& layer) {
    layer.stride = {w.stride, h.stride};
    layer.padding = {.top = h.before, .right = w.behind, .bottom = h.behind, .left = w.before};
    if constexpr (std::is_base_of_v<qir::Pool2DBase, T>) {
      layer.filterShape = {w.window, h.window};
    } else {
      layer.dilationRate = {w.dilation, h.dilation};
    }
  }

  // Returns the text of an image, such as "i8s[1,8,8,16]".
  std::string ToText(uint32_t h, uint32_t w, uint32_t c) const {
    return fmt::format("{}[1,{},{},{}]", type_, h, w, c);
  }

  // These functions append a layer to the command. The new layer reads the result of the last one,
  // which `type_`, `h_`, `w_` and `c_` describe.
  template <typename T>
  void AddConvolution(qir::CompositeLayer& command) {
    const uint32_t dilation = Pick({1u, 1u, 1u, 2u, 4u});
    const Side w = DrawSide(w_, dilation), h = DrawSide(h_, dilation);
    const bool isDepthwise = std::is_same_v<T, qir::DepthwiseConv2DLayer>;
    const uint32_t outputs = isDepthwise ? c_ : DrawChannels();
    const std::string filter =
        fmt::format("{}[{},{},{},{}]", type_, isDepthwise ? 1 : outputs, h.window, w.window, c_);
    auto& layer = Append<T>(command, ToText(h_, w_, c_) + " " + filter + " _ -> " +
                                         ToText(h.CountResults(), w.CountResults(), outputs));
    SetWindow(w, h, layer);
    h_ = h.CountResults(), w_ = w.CountResults(), c_ = outputs;
  }
  template <typename T>
  void AddPool(qir::CompositeLayer& command) {
    Side w = DrawSide(w_), h = DrawSide(h_);
    const bool coversAll = Draw(0, 3) == 0;
    if (coversAll) {
      w = {.input = w_, .window = w_, .stride = 1, .dilation = 1, .before = 0, .behind = 0};
      h = {.input = h_, .window = h_, .stride = 1, .dilation = 1, .before = 0, .behind = 0};
    }
    auto& layer = Append<T>(
        command, ToText(h_, w_, c_) + " -> " + ToText(h.CountResults(), w.CountResults(), c_));
    SetWindow(w, h, layer);
    h_ = h.CountResults(), w_ = w.CountResults();
  }
  // For a layer that works on single elements. `others` are its further operands.
  template <typename T>
  void AddElementWise(qir::CompositeLayer& command, const std::string& others = "") {
    const std::string shape = ToText(h_, w_, c_);
    Append<T>(command, shape + " " + others + " -> " + shape);
  }

  uint32_t DrawChannels() {
    return Pick({Draw(1, 5), Draw(1, 40), 16 * Draw(1, 20), Draw(100, 1000)});
  }

  // Returns up to three layers that can run in one command.
  const qir::Layer& DrawChain() {
    auto& command = Make<qir::CompositeLayer>("->");
    const std::string channels = fmt::format("{}[{}]", type_, c_);
    const uint32_t first = Draw(0, 9);
    if (first <= 3) AddConvolution<qir::Conv2DLayer>(command);
    if (first == 4) AddConvolution<qir::DepthwiseConv2DLayer>(command);
    if (first == 5) AddElementWise<qir::ElementWiseAddLayer>(command, ToText(h_, w_, c_));
    if (first == 6) AddElementWise<qir::ChannelWiseMulLayer>(command, channels);
    if (first == 7) AddPool<qir::AvgPool2DLayer>(command);
    if (first == 8) AddElementWise<qir::SigmoidLayer>(command);
    if (first == 9) AddElementWise<qir::AbsLayer>(command);
    if (first <= 1 && Draw(0, 2) == 0) {
      AddElementWise<qir::ElementWiseAddLayer>(command, ToText(h_, w_, c_));
    } else if (Draw(0, 1) == 0) {
      AddElementWise<qir::PReluLayer>(command, fmt::format("{}[{}]", type_, c_));
    }
    if (first != 7 && Draw(0, 2) == 0) AddPool<qir::MaxPool2DLayer>(command);
    return command;
  }

  // Returns a layer that has a command to itself.
  const qir::Layer& DrawSingleLayer() {
    switch (Draw(0, 7)) {
      case 0: {
        auto& layer = Make<qir::ResizeLayer>(ToText(h_, w_, c_) + " -> " +
                                             ToText(Draw(1, 60), Draw(1, 60), c_));
        layer.alignCorners = Draw(0, 1);
        return layer;
      }
      case 1:
        return Make<qir::TransposeLayer>(ToText(h_, w_, c_) + " i32{0,2,1,3} -> " +
                                         ToText(w_, h_, c_));
      case 2:
        return Make<qir::TransposeLayer>(ToText(h_, w_, c_) + " i32{0,1,3,2} -> " +
                                         ToText(h_, c_, w_));
      case 3: {
        const uint32_t block = Draw(2, 4);
        auto& layer = Make<qir::DepthToSpaceLayer>(ToText(h_, w_, c_ * block * block) + " -> " +
                                                   ToText(h_ * block, w_ * block, c_));
        layer.blockSize = block;
        return layer;
      }
      case 4: {
        const uint32_t block = Draw(2, 4);
        auto& layer = Make<qir::SpaceToDepthLayer>(ToText(h_ * block, w_ * block, c_) + " -> " +
                                                   ToText(h_, w_, c_ * block * block));
        layer.blockSize = block;
        return layer;
      }
      case 5:
        return Make<qir::ReshapeLayer>(ToText(h_, w_, c_) + " -> " + ToText(w_, h_, c_));
      case 6: {
        const uint32_t outputs = DrawChannels(), batch = Pick({1u, 2u, 3u, 4u, 8u});
        return Make<qir::FullyConnectedLayer>(
            fmt::format("{0}[{1},{2}] {0}[{3},{2}] _ -> {0}[{1},{3}]", type_, batch, c_, outputs));
      }
      default:
        return Make<qir::LoadLayer>(ToText(h_, w_, c_) + " -> " +
                                    ToText(Draw(1, h_), Draw(1, w_), c_));
    }
  }

  // Returns a random command, or two fused ones, of which the second convolves the first one's
  // result. Most images have up to `largest` rows and columns.
  CommandGroup DrawGroup(uint32_t largest = 40) {
    for (;;) {
      type_ = Pick({"i8s", "u8a", "f16", "i16s"});
      h_ = Draw(1, largest), w_ = Draw(1, largest), c_ = DrawChannels();
      const bool isChain = Draw(0, 2);
      const auto first = TryDescribe(isChain ? DrawChain() : DrawSingleLayer());
      if (!first) continue;
      if (!isChain || Draw(0, 2)) return {*first};
      auto& consumer = Make<qir::CompositeLayer>("->");
      AddConvolution<qir::Conv2DLayer>(consumer);
      if (const auto second = TryDescribe(consumer)) return {*first, *second};
    }
  }

  TilingSettings DrawSettings() {
    return {.target = static_cast<TargetId::Kind>(Draw(TargetId::ZUNA_1_5, TargetId::ZUNA_2_1)),
            .rates = {.bandwidth = 10240, .frequency = 960},
            .mode = static_cast<uint8_t>(Draw(1, 3))};
  }

  std::mt19937 random_{24};
  // The element type and the extents of the last layer's result.
  std::string type_;
  uint32_t h_ = 1, w_ = 1, c_ = 1;
};

// The compiler gives a layer to the accelerator if HasTiles returns true. Then SearchTiles must
// find tiles for each command, and they must comply with the rules of the engines.
TEST_F(RandomTilingTest, TilesAreFoundWheneverTheCompilerWasPromisedSome) {
  uint32_t tiled = 0;
  for (uint32_t i = 0; i < CountCommands() && !HasFailure(); ++i) {
    const TilingSettings settings = DrawSettings();
    const CommandGroup commands = DrawGroup();
    const auto results = SearchTiles(settings, commands);
    if (HasTiles(settings, commands, {.skipPitches = false})) {
      EXPECT_EQ(results.size(), commands.size());
    }
    tiled += !results.empty();

    // Each result has one or several candidates, and the indices of the best ones.
    for (size_t k = 0; k < results.size(); ++k) {
      for (const uint32_t index : results[k].indices) {
        ASSERT_LT(index, results[k].candidates.size());
      }
      for (const TileEncodeConfig& config : results[k].candidates) {
        EXPECT_TRUE(CheckTileRules(settings.target, commands[k], config).isValid);
      }
    }
  }
  // If hardly any commands had tiles, the checks above would have tested little.
  EXPECT_GT(tiled, CountCommands() / 3);
}

// Normally, the search skips most tiles that are too large. It must find the same tiles as a
// thorough search, which tries each tile.
TEST_F(RandomTilingTest, TheQuickSearchFindsTheTilesOfTheThoroughOne) {
  for (uint32_t i = 0; i < CountCommands() / 2 && !HasFailure(); ++i) {
    const TilingSettings settings = DrawSettings();
    const CommandGroup commands = DrawGroup(/*largest=*/i % 4 == 0 ? 200 : 40);
    EXPECT_EQ(HasTiles(settings, commands, {}),
              HasTiles(settings, commands, {}, SearchStyle::Thorough));
    EXPECT_TRUE(SearchTiles(settings, commands) ==
                SearchTiles(settings, commands, SearchStyle::Thorough));
  }
}

// CanTile and FindTiles remember their latest answers for all threads. Here, eight threads ask the
// same questions at once, and must get the same answers.
TEST_F(RandomTilingTest, ThreadsGetTheSameAnswers) {
  std::vector<std::pair<TilingSettings, CommandGroup>> questions;
  for (uint32_t i = 0; i < CountCommands() / 3; ++i) {
    questions.emplace_back(DrawSettings(), DrawGroup());
  }

  // Each thread writes all of its answers to a string: whether there are tiles, and their heights.
  std::array<std::string, 8> answers;
  std::vector<std::thread> threads;
  for (std::string& answer : answers) {
    threads.emplace_back([&] {
      for (const auto& [settings, commands] : questions) {
        answer += CanTile(settings, commands) ? "y" : "n";
        for (const TilingResult& result : FindTiles(settings, commands)) {
          answer += std::to_string(result.current().oTile.h);
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_THAT(answers, testing::Each(answers[0]));
}

}  // namespace
}  // namespace quiren::zuna::V1_X::tile
