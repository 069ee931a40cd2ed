// Checks tiles that the searches have found: each must have what its layer reads, and data that is
// in use at the same time mustn't overlap on the chip. Nothing here depends on how the searches
// work.
//
// The tests describe a chain of layers by `Flows`, let DoTile search for tiles in which all layers
// of the chain can be computed together, and check the result by `Proof`. A step is one of the
// layers.

#include <gtest/gtest.h>

#include <random>

#include "tests/support/ZunaFlows.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

// Rows or columns [begin, end).
struct Interval {
  int64_t begin = 0, end = 0;
  int64_t size() const { return end - begin; }
  bool Contains(const Interval& other) const { return begin <= other.begin && other.end <= end; }
};

constexpr uint32_t kBufferRowBytes = 256;  // in the convolution buffer
constexpr uint32_t kBanks = 16;            // of the share buffer

enum Axis { kRows, kColumns };
constexpr uint32_t TileSize::* kSides[] = {&TileSize::h, &TileSize::w};  // for each axis

// Returns the rows or columns of a tile. `whole` is the extent of the tensor, at which the last
// tile ends.
Interval GetTile(const TileSeries& tiles, uint32_t TileSize::* side, uint32_t index,
                 int64_t whole) {
  if (index == 0) return {0, std::min<int64_t>(tiles.first.*side, whole)};
  const int64_t begin = tiles.secondStart.*side + int64_t{index - 1} * (tiles.step.*side);
  return {begin, std::min<int64_t>(begin + tiles.next.*side, whole)};
}

// Returns the rows or columns that the layer reads to compute `output`.
Interval GetNeeded(const TileCtx& step, Axis axis, const Interval& output) {
  const bool isRow = axis == kRows;
  const int64_t kernel = isRow ? step.kernel.height : step.kernel.width;
  const int64_t stride = isRow ? step.stride.height : step.stride.width;
  const int64_t dilation = isRow ? step.dilation.height : step.dilation.width;
  const int64_t padding = isRow ? step.padding.top : step.padding.left;
  if (step.kind == Kind::Resize) {
    // It interpolates between two rows or columns.
    const double scale = isRow ? step.scaleY : step.scaleX;
    return {static_cast<int64_t>(output.begin * scale),
            std::min<int64_t>(static_cast<int64_t>((output.end - 1) * scale) + 2,
                              step.input.*kSides[axis])};
  }
  if (step.kind == Kind::TransposedConv) {
    return {
        std::max<int64_t>(output.begin / stride - padding, 0),
        std::min<int64_t>((output.end - 1) / stride - padding + kernel, step.input.*kSides[axis])};
  }
  if (!IsConvolution(step.kind) && step.kind != Kind::Pool) return output;
  return {std::max<int64_t>(output.begin * stride - padding, 0),
          std::min<int64_t>((output.end - 1) * stride - padding + (kernel - 1) * dilation + 1,
                            step.input.*kSides[axis])};
}

// Returns the rows or columns that a tile loads from memory. The first tile begins with the
// padding.
Interval GetLoaded(const TileCtx& step, const TileSeries& tiles, Axis axis, uint32_t index) {
  const auto side = kSides[axis];
  const int64_t begin = index > 0
                            ? tiles.secondStart.*side + int64_t{index - 1} * (tiles.step.*side)
                        : axis == kRows ? -int64_t{step.padding.top}
                                        : -int64_t{step.padding.left};
  return {begin, begin + (index == 0 ? tiles.first : tiles.next).*side};
}

// Checks the tiles of all steps, and the places of their data on the chip.
class Proof {
 public:
  explicit Proof(const TileContext& context) : context_(context) {}

  // Returns the first fault, such as "step 1, tile 2: lacks input", or an empty string.
  std::string FindFault() {
    for (const Axis axis : {kRows, kColumns}) CheckAxis(axis);
    CheckChannels();
    CheckConvolutionBuffer();
    CheckShareBuffer();
    return fault_;
  }

 private:
  // Notes the fault `what` unless `holds` is true, or there already is one.
  void Check(bool holds, std::string_view what, size_t step = 0, size_t tile = 0) {
    if (!holds && fault_.empty()) fault_ = fmt::format("step {}, tile {}: {}", step, tile, what);
  }

