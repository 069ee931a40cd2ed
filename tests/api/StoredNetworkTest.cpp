#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <random>

#include "api/Compilation.h"
#include "api/StoredNetwork.h"
#include "common/Hash.h"
#include "common/Log.h"
#include "common/Split.h"
#include "host/platform/LogRecords.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/support/CallerNetwork.h"
#include "tests/support/SecondProcess.h"

namespace quiren::test {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;

std::string ReadFile(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

void WriteFile(const std::filesystem::path& path, const std::string& contents) {
  std::ofstream(path, std::ios::binary) << contents;
}

std::string Hash64(const std::string& text) {
  return std::to_string(util::FarmHash64(text.data(), text.size()));
}

// Tests the cache of compiled networks, which callers turn on with QuirenCompilation_setCaching. It
// has two files: the network, and a line of settings.
class CacheTest : public testing::Test {
 protected:
  void SetUp() override {
    std::filesystem::remove_all(directory);
    std::filesystem::create_directory(directory);
    ASSERT_EQ(Finish({}).result, 0);  // fills the cache
    // The name of the network's file ends with 1, and that of the settings with 2.
    for (const auto& entry : std::filesystem::directory_iterator(directory)) {
      (entry.path().string().back() == '1' ? networkFile : settingsFile) = entry.path();
    }
  }
  void TearDown() override { std::filesystem::remove_all(directory); }

  struct Finished {
    int result;
    bool isCompiled;  // rather than taken from the cache
    std::vector<std::string> log;
    int32_t priorityLevel;
  };
  // Finishes a new compilation of the model, which takes the network from the cache, or else stores
  // it there. Without `priority`, the compilation has the default one.
  Finished Finish(std::optional<int32_t> priority) {
    const CompilationPtr compilation = Create(model);
    if (priority) QuirenCompilation_setPriority(compilation.get(), *priority);
    EXPECT_EQ(QuirenCompilation_setCaching(compilation.get(), directory.c_str(), token), 0);
    host::TakeLogTexts();
    const int result = QuirenCompilation_finish(compilation.get());
    auto log = host::TakeLogTexts();
    size_t size;
    // A network from the cache can't be stored.
    const bool isCompiled = QuirenCompilation_getCompiledNetworkSize(compilation.get(), &size) == 0;
    EXPECT_EQ(QuirenCompilation_finish(compilation.get()), QUIREN_BAD_STATE) << "the second time";
    return {result, isCompiled, log, compilation->GetQoSHints().priorityLevel};
  }

  const std::filesystem::path directory =
      testing::TempDir() + "quiren_cache" + std::to_string(getpid());
  const uint8_t token[32] = {1, 2, 3};
  const ModelPtr model = MakeCastModel();
  std::filesystem::path networkFile, settingsFile;
};

TEST_F(CacheTest, KeepsTheNetworkAndTwoSettings) {
  // The settings file has a line of five fields. Both settings have their defaults:
  // QUIREN_PREFER_FAST_SINGLE_ANSWER is 1, and QUIREN_PRIORITY_MEDIUM is 100.
  enum { kNetworkHash, kTokenHash, kPreference, kPriority, kLineChecksum, kNumFields };
  const std::vector<std::string> fields = util::Split(ReadFile(settingsFile), "|");
  ASSERT_EQ(fields.size(), size_t{kNumFields});
  EXPECT_EQ(fields[kPreference] + fields[kPriority], "1100");
  EXPECT_EQ(fields[kLineChecksum],
            Hash64(fields[kNetworkHash] + "|" + fields[kTokenHash] + "|1|100"));

  // The network file begins with the token's hash, too. Its name has 32 letters, which also come
  // from the token, and the 1 at the end.
  EXPECT_TRUE(ReadFile(networkFile).starts_with(fields[kTokenHash]));
  EXPECT_EQ(networkFile.stem().string().size(), 32u + 1);

  // A second compilation takes the network from the cache, and also the settings, although it asks
  // for another priority.
  const Finished again = Finish(QUIREN_PRIORITY_LOW);
  EXPECT_EQ(again.result, 0);
  EXPECT_FALSE(again.isCompiled);
  EXPECT_EQ(again.priorityLevel, 10);  // stands for QUIREN_PRIORITY_MEDIUM
}

// If a file of the cache is damaged, the model must be compiled again, and the files replaced.
TEST_F(CacheTest, NoticesDamage) {
  const std::string network = ReadFile(networkFile), settings = ReadFile(settingsFile);
  std::string changed = network;
  changed[network.size() / 2] ^= 1;
  std::string wrongSum = settings;  // the line ends with its checksum
  wrongSum.back() = wrongSum.back() == '1' ? '2' : '1';

  // A network file that begins with the hash of another token, and a settings line that fits to it:
  // the first field is the hash of the network file, and the last one the checksum of the line.
  std::string otherToken = network;
  otherToken[0] ^= 1;
  const auto [low, high] = util::FarmHash128(otherToken.data(), otherToken.size());
  const std::string lineWithoutChecksum =
      std::to_string(high) + std::to_string(low) +
      settings.substr(settings.find('|'), settings.rfind('|') - settings.find('|'));
  const struct {
    std::string network, settings;  // the contents of both files
    std::vector<std::string> log;
  } cases[] = {
      {otherToken,
       lineWithoutChecksum + "|" + Hash64(lineWithoutChecksum),
       {"ERROR: Failed to compare with token", "ERROR: Failed to load compilation"}},
      {changed,
       settings,
       {"ERROR: Corrupted compilation cache", "ERROR: Failed to load compilation"}},
      {network + "tail",
       settings,
       {"ERROR: Corrupted compilation cache", "ERROR: Failed to load compilation"}},
      {network, wrongSum, {"ERROR: Corrupted data cache", "ERROR: Invalid data cache"}},
      // A sixth field, which is empty.
      {network, settings + "|", {"ERROR: Corrupted data cache", "ERROR: Invalid data cache"}},
      {"", "", {"ERROR: Corrupted data cache", "ERROR: Invalid data cache"}},
  };
  for (const auto& c : cases) {
    WriteFile(networkFile, c.network);
    WriteFile(settingsFile, c.settings);
    const Finished finished = Finish({});
    EXPECT_EQ(finished.result, 0);
    EXPECT_TRUE(finished.isCompiled);
    EXPECT_THAT(finished.log, IsSupersetOf(c.log));
    // The damaged files were replaced, even if the new ones are shorter.
    EXPECT_EQ(std::filesystem::file_size(networkFile), network.size());
    EXPECT_FALSE(Finish({}).isCompiled);
  }
}

// The model must be compiled even if the cache's files can't be created. There is one error then,
// but none about saving.
TEST_F(CacheTest, CompilesWithoutADirectory) {
  std::filesystem::remove_all(directory);
  const Finished finished = Finish({});
  EXPECT_EQ(finished.result, 0);
  EXPECT_TRUE(finished.isCompiled);
  EXPECT_THAT(finished.log,
              IsSupersetOf({"INFO: Cache is not available", "ERROR: Failed to create cache"}));
  EXPECT_THAT(finished.log, Not(Contains(HasSubstr("save"))));
}

// Files that can't be opened may belong to another user, and mustn't be removed. Here, a folder
// takes the place of the network's file. The settings file must stay, too.
TEST_F(CacheTest, LeavesFilesThatItCantOpen) {
  std::filesystem::remove(networkFile);
  std::filesystem::create_directory(networkFile);
  EXPECT_EQ(Finish({}).result, 0);
  EXPECT_TRUE(std::filesystem::exists(settingsFile));
}

// A full disk is simulated by a limit for the size of this process's files. The network's file
// would be a byte larger. It is emptied before, so that the model is compiled and stored again.
TEST_F(CacheTest, LeavesNoPartOfAFileOnAFullDisk) {
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &before), 0);
  const rlimit limit = {std::filesystem::file_size(networkFile) - 1, before.rlim_max};
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);  // which would end the process
  WriteFile(networkFile, "");
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
  const Finished finished = Finish({});
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  EXPECT_EQ(finished.result, 0);
  EXPECT_THAT(finished.log, Contains("ERROR: Failed to save compilation cache"));
  EXPECT_TRUE(std::filesystem::is_empty(directory));
}

