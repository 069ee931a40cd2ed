#include <deque>

#include "tests/proprietary/backends/kipu/TileMachine.h"
#include "tests/support/GraphTest.h"

namespace quiren::kipu::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Tests TileMachine, with which other tests execute the copies, fills and kernels ("records") that
// the compiler lists.
//
// The kernel of this test adds each row of a tensor to the one above and the one below. The tensor
// has the rows {1, 2}, {3, 4}, {5, 6} and {7, 8}, and a border of 100s above and below. The result
// is computed in two tiles, which use the same buffer one after the other.
class TileMachineTest : public quiren::test::GraphTest {
 protected:
  TileMachineTest() {
    // The kind of layer doesn't matter, because MakeMachine() provides the kernel.
    AddOutput(Add<qir::ReLULayer>({AddInput(qir::Shape(qir::DataType::UInt8, {4, 2}))}));
    network = NetworkInfo(graph);
    input = network.GetLayerInputs(0)[0];
    result = network.GetLayerOutputs(0)[0];
    buffer = memory.CreateMemoryRequest(/*size=*/8, /*first=*/0, /*last=*/0, kL1First, kReadWrite,
                                        /*name=*/"", /*leadingShift=*/3);

    // Rows 0 and 1 of the result need the border above, and rows 0 to 2 of the input.
    const Borders above = {{1, 0}, {0, 0}};
    AddCopy(/*row=*/0, /*rowInBuffer=*/1);
    AddFill(above);
    AddKernel(/*row=*/0, above, /*resultRow=*/0);

    // Rows 2 and 3 of the result need rows 1 to 3 of the input, and the border below.
    const Borders below = {{0, 1}, {0, 0}};
    AddCopy(/*row=*/1, /*rowInBuffer=*/0);
    AddFill(below);
    AddKernel(/*row=*/1, below, /*resultRow=*/2);
  }

  // Adds a record that waits for the one before it. Its name begins with its index: "2_KERNEL".
  template <typename T>
  T& AddRecord(const char* name) {
    auto record = std::make_unique<T>();
    T& added = *record;
    added.name = std::to_string(records.size()) + name;
    if (!records.empty()) added.deps = {records.back().get()};
    records.push_back(std::move(record));
    return added;
  }
  // Copies three rows of the input to the buffer, from `row` on.
  void AddCopy(int32_t row, int32_t rowInBuffer) {
    auto& copy = AddRecord<DmaCopyOp>("_COPY");
    copy.srcHandle = input;
    copy.dstHandle = buffer;
    copy.srcOffset = {row, 0};
    copy.dstOffset = {rowInBuffer, 0};
    copy.srcPitch = copy.dstPitch = {4, 2};
    copy.copyShape = {3, 2};
    copy.elementBytes = 1;
  }
  // Fills the border in the buffer with 100s. `padding` has the width of the border before and
  // after the data, for each dimension.
  void AddFill(const Borders& padding) {
    auto& fill = AddRecord<PadOp>("_FILL");
    fill.handle = buffer;
    fill.regionShape = fill.pitch = {4, 2};
    fill.dataOffset = {0, 0};
    fill.padding = padding;
    fill.padValue = 100;
    fill.elementBytes = 1;
  }
  // Computes two rows of the result, from `resultRow` on. The buffer has three rows of the input
  // for that, from `row` on, and the border `padding`.
  void AddKernel(int32_t row, const Borders& padding, int32_t resultRow) {
    auto& kernel = AddRecord<KernelOp>("_KERNEL");
    kernel.job = &jobs.emplace_back();
    TensorTile& from = kernel.job->inputs.emplace_back(input, Shape{3, 2}, Shape{row, 0});
    from.buffer = buffer;
    from.pitch = {4, 2};
    from.padding = padding;
    TensorTile& to = kernel.job->outputs.emplace_back(result, Shape{2, 2}, Shape{resultRow, 0});
    to.buffer = result;
    to.dataOffset = to.tileOffset;
  }
  template <typename T>
  T& GetRecord(size_t index) {
    return static_cast<T&>(*records[index]);
  }