  // Follows the tiles through all steps. The tiles of the last step must make its whole output.
  void CheckAxis(Axis axis) {
    const auto side = kSides[axis];
    const auto& steps = context_.steps;
    const auto& cfgs = context_.cfgs;
    const uint32_t count = cfgs.back().counts.*side;
    std::vector<Interval> available(steps.size());  // what each step finds on the chip
    int64_t done = 0;                               // where the last step's output ends so far
    for (uint32_t tile = 0; tile < count; ++tile) {
      Interval made;  // by the step before
      for (size_t i = 0; i < steps.size(); ++i) {
        const Interval output = GetTile(cfgs[i].output, side, tile, steps[i].output.*side);
        Check(output.size() > 0, "is empty", i, tile);
        const Interval needed = GetNeeded(steps[i], axis, output);
        if (i == 0 && steps[0].kind == Kind::Resize) {
          // The loader finds the rows and columns of a resize by itself.
        } else if (i == 0) {
          const Interval loaded = GetLoaded(steps[0], cfgs[0].input, axis, tile);
          Check(loaded.Contains(needed), "loads too little", i, tile);
          // The loader can only pad the end of the last tile.
          const bool endsInInput = loaded.end <= steps[0].input.*side;
          Check(endsInInput || tile + 1 == count, "ends in padding", i, tile);
        } else {
          // Rows or columns that the tile before has left for this one.
          const int64_t kept = axis == kRows ? cfgs[i].history.h : cfgs[i].history.w;
          Interval next = made;
          if (tile > 0 && kept > 0) {
            Check(kept <= available[i].size() && made.begin <= available[i].end, "keeps nothing", i,
                  tile);
            next.begin = std::min(next.begin, available[i].end - kept);
          }
          available[i] = next;
          Check(next.Contains(needed), "lacks input", i, tile);
        }
        largest_[axis].resize(steps.size());
        largest_[axis][i] = std::max(largest_[axis][i], needed.size());
        made = output;
      }
      Check(made.begin == done, "overlaps or leaves a gap", steps.size() - 1, tile);
      done = made.end;
    }
    Check(done == steps.back().output.*side, "the output isn't complete");
  }

  // The tiles of the last step must have all of its output channels.
  void CheckChannels() {
    const TileCfg& cfg = context_.cfgs.back();
    const uint64_t sum = cfg.output.first.c + uint64_t{cfg.output.next.c} * (cfg.counts.c - 1);
    Check(sum >= context_.steps.back().output.c, "channels are missing");
  }

  static bool Overlap(const UnitRange& a, const UnitRange& b) {
    return a.begin < b.end && b.begin < a.end;
  }

  // Inputs and filters must fit into their places, which mustn't overlap while they are in use.
  void CheckConvolutionBuffer() {
    struct Use {
      UnitRange rows;
      size_t step;
    };
    std::vector<Use> weights;
    std::vector<CBPlace::Halves> inputs;
    for (size_t i = 0; i < context_.steps.size(); ++i) {
      const TileCtx& step = context_.steps[i];
      if (!step.UsesConvolutionBuffer()) continue;
      const CBPlace& place = context_.cbPlaces[i];
      const TileSize &first = context_.cfgs[i].output.first, &next = context_.cfgs[i].output.next;
      const uint64_t tile = largest_[kRows][i] * largest_[kColumns][i] * step.input.c;
      Check(place.activations.first.size() * kBufferRowBytes >= tile * step.elementSize,
            "input too large", i);
      const uint64_t inputsPerOutput = IsDepthwise(step.kind) ? 1 : step.input.c;
      const uint64_t filter = inputsPerOutput * step.kernel.width * step.kernel.height *
                              std::min(std::max(first.c, next.c), step.output.c);
      Check(place.weights.first.size() * kBufferRowBytes >= filter * step.elementSize,
            "filter too large", i);
      weights.push_back({place.weights.first, i});
      if (place.weights.second != place.weights.first) weights.push_back({place.weights.second, i});
      inputs.push_back(place.activations);
    }
    for (size_t a = 0; a < weights.size(); ++a) {
      for (size_t b = 0; b < a; ++b) {
        Check(!Overlap(weights[a].rows, weights[b].rows), "filters overlap", weights[a].step);
      }
      for (const CBPlace::Halves& input : inputs) {
        Check(!Overlap(weights[a].rows, input.first) && !Overlap(weights[a].rows, input.second),
              "filter and input overlap", weights[a].step);
      }
    }
    // While a convolution reads its input, that of the next one is loaded. The last convolution of
    // a tile is followed by the first one of the next tile, which uses the second half of its
    // place.
    if (context_.cb.placements.activations == CBMode::Ping) return;
    // The input of a 3-D convolution goes through a ring, and not through two halves.
    if (IsConv3D(context_.steps[0].kind)) return;
    for (uint32_t n = 0; n + 1 < 2 * inputs.size(); ++n) {
      const auto get = [&](uint32_t i) {
        const auto& halves = inputs[i % inputs.size()];
        return i < inputs.size() ? halves.first : halves.second;
      };
      Check(!Overlap(get(n), get(n + 1)), "inputs overlap", n);
    }
  }

