#include <fmt/ranges.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "host/platform/LogRecords.h"
#include "host/platform/Properties.h"
#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/tiles/TileJobsFile.h"
#include "tests/proprietary/backends/kipu/RandomNetwork.h"

namespace quiren::kipu::test {
namespace {

// Compiles random networks with tiles that come from a file.
class TileJobsFileTest : public testing::Test {
 protected:
  ~TileJobsFileTest() override { std::remove(path.c_str()); }

  struct Compiled {
    explicit Compiled(const RandomNetwork& network) : memory(network.network, network.config) {}

    MemCtrl memory;
    std::optional<TileJobPlan> plan;
  };

  // Compiles with tiles of the compiler's choice, and writes them to the file.
  Compiled Compile(const RandomNetwork& network) {
    Compiled made(network);
    made.plan = BuildTileJobs(made.memory, network.operations, network.groups);
    if (made.plan) WriteTileJobs(path, network.network, made.plan->fusions);
    groups.clear();
    for (const OpFusionConfig& fusion : made.plan->fusions) groups.push_back(fusion.ops);
    return made;
  }
  Compiled CompileFromFile(const RandomNetwork& network) {
    host::SetSystemProperty("debug.quiren.kipu.KIPUNDFByConfig", "1");
    host::SetSystemProperty("debug.quiren.kipu.KIPUTileJobsPath", path);
    host::TakeLogRecords();
    Compiled made(network);
    made.plan = BuildTileJobs(made.memory, network.operations, groups);
    return made;
  }

