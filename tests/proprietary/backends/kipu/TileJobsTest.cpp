#include <deque>

#include "host/platform/LogRecords.h"
#include "host/platform/Properties.h"
#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/tiles/TileJobs.h"
#include "tests/proprietary/backends/kipu/TestOperation.h"
#include "tests/support/GraphTest.h"

namespace quiren::kipu::test {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using Window = TestOperation::Window;

// Builds small networks, and cuts them into tiles of the size that the test gives.
class TileJobsTest : public quiren::test::GraphTest {
 protected:
  ~TileJobsTest() override { host::ResetSystemProperties(); }

  // Adds sliding windows over an image of one channel. `tile` is the smallest part of the image
  // that the operation accepts.
  qir::Tensor* AddWindow(qir::Tensor* x, Window rows, Window columns, const Shape& tile) {
    qir::Shape result = x->shape;
    result[1] = rows.CountResults(result[1]);
    result[2] = columns.CountResults(result[2]);
    return AddOperation({x}, result, TestOperation::Kind::kWindow, {{}, rows, columns, {}}, tile);
  }
  qir::Tensor* AddElements(std::vector<qir::Tensor*> operands, const Shape& tile) {
    return AddOperation(operands, operands[0]->shape, TestOperation::Kind::kElements,
                        std::vector<Window>(tile.size()), tile);
  }
  qir::Tensor* AddOperation(const std::vector<qir::Tensor*>& operands, const qir::Shape& result,
                            TestOperation::Kind kind, const std::vector<Window>& windows,
                            const Shape& tile) {
    TestOperation& made = made_.emplace_back(kind, windows, 3);
    const auto describe = [](const qir::Shape& shape) {
      KipuTensorDesc description;
      description.dimensions = MakeShape(shape);
      return description;
    };
    for (const qir::Tensor* operand : operands) {
      made.info.description.inputs.push_back(describe(operand->shape));
      made.tiling.basicTileShapes.push_back(tile);
    }
    made.info.description.outputs.push_back(describe(result));
    made.tiling.tileType = kind == TestOperation::Kind::kElements ? 1 : 2;
    if (kind == TestOperation::Kind::kWindow) {
      made.tiling.kernelH = windows[1].size;
      made.tiling.kernelW = windows[2].size;
      made.tiling.strideH = windows[1].stride;
      made.tiling.strideW = windows[2].stride;
    }
    for (const Window& window : windows) made.tiling.pads.emplace_back(window.before, window.after);
    made.tiling.skipSearch = !searches;
    made.tiling.padEnable = fillsBorders;
    made.rowUnit = rowUnit;
    return Add<qir::CommonCustomLayer>(result, operands);
  }

  std::optional<TileJobPlan> TryToBuild(const std::vector<std::vector<uint32_t>>& groups) {
    network = NetworkInfo(graph);
    std::vector<KipuOp> operations(made_.size());
    for (size_t i = 0; i < made_.size(); ++i) {
      operations[i].operation.reset(&made_[i]);
      operations[i].tiling = made_[i].tiling;
    }
    return BuildTileJobs(memory, operations, groups);
  }
  void Build(const std::vector<std::vector<uint32_t>>& groups) {
    auto made = TryToBuild(groups);
    ASSERT_TRUE(made);
    plan = std::move(*made);
  }

  // Returns a text for each tile of an operation, in their order.
  template <class Function>
  std::vector<std::string> Describe(uint32_t op, const Function& function) const {
    std::vector<std::string> texts;
    for (const OpFusionConfig& fusion : plan.fusions) {
      for (const std::vector<TileJob>& jobs : fusion.tileJobs) {
        for (const TileJob& job : jobs) {
          if (job.op == op) texts.push_back(function(job));
        }
      }
    }
    return texts;
  }
  std::vector<std::string> GetTiles(uint32_t op, size_t dimension, bool isInput) const {
    return Describe(op, [&](const TileJob& job) {
      const TensorTile& tile = isInput ? job.inputs[0] : job.outputs[0];
      return fmt::format("{}+{}", tile.tileOffset[dimension], tile.tileShape[dimension]);
    });
  }
  std::vector<const DmaCopyOp*> FindCopies(uint32_t kind) const {
    std::vector<const DmaCopyOp*> copies;
    for (const auto& op : plan.copyOps) {
      if (op->kind != TileOp::Kind::kCopy) continue;
      const auto& copy = static_cast<const DmaCopyOp&>(*op);
      if (copy.copyKind == kind) copies.push_back(&copy);
    }
    return copies;
  }