// Returns a compiled model in the form in which callers store it. Also checks that it can't be
// stored before it is compiled, or in a buffer that is too small.
std::vector<uint8_t> Store(const ModelPtr& model) {
  const CompilationPtr compilation = Create(model);
  size_t size = 0;
  EXPECT_EQ(QuirenCompilation_getCompiledNetworkSize(compilation.get(), &size), QUIREN_BAD_STATE);
  EXPECT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  std::vector<uint8_t> bytes = Store(compilation);
  EXPECT_EQ(
      QuirenCompilation_storeCompiledNetwork(compilation.get(), bytes.data(), bytes.size() - 1),
      QUIREN_BAD_DATA);
  return bytes;
}

TEST(StoredNetwork, CanBeRestored) {
  const std::vector<uint8_t> bytes = Store(MakeCastModel());
  // The bytes begin with the version of the format, 212205 or 0x33CED.
  EXPECT_THAT(std::vector(bytes.begin(), bytes.begin() + 4), ElementsAre(0xED, 0x3C, 0x03, 0x00));

  const Restored restored(bytes);
  ASSERT_EQ(restored.result, 0);
  size_t size = 0;
  EXPECT_EQ(QuirenCompilation_getOutputPaddedSize(restored.compilation.get(), 0, &size), 0);
  EXPECT_EQ(size, 4 * sizeof(uint16_t));  // four numbers in half precision

  // The restored compilation is finished, and can't be stored again.
  EXPECT_EQ(QuirenCompilation_getCompiledNetworkSize(restored.compilation.get(), &size),
            QUIREN_BAD_STATE);
  EXPECT_EQ(QuirenCompilation_finish(restored.compilation.get()), QUIREN_BAD_STATE);

  // A restored model has lost its operations, so it can't be compiled again. The query for
  // supported operations has nothing to answer, and leaves `supported` as it is.
  EXPECT_EQ(QuirenCompilation_finish(Create(restored.model).get()), QUIREN_COMPILE_FAILED);
  bool supported = true;
  EXPECT_EQ(QuirenModel_getSupportedOperations(restored.model.get(), &supported, 1), 0);
  EXPECT_TRUE(supported);
}

