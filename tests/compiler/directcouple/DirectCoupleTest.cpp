#include <gmock/gmock.h>

#include <map>
#include <set>

#include "compiler/Compiler.h"
#include "compiler/directcouple/HSETable.h"
#include "compiler/directcouple/ISPPass.h"
#include "compiler/planner/ExecutionPlanner.h"
#include "host/platform/LogRecords.h"
#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"
#include "tests/support/TestTarget.h"

namespace quiren::compiler {
namespace {

using qir::AnnotationValue;
using qir::Layer;
using qir::Tensor;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

// The numbers of the semaphores that are reserved for the image processor.
constexpr uint32_t kIspSemaphores[] = {29, 30, 31};

// Returns the options for "--direct-couple=MODE". For instance, "isp:smp:2" couples two cores of
// ZUNA with the camera's image processor (ISP).
CompilerOptions MakeOptions(const std::string& mode) {
  const std::vector<std::string> arguments = {"program", "--direct-couple=" + mode};
  return CompilerOptions(*GlobalOptions().Parse(arguments));
}

// Each mode has a name and a value: the text behind the first colon.
TEST(DirectCoupleModesTest, ReadsTheOption) {
  using enum DirectCoupleMode;
  const struct {
    const char* option;
    std::map<DirectCoupleMode, std::string> modes;
  } kCases[] = {
      {"ISP:smp:2", {{kIsp, "smp:2"}}},
      {"isp:SMP:2", {{kIsp, "SMP:2"}}},
      // If a mode is given twice, its first value counts.
      {"isp:smp:2,isp:smp:4,init", {{kIsp, "smp:2"}, {kInit, ""}}},
      {"video:1", {{kOther, "1"}}},
  };
  for (const auto& [option, modes] : kCases) {
    EXPECT_EQ(ParseDirectCoupleModes(MakeOptions(option)), modes) << option;
  }
  EXPECT_THAT(ParseDirectCoupleModes(CompilerOptions()), IsEmpty());
}

// Execution groups are cores of ZUNA (here 1 and 2) and directions of EDMA (3 and 4). Any two that
// may have to wait for each other get two semaphores, one for each direction.
TEST(HSETableTest, NumbersPairsOfGroups) {
  HSETable table;
  for (uint32_t id : kIspSemaphores) table.Reserve(id);
  const std::vector<uint8_t> zuna = {1, 2}, edma = {3, 4};
  ASSERT_TRUE(table.RegisterGroupPairs(zuna));
  ASSERT_TRUE(table.AllocateBetween(edma, zuna));

  // By the semaphore `id`, the group kPairs[id].first wakes the group kPairs[id].second.
  const std::pair<uint8_t, uint8_t> kPairs[] = {{1, 2}, {2, 1}, {3, 1}, {1, 3}, {3, 2},
                                                {2, 3}, {4, 1}, {1, 4}, {4, 2}, {2, 4}};
  for (uint32_t id = 0; id < std::size(kPairs); ++id) {
    EXPECT_EQ(table.Lookup(kPairs[id].first, kPairs[id].second), id);
  }
  EXPECT_EQ(table.Lookup(3, 4), std::nullopt) << "the groups of EDMA don't wake each other";
}

// The first core needs 2 semaphores for each other core, and each core needs 2 for each of the 2
// groups of EDMA. So 5 cores need 2 * 4 + 5 * 2 * 2 = 28 semaphores, and 6 cores need 34. There are
// 32, but the image processor has 3 of these.
TEST(HSETableTest, HasEnoughSemaphoresForFiveCores) {
  const std::vector<uint8_t> zuna = {1, 2, 3, 4, 5, 6}, edma = {7, 8};
  for (size_t cores : {5, 6}) {
    HSETable table;
    for (uint32_t id : kIspSemaphores) table.Reserve(id);
    const std::span groups(zuna.data(), cores);
    EXPECT_TRUE(table.RegisterGroupPairs(groups));
    EXPECT_EQ(table.AllocateBetween(edma, groups), cores == 5);
    // 5 cores take the semaphores 0 to 27. 6 cores take all before they run out.
    EXPECT_TRUE(table.IsTaken(27));
    EXPECT_EQ(table.IsTaken(28), cores == 6);
  }
}

// Semaphores have the numbers 0 to 31.
TEST(HSETableTest, LogsWhatCannotBeReserved) {
  HSETable table;
  table.Reserve(30);
  host::TakeLogRecords();
  table.Reserve(30);
  table.Reserve(32);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: HSEID 30 has already been allocated.",
                          "ERROR: Invalid hseId 32, which exceeds the HSETable size."));
}

