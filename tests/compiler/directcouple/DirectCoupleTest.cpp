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

CompilerOptions MakeOptions(const std::string& mode) {
  const std::vector<std::string> arguments = {"program", "--direct-couple=" + mode};
  return CompilerOptions(*GlobalOptions().Parse(arguments));
}

TEST(DirectCoupleModesTest, ReadsTheOption) {
  using enum DirectCoupleMode;
  const struct {
    const char* option;
    std::map<DirectCoupleMode, std::string> modes;
  } kCases[] = {
      {"ISP:smp:2", {{kIsp, "smp:2"}}},
      {"isp:SMP:2", {{kIsp, "SMP:2"}}},
      {"isp:smp:2,isp:smp:4,init", {{kIsp, "smp:2"}, {kInit, ""}}},
      {"video:1", {{kOther, "1"}}},
  };
  for (const auto& [option, modes] : kCases) {
    EXPECT_EQ(ParseDirectCoupleModes(MakeOptions(option)), modes) << option;
  }
  EXPECT_THAT(ParseDirectCoupleModes(CompilerOptions()), IsEmpty());
}

// The pairs are numbered in this order, once for each direction.
TEST(HSETableTest, NumbersPairsOfGroups) {
  HSETable table;
  for (uint32_t id : kIspSemaphores) table.Reserve(id);
  const std::vector<uint8_t> zuna = {1, 2}, edma = {3, 4};
  ASSERT_TRUE(table.RegisterGroupPairs(zuna));
  ASSERT_TRUE(table.AllocateBetween(edma, zuna));
  const std::pair<uint8_t, uint8_t> kPairs[] = {{1, 2}, {2, 1}, {3, 1}, {1, 3}, {3, 2},
                                                {2, 3}, {4, 1}, {1, 4}, {4, 2}, {2, 4}};
  for (uint32_t id = 0; id < std::size(kPairs); ++id) {
    EXPECT_EQ(table.Lookup(kPairs[id].first, kPairs[id].second), id);
  }
  EXPECT_EQ(table.Lookup(3, 4), std::nullopt);
}

TEST(HSETableTest, HasEnoughSemaphoresForFiveCores) {
  const std::vector<uint8_t> zuna = {1, 2, 3, 4, 5, 6}, edma = {7, 8};
  for (size_t cores : {5, 6}) {
    HSETable table;
    for (uint32_t id : kIspSemaphores) table.Reserve(id);
    const std::span groups(zuna.data(), cores);
    EXPECT_TRUE(table.RegisterGroupPairs(groups));
    EXPECT_EQ(table.AllocateBetween(edma, groups), cores == 5);
    EXPECT_TRUE(table.IsTaken(27));
    EXPECT_EQ(table.IsTaken(28), cores == 6);
  }
}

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
// form to raw sensor data.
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

  void NoteTile(Layer& layer, int32_t row, int32_t column) {
    SetAnnotation(context, layer, "TileIndex", MakeList({0, row, column, 0}));
    SetAnnotation(context, layer, "BranchId",
                  context.CreateAnnotation(qir::AnnotationKind::Int64, row * 2 + column));
  }

  // A tile has 4 rows of 8 pixels, or `lastHeight` rows in the last row of tiles, with 4 channels.
  // `bayer` converts the result to sensor data. With `sums`, EDMA adds two results of ZUNA in each
  // tile.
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

  Tensor* Join(llvm::ArrayRef<Tensor*> parts, const qir::Dimensions& dims, uint32_t axis) {
    Tensor* joined = Add<qir::ConcatLayer>({qir::DataType::Float32, dims}, parts, axis);
    SetAnnotation(context, *joined->GetProducer(), "IsBranchJointLayer",
                  context.CreateBoolAnnotation());
    return joined;
  }

  bool Run(const std::string& mode,
           std::vector<TargetId::Kind> kinds = {TargetId::ZUNA_3_0, TargetId::EDMA_3_0}) {
    CompilerOptions options = MakeOptions(mode);
    options.targets = std::move(kinds);
    host::TakeLogRecords();
    return ISPPass(options).Run(graph);
  }

  int64_t Read(const Layer& layer, const char* note) {
    const AnnotationValue* value = layer.annotations.Find(note);
    return value ? value->integer : -1;
  }

  // Returns the layers of one tile with their execution groups, such as "Slice@1". Layers that wake
  // or wait also have the number of their semaphore: "Wake7@1 Wait7@4".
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

