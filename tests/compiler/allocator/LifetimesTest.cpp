#include <gmock/gmock.h>

#include <random>

#include "compiler/allocator/Lifetimes.h"

namespace quiren::compiler {
namespace {

// Two objects can share memory if all commands that use one have to run before all commands that
// use the other. Otherwise they interfere: BuildInterference makes them neighbours in a graph.
// Compares this graph with the definition, for random schedules of up to four sequences.
TEST(Lifetimes, ObjectsInterfereUnlessAllUsesOfOneComeFirst) {
  std::mt19937 random(5);
  for (int round = 0; round < 100; ++round) {
    OrderGraph schedule;
    const uint32_t sequences = 1 + round % 4;
    std::vector<std::vector<OrderGraph::Key>> uses(20);  // by object: the commands that use it
    std::vector<OrderGraph::Key> commands;
    for (uint32_t i = 0; i < sequences; ++i) schedule.AddSequence();

    // Append commands to random sequences. About half of them also have to wait for an earlier one.
    for (int i = 0; i < 30; ++i) {
      OrderGraph::Command& command = schedule.AppendInSequence(random() % sequences);
      if (!commands.empty() && random() % 2)
        schedule.Order(commands[random() % commands.size()], command.key);
      commands.push_back(command.key);
      for (int numUses = random() % 3; numUses > 0; --numUses) {
        // Commands at about the same time use the same objects. The last object is never used.
        const uint64_t id = std::min<uint64_t>(i / 2 + random() % 4, 18);
        (random() % 2 ? command.inputs : command.outputs).push_back(id);
        uses[id].push_back(command.key);
      }
    }

    // Returns whether all uses of object `a` have to run before all uses of object `b`.
    const auto precedes = [&](uint32_t a, uint32_t b) {
      for (const auto& x : uses[a]) {
        for (const auto& y : uses[b]) {
          if (x == y || !schedule.Reaches(x, y)) return false;
        }
      }
      return true;
    };
    std::vector<uint64_t> ids(uses.size());
    for (uint32_t i = 0; i < ids.size(); ++i) ids[i] = i;
    const AdjacencyGraph graph = *Lifetimes(schedule).BuildInterference(ids);
    for (uint32_t a = 0; a < ids.size(); ++a) {
      std::vector<uint32_t> expected;
      for (uint32_t b = 0; b < ids.size(); ++b) {
        if (a != b && !precedes(a, b) && !precedes(b, a)) expected.push_back(b);
      }
      ASSERT_THAT(graph.Neighbors(a), testing::ElementsAreArray(expected)) << round << ": " << a;
    }
  }
}

// Far apart means that the object is read at least 16 commands after it was written.
TEST(Lifetimes, AnObjectIsLongLivedIfItIsWrittenAndReadOnceFarApart) {
  OrderGraph schedule;
  schedule.AddSequence();
  enum : uint64_t { kFar, kNear, kReadTwice, kOnlyRead };
  std::vector<OrderGraph::Command*> commands;
  for (int i = 0; i < 17; ++i) commands.push_back(&schedule.AppendInSequence());
  commands[0]->outputs = {kFar, kReadTwice};
  commands[0]->inputs = {kOnlyRead};
  commands[1]->outputs = {kNear};
  commands[5]->inputs = {kReadTwice};
  commands[16]->inputs = {kFar, kNear, kReadTwice, kOnlyRead};

  const Lifetimes lifetimes(schedule);
  EXPECT_TRUE(lifetimes.IsLongLived(kFar));
  EXPECT_FALSE(lifetimes.IsLongLived(kNear)) << "15 commands are too few";
  EXPECT_FALSE(lifetimes.IsLongLived(kReadTwice));
  EXPECT_FALSE(lifetimes.IsLongLived(kOnlyRead));
}

}  // namespace
}  // namespace quiren::compiler