// Graphs that were cut into tiles. ZUNA computes the tiles, and EDMA converts the image that they
// form to raw sensor data (Bayer).
class ISPPassTest : public test::GraphTest {
 protected:
  ISPPassTest() {
    targets.Add(TargetId::QVM, [](const Layer&) { return false; });
    targets.Add(TargetId::ZUNA_3_0, [](const Layer& layer) {
      return !layer.Is<qir::RGBToBayerLayer, qir::ElementWiseAddLayer>();
    });
    targets.Add(TargetId::EDMA_3_0, [](const Layer& layer) {
      return layer.Is<qir::RGBToBayerLayer, qir::ElementWiseAddLayer, qir::WaitLayer,
                      qir::WakeLayer, qir::OutputLayer>();
    });
  }

  const AnnotationValue* MakeList(llvm::ArrayRef<int32_t> values) {
    std::vector<const AnnotationValue*> elements;
    for (const int32_t value : values) {
      elements.push_back(context.CreateAnnotation(qir::AnnotationKind::Int32, value));
    }
    return context.CreateAnnotation(elements);
  }

  // Annotates the layer with the tile that it computes.
  void NoteTile(Layer& layer, int32_t row, int32_t column) {
    SetAnnotation(context, layer, "TileIndex", MakeList({0, row, column, 0}));
    SetAnnotation(context, layer, "BranchId",
                  context.CreateAnnotation(qir::AnnotationKind::Int64, row * 2 + column));
  }

  // Adds a graph whose image is cut into `rows` times `columns` tiles, with a ReLU for each. A tile
  // has 4 rows of 8 pixels, or `lastHeight` rows in the last row of tiles, with 4 channels. `bayer`
  // converts the result to sensor data. With `sums`, EDMA adds two results of ZUNA in each tile.
  void AddTiledGraph(int32_t rows, int32_t columns, bool bayer = true, uint32_t lastHeight = 4,
                     bool sums = false) {
    const uint32_t height = 4 * (rows - 1) + lastHeight, width = 8 * columns;
    Tensor* input = AddInput({1, height, width, 4});

    // Cut the input into tiles, compute each, and join them to rows.
    std::vector<Tensor*> joined;
    Layer* first = nullptr;
    for (int32_t row = 0; row < rows; ++row) {
      std::vector<Tensor*> line;
      for (int32_t column = 0; column < columns; ++column) {
        const uint32_t tileHeight = row == rows - 1 ? lastHeight : 4;
        const qir::Shape shape(qir::DataType::Float32, {1, tileHeight, 8, 4});
        Tensor* slice =
            Add<qir::SliceLayer>(shape, {input, MakeInts({0, row * 4, column * 8, 0}),
                                         MakeInts({1, static_cast<int32_t>(tileHeight), 8, 4})});
        Tensor* relu = Add<qir::ReLULayer>({slice});
        SetAnnotation(context, *slice->GetProducer(), "IsBranchStartLayer",
                      context.CreateBoolAnnotation());
        line.push_back(sums ? Add<qir::ElementWiseAddLayer>({slice, relu}) : relu);
        for (Tensor* result : {slice, relu, line.back()}) {
          NoteTile(*result->GetProducer(), row, column);
        }
        if (!first) first = slice->GetProducer();
      }
      joined.push_back(Join(line, {1, line[0]->shape[1], width, 4}, 2));
    }

    Tensor* output = Join(joined, {1, height, width, 4}, 1);
    const Layer* last = output->GetProducer();
    if (bayer) {
      const qir::Shape raw(qir::DataType::Raw, {1, 2 * height, 2 * width, 1});
      output = Add<qir::RGBToBayerLayer>(raw, {output}, qir::RGBToBayerMode::kBayer12,
                                         qir::Pitch{width, height, 4},
                                         qir::Pitch{3 * width, 2 * height, 1}, NNSize{});
    }
    AddOutput(output);

    // The pass finds the tiles between these two layers.
    const AnnotationValue* interval = MakeList(
        {static_cast<int32_t>(first->GetSerial()), static_cast<int32_t>(last->GetSerial())});
    graph.annotations.Set(context.InternString("SupernodeIntervals"),
                          context.CreateAnnotation(llvm::ArrayRef(interval)));
  }

