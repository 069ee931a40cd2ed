#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/v1/multicore/Remap.h"
#include "proprietary/backends/zuna/v1/multicore/SplitCode.h"
#include "tests/support/CommandList.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

using compiler::BufferMappingMode;
using test::CommandList;
using zuna1::Field;

// Commands that were compiled for one core are split over two cores. Then a core could overwrite
// data that the other one still needs. So Remap moves tensors, and lets the cores wait for each
// other's signals. CommandList::Replay returns what is wrong with the result, or an empty text.

// Returns random commands for one core, whose tensors have been placed in one of several ways.
CommandList MakeCommands(uint32_t seed) {
  CommandList list = test::MakeRandomCommands(seed, seed % 20 == 0 ? 300 : 5 + seed % 40);
  list.PlaceTensors(/*l1Size=*/seed % 3 * 4096,
                    seed % 2 ? BufferMappingMode::kTiered : BufferMappingMode::kIntervalColoring);
  return list;
}

std::optional<TwoCoreCode> RemapCommands(const CommandList& list, Strategy strategy,
                                         const MultiCoreSchedule* schedule = nullptr) {
  return Remap(list.code.GetBytes(), list.code.bindings, list.map, schedule, strategy);
}

// Commands for one core are split while they are compiled, or when a compiled network is loaded.
using Splitter = std::optional<TwoCoreCode>(const CommandList&);
template <Strategy kStrategy>
std::optional<TwoCoreCode> SplitWhenLoaded(const CommandList& list) {
  const MultiCoreSchedule schedule = BuildMultiCoreSchedule(list.code, list.map, {}, /*cores=*/2);
  return RemapCommands(list, kStrategy, &schedule);
}
std::optional<TwoCoreCode> SplitWhenCompiled(const CommandList& list) {
  CompilerOptions options;
  options.l1Size = 8192;
  return SplitCode(list.code, list.map, {}, options);
}

class RandomCommandsTest : public testing::TestWithParam<Splitter*> {};

// On two cores, each command must find the numbers in memory that it reads on one core. The
// environment variable QUIREN_RANDOM_COMMANDS says how many lists of commands there are.
TEST_P(RandomCommandsTest, ReadTheSameNumbersAsOnOneCore) {
  const char* wantedCount = std::getenv("QUIREN_RANDOM_COMMANDS");
  const uint32_t count = wantedCount ? std::atoi(wantedCount) : 2000;
  uint32_t split = 0, wrongWithoutMoves = 0, wrongWithoutSignals = 0;
  for (uint32_t seed = 1; seed <= count && !HasFailure(); ++seed) {
    SCOPED_TRACE(fmt::format("seed {}", seed));
    const CommandList list = MakeCommands(seed);
    std::optional<TwoCoreCode> code = GetParam()(list);
    if (!code) continue;  // the commands stay on one core
    ++split;
    EXPECT_EQ(list.Replay(*code), "");

    // Make sure that Replay finds errors. Most lists must go wrong if all tensors stay at their old
    // places, and also if no core waits for the other one.
    const dla::MemoryMap map = std::exchange(code->memoryMap, list.map);
    wrongWithoutMoves += !list.Replay(*code).empty();
    code->memoryMap = map;
    for (CoreCode& core : code->cores) {
      for (zuna1::CommandRecord& command : core.commands) command.SetLowBits(Field::waits, 0);
    }
    wrongWithoutSignals += !list.Replay(*code).empty();
  }
  EXPECT_GT(split, count * 9 / 10);
  EXPECT_GT(wrongWithoutMoves, count / 2);
  EXPECT_GT(wrongWithoutSignals, count / 2);
}

INSTANTIATE_TEST_SUITE_P(Strategies, RandomCommandsTest,
                         testing::Values(SplitWhenLoaded<Strategy::kDefault>,
                                         SplitWhenLoaded<Strategy::kIntervalColoring>,
                                         SplitWhenLoaded<Strategy::kBitmap>, SplitWhenCompiled));