  // Only connections that the same engine writes may share banks: their tensors take turns.
  void CheckShareBuffer() {
    struct Use {
      UnitRange banks;
      uint8_t writer;
    };
    std::vector<Use> uses;
    auto place = context_.connectionPlaces.begin();
    for (const EngLinkCtx& connection : context_.connections) {
      const UnitRange banks = *place++;
      if (connection.sb.isDirectLink) continue;
      const auto* ewe = connection.sb.FindConsumerData<EweData>();
      // Second operands are loaded as if by an engine of their own.
      const bool isSecond = connection.sb.producer == kSbl && ewe && ewe->isSecondInput;
      const uint8_t writer = isSecond ? 0 : connection.sb.producer;
      Check(banks.size() > 0 && banks.end <= kBanks, "no banks", uses.size());
      for (const Use& use : uses) {
        Check(use.writer == writer || !Overlap(use.banks, banks), "connections overlap",
              uses.size());
      }
      uses.push_back({banks, writer});
    }
  }

  const TileContext& context_;
  // For each axis and step, the most rows or columns that a tile reads.
  std::vector<int64_t> largest_[2];
  std::string fault_;
};

// `tiled` counts the networks for which there are tiles, and `cut` those of them that have more
// than one tile along their rows or columns.
struct Tally {
  uint32_t tiled = 0, cut = 0;
};

// The layers that DrawAndTile chooses from. Its description of a chain contains these numbers.
enum LayerChoice {
  kConvolution,
  kDepthwise,
  kDilated,
  kPooling,
  kReLU,
  kSum,
  kResize,
  kTransposed
};

// Searches for tiles of a random chain of `layers` layers, and counts the result in `tally`.
// Returns a description of the chain and the fault if the tiles have one. Returns an empty string
// if they have none, or if there are no tiles. `keepsHistory` lets a tile keep rows and columns on
// the chip that the next tile needs again.
std::string DrawAndTile(std::mt19937& random, bool keepsHistory, uint32_t layers, Tally& tally) {
  // Returns one of its arguments. Those that are given several times are more likely.
  const auto draw = [&](auto... choices) {
    const uint32_t list[] = {static_cast<uint32_t>(choices)...};
    return list[random() % std::size(list)];
  };
  TileContext context({.keepsHistory = keepsHistory});
  const uint32_t width = 5 + random() % 150, height = 5 + random() % 150;
  const auto type = draw(0, 1) ? qir::DataType::Int8Symmetric : qir::DataType::Float16;
  Flows flows(context, {width, height, draw(3, 8, 16, 24, 32, 64, 128, 256, 512)}, type);
  std::string text = fmt::format("{}x{}x{} {}", width, height, flows.tensor().c, type);
  for (uint32_t i = 0; i < layers; ++i) {
    const uint32_t kernel = draw(1, 2, 3, 3, 3, 5, 7), stride = draw(1, 1, 1, 2, 2, 3);
    const uint32_t padding = random() % kernel;
    const TileSize& in = flows.tensor();
    // The image must be large enough for the window of a dilated convolution, which spans
    // 2 * kernel - 1 pixels with a dilation of 2.
    if (std::min(in.w, in.h) + padding < 2 * kernel - 1) return "";
    const uint32_t outputs = draw(1, 4, 16, 24, 40, 64, 128, 256, 512);
    StepStatus status;
    // A resize can only follow another layer if tiles keep rows and columns for the next ones.
    const uint32_t layer =
        draw(kConvolution, kConvolution, kConvolution, kDepthwise, kDilated, kPooling, kReLU, kSum,
             keepsHistory ? kResize : kConvolution, kTransposed);
    text +=
        fmt::format("; {} {}x{}/{} pad {} -> {}", layer, kernel, kernel, stride, padding, outputs);
    if (layer == kConvolution) {
      status = flows.Convolve(kernel, stride, padding, outputs);
    } else if (layer == kDepthwise) {
      status = flows.Convolve(kernel, stride, padding, in.c, Kind::Depthwise);
    } else if (layer == kDilated) {
      status = flows.Convolve(kernel, /*stride=*/1, padding, outputs, Kind::DilatedConv,
                              /*dilation=*/2);
    } else if (layer == kPooling) {
      status = flows.Pool(kernel, std::min(stride, kernel), padding);
    } else if (layer == kTransposed) {
      status = flows.Convolve(kernel, stride, /*padding=*/0, outputs, Kind::TransposedConv);
    } else {
      status = layer == kReLU  ? flows.Activate()
               : layer == kSum ? flows.Add()
                               : flows.Resize(/*factor=*/2);
    }
    // Some layers can't be computed together with those before them.
    if (status != StepStatus::Joined) return "";
  }

  context.SetLinksInFlow(/*mayBeDirect=*/true);
  if (!DoTile(context)) return "";
  ++tally.tiled;
  const TileSize& counts = context.cfgs.back().counts;
  tally.cut += counts.w > 1 || counts.h > 1;
  const std::string fault = Proof(context).FindFault();
  return fault.empty() ? "" : text + "\n" + fault + "\n" + DescribeTiles(context);
}