  // Adds a layer that joins the tiles, or rows of tiles, along `axis`.
  Tensor* Join(llvm::ArrayRef<Tensor*> parts, const qir::Dimensions& dims, uint32_t axis) {
    Tensor* joined = Add<qir::ConcatLayer>({qir::DataType::Float32, dims}, parts, axis);
    SetAnnotation(context, *joined->GetProducer(), "IsBranchJointLayer",
                  context.CreateBoolAnnotation());
    return joined;
  }

  // Runs the pass with the option "--direct-couple=MODE", for a machine with the targets `kinds`.
  // Returns whether it succeeds.
  bool Run(const std::string& mode,
           std::vector<TargetId::Kind> kinds = {TargetId::ZUNA_3_0, TargetId::EDMA_3_0}) {
    CompilerOptions options = MakeOptions(mode);
    options.targets = std::move(kinds);
    host::TakeLogRecords();
    return ISPPass(options).Run(graph);
  }

  // Returns the number in the annotation `note`, or -1 if the layer has no such annotation.
  int64_t Read(const Layer& layer, const char* note) {
    const AnnotationValue* value = layer.annotations.Find(note);
    return value ? value->integer : -1;
  }

  // Returns the layers of one tile with their execution groups, such as "Slice@1". Layers that wake
  // or wait also have the number of their semaphore: "Wake7@1 Wait7@4". With two cores of ZUNA,
  // these are the groups 1 and 2, and EDMA takes their results away in group 4. The semaphores:
  //
  //   0: core 1 wakes core 2
  //   7, 9: core 1 or core 2 wakes EDMA
  //   29: a column of tiles begins
  //   30: the image processor has delivered tiles
  //   31: wakes the image processor, which takes finished tiles
  std::string Describe(int32_t row, int32_t column) {
    std::string text;
    for (const Layer& layer : graph) {
      const auto tile = GetTileIndex(layer);
      if (!tile || tile->row != row || tile->column != column) continue;
      std::string name = layer.GetKindName();
      name.resize(name.size() - 5);
      if (layer.Is<qir::WaitLayer, qir::WakeLayer>()) {
        name += std::to_string(Read(layer, "HSEID"));
      }
      text += fmt::format("{}@{} ", name, Read(layer, "groupId"));
    }
    return text;
  }

  test::TestTargets targets;
};

// Also checks which core computes each tile, and how the cores, EDMA and the image processor wait
// for each other.
TEST_F(ISPPassTest, GivesEveryTileAnOutputOfItsOwn) {
  AddTiledGraph(/*rows=*/4, /*columns=*/2);
  ASSERT_TRUE(Run("isp:smp:2"));
  EXPECT_TRUE(graph.Verify());
  ASSERT_EQ(graph.outputs.size(), 8u);
  // A tile of 4 x 8 pixels becomes sensor data with twice as many rows and columns.
  EXPECT_EQ(graph.outputs[7]->GetInput(0)->shape.dims(), (qir::Dimensions{1, 8, 16, 1}));

  // Core 1 of ZUNA has the even rows of tiles, and core 2 the odd ones. Describe explains the
  // numbers of groups and semaphores.
  EXPECT_EQ(Describe(0, 0),
            "Wait29@1 Wait30@1 Wake0@1 Slice@1 ReLU@1 Wake7@1 Wait7@4 RGBToBayer@4 Output@4 ");
  EXPECT_EQ(Describe(1, 0),
            "Wait0@2 Slice@2 ReLU@2 Wake9@2 Wait9@4 RGBToBayer@4 Wake31@4 Output@4 ");
  EXPECT_EQ(Describe(2, 1),
            "Wait30@1 Wake0@1 Slice@1 ReLU@1 Wake7@1 Wait7@4 RGBToBayer@4 Output@4 ");

  // Count how often each semaphore is used by the layers that take part: those with a "packId".
  std::map<int64_t, int> ids;
  const Layer* first = nullptr;
  for (const Layer& layer : graph) {
    if (Read(layer, "packId") != 1) continue;
    if (!first) first = &layer;
    if (layer.Is<qir::WaitLayer, qir::WakeLayer>()) ++ids[Read(layer, "HSEID")];
  }
  ASSERT_NE(first, nullptr);
  EXPECT_TRUE(first->Is<qir::WaitLayer>());
  EXPECT_EQ(Read(*first, "HSEID"), 29);
  EXPECT_EQ(ids[29], 2) << "once for each column of tiles";
  EXPECT_EQ(ids[30], 4) << "once for each two tiles that the cores compute at the same time";
  EXPECT_EQ(ids[31], 4) << "once for each two tiles that the cores compute at the same time";
}