// With this variable, executions normally run layer by layer. But a stored network has no
// operations for that, so it must run as a whole.
TEST(StoredNetwork, RunsPlainlyWhereDebuggingIsOn) {
  std::vector<uint8_t> stored;
  const std::vector<float> classes = CallerNetwork().Run("neon", &stored);
  const Variable debugger("VYKNN_ENABLE_DEBUGGER", "1");
  EXPECT_EQ(CallerNetwork::RunStored(stored), classes);
}

TEST(StoredNetwork, RefusesOtherVersions) {
  std::vector<uint8_t> bytes = Store(MakeCastModel());
  ++bytes[0];  // the version, which is 212205
  host::TakeLogTexts();
  EXPECT_EQ(Restored(bytes).result, QUIREN_BAD_DATA);
  EXPECT_THAT(
      host::TakeLogTexts(),
      ElementsAre("ERROR: Fail to deserialize compiled network (version: 212206)",
                  "ERROR: QuirenCompilation_restoreFromCompiledNetwork incorrect size after model "
                  "is deserialized"));

  // A buffer without any bytes is refused like a nullptr.
  EXPECT_EQ(Restored(std::span(bytes).first(0)).result, QUIREN_UNEXPECTED_NULL);
}

TEST(StoredNetwork, AModelWithOneOperandTakes200Bytes) {
  ModelBuilder model;
  model.graph.operands.emplace_back();
  constexpr size_t kVersion = 4, kModelLength = 8, kModel = 200, kSettingsLength = 8;
  EXPECT_EQ(BeginStoredNetwork(model, /*settings=*/{}).size(),
            kVersion + kModelLength + kModel + kSettingsLength);
}