TEST_F(ISPPassTest, GivesEveryTileAnOutputOfItsOwn) {
  AddTiledGraph(4, 2);
  ASSERT_TRUE(Run("isp:smp:2"));
  EXPECT_TRUE(graph.Verify());
  ASSERT_EQ(graph.outputs.size(), 8u);
  EXPECT_EQ(graph.outputs[7]->GetInput(0)->shape.dims(), (qir::Dimensions{1, 8, 16, 1}));

  // Core 1 has the even rows, core 2 the odd ones; EDMA delivers from its second group.
  EXPECT_EQ(Describe(0, 0),
            "Wait29@1 Wait30@1 Wake0@1 Slice@1 ReLU@1 Wake7@1 Wait7@4 RGBToBayer@4 Output@4 ");
  EXPECT_EQ(Describe(1, 0),
            "Wait0@2 Slice@2 ReLU@2 Wake9@2 Wait9@4 RGBToBayer@4 Wake31@4 Output@4 ");
  EXPECT_EQ(Describe(2, 1),
            "Wait30@1 Wake0@1 Slice@1 ReLU@1 Wake7@1 Wait7@4 RGBToBayer@4 Output@4 ");

  // How often the layers of the pack use each semaphore.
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
  EXPECT_EQ(ids[29], 2);
  EXPECT_EQ(ids[30], 4);
  EXPECT_EQ(ids[31], 4);
}

TEST_F(ISPPassTest, NoStepOfThePlanMixesExecutionGroups) {
  AddTiledGraph(4, 2);
  ASSERT_TRUE(Run("isp:smp:2"));
  qir::ExtractPlanInfoPass hints;
  ASSERT_TRUE(hints.Run(context.GetModule()));
  CompilerOptions options;
  options.targets = {TargetId::ZUNA_3_0, TargetId::EDMA_3_0};
  const ExecutionPlan plan =
      FindExecutionPlan(context.GetModule(), CreateTargets(options), hints.planInfo);
  ASSERT_EQ(plan.steps.size(), 1u);
  std::set<std::pair<TargetId::Kind, int64_t>> groups;
  for (const ExecutionStep& step : plan.steps[0]) {
    const int64_t group = Read(step.subgraph->front(), "groupId");
    groups.emplace(step.target, group);
    for (const Layer& layer : *step.subgraph) {
      if (layer.Is<qir::OutputLayer>()) continue;  // the planner adds some without a group
      EXPECT_EQ(Read(layer, "groupId"), group);
    }
  }
  EXPECT_THAT(groups,
              ElementsAre(std::pair(TargetId::EDMA_3_0, 4), std::pair(TargetId::ZUNA_3_0, 1),
                          std::pair(TargetId::ZUNA_3_0, 2)));
}

TEST_F(ISPPassTest, ComputesTheSameNumbers) {
  AddTiledGraph(4, 2, /*bayer=*/false, /*lastHeight=*/3);
  const auto before = test::GraphRunner::Run(graph, -1, 1);
  ASSERT_TRUE(Run("isp:smp:2", {TargetId::EDMA_3_0, TargetId::ZUNA_3_0}));
  for (Layer& layer : llvm::make_early_inc_range(graph)) {
    if (layer.Is<qir::WaitLayer, qir::WakeLayer>()) graph.Erase(&layer);
  }
  const auto tiles = test::GraphRunner::Run(graph, -1, 1);
  ASSERT_EQ(tiles.size(), 8u);
  // The tiles leave column by column. A row of a tile has 8 pixels of 4 channels, one of the
  // image 16.
  for (size_t i = 0; i < tiles.size(); ++i) {
    const size_t row = i % 4, column = i / 4;
    for (size_t j = 0; j < tiles[i].size(); ++j) {
      ASSERT_EQ(tiles[i][j], before[0][((row * 4 + j / 32) * 16 + column * 8) * 4 + j % 32]);
    }
  }
}