  TileMachine MakeMachine() {
    TileMachine machine(memory, RunMemoryPlan(memory, /*l1Capacity=*/16, /*l2Capacity=*/0),
                        [](uint32_t, const auto& inputs, const auto& outputs) {
                          outputs[0].Fill([&](const Position& position) {
                            uint32_t sum = 0;
                            for (int32_t row = -1; row <= 1; ++row) {
                              sum += inputs[0].Read(position + Position{0, 0, row, 0});
                            }
                            return sum;
                          });
                        });
    machine.Set(input, {1, 2, 3, 4, 5, 6, 7, 8});
    return machine;
  }
  // Executes the records. Returns the message of the Fault that the machine throws, or an empty
  // text.
  std::string FindFault() {
    try {
      MakeMachine().Run(records, /*seed=*/0);
    } catch (const Fault& fault) {
      return fault.what();
    }
    return "";
  }

  NetworkInfo network;
  KIPURuntimeConfig config;
  MemCtrl memory{network, config};
  Id input, result, buffer;
  Records records;
  std::deque<TileJob> jobs;
};

TEST_F(TileMachineTest, CopiesFillsAndKernelsAreExecuted) {
  TileMachine machine = MakeMachine();
  machine.Run(records, /*seed=*/0);
  // The first column is 100 + 1 + 3, 1 + 3 + 5, 3 + 5 + 7 and 5 + 7 + 100.
  EXPECT_THAT(machine.Get(result), ElementsAre(104, 106, 9, 12, 15, 18, 112, 114));
  EXPECT_EQ(machine.FindRace(records), "");
}

TEST_F(TileMachineTest, AMissingDependencyGivesWrongResults) {
  // The copy for the second tile no longer waits until the kernel has read the first tile.
  records[3]->deps.clear();
  TileMachine machine = MakeMachine();

  // In the order of the list, the result is still right.
  machine.Run(records, /*seed=*/0);
  EXPECT_EQ(machine.Get(result)[0], 100 + 1 + 3);

  // If 3_COPY is more urgent than 2_KERNEL, the kernel finds the rows of the second tile.
  machine.Run(records, /*urgency=*/{5, 4, 2, 3, 1, 0}, /*seed=*/0);
  EXPECT_EQ(machine.Get(result)[0], 3 + 5 + 7);

  // Byte 3 is the first one of the buffer, in front of which `leadingShift` keeps 3 bytes free.
  EXPECT_EQ(machine.FindRace(records),
            "3_COPY writes byte 3 that 2_KERNEL reads, and doesn't wait for it");
}

// Each case spoils the first kernel, 2_KERNEL, which is sound otherwise. Messages have positions
// with four dimensions: row 2 of the tensor is [0 0 2 0].
TEST_F(TileMachineTest, AKernelWithWrongTilesOrDependenciesIsAFault) {
  struct Case {
    std::function<void()> spoil;
    const char* fault;  // a part of the expected message
  };
  TensorTile& from = GetRecord<KernelOp>(2).job->inputs[0];
  TensorTile& to = GetRecord<KernelOp>(2).job->outputs[0];
  const TensorTile soundFrom = from, soundTo = to;
  for (const Case& c : {
           // The tile lacks a row that the kernel reads: the last one, or the border above.
           Case{[&] { from.tileShape = {2, 2}; }, "reads [0 0 2 0], the tile is"},
           Case{[&] {
                  from.tileShape = {4, 2};
                  from.padding = {{0, 0}, {0, 0}};
                },
                "reads [0 0 -1 0], the tile is"},
           // Only a tile that begins with row 0 can have a border above.
           Case{[&] { from.tileOffset = {1, 0}; }, "rows 1 to 4 of 4, with a border of 1 and 0"},
           // The tile doesn't fit into the buffer, which has 4 rows of 2 bytes.
           Case{[&] { from.dataOffset = {1, 0}; }, "[0 0 4 0] lies outside of"},
           Case{[&] { from.pitch = {4, 3}; }, "[1 1 4 3] in 8 bytes"},
           // The result has only 4 rows.
           Case{[&] { to.tileOffset = {3, 0}; }, "rows 3 to 5 of 4"},
           // There is no buffer 0.
           Case{[&] { to.buffer = 0; }, "0 has no memory"},
           // A record may only wait for earlier ones.
           Case{[&] { records[2]->deps = {records[3].get()}; }, "waits for what stands behind"},
       }) {
    c.spoil();
    EXPECT_THAT(FindFault(), HasSubstr(c.fault));
    from = soundFrom;
    to = soundTo;
  }
}

}  // namespace
}  // namespace quiren::kipu::test