// Makes commands from a text. Each letter is a tensor: small ones are inputs and outputs of the
// network.
//
//   i>A    a command that reads i and writes A
//   AB>o   a command that reads A and B and writes o
//   A+B>o  two commands in a group, of which the second one takes B as its weights
CommandList ReadCommands(const std::string& text) {
  CommandList list;
  std::map<char, uint64_t> tensors;
  const auto getTensor = [&](char name, dla::ObjectKind kindOfSmallLetters) {
    const auto [it, isNew] = tensors.try_emplace(name);
    const auto kind = std::islower(name) ? kindOfSmallLetters : dla::ObjectKind::kTemporary;
    if (isNew) it->second = list.AddTensor(256, kind);
    return it->second;
  };
  std::istringstream commands(text);
  for (std::string command; commands >> command;) {
    std::vector<CommandList::View> operands;
    std::optional<CommandList::View> weights;
    size_t i = 0;
    for (; std::isalpha(command[i]); ++i) {
      operands.push_back(getTensor(command[i], dla::ObjectKind::kInput));
    }
    if (command[i] == '+') weights = getTensor(command[i + 1], dla::ObjectKind::kInput);
    list.Add(operands, getTensor(command.back(), dla::ObjectKind::kOutput), weights);
  }
  list.PlaceTensors();
  return list;
}

// Returns what each core runs, such as "0! ?2 | 1 3": the first core runs commands 0 and 2, signals
// when 0 is done, and waits for a signal of the other core before 2.
std::string Describe(const std::optional<TwoCoreCode>& code) {
  if (!code) return "one core";
  std::string text;
  for (const CoreCode& core : code->cores) {
    if (!text.empty()) text += " |";
    for (const zuna1::CommandRecord& command : core.commands) {
      if (!text.empty()) text += ' ';
      if (command.Get(Field::waits)) text += '?';
      text += std::to_string(command.Get(test::CommandReplay::kTag));
      if (command.Get(Field::signals)) text += '!';
    }
  }
  return text;
}

// Remap cuts the list of commands into pieces, and the cores take these in turn. If several
// commands read the same tensor, and no other one, it cuts in front of each of them, so that
// different cores compute these branches. Each case has a text for ReadCommands, and what Describe
// returns.
TEST(RemapTest, CutsInFrontOfCommandsThatReadTheSameTensor) {
  const std::pair<const char*, const char*> cases[] = {
      // Each command needs the result of the one before, so a second core would have no work.
      {"i>A A>B B>o", "one core"},
      // The commands 1 to 4 read A. So the pieces are 0, 1, 2, 3, and 4 with 5.
      {"i>A A>B A>C A>D A>E BCDE>o", "0! 2 4 ?5 | ?1 3!"},
      // Cuts in front of 1 and 2 would give one core three commands, and the other core only one,
      // which is too uneven. With a further cut in front of 3, where the branches meet, each gets
      // two.
      {"i>A A>B A>C BC>o", "0! 2! | ?1 ?3"},
      // The commands 2 and 3 are a group, which must stay together. Command 3 takes weights that
      // the other core computes, but the wait for them is at the start of the group.
      {"i>A i>B A+B>o i>p", "0 ?2 3 | 1! 4"},
  };
  for (const auto& [commands, expected] : cases) {
    const CommandList list = ReadCommands(commands);
    const auto code = RemapCommands(list, Strategy::kDefault);
    EXPECT_EQ(Describe(code), expected) << commands;
    if (code) {
      EXPECT_EQ(list.Replay(*code), "") << commands;
    }
  }
}

