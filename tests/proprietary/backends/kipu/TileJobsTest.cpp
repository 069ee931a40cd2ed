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

// Dimensions of the images in these tests, which have the extents {batch, rows, columns, channels}.
constexpr size_t kRows = 1, kColumns = 2;

// Builds small networks, and cuts them into tiles. These have the size that the test gives, unless
// it sets `searches`.
class TileJobsTest : public quiren::test::GraphTest {
 protected:
  ~TileJobsTest() override { host::ResetSystemProperties(); }

  // Adds an operation that slides a window over an image of one channel. `rows` and `columns` say
  // how large the window is in these dimensions, how far it moves, and how wide the border around
  // the image is. `tile` is the smallest part of the image that the operation accepts.
  qir::Tensor* AddWindow(qir::Tensor* x, Window rows, Window columns, const Shape& tile) {
    qir::Shape result = x->shape;
    result[kRows] = rows.CountResults(result[kRows]);
    result[kColumns] = columns.CountResults(result[kColumns]);
    return AddOperation({x}, result, TestOperation::Kind::kWindow, {{}, rows, columns, {}}, tile);
  }
  // Adds an operation that computes each element of its result from the elements at the same
  // position in all operands.
  qir::Tensor* AddElements(std::vector<qir::Tensor*> operands, const Shape& tile) {
    return AddOperation(operands, operands[0]->shape, TestOperation::Kind::kElements,
                        std::vector<Window>(tile.size()), tile);
  }
  qir::Tensor* AddOperation(const std::vector<qir::Tensor*>& operands, const qir::Shape& result,
                            TestOperation::Kind kind, const std::vector<Window>& windows,
                            const Shape& tile) {
    TestOperation& made = made_.emplace_back(kind, windows, /*channelDimension=*/3);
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
      made.tiling.kernelH = windows[kRows].size;
      made.tiling.kernelW = windows[kColumns].size;
      made.tiling.strideH = windows[kRows].stride;
      made.tiling.strideW = windows[kColumns].stride;
    }
    for (const Window& window : windows) made.tiling.pads.emplace_back(window.before, window.after);
    made.tiling.skipSearch = !searches;
    made.tiling.padEnable = fillsBorders;
    made.rowUnit = rowUnit;
    return Add<qir::CommonCustomLayer>(result, operands);
  }

  // Compiles the network. Each group lists operations, by index, that should run together, tile by
  // tile. Returns std::nullopt if the compiler refuses the network.
  std::optional<TileJobPlan> TryToBuild(const std::vector<std::vector<uint32_t>>& groups) {
    network = NetworkInfo(graph);
    std::vector<KipuOp> operations(made_.size());
    for (size_t i = 0; i < made_.size(); ++i) {
      operations[i].operation.reset(&made_[i]);
      operations[i].tiling = made_[i].tiling;
    }
    return BuildTileJobs(memory, operations, groups);
  }
  // Compiles the network like TryToBuild(), and stores the result in `plan`.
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
  // Returns which part of its first input, or of its result, an operation reads or writes in each
  // tile. For example, "4+3" stands for 3 rows from row 4 on, if `dimension` is kRows.
  std::vector<std::string> GetTiles(uint32_t op, size_t dimension, bool isInput) const {
    return Describe(op, [&](const TileJob& job) {
      const TensorTile& tile = isInput ? job.inputs[0] : job.outputs[0];
      return fmt::format("{}+{}", tile.tileOffset[dimension], tile.tileShape[dimension]);
    });
  }
  // Returns all copies of a DmaCopyOp::CopyKind, in their order.
  std::vector<const DmaCopyOp*> FindCopies(uint32_t kind) const {
    std::vector<const DmaCopyOp*> copies;
    for (const auto& op : plan.copyOps) {
      if (op->kind != TileOp::Kind::kCopy) continue;
      const auto& copy = static_cast<const DmaCopyOp&>(*op);
      if (copy.copyKind == kind) copies.push_back(&copy);
    }
    return copies;
  }

  // Properties of the operations that are added next.
  bool searches = false;      // whether the compiler may enlarge the tiles
  bool fillsBorders = false;  // whether borders must be filled before the kernel runs
  int32_t rowUnit = 1;        // the length of a buffer's rows must be a multiple of it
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
  std::deque<TestOperation> made_;  // the operations of the network, in their order
};