// An execution group is a core of ZUNA or a direction of EDMA. Groups run at the same time, so each
// step of the plan must belong to a single group.
TEST_F(ISPPassTest, NoStepOfThePlanMixesExecutionGroups) {
  AddTiledGraph(/*rows=*/4, /*columns=*/2);
  ASSERT_TRUE(Run("isp:smp:2"));
  qir::ExtractPlanInfoPass hints;
  ASSERT_TRUE(hints.Run(context.GetModule()));
  CompilerOptions options;
  options.targets = {TargetId::ZUNA_3_0, TargetId::EDMA_3_0};
  const ExecutionPlan plan =
      FindExecutionPlan(context.GetModule(), CreateTargets(options), hints.planInfo);
  ASSERT_EQ(plan.steps.size(), 1u) << "there is one graph";

  std::set<std::pair<TargetId::Kind, int64_t>> groups;
  for (const ExecutionStep& step : plan.steps[0]) {
    const int64_t group = Read(step.subgraph->front(), "groupId");
    groups.emplace(step.target, group);
    for (const Layer& layer : *step.subgraph) {
      if (layer.Is<qir::OutputLayer>()) continue;  // the planner adds some without a group
      EXPECT_EQ(Read(layer, "groupId"), group);
    }
  }
  // EDMA only takes results away here, in group 4. Its group 3 would bring tiles to ZUNA.
  EXPECT_THAT(groups,
              ElementsAre(std::pair(TargetId::EDMA_3_0, 4), std::pair(TargetId::ZUNA_3_0, 1),
                          std::pair(TargetId::ZUNA_3_0, 2)));
}

// After the pass, each tile is an output of its own. Compares it with its part of the old output.
TEST_F(ISPPassTest, ComputesTheSameNumbers) {
  AddTiledGraph(/*rows=*/4, /*columns=*/2, /*bayer=*/false, /*lastHeight=*/3);
  const auto before = test::GraphRunner::Run(graph, /*low=*/-1, /*high=*/1);
  ASSERT_TRUE(Run("isp:smp:2", {TargetId::EDMA_3_0, TargetId::ZUNA_3_0}));
  for (Layer& layer : llvm::make_early_inc_range(graph)) {
    if (layer.Is<qir::WaitLayer, qir::WakeLayer>()) graph.Erase(&layer);
  }
  const auto tiles = test::GraphRunner::Run(graph, /*low=*/-1, /*high=*/1);
  ASSERT_EQ(tiles.size(), 8u);

  // The tiles leave column by column. A row of a tile has 8 pixels of 4 channels, and a row of the
  // image has 16 pixels.
  constexpr size_t kTileRow = 8 * 4, kImageRow = 16 * 4;  // numbers in a row
  for (size_t i = 0; i < tiles.size(); ++i) {
    const size_t row = i % 4, column = i / 4;
    for (size_t j = 0; j < tiles[i].size(); ++j) {
      const size_t y = row * 4 + j / kTileRow;  // in the image: each tile above has 4 rows
      ASSERT_EQ(tiles[i][j], before[0][y * kImageRow + column * kTileRow + j % kTileRow]);
    }
  }
}

// The two cores work on neighbouring rows of tiles, so core 1 computes the third row alone. It
// doesn't wake core 2 for that: "Wake0" is missing. "Wake31" wakes the image processor afterwards.
TEST_F(ISPPassTest, CouplesAnOddNumberOfRows) {
  AddTiledGraph(/*rows=*/3, /*columns=*/2);
  ASSERT_TRUE(Run("isp:smp:2"));
  EXPECT_EQ(Describe(2, 0),
            "Wait30@1 Slice@1 ReLU@1 Wake7@1 Wait7@4 RGBToBayer@4 Wake31@4 Output@4 ");
}