// C lies where A was, and command 3 must not overwrite A before the other core's command 2 has read
// it. If 3 waited for a signal of 2, it would take the signal of 1, for which 4 waits. So A moves
// instead.
TEST(RemapTest, MovesATensorWhereASignalWouldBeTakenByTheWrongCommand) {
  const CommandList list = ReadCommands("i>A i>B A>o i>C CB>p");
  constexpr size_t kA = 1, kC = 4;  // positions in the list of tensors, which are i, A, B, o, C, p
  const std::vector<dla::MemoryObject>& before = list.map.mObjectMap;
  ASSERT_EQ(before[kA].bufferIdx, before[kC].bufferIdx);
  const auto code = RemapCommands(list, Strategy::kDefault);
  EXPECT_EQ(Describe(code), "0! 3 ?4 | 1! ?2");
  EXPECT_EQ(list.Replay(*code), "");
  const std::vector<dla::MemoryObject>& after = code->memoryMap.mObjectMap;
  EXPECT_NE(after[kA].bufferIdx, before[kA].bufferIdx);
  EXPECT_EQ(after[kC].bufferIdx, before[kC].bufferIdx);
}

// Each case changes commands that can be split, so that Remap must return std::nullopt. The network
// then runs on one core.
TEST(RemapTest, RefusesCodeThatItCantSplit) {
  const std::pair<const char*, void (*)(CommandList&)> cases[] = {
      // The runtime writes the actual batch into the code of one core only.
      {"the batch is dynamic",
       [](CommandList& list) { list.map.mObjectMap[0].objGraphDimensions = {qir::kDynamic}; }},
      // Other compiled results may expect their tensors at the present places in L1.
      {"L1 is shared with other results",
       [](CommandList& list) {
         list.map.AddBuffer(256, dla::BufferType::kTemporary, dla::MemoryAffinity::kL1,
                            dla::AddressGroup::kNone, dla::kNoHandle);
       }},
      // All other cases are invalid code. A binding says where in the code the address of a tensor
      // must be written.
      {"a group doesn't end",
       [](CommandList& list) { list.code.commands.back().SetLowBits(Field::endsGroup, 0); }},
      {"a binding is for an address behind the code",
       [](CommandList& list) { list.code.commands.pop_back(); }},
      {"a binding reaches into the next command",
       [](CommandList& list) {
         // An address of 8 bytes, for which the first command has only 4 bytes left.
         list.code.bindings.Add(sizeof(zuna1::CommandRecord) - 4, list.map.mObjectMap[0].objId,
                                dla::Binding::k64Bits);
       }},
      {"a binding is for an object that isn't there",
       [](CommandList& list) {
         constexpr uint64_t kUnknownObject = 7;
         list.code.bindings.Add(0, kUnknownObject, dla::Binding::k32Bits);
       }},
  };
  for (const auto& [name, change] : cases) {
    CommandList list = ReadCommands("i>A A>B A>C A>D A>E BCDE>o");
    EXPECT_TRUE(RemapCommands(list, Strategy::kDefault));
    change(list);
    EXPECT_FALSE(RemapCommands(list, Strategy::kDefault)) << name;
  }
}

// The compiler can store a schedule with the code: where to cut it, and which command reads what
// another one writes. When there is none, or it doesn't suit the code, Remap finds this out by
// itself.
TEST(RemapTest, FollowsTheScheduleThatWasStoredWithTheCode) {
  const CommandList list = ReadCommands("i>A A>B A>C A>D A>E BCDE>o");
  const MultiCoreSchedule schedule = BuildMultiCoreSchedule(list.code, list.map, {}, /*cores=*/2);

  // The commands 1 to 4 read the result of command 0, and the list can be cut in front of each.
  EXPECT_THAT(schedule.splitPoints, testing::ElementsAre(1, 2, 3, 4));
  EXPECT_EQ(schedule.dependencyRows[0], std::string("\0\1\1\1\1\0", 6));

  // Changes a copy of the schedule, and returns what each core runs if Remap gets this copy.
  const auto split = [&](auto change) {
    MultiCoreSchedule other = schedule;
    change(other);
    return Describe(RemapCommands(list, Strategy::kDefault, &other));
  };
  const std::string unchanged = split([](auto&) {});
  EXPECT_EQ(unchanged, Describe(RemapCommands(list, Strategy::kDefault)));
  // With a single cut in front of command 3, each core runs one half.
  EXPECT_EQ(split([](auto& other) { other.splitPoints = {3}; }), "0! 1 2! | ?3 4 ?5");

  // These schedules don't suit the code, and are ignored: there is no command 6, a command has no
  // row of dependencies, or its row is too short.
  EXPECT_EQ(split([](auto& other) { other.splitPoints = {3, 6}; }), unchanged);
  EXPECT_EQ(split([](auto& other) { other.dependencyRows.pop_back(); }), unchanged);
  EXPECT_EQ(split([](auto& other) { other.dependencyRows[2].pop_back(); }), unchanged);

  // The commands 2 and 3 are a group. Only the row of the first one may say which commands read the
  // group's result. This schedule has such an entry in the row of command 3, and is ignored, too.
  const CommandList groups = ReadCommands("i>A i>B A+B>o i>p");
  MultiCoreSchedule other = BuildMultiCoreSchedule(groups.code, groups.map, {}, /*cores=*/2);
  other.dependencyRows[3][4] = 1;
  EXPECT_EQ(Describe(RemapCommands(groups, Strategy::kDefault, &other)), "0 ?2 3 | 1! 4");
}