// A window of 5 rows slides over an image of 8 rows, which is cut into tiles of 3, 3 and 2 rows. A
// window that ends in the first row of a tile begins 4 rows above it. So each tile but the last one
// saves rows, which the next tile loads.
TEST_F(TileJobsTest, WindowsNeedRowsOfTheTileBefore) {
  AddOutput(AddWindow(AddInput({1, 8, 8, 1}), /*rows=*/{.size = 5, .before = 2, .after = 2},
                      /*columns=*/{}, /*tile=*/{1, 3, 8, 1}));
  Build({{0}});

  // The first tile only has 3 rows to save. The second tile loads all of them, so its data begins
  // at the top of the image, and has the border of 2 rows above it, too. It saves 4 rows: its own
  // 3, and one of those that it has loaded.
  EXPECT_THAT(Describe(/*op=*/0,
                       [](const TileJob& job) {
                         const TensorTile& tile = job.inputs[0];
                         return fmt::format("loads {}, saves {}, border {}", tile.loadData[kRows],
                                            tile.saveData[kRows], tile.padding[kRows].first);
                       }),
              ElementsAre("loads 0, saves 3, border 2", "loads 3, saves 4, border 2",
                          "loads 4, saves 0, border 0"));

  // Each result needs 2 rows above and below its own. The second tile computes the first row again,
  // because it has all that this row needs.
  EXPECT_THAT(GetTiles(/*op=*/0, kRows, /*isInput=*/false), ElementsAre("0+1", "0+4", "4+4"));
}

// A window of 3 columns slides over an image of 61 columns, which is cut into tiles of 30 columns.
// For the windows at its sides, each tile also gets a column of its neighbour.
TEST_F(TileJobsTest, TilesOfWindowsOverlapInTheirColumns) {
  AddOutput(AddWindow(AddInput({1, 4, 61, 1}), /*rows=*/{},
                      /*columns=*/{.size = 3, .before = 1, .after = 1}, /*tile=*/{1, 4, 30, 1}));
  Build({{0}});
  // The second tile has the columns 30 to 59, and one more on each side. The last of these is the
  // last column of the image, so there is no third tile.
  EXPECT_THAT(GetTiles(/*op=*/0, kColumns, /*isInput=*/true), ElementsAre("0+31", "29+32"));
}

TEST_F(TileJobsTest, CopiesEachTileOnceIfAnOperationReadsATensorTwice) {
  qir::Tensor* x = AddInput({1, 6, 4, 1});
  AddOutput(AddElements({x, x}, /*tile=*/{1, 2, 4, 1}));
  Build({{0}});
  // 6 rows in tiles of 2 rows need 3 copies, not 3 for each operand.
  EXPECT_EQ(FindCopies(DmaCopyOp::kTileInput).size(), 3);
}

// A custom layer can say that only the first columns of its images hold data. Here, these are 5 of
// 8 columns. Copies to and from the buffers in which the kernel computes leave out the others.
TEST_F(TileJobsTest, CopiesOnlyColumnsThatHoldData) {
  qir::Tensor* x = AddElements({AddInput({4, 8})}, /*tile=*/{4, 5});
  // The text {"width":5}.
  x->GetProducer()->As<qir::CommonCustomLayer>()->customData = {'{', '"', 'w', 'i', 'd', 't',
                                                                'h', '"', ':', '5', '}'};
  AddOutput(x);
  Build({{0}});

  // A pitch has the extents of a whole buffer.
  const DmaCopyOp& in = *FindCopies(DmaCopyOp::kPreload).at(0);
  EXPECT_THAT((std::array{in.copyShape, in.srcPitch, in.dstPitch}),
              ElementsAre(Shape{4, 5}, Shape{4, 8}, Shape{4, 5}));
  const DmaCopyOp& out = *FindCopies(DmaCopyOp::kRemap).at(0);
  EXPECT_THAT((std::array{out.copyShape, out.srcPitch, out.dstPitch}),
              ElementsAre(Shape{4, 5}, Shape{4, 5}, Shape{4, 8}));
}

// The first operation runs in 20 tiles of one row, but its last tile has no results. The second
// operation reads all results, so it must wait until those of the last tile but one are copied.
TEST_F(TileJobsTest, TheNextFusionWaitsForTheLastResults) {
  qir::Tensor* x = AddWindow(AddInput({1, 20, 4, 1}), /*rows=*/{.size = 3, .stride = 2},
                             /*columns=*/{}, /*tile=*/{1, 1, 4, 1});
  AddOutput(AddElements({x}, /*tile=*/{1, 9, 4, 1}));
  Build({{0}, {1}});  // each operation is a fusion of its own

  // The window has 3 rows and moves by 2. So it fits 9 times into 20 rows, and the last time, it
  // reads the rows 16 to 18. Row 19 gives no result.
  EXPECT_EQ(GetTiles(/*op=*/0, kRows, /*isInput=*/false)[18], "8+1");
  EXPECT_EQ(GetTiles(/*op=*/0, kRows, /*isInput=*/false)[19], "9+0");

  // The second operation begins with a copy of all results to its own buffer (kPreload),
  // which must wait for the last copy of the first operation's results.
  const TileOp* last = FindCopies(DmaCopyOp::kTileOutput).back();
  EXPECT_EQ(last->tileIndex, 18);
  EXPECT_THAT(FindCopies(DmaCopyOp::kPreload)[0]->deps, Contains(last));
}