// EDMA, in group 4, adds the results of the slice and the ReLU, which core 2 computes. It waits
// only once for the two: "Wake9" and "Wait9".
TEST_F(ISPPassTest, TensorsThatGoToAnotherGroupTogetherShareASignal) {
  AddTiledGraph(/*rows=*/4, /*columns=*/2, /*bayer=*/false, /*lastHeight=*/4, /*sums=*/true);
  ASSERT_TRUE(Run("isp:smp:2"));
  EXPECT_EQ(Describe(1, 0),
            "Wait0@2 Slice@2 ReLU@2 Wake9@2 Wait9@4 ElementWiseAdd@4 Wake31@4 Output@4 ");
}

TEST_F(ISPPassTest, RefusesALastRowOfTilesThatIsHigherThanTheOthers) {
  AddTiledGraph(/*rows=*/4, /*columns=*/2, /*bayer=*/true, /*lastHeight=*/5);
  EXPECT_FALSE(Run("isp:smp:2"));
  EXPECT_THAT(
      host::TakeLogTexts(),
      Contains("ERROR: The output at W: 0 , H: 3 should have the height equal to or smaller "
               "than that at W: 0, H: 0"));
  EXPECT_EQ(graph.outputs.size(), 1u) << "the tiles must not have got outputs of their own";
  EXPECT_TRUE(graph.Verify());
}

TEST_F(ISPPassTest, ACompilationRunsThePassInIspModeButNotWithInit) {
  for (const auto& [mode, expected] : {std::pair("isp:smp:2", true), {"init,isp:smp:2", false}}) {
    const CompilerOptions options = MakeOptions(mode);
    const qir::PassPipeline pipeline = BuildQirPipeline(options);
    EXPECT_EQ(
        llvm::any_of(pipeline.passes, [](const auto& pass) { return pass->name == "ISPPass"; }),
        expected);
  }
}

// A case that ISPPass refuses.
struct Refusal {
  std::string mode;     // the value of the option "direct-couple"
  int32_t rows;         // of tiles
  std::string message;  // an error that is logged
  // The targets that the compilation may use.
  std::vector<TargetId::Kind> kinds = {TargetId::ZUNA_3_0, TargetId::EDMA_3_0};
};
class ISPPassRefusalTest : public ISPPassTest, public testing::WithParamInterface<Refusal> {};

TEST_P(ISPPassRefusalTest, LogsTheReason) {
  const auto& [mode, rows, message, kinds] = GetParam();
  AddTiledGraph(rows, /*columns=*/2);
  EXPECT_FALSE(Run(mode, kinds));
  EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: " + message));
  EXPECT_TRUE(graph.Verify());
}

INSTANTIATE_TEST_SUITE_P(
    All, ISPPassRefusalTest,
    testing::Values(
        // Two cores compute two rows of tiles at once, so they wait for the image processor once in
        // each column. Only even numbers are allowed.
        Refusal{"isp:smp:2", 2, "Column 0 has odd number of WAIT_ISP = 1"},
        // There are only enough semaphores (HSE) for five cores.
        Refusal{"isp:smp:6", 4, "No available HSEID"},
        // The number of cores is missing, too low, no number, or too high.
        Refusal{"isp:smp", 4, "Lack of SMPCore in SMP mode."},
        Refusal{"isp:smp:1", 4, "SMP core number should be at least two."},
        Refusal{"isp:smp:two", 4, "InitDirectCouplePreference failed"},
        Refusal{"isp:smp:2000000000", 4, "InitDirectCouplePreference failed"},
        // Only "smp" in small letters is known.
        Refusal{"isp:SMP:2", 4, "Encounter undefined ISP Direct Couple preference"},
        // Neither ZUNA nor EDMA may be used.
        Refusal{"isp:smp:2", 4, "InitSupportedTargetListOfDirectCouple failed", {TargetId::NEON}},
        // Without EDMA, no target converts the tiles to sensor data.
        Refusal{"isp:smp:2", 4, "Encounter layer has UnknownTarget :", {TargetId::ZUNA_3_0}}));

}  // namespace
}  // namespace quiren::compiler