  const std::string path =
      testing::TempDir() + "kipu-tile-jobs-" + std::to_string(getpid()) + ".csv";
  std::vector<std::vector<uint32_t>> groups;
};

// Describes what a record does. Memory requests have other ids in each compilation, so they are
// numbered here.
std::string Describe(const MemCtrl& memory, TileOp& record) {
  const auto number = [&](Id& handle) {
    const auto found = memory.GetRequests().find(handle);
    if (found != memory.GetRequests().end()) {
      handle = 1000000 + std::distance(memory.GetRequests().begin(), found);
    }
  };
  if (record.kind == TileOp::Kind::kCopy) {
    auto& copy = static_cast<DmaCopyOp&>(record);
    number(copy.srcHandle);
    number(copy.dstHandle);
  } else if (record.kind == TileOp::Kind::kPad) {
    number(static_cast<PadOp&>(record).handle);
  } else {
    TileJob& job = *static_cast<KernelOp&>(record).job;
    for (TensorTile& tile : job.inputs) number(tile.buffer);
    for (TensorTile& tile : job.outputs) number(tile.buffer);
  }
  return ToText(memory.GetNetwork(), record);
}

TEST_F(TileJobsFileTest, TilesFromAFileGiveTheSameRecords) {
  for (uint32_t seed = 0; seed < 200; ++seed) {
    const RandomNetwork network(seed);
    const Compiled made = Compile(network), read = CompileFromFile(network);
    ASSERT_TRUE(made.plan && read.plan) << seed << host::TakeLogTexts().back();
    const auto &records = made.plan->copyOps, &others = read.plan->copyOps;
    ASSERT_EQ(records.size(), others.size()) << seed;
    for (size_t i = 0; i < records.size(); ++i) {
      ASSERT_EQ(Describe(made.memory, *records[i]), Describe(read.memory, *others[i])) << seed;
      if (records[i]->kind != TileOp::Kind::kKernel) continue;
      const auto& inputs = static_cast<const KernelOp&>(*records[i]).job->inputs;
      const auto& otherInputs = static_cast<const KernelOp&>(*others[i]).job->inputs;
      for (size_t j = 0; j < inputs.size(); ++j) {
        ASSERT_EQ(inputs[j].padEnable, otherInputs[j].padEnable) << seed;
        ASSERT_EQ(inputs[j].padMode, otherInputs[j].padMode) << seed;
        if (!inputs[j].padEnable) continue;
        ASSERT_EQ(inputs[j].padValue, otherInputs[j].padValue) << seed;
      }
    }
  }
}

// Returns what is wrong with the results of a plan, or an empty text.
std::string FindFault(const RandomNetwork& network, const MemCtrl& memory,
                      const TileJobPlan& plan) {
  try {
    TileMachine machine(memory,
                        RunMemoryPlan(memory, network.config.l1Capacity, network.config.l2Capacity),
                        network.GetKernel());
    for (const auto& [id, bytes] : network.contents) machine.Set(id, bytes);
    machine.Run(plan.copyOps, 1);
    for (const auto& [id, bytes] : network.Compute()) {
      const std::vector<uint8_t> computed = machine.Get(id);
      if (!std::equal(bytes.begin(), bytes.end(), computed.begin())) return "wrong numbers";
    }
  } catch (const Fault& fault) {
    return fault.what();
  }
  return "";
}

// Changes a field of the file: removes it, replaces it with text, or changes one of its numbers.
std::string Change(const std::string& field, std::mt19937& random) {
  std::vector<std::string> others = {"", "NA", "x", "-1", "4000000000"};
  const auto numbers = ParseIntList(field);
  for (size_t i = 0; numbers && i < numbers->size(); ++i) {
    for (const int32_t number : {-1, (*numbers)[i] - 1, (*numbers)[i] + 1, 2000000000}) {
      std::vector<int32_t> list = *numbers;
      list[i] = number;
      others.push_back(JoinInts(list));
    }
  }
  return others[random() % others.size()];
}

TEST_F(TileJobsFileTest, AChangedFileIsRefusedOrStillRight) {
  std::mt19937 random(1);
  uint32_t refused = 0, accepted = 0;
  for (uint32_t seed = 0; seed < 60; ++seed) {
    const RandomNetwork network(seed);
    Compile(network);
    CsvTable table;
    ASSERT_TRUE(ReadCsv(path, table));
    for (int i = 0; i < 60; ++i) {
      CsvTable changed = table;
      const size_t line = random() % table.size(), column = random() % table[0].size();
      if (i % 20 == 0) {
        changed.erase(changed.begin() + line);
      } else if (i % 20 == 10) {  // a whole tile
        std::erase_if(changed, [&](const std::vector<std::string>& row) {
          return std::equal(row.begin(), row.begin() + 2, table[line].begin());
        });
      } else {
        changed[line][column] = Change(table[line][column], random);
      }
      std::remove(path.c_str());  // to empty one takes longer
      WriteCsv(path, changed);
      const Compiled made = CompileFromFile(network);
      ++(made.plan ? accepted : refused);
      if (!made.plan || table[0][column].starts_with("Pad ")) continue;  // what the border holds
      // Skips plans whose buffers would need more memory than the test should take.
      if (RunMemoryPlan(made.memory, 0, 0).dramTotal > 1 << 16) continue;
      ASSERT_EQ(FindFault(network, made.memory, *made.plan), "")
          << fmt::format("seed {}, line {}, {}: {}", seed, line + 1, table[0][column],
                         fmt::join(changed[std::min(line, changed.size() - 1)], ","));
    }
  }
  EXPECT_GT(refused, 1000);
  EXPECT_GT(accepted, 100);
}

// Moves tiles within their buffers, if they need rows that were kept from the tile before.
TEST_F(TileJobsFileTest, MovedTilesAreRefusedOrStillRight) {
  for (uint32_t seed = 0; seed < 200; ++seed) {
    const RandomNetwork network(seed);
    Compile(network);
    CsvTable table;
    ASSERT_TRUE(ReadCsv(path, table));
    const auto getColumn = [&](std::string_view tag) {
      return std::ranges::find(table[0], tag) - table[0].begin();
    };
    const size_t place = getColumn("IO Data Offset"), loads = getColumn("Load Data");
    for (size_t line = 1; line < table.size(); ++line) {
      const auto loaded = ParseIntList(table[line][loads]);
      if (!loaded || std::ranges::count(*loaded, 0) == ssize_t(loaded->size())) continue;
      const std::vector<int32_t> offset = *ParseIntList(table[line][place]);
      for (size_t d = 0; d < offset.size(); ++d) {
        CsvTable changed = table;
        std::vector<int32_t> moved = offset;
        ++moved[d];
        changed[line][place] = JoinInts(moved);
        std::remove(path.c_str());  // to empty one takes longer
        WriteCsv(path, changed);
        const Compiled made = CompileFromFile(network);
        if (!made.plan) continue;
        ASSERT_EQ(FindFault(network, made.memory, *made.plan), "") << seed << " " << line;
      }
    }
  }
}

}  // namespace
}  // namespace quiren::kipu::test