  bool searches = false;  // for larger tiles
  bool fillsBorders = false;
  int32_t rowUnit = 1;  // rows of buffers are a multiple of it
  NetworkInfo network;
  KIPURuntimeConfig config = [] {
    KIPURuntimeConfig made;
    made.l1Size = made.l1Capacity = 65536;
    made.l2Size = made.l2Capacity = 65536;
    return made;
  }();
  MemCtrl memory{network, config};
  TileJobPlan plan;

 private:
  std::deque<TestOperation> made_;
};

TEST_F(TileJobsTest, WindowsNeedRowsOfTheTileBefore) {
  AddOutput(AddWindow(AddInput({1, 8, 8, 1}), {5, 1, 2, 2}, {}, {1, 3, 8, 1}));
  Build({{0}});
  EXPECT_THAT(Describe(0,
                       [](const TileJob& job) {
                         const TensorTile& tile = job.inputs[0];
                         return fmt::format("loads {}, saves {}, border {}", tile.loadData[1],
                                            tile.saveData[1], tile.padding[1].first);
                       }),
              ElementsAre("loads 0, saves 3, border 2", "loads 3, saves 4, border 2",
                          "loads 4, saves 0, border 0"));
  // The second tile computes the first row again, because it has all that this row needs.
  EXPECT_THAT(GetTiles(0, 1, false), ElementsAre("0+1", "0+4", "4+4"));
}

TEST_F(TileJobsTest, TilesOfWindowsOverlapInTheirColumns) {
  AddOutput(AddWindow(AddInput({1, 4, 61, 1}), {}, {3, 1, 1, 1}, {1, 4, 30, 1}));
  Build({{0}});
  EXPECT_THAT(GetTiles(0, 2, true), ElementsAre("0+31", "29+32"));
}

TEST_F(TileJobsTest, ATensorThatIsReadTwiceIsCopiedOnce) {
  qir::Tensor* x = AddInput({1, 6, 4, 1});
  AddOutput(AddElements({x, x}, {1, 2, 4, 1}));
  Build({{0}});
  EXPECT_EQ(FindCopies(DmaCopyOp::kTileInput).size(), 3);
}

TEST_F(TileJobsTest, RowsMayBeShorterThanThoseOfTheirBuffer) {
  qir::Tensor* x = AddElements({AddInput({4, 8})}, {4, 5});
  x->GetProducer()->As<qir::CommonCustomLayer>()->customData = {'{', '"', 'w', 'i', 'd', 't',
                                                                'h', '"', ':', '5', '}'};
  AddOutput(x);
  Build({{0}});
  const DmaCopyOp& in = *FindCopies(DmaCopyOp::kPreload).at(0);
  EXPECT_THAT((std::array{in.copyShape, in.srcPitch, in.dstPitch}),
              ElementsAre(Shape{4, 5}, Shape{4, 8}, Shape{4, 5}));
  const DmaCopyOp& out = *FindCopies(DmaCopyOp::kRemap).at(0);
  EXPECT_THAT((std::array{out.copyShape, out.srcPitch, out.dstPitch}),
              ElementsAre(Shape{4, 5}, Shape{4, 5}, Shape{4, 8}));
}

TEST_F(TileJobsTest, TheNextFusionWaitsForTheLastResults) {
  qir::Tensor* x = AddWindow(AddInput({1, 20, 4, 1}), {3, 2}, {}, {1, 1, 4, 1});
  AddOutput(AddElements({x}, {1, 9, 4, 1}));
  Build({{0}, {1}});
  EXPECT_EQ(GetTiles(0, 1, false)[18], "8+1");
  EXPECT_EQ(GetTiles(0, 1, false)[19], "9+0");
  const TileOp* last = FindCopies(DmaCopyOp::kTileOutput).back();
  EXPECT_EQ(last->tileIndex, 18);
  EXPECT_THAT(FindCopies(DmaCopyOp::kPreload)[0]->deps, Contains(last));
}

// Two windows read the input in the same buffer, but may want different values around it. So the
// border for the second one can only be filled when the first one is done.
TEST_F(TileJobsTest, ABorderChangesOnlyWhenItsReaderIsDone) {
  searches = fillsBorders = true;
  qir::Tensor* x = AddInput({1, 8, 8, 1});
  for (int i = 0; i < 2; ++i) AddOutput(AddWindow(x, {3, 1, 1, 1}, {3, 1, 1, 1}, {1, 8, 8, 1}));
  AddOutput(AddElements({AddInput({1, 8, 8, 1})}, {1, 1, 8, 1}));  // only what can be cut joins
  Build({{0, 1, 2}});
  ASSERT_EQ(plan.fusions.size(), 1);
  std::vector<const TileOp*> fills, kernels;
  for (const auto& op : plan.copyOps) {
    if (op->kind == TileOp::Kind::kPad) fills.push_back(op.get());
    if (op->kind == TileOp::Kind::kKernel) kernels.push_back(op.get());
  }
  ASSERT_EQ(fills.size(), 2);
  EXPECT_THAT(fills[1]->deps, Contains(kernels[0]));
}

TEST_F(TileJobsTest, RowsThatNoBufferHasAreRefused) {
  rowUnit = 2147483600;
  AddOutput(AddElements({AddInput({1, 8, 8, 1})}, {1, 1, 8, 1}));
  const auto getReason = [&](const char* key, const char* shift) {
    host::SetSystemProperty(key, shift);
    host::TakeLogRecords();
    EXPECT_FALSE(TryToBuild({{0}}));
    host::ResetSystemProperties();
    return host::TakeLogTexts().back();
  };
  const char* const in = "debug.quiren.kipu.KIPUInPitchShift";
  EXPECT_EQ(getReason(in, "4097"),
            "ERROR: [KPIU Tiling] VYKNN_KIPU_IN_PITCH_SHIFT is 4097, but can't be more than 4096");
  EXPECT_EQ(getReason("debug.quiren.kipu.KIPUOutPitchShift", "9223372036854775807"),
            "ERROR: [KPIU Tiling] VYKNN_KIPU_OUT_PITCH_SHIFT is 9223372036854775807, but can't be "
            "more than 4096");
  EXPECT_EQ(getReason(in, "48"),
            "ERROR: OP[0] can't have a buffer with rows of 2147483648 elements");
}

TEST_F(TileJobsTest, TilesGrowUntilTheirBuffersFillL1) {
  config.l1Size = 393216;
  searches = true;
  AddOutput(AddElements({AddInput({1, 1024, 64, 1})}, {1, 1, 64, 1}));
  const Id own = memory.CreateMemoryRequest(100, 0, 0, kDramOnly, kReadWrite, "own", 0);
  Build({{0}});
  // Four buffers with 345 rows of 256 bytes each fill nine tenths of L1.
  EXPECT_THAT(GetTiles(0, 1, true), ElementsAre("0+345", "345+345", "690+334"));
  // The search has removed its own requests, but not those of operations.
  EXPECT_EQ(memory.GetRequestedMemSize(own), 100);
  EXPECT_EQ(memory.GetRequests().size(), 5);
}

TEST_F(TileJobsTest, AnAdditionAroundAWindowRunsAlone) {
  qir::Tensor *x = AddInput({1, 16, 4, 1}), *y = AddWindow(x, {3, 1, 1, 1}, {}, {1, 1, 4, 1});
  AddOutput(AddElements({x, y}, {1, 1, 4, 1}));
  Build({{0, 1}});
  ASSERT_EQ(plan.fusions.size(), 2);
  for (const OpFusionConfig& fusion : plan.fusions) EXPECT_EQ(fusion.tileJobs.size(), 1);
}

}  // namespace
}  // namespace quiren::kipu::test