// The two cores work on neighbouring rows of tiles, so the third row has no partner.
TEST_F(ISPPassTest, CouplesAnOddNumberOfRows) {
  AddTiledGraph(3, 2);
  ASSERT_TRUE(Run("isp:smp:2"));
  EXPECT_EQ(Describe(2, 0),
            "Wait30@1 Slice@1 ReLU@1 Wake7@1 Wait7@4 RGBToBayer@4 Wake31@4 Output@4 ");
}

// EDMA needs the results of both the slice and the ReLU, and waits once for the two.
TEST_F(ISPPassTest, TensorsThatGoToAnotherGroupTogetherShareASignal) {
  AddTiledGraph(4, 2, /*bayer=*/false, /*lastHeight=*/4, /*sums=*/true);
  ASSERT_TRUE(Run("isp:smp:2"));
  EXPECT_EQ(Describe(1, 0),
            "Wait0@2 Slice@2 ReLU@2 Wake9@2 Wait9@4 ElementWiseAdd@4 Wake31@4 Output@4 ");
}

TEST_F(ISPPassTest, RefusesALastRowOfTilesThatIsHigherThanTheOthers) {
  AddTiledGraph(4, 2, /*bayer=*/true, /*lastHeight=*/5);
  EXPECT_FALSE(Run("isp:smp:2"));
  EXPECT_THAT(
      host::TakeLogTexts(),
      Contains("ERROR: The output at W: 0 , H: 3 should have the height equal to or smaller "
               "than that at W: 0, H: 0"));
  EXPECT_EQ(graph.outputs.size(), 1u);
  EXPECT_TRUE(graph.Verify());
}

TEST_F(ISPPassTest, ACompilationRunsItInIspModeButNotWithInit) {
  for (const auto& [mode, expected] : {std::pair("isp:smp:2", true), {"init,isp:smp:2", false}}) {
    const CompilerOptions options = MakeOptions(mode);
    const qir::PassPipeline pipeline = BuildQirPipeline(options);
    EXPECT_EQ(
        llvm::any_of(pipeline.passes, [](const auto& pass) { return pass->name == "ISPPass"; }),
        expected);
  }
}

struct Refusal {
  std::string mode;
  int32_t rows;
  std::string message;
  std::vector<TargetId::Kind> kinds = {TargetId::ZUNA_3_0, TargetId::EDMA_3_0};
};
class ISPPassRefusalTest : public ISPPassTest, public testing::WithParamInterface<Refusal> {};

TEST_P(ISPPassRefusalTest, LogsTheReason) {
  const auto& [mode, rows, message, kinds] = GetParam();
  AddTiledGraph(rows, 2);
  EXPECT_FALSE(Run(mode, kinds));
  EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: " + message));
  EXPECT_TRUE(graph.Verify());
}

INSTANTIATE_TEST_SUITE_P(
    All, ISPPassRefusalTest,
    testing::Values(
        Refusal{"isp:smp:2", 2, "Column 0 has odd number of WAIT_ISP = 1"},
        Refusal{"isp:smp:6", 4, "No available HSEID"},
        Refusal{"isp:smp", 4, "Lack of SMPCore in SMP mode."},
        Refusal{"isp:smp:1", 4, "SMP core number should be at least two."},
        Refusal{"isp:smp:two", 4, "InitDirectCouplePreference failed"},
        Refusal{"isp:smp:2000000000", 4, "InitDirectCouplePreference failed"},
        Refusal{"isp:SMP:2", 4, "Encounter undefined ISP Direct Couple preference"},
        Refusal{"isp:smp:2", 4, "InitSupportedTargetListOfDirectCouple failed", {TargetId::NEON}},
        Refusal{"isp:smp:2", 4, "Encounter layer has UnknownTarget :", {TargetId::ZUNA_3_0}}));

}  // namespace
}  // namespace quiren::compiler