// Two windows read the input in the same buffer, but may want different values around it. So the
// border for the second one can only be filled when the first one is done.
TEST_F(TileJobsTest, ABorderChangesOnlyWhenItsReaderIsDone) {
  searches = fillsBorders = true;
  qir::Tensor* x = AddInput({1, 8, 8, 1});
  const Window window = {.size = 3, .before = 1, .after = 1};
  for (int i = 0; i < 2; ++i) AddOutput(AddWindow(x, window, window, /*tile=*/{1, 8, 8, 1}));
  // A group of operations only runs together if one of its inputs can be cut into tiles. The
  // windows need their whole input, so a third operation reads an input that can be cut.
  AddOutput(AddElements({AddInput({1, 8, 8, 1})}, /*tile=*/{1, 1, 8, 1}));
  Build({{0, 1, 2}});
  ASSERT_EQ(plan.fusions.size(), 1);  // all three run together

  // The second fill must wait for the first kernel, which reads the first border.
  std::vector<const TileOp*> fills, kernels;
  for (const auto& op : plan.copyOps) {
    if (op->kind == TileOp::Kind::kPad) fills.push_back(op.get());
    if (op->kind == TileOp::Kind::kKernel) kernels.push_back(op.get());
  }
  ASSERT_EQ(fills.size(), 2);
  EXPECT_THAT(fills[1]->deps, Contains(kernels[0]));
}

// Developers can set how many elements are added to each row of the buffers for inputs and outputs.
// The compiler must refuse numbers above 4096, and rows whose length doesn't fit in an int32_t.
TEST_F(TileJobsTest, RefusesRowsThatAreTooLong) {
  // The operation rounds the length of each row up to this number of elements, 2^31 - 48.
  rowUnit = 2147483600;
  AddOutput(AddElements({AddInput({1, 8, 8, 1})}, /*tile=*/{1, 1, 8, 1}));
  // Sets the property `key` to `shift`, the number of additional elements in each row. Returns the
  // reason why the compiler then refuses the network.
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
  // The largest int64_t.
  EXPECT_EQ(getReason("debug.quiren.kipu.KIPUOutPitchShift", "9223372036854775807"),
            "ERROR: [KPIU Tiling] VYKNN_KIPU_OUT_PITCH_SHIFT is 9223372036854775807, but can't be "
            "more than 4096");
  // 48 elements may be added, but they make the rows of this operation 2^31 elements long. The
  // largest int32_t is 2^31 - 1.
  EXPECT_EQ(getReason(in, "48"),
            "ERROR: OP[0] can't have a buffer with rows of 2147483648 elements");
}

// The compiler tries larger and larger tiles, until their buffers fill nine tenths of L1.
TEST_F(TileJobsTest, TilesGrowUntilTheirBuffersFillL1) {
  config.l1Size = 384 * 1024;
  searches = true;
  AddOutput(AddElements({AddInput({1, 1024, 64, 1})}, /*tile=*/{1, 1, 64, 1}));
  // Stands for memory that an operation has requested for itself.
  const Id own = memory.CreateMemoryRequest(/*size=*/100, /*first=*/0, /*last=*/0, kDramOnly,
                                            kReadWrite, "own", /*leadingShift=*/0);
  Build({{0}});

  // The input and the result have two buffers each, which their tiles use in turn. A row has 64
  // floats, or 256 bytes. Four buffers of 345 rows take 353,280 bytes, and nine tenths of L1 are
  // 353,894 bytes.
  EXPECT_THAT(GetTiles(/*op=*/0, kRows, /*isInput=*/true),
              ElementsAre("0+345", "345+345", "690+334"));

  // There are five requests: `own`, and those for the four buffers. The search has also tried
  // smaller tiles, but must not leave requests for their buffers behind.
  EXPECT_EQ(memory.GetRequestedMemSize(own), 100);
  EXPECT_EQ(memory.GetRequests().size(), 5);
}

// A window computes `y` from `x`, and a second operation reads both. These two can't run together,
// tile by tile: for each row of `y`, the window also reads the next row of `x`. So a tile of `x`
// and the tile of `y` that is computed from it have different rows, and the second operation can't
// combine them.
TEST_F(TileJobsTest, DoesNotFuseAWindowWithAReaderOfItsInputAndResult) {
  qir::Tensor* x = AddInput({1, 16, 4, 1});
  qir::Tensor* y = AddWindow(x, /*rows=*/{.size = 3, .before = 1, .after = 1}, /*columns=*/{},
                             /*tile=*/{1, 1, 4, 1});
  AddOutput(AddElements({x, y}, /*tile=*/{1, 1, 4, 1}));
  Build({{0, 1}});
  // Each operation runs alone, and computes its whole result at once.
  ASSERT_EQ(plan.fusions.size(), 2);
  for (const OpFusionConfig& fusion : plan.fusions) EXPECT_EQ(fusion.tileJobs.size(), 1);
}

}  // namespace
}  // namespace quiren::kipu::test
