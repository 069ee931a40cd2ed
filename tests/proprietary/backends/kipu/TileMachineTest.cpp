#include <deque>

#include "tests/proprietary/backends/kipu/TileMachine.h"
#include "tests/support/GraphTest.h"

namespace quiren::kipu::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The kernel adds each row of a tensor to the one above and the one below. The tensor has a border,
// and is computed in two tiles, which use the same buffer one after the other.
class TileMachineTest : public quiren::test::GraphTest {
 protected:
  TileMachineTest() {
    AddOutput(Add<qir::ReLULayer>({AddInput(qir::Shape(qir::DataType::UInt8, {4, 2}))}));
    network = NetworkInfo(graph);
    input = network.GetLayerInputs(0)[0];
    result = network.GetLayerOutputs(0)[0];
    buffer = memory.CreateMemoryRequest(8, 0, 0, kL1First, kReadWrite, "", 3);

    AddCopy(0, 1);
    AddFill({{1, 0}, {0, 0}});
    AddKernel(0, {{1, 0}, {0, 0}}, 0);
    AddCopy(1, 0);
    AddFill({{0, 1}, {0, 0}});
    AddKernel(1, {{0, 1}, {0, 0}}, 2);
  }

  // Adds a record that waits for the one before it.
  template <typename T>
  T& AddRecord(const char* name) {
    auto record = std::make_unique<T>();
    T& added = *record;
    added.name = std::to_string(records.size()) + name;
    if (!records.empty()) added.deps = {records.back().get()};
    records.push_back(std::move(record));
    return added;
  }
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
  void AddFill(const Borders& padding) {
    auto& fill = AddRecord<PadOp>("_FILL");
    fill.handle = buffer;
    fill.regionShape = fill.pitch = {4, 2};
    fill.dataOffset = {0, 0};
    fill.padding = padding;
    fill.padValue = 100;
    fill.elementBytes = 1;
  }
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
    TileMachine machine(memory, RunMemoryPlan(memory, 16, 0),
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
  std::string FindFault() {
    try {
      MakeMachine().Run(records, 0);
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
  machine.Run(records, 0);
  EXPECT_THAT(machine.Get(result), ElementsAre(104, 106, 9, 12, 15, 18, 112, 114));
  EXPECT_EQ(machine.FindRace(records), "");
}

TEST_F(TileMachineTest, AMissingDependencyGivesWrongResults) {
  records[3]->deps.clear();
  TileMachine machine = MakeMachine();
  machine.Run(records, 0);
  EXPECT_EQ(machine.Get(result)[0], 104);
  machine.Run(records, {5, 4, 2, 3, 1, 0}, 0);
  EXPECT_EQ(machine.Get(result)[0], 3 + 5 + 7);
  EXPECT_EQ(machine.FindRace(records),
            "3_COPY writes byte 3 that 2_KERNEL reads, and doesn't wait for it");
}

TEST_F(TileMachineTest, AccessOutsideOfATileIsAFault) {
  struct Case {
    std::function<void()> spoil;
    const char* fault;
  };
  TensorTile& from = GetRecord<KernelOp>(2).job->inputs[0];
  TensorTile& to = GetRecord<KernelOp>(2).job->outputs[0];
  const TensorTile soundFrom = from, soundTo = to;
  for (const Case& c : {
           Case{[&] { from.tileShape = {2, 2}; }, "reads [0 0 2 0], the tile is"},
           Case{[&] {
                  from.tileShape = {4, 2};
                  from.padding = {{0, 0}, {0, 0}};
                },
                "reads [0 0 -1 0], the tile is"},
           Case{[&] { from.tileOffset = {1, 0}; }, "rows 1 to 4 of 4, with a border of 1 and 0"},
           Case{[&] { from.dataOffset = {1, 0}; }, "[0 0 4 0] lies outside of"},
           Case{[&] { from.pitch = {4, 3}; }, "[1 1 4 3] in 8 bytes"},
           Case{[&] { to.tileOffset = {3, 0}; }, "rows 3 to 5 of 4"},
           Case{[&] { to.buffer = 0; }, "0 has no memory"},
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
