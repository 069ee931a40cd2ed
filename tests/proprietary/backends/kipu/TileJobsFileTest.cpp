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

// Compiles random networks with tiles that come from a file. Developers can write such a file to
// choose the tiles themselves. Each line describes the part of one tensor that an operation reads
// or writes in one tile.
class TileJobsFileTest : public testing::Test {
 protected:
  ~TileJobsFileTest() override { std::remove(path.c_str()); }

  // The result of a compilation. `plan` is std::nullopt if the compiler has refused the file.
  struct Compiled {
    explicit Compiled(const RandomNetwork& network) : memory(network.network, network.config) {}

    MemCtrl memory;
    std::optional<TileJobPlan> plan;
  };

  // Compiles with tiles of the compiler's choice, and writes them to the file `path`.
  Compiled Compile(const RandomNetwork& network) {
    Compiled made(network);
    made.plan = BuildTileJobs(made.memory, network.operations, network.groups);
    groups.clear();
    if (!made.plan) return made;
    WriteTileJobs(path, network.network, made.plan->fusions);
    for (const OpFusionConfig& fusion : made.plan->fusions) groups.push_back(fusion.ops);
    return made;
  }
  // Compiles with the tiles in the file `path`. Compile() must have been called for this network.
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
  // Which operations run together in the latest result of Compile(). CompileFromFile() also needs
  // this, because the compiler only takes the tiles from the file.
  std::vector<std::vector<uint32_t>> groups;
};

