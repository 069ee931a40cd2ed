#include <gmock/gmock.h>

#include <random>
#include <stdexcept>

#include "compiler/OrderGraph.h"

namespace quiren {
namespace {

// Names a command: {position in its sequence, sequence}.
using Key = OrderGraph::Key;

// Reaches(a, b) tells whether `a` has to run before `b`, or is the same command.
TEST(OrderGraph, OrdersTheCommandsOfASequence) {
  OrderGraph graph;
  graph.AddSequence();
  for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(graph.AppendInSequence().key, (Key{i, 0}));

  EXPECT_TRUE(graph.Reaches({0, 0}, {2, 0}));
  EXPECT_TRUE(graph.Reaches({1, 0}, {1, 0}));
  EXPECT_FALSE(graph.Reaches({2, 0}, {0, 0}));
  EXPECT_FALSE(graph.Reaches({7, 0}, {7, 0})) << "no such command";
  EXPECT_THROW(graph.AppendInSequence(1), std::out_of_range) << "there is only sequence 0";
}

// Two sequences have three commands each. Commands are named {position, sequence}.
TEST(OrderGraph, OnlyConstraintsOrderTheCommandsOfDifferentSequences) {
  OrderGraph graph;
  for (uint32_t sequence : {graph.AddSequence(), graph.AddSequence()}) {
    for (int i = 0; i < 3; ++i) graph.AppendInSequence(sequence);
  }
  EXPECT_FALSE(graph.Reaches({0, 0}, {2, 1}));

  // Now the middle command of sequence 0 has to run before the middle one of sequence 1. That also
  // orders the commands before the one and after the other, but no more.
  graph.Order({1, 0}, {1, 1});
  EXPECT_TRUE(graph.Reaches({0, 0}, {2, 1}));
  EXPECT_FALSE(graph.Reaches({0, 0}, {0, 1}));
  EXPECT_FALSE(graph.Reaches({2, 0}, {2, 1}));

  graph.AppendInSequence(1);
  EXPECT_TRUE(graph.Reaches({1, 0}, {3, 1})) << "a command appended later inherits the constraint";

  graph.Order({1, 0}, {2, 1});
  EXPECT_THAT(graph.Successors({1, 0}), testing::ElementsAre(Key{2, 0}, Key{1, 1}, Key{2, 1}))
      << "an implied constraint is recorded too";
}

// Commands are named {position, sequence}.
TEST(OrderGraphDeathTest, RefusesACycle) {
  OrderGraph graph;
  graph.Order({0, 0}, {5, 1});
  graph.Order({5, 1}, {3, 2});
  graph.Order({3, 2}, {3, 2});  // the same command twice: demands nothing
  EXPECT_DEATH(graph.Order({3, 2}, {0, 0}), "FATAL: Order\\(\\) lead to cycle.");
}

// Adds random constraints, and compares the answers with those of a plain table of all pairs.
TEST(OrderGraph, MatchesATransitiveClosure) {
  std::mt19937 random(7);
  for (int round = 0; round < 50; ++round) {
    constexpr uint32_t kCommands = 24;
    OrderGraph graph;
    std::vector<Key> keys;
    bool reaches[kCommands][kCommands] = {};  // [a][b]: a has to run before b, or is b
    for (int i = 0; i < 3; ++i) graph.AddSequence();

    // Append commands to random sequences. Each is ordered after the one before it there.
    for (uint32_t i = 0; i < kCommands; ++i) {
      reaches[i][i] = true;
      const uint32_t sequence = random() % 4;
      if (sequence == 3) {  // a command of no sequence
        keys.push_back({i, 100});
        graph.Order(keys.back(), keys.back());
        continue;
      }
      keys.push_back(graph.AppendInSequence(sequence).key);
      for (uint32_t j = i; j-- > 0;) {
        if (keys[j].sequence != sequence) continue;
        for (uint32_t k = 0; k < i; ++k) reaches[k][i] |= reaches[k][j];
        break;
      }
    }

    // Add constraints between random commands, to the graph and to the table.
    for (int edge = 0; edge < 40; ++edge) {
      const uint32_t a = random() % kCommands;
      const uint32_t b = random() % kCommands;
      ASSERT_EQ(graph.Reaches(keys[b], keys[a]), reaches[b][a]);
      if (reaches[b][a]) continue;  // the constraint would close a cycle
      graph.Order(keys[a], keys[b]);
      // Whatever runs before `a` now also runs before `b`, and before all that runs after `b`.
      for (uint32_t x = 0; x < kCommands; ++x) {
        for (uint32_t y = 0; y < kCommands; ++y) reaches[x][y] |= reaches[x][a] && reaches[b][y];
      }
    }

    for (uint32_t x = 0; x < kCommands; ++x) {
      for (uint32_t y = 0; y < kCommands; ++y) {
        ASSERT_EQ(graph.Reaches(keys[x], keys[y]), reaches[x][y]) << x << " " << y;
      }
    }
  }
}

}  // namespace
}  // namespace quiren