// Here, a convolution and a pool with large windows both have 3 rows and columns of padding on each
// side. The first tile must be so large that the second one doesn't begin in the padding, too.
TEST(TileProof, OnlyTheFirstTileBeginsWithPadding) {
  TileContext context;
  Flows flows(context, {.w = 27, .h = 139, .c = 32}, qir::DataType::Int8Symmetric);
  // `padding` is the sum of both sides.
  ASSERT_EQ(flows.Convolve(/*kernel=*/7, /*stride=*/2, /*padding=*/6, /*outputs=*/256),
            StepStatus::Joined);
  ASSERT_EQ(flows.Pool(/*kernel=*/7, /*stride=*/1, /*padding=*/6), StepStatus::Joined);
  context.SetLinksInFlow(/*mayBeDirect=*/true);
  ASSERT_TRUE(DoTile(context));
  EXPECT_EQ(Proof(context).FindFault(), "");

  // The same holds for 3-D convolutions. The filter of this one leaves little room for the tiles.
  TileContext contextOf3D;
  Flows flowsOf3D(contextOf3D, {.w = 224, .h = 224, .c = 32}, qir::DataType::UInt8Asymmetric);
  ASSERT_EQ(
      flowsOf3D.Convolve(/*kernel=*/7, /*stride=*/1, /*padding=*/6, /*outputs=*/64, Kind::Conv3D),
      StepStatus::Joined);
  contextOf3D.steps[0].filterDepth = 3;
  contextOf3D.SetLinksInFlow(/*mayBeDirect=*/true);
  ASSERT_TRUE(DoTile(contextOf3D));
  EXPECT_EQ(Proof(contextOf3D).FindFault(), "");
}

// Here, the window of a transposed convolution reaches two rows and columns beyond the input. The
// last tile must be so large that the one before it needs none of them.
TEST(TileProof, OnlyTheLastTileEndsWithPadding) {
  TileContext context;
  Flows flows(context, {.w = 96, .h = 96, .c = 56}, qir::DataType::Float16);
  ASSERT_EQ(flows.Convolve(/*kernel=*/4, /*stride=*/4, /*padding=*/0, /*outputs=*/16,
                           Kind::TransposedConv),
            StepStatus::Joined);
  context.SetLinksInFlow(/*mayBeDirect=*/true);
  ASSERT_TRUE(DoTile(context));
  EXPECT_EQ(Proof(context).FindFault(), "");
}

// The result of a pool is stored, but the convolution behind it skips every third row and column of
// this result. So there are no tiles in which both can be computed together, unless a single tile
// is enough.
TEST(TileProof, StoredResultsAreComplete) {
  for (const uint32_t size : {15, 201}) {
    TileContext context;
    Flows flows(context, {.w = size, .h = size, .c = 16}, qir::DataType::UInt8Asymmetric);
    ASSERT_EQ(flows.Pool(/*kernel=*/2, /*stride=*/1, /*padding=*/0), StepStatus::Joined);
    SBCtx& pooled = context.connections.back().sb;
    ASSERT_EQ(flows.Convolve(/*kernel=*/2, /*stride=*/3, /*padding=*/0, /*outputs=*/16),
              StepStatus::Joined);
    pooled.consumers |= kSte;
    pooled.consumerData.push_back(SteData{});
    pooled.isNeverStored = false;
    context.SetLinksInFlow(/*mayBeDirect=*/true);
    EXPECT_EQ(DoTile(context), size == 15) << DescribeTiles(context);
  }
}

// Draws single layers, and chains of two to four layers, and checks the tiles that are found for
// them. More than 500 of each must have several tiles, since a single tile proves little.
TEST(TileProof, TilesOfRandomLayersHaveWhatTheyRead) {
  for (const bool keepsHistory : {false, true}) {
    std::mt19937 random(/*seed=*/7);
    Tally single, chains;
    uint32_t faults = 0;
    for (uint32_t run = 0; run < 12000; ++run) {
      const uint32_t layers = 1 + run % 4;
      const std::string fault =
          DrawAndTile(random, keepsHistory, layers, layers == 1 ? single : chains);
      if (!fault.empty() && ++faults <= 5) ADD_FAILURE() << fault;  // only show the first five
    }
    EXPECT_EQ(faults, 0u);
    EXPECT_GT(single.cut, 500u);
    EXPECT_GT(chains.cut, 500u);
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