// Describes what a record does: a copy, a fill or a kernel. Memory requests have other ids in each
// compilation, so this function replaces these ids in `record` with numbers that can be compared.
std::string Describe(const MemCtrl& memory, TileOp& record) {
  constexpr Id kFirstNumber = 1000000;  // not a small one, which could be the id of a tensor
  const auto number = [&](Id& handle) {
    const auto found = memory.GetRequests().find(handle);
    if (found != memory.GetRequests().end()) {
      handle = kFirstNumber + std::distance(memory.GetRequests().begin(), found);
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

// Compiles each network twice: first with tiles of the compiler's choice, which are written to a
// file, then with the tiles in this file. Both must give the same copies, fills and kernels, here
// called records.
TEST_F(TileJobsFileTest, TilesFromAFileGiveTheSameRecords) {
  for (uint32_t seed = 0; seed < 200; ++seed) {
    const RandomNetwork network(seed);
    const Compiled made = Compile(network), fromFile = CompileFromFile(network);
    ASSERT_TRUE(made.plan && fromFile.plan)
        << seed << " " << testing::PrintToString(host::TakeLogTexts());
    const auto &records = made.plan->copyOps, &others = fromFile.plan->copyOps;
    ASSERT_EQ(records.size(), others.size()) << seed;
    for (size_t i = 0; i < records.size(); ++i) {
      ASSERT_EQ(Describe(made.memory, *records[i]), Describe(fromFile.memory, *others[i])) << seed;

      // Describe() leaves out what the borders of a kernel's inputs are filled with.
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

// Executes the copies, fills and kernels of a plan, and compares the results with those that are
// computed without tiles. Returns what is wrong, or an empty text.
std::string FindFault(const RandomNetwork& network, const MemCtrl& memory,
                      const TileJobPlan& plan) {
  try {
    TileMachine machine(memory,
                        RunMemoryPlan(memory, network.config.l1Capacity, network.config.l2Capacity),
                        network.GetKernel());
    for (const auto& [id, bytes] : network.contents) machine.Set(id, bytes);
    machine.Run(plan.copyOps, /*seed=*/1);
    for (const auto& [id, bytes] : network.Compute()) {
      const std::vector<uint8_t> computed = machine.Get(id);
      if (!std::equal(bytes.begin(), bytes.end(), computed.begin())) return "wrong numbers";
    }
  } catch (const Fault& fault) {
    return fault.what();
  }
  return "";
}

// Returns a random replacement for a field of the file: an empty or another text, a number, or the
// field with one of its numbers changed.
std::string ChangeField(const std::string& field, std::mt19937& random) {
  // "NA" stands for a field that isn't given, and 4000000000 doesn't fit in an int32_t.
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

// Compiles 60 networks with 60 files each. In each file, a random field was changed, or a random
// line or tile was removed. The compiler must refuse such a file, or make a plan of it that gives
// the right results.
TEST_F(TileJobsFileTest, AChangedFileIsRefusedOrStillRight) {
  std::mt19937 random(1);
  uint32_t refused = 0, accepted = 0;
  for (uint32_t seed = 0; seed < 60; ++seed) {
    const RandomNetwork network(seed);
    ASSERT_TRUE(Compile(network).plan) << seed;
    CsvTable table;
    ASSERT_TRUE(ReadCsv(path, table));
    for (int i = 0; i < 60; ++i) {
      CsvTable changed = table;
      const size_t line = random() % table.size(), column = random() % table[0].size();
      bool changesField = false;  // or removes a line or a tile
      if (i % 20 == 0) {
        changed.erase(changed.begin() + line);
      } else if (i % 20 == 10) {
        // The lines of a tile have the same first two fields: the numbers of the fusion and the
        // tile.
        std::erase_if(changed, [&](const std::vector<std::string>& row) {
          return std::equal(row.begin(), row.begin() + 2, table[line].begin());
        });
      } else {
        changesField = true;
        changed[line][column] = ChangeField(table[line][column], random);
      }
      std::remove(path.c_str());  // faster than letting WriteCsv() empty the old file
      WriteCsv(path, changed);

      const Compiled made = CompileFromFile(network);
      ++(made.plan ? accepted : refused);
      if (!made.plan) continue;
      // The columns "Pad Value" and "Pad Mode" say what borders are filled with. If they change,
      // the results may change, too.
      if (changesField && table[0][column].starts_with("Pad ")) continue;
      // Skip plans whose buffers would need more memory than the test should take.
      if (RunMemoryPlan(made.memory, /*l1Capacity=*/0, /*l2Capacity=*/0).dramTotal > 1 << 16) {
        continue;
      }
      ASSERT_EQ(FindFault(network, made.memory, *made.plan), "")
          << fmt::format("seed {}, line {}, {}: {}", seed, line + 1, table[0][column],
                         fmt::join(changed[std::min(line, changed.size() - 1)], ","));
    }
  }
  // Both cases must have occurred often enough.
  EXPECT_GT(refused, 1000);
  EXPECT_GT(accepted, 100);
}

// Some tiles need rows that were kept from the tile before. These rows are copied to the tile's
// buffer, in front of the tile. The test moves each such tile by one element in its buffer, in one
// dimension at a time. The compiler must refuse that, or make a plan that gives the right results.
TEST_F(TileJobsFileTest, MovedTilesAreRefusedOrStillRight) {
  for (uint32_t seed = 0; seed < 200; ++seed) {
    const RandomNetwork network(seed);
    ASSERT_TRUE(Compile(network).plan) << seed;
    CsvTable table;
    ASSERT_TRUE(ReadCsv(path, table));
    const auto getColumn = [&](std::string_view tag) {
      return std::ranges::find(table[0], tag) - table[0].begin();
    };
    const size_t offsetColumn = getColumn("IO Data Offset"), loadColumn = getColumn("Load Data");
    for (size_t line = 1; line < table.size(); ++line) {
      // Skip results, which have no list of kept rows, and tiles that need no kept rows.
      const auto loaded = ParseIntList(table[line][loadColumn]);
      if (!loaded || std::ranges::count(*loaded, 0) == ssize_t(loaded->size())) continue;
      const std::vector<int32_t> offset = *ParseIntList(table[line][offsetColumn]);

      for (size_t d = 0; d < offset.size(); ++d) {
        CsvTable changed = table;
        std::vector<int32_t> moved = offset;
        ++moved[d];
        changed[line][offsetColumn] = JoinInts(moved);
        std::remove(path.c_str());  // faster than letting WriteCsv() empty the old file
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