// Models can refer to others, such as the body of a loop. If these were stored within each model
// that refers to them, the size would double with every level.
TEST(StoredNetwork, GrowsWithTheModelsNotWithTheirNesting) {
  std::vector<std::unique_ptr<ModelBuilder>> models;
  size_t size = 0;
  for (size_t i = 0; i < 40; ++i) {
    auto& model = *models.emplace_back(std::make_unique<ModelBuilder>());
    model.graph.operands.resize(2);
    // There are two models at each level, which both refer to the two models of the level below.
    for (size_t j = 0; i >= 2 && j < 2; ++j) {
      ASSERT_EQ(model.SetOperandValueFromModel(j, *models[i / 2 * 2 - 2 + j]), QUIREN_NO_ERROR);
    }
    ASSERT_EQ(model.Finish(), QUIREN_NO_ERROR);
    size = BeginStoredNetwork(model, /*settings=*/{}).size();
  }
  EXPECT_LT(size, 40u * 1000);  // 40 models, each with fewer than 1000 bytes
}

// Returns a model that passes on its two inputs. The first one has a dynamic number of rows.
ModelPtr MakeDynamicModel() {
  QuirenModel* model = nullptr;
  QuirenModel_create(&model);
  const uint32_t rows[] = {0, 3}, row[] = {4}, both[] = {0, 1};
  const QuirenOperandType types[] = {{QUIREN_TENSOR_FLOAT32, 2, rows, 0, 0},
                                     {QUIREN_TENSOR_FLOAT32, 1, row, 0, 0}};
  for (const QuirenOperandType& type : types) QuirenModel_addOperand(model, &type);
  QuirenModel_identifyInputsAndOutputs(model, 2, both, 2, both);
  QuirenModel_finish(model);
  return ModelPtr(model);
}

// Restores a stored network, runs it with inputs of these dimensions, and returns whether that
// succeeds.
bool Runs(std::span<const uint8_t> bytes, const std::vector<std::vector<uint32_t>>& inputs) {
  const Restored restored(bytes);
  const ExecutionPtr execution = Start(restored.compilation);
  if (!execution) return false;
  std::vector<std::vector<float>> buffers;
  for (const std::vector<uint32_t>& dims : inputs) {
    const auto i = static_cast<int32_t>(buffers.size());
    const size_t count = std::accumulate(dims.begin(), dims.end(), 1u, std::multiplies());
    std::vector<float>& buffer = buffers.emplace_back(count);
    const QuirenOperandType type = {0, static_cast<uint32_t>(dims.size()), dims.data(), 0, 0};
    QuirenExecution_setInput(execution.get(), i, &type, buffer.data(), 4 * count);
    QuirenExecution_setOutput(execution.get(), i, nullptr, buffer.data(), 4 * count);
  }
  return QuirenExecution_compute(execution.get()) == 0;
}