TEST(RemapTest, LogsThatTheBitmapStrategyIsExperimental) {
  const CommandList list = ReadCommands("i>A A>B A>C A>D A>E BCDE>o");
  for (const Strategy strategy : {Strategy::kDefault, Strategy::kBitmap}) {
    host::TakeLogTexts();
    EXPECT_TRUE(RemapCommands(list, strategy));
    EXPECT_EQ(
        llvm::count(host::TakeLogTexts(), "INFO: Enable Experimental Feature BitmapRemapper."),
        strategy == Strategy::kBitmap);
  }
}

// Two chains of commands, one for each core, which exchange their results only every 250 commands.
// In between, Remap lets the cores meet, so that no core runs far ahead of the other one: each
// sends the other one a signal, and waits for the other one's signal.
TEST(RemapTest, LetsCoresMeetThatWouldRunFarApart) {
  CommandList list;
  MultiCoreSchedule marks;
  std::array<uint64_t, 2> chains;  // the last tensor of each chain
  for (uint64_t& chain : chains) chain = list.AddTensor(256, dla::ObjectKind::kInput);
  for (uint32_t round = 0; round < 3; ++round) {
    const std::array<uint64_t, 2> before = chains;
    for (uint64_t& chain : chains) {
      marks.splitPoints.push_back(list.code.commands.size());
      for (uint32_t i = 0; i < 250; ++i) {
        const uint64_t next = list.AddTensor(256);
        // In each round, the first command of each chain reads the results of both.
        list.Add(i == 0 ? std::vector<CommandList::View>{before[0], before[1]}
                        : std::vector<CommandList::View>{chain},
                 next);
        chain = next;
      }
    }
  }
  for (const uint64_t chain : chains) list.MakeOutput(chain);
  list.PlaceTensors();

  // Cut the list in front of each piece of a chain, so that each core gets one chain.
  MultiCoreSchedule schedule = BuildMultiCoreSchedule(list.code, list.map, {}, /*cores=*/2);
  schedule.splitPoints = marks.splitPoints;
  const auto code = RemapCommands(list, Strategy::kIntervalColoring, &schedule);
  ASSERT_TRUE(code);
  EXPECT_EQ(list.Replay(*code), "");

  // Find the longest run of commands without a wait. At most 100 commands come before the one that
  // sends the signal of a meeting, and the next command waits. So the run can have 101 commands.
  for (const CoreCode& core : code->cores) {
    uint32_t withoutWait = 0, longest = 0;
    for (const zuna1::CommandRecord& command : core.commands) {
      withoutWait = command.Get(Field::waits) ? 0 : withoutWait + 1;
      longest = std::max(longest, withoutWait);
    }
    EXPECT_LE(longest, 101u);
  }
}

}  // namespace
}  // namespace quiren::zuna::V1_X::multicore