// Restores and runs damaged networks. They may be refused or compute anything, but mustn't crash.
TEST(StoredNetwork, SurvivesDamage) {
  const struct {
    ModelPtr model;
    std::vector<std::vector<uint32_t>> inputs;  // their dimensions
  } cases[] = {{MakeCastModel(), {{1, 2, 2, 1}}}, {MakeDynamicModel(), {{5, 3}, {4}}}};
  std::mt19937 random(1);
  for (const auto& [model, inputs] : cases) {
    const std::vector<uint8_t> bytes = Store(model);
    ASSERT_TRUE(Runs(bytes, inputs));

    // A network without its last bytes must be refused.
    for (size_t size = 0; size < bytes.size(); ++size) {
      ASSERT_NE(Restored(std::span(bytes).first(size)).result, 0) << size;
    }

    // Replace one to three bytes by random ones.
    for (int i = 0; i < 1500; ++i) {
      std::vector<uint8_t> changed = bytes;
      for (int j = i % 3; j >= 0; --j) changed[random() % changed.size()] = random();
      Runs(changed, inputs);
    }

    // Small numbers are often valid kinds or indexes, so these changes get further than random
    // ones.
    for (size_t i = 0; i < bytes.size(); ++i) {
      std::vector<uint8_t> changed = bytes;
      changed[i] = bytes[i] == 0 ? 4 : 0;
      Runs(changed, inputs);
    }
  }
}

// Checks that a second process can use the stored network and the cache of the first one.
class NextProcess : public testing::Test {
 protected:
  // The environment variable that tells the second process in which folder the files are.
  static constexpr char kDirectory[] = "QUIREN_TEST_DIRECTORY";

  // Compiles the network with a cache in `directory`, and returns what it computes.
  static std::vector<float> Finish(const CallerNetwork& network, const std::string& directory) {
    QuirenCompilation* compilation = nullptr;
    EXPECT_EQ(QuirenCompilation_create(network.GetModel(), &compilation), 0);
    const CompilationPtr owner(compilation);
    const uint8_t token[32] = {7};
    EXPECT_EQ(QuirenCompilation_setCaching(compilation, directory.c_str(), token), 0);
    EXPECT_EQ(QuirenCompilation_finish(compilation), 0);
    return CallerNetwork::Compute(compilation);
  }
};

// Compiles a network with a cache, and also stores it in a file, together with its results. Then
// runs the test below in a second process, which has to get the same results from these files.
TEST_F(NextProcess, GetsTheSameResults) {
  const std::string directory = testing::TempDir() + "quiren_next" + std::to_string(getpid());
  std::filesystem::create_directory(directory);
  const Variable variable(kDirectory, directory.c_str());
  // Log the execution plan. It only appears if the network is compiled, not if it comes from the
  // cache.
  const Variable plan("VYKNN_ADAPTER_SHOW_EXEC_PLAN", "1");
  const CallerNetwork network;
  host::TakeLogTexts();
  const std::vector<float> numbers = Finish(network, directory);
  EXPECT_THAT(host::TakeLogTexts(), Contains("INFO: Execution plan:"));

  std::vector<uint8_t> stored;
  EXPECT_EQ(network.Run(/*target=*/"", &stored), numbers);
  WriteFile(directory + "/stored", {stored.begin(), stored.end()});
  WriteFile(directory + "/numbers",
            {reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(float)});
  EXPECT_TRUE(PassInSecondProcess("NextProcess.*Continues"));
  std::filesystem::remove_all(directory);
}

// The test above starts a second process, which runs this test. It runs the stored network, and
// then the one in the cache, which mustn't be compiled again.
TEST_F(NextProcess, DISABLED_Continues) {
  const std::string directory = std::getenv(kDirectory);
  const std::string bytes = ReadFile(directory + "/numbers"),
                    stored = ReadFile(directory + "/stored");
  std::vector<float> numbers(bytes.size() / sizeof(float));
  std::memcpy(numbers.data(), bytes.data(), bytes.size());
  EXPECT_EQ(CallerNetwork::RunStored({stored.begin(), stored.end()}), numbers);

  host::TakeLogTexts();
  EXPECT_EQ(Finish(CallerNetwork(), directory), numbers);
  EXPECT_THAT(host::TakeLogTexts(), Not(Contains("INFO: Execution plan:")));
}

}  // namespace
}  // namespace quiren::test
