#include <gtest/gtest.h>

#include <cstdlib>
#include <iostream>
#include <numeric>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/kipu/tiles/TileJobs.h"
#include "tests/proprietary/backends/kipu/RandomNetwork.h"

// Computes random networks tile by tile, in many orders that the dependencies between the copies,
// fills and kernels ("records") allow, and compares the results with those of whole tensors.
// QUIREN_RANDOM_NETWORKS says how many networks there are, and QUIREN_FIRST is the number of the
// first one. A single one is printed with all of its records.

namespace quiren::kipu::test {
namespace {

// An order in which to execute records. Of those that wait for nothing any more, the one with the
// largest urgency is next.
struct Order {
  std::string name;               // for messages
  std::vector<uint32_t> urgency;  // by the record's index
};

// Returns orders in which to execute `count` records as far as their dependencies allow: as they
// are listed, the latest ones first, at random, and with one record held back as long as
// possible.
std::vector<Order> MakeOrders(uint32_t count, std::mt19937& random) {
  std::vector<uint32_t> forwards(count), backwards(count);
  std::iota(backwards.begin(), backwards.end(), 1);
  std::reverse_copy(backwards.begin(), backwards.end(), forwards.begin());
  std::vector<Order> orders = {{"as listed", forwards}, {"the latest first", backwards}};
  for (int i = 0; i < 5; ++i) {
    std::vector<uint32_t> shuffled = forwards;
    for (uint32_t j = 1; j < count; ++j) std::swap(shuffled[j], shuffled[random() % (j + 1)]);
    orders.push_back({fmt::format("random {}", i), shuffled});
    const uint32_t late = random() % count;
    std::vector<uint32_t> held = forwards;
    held[late] = 0;
    orders.push_back({fmt::format("record {} as late as possible", late), held});
  }
  return orders;
}

// Executes the records of a network in many orders, and compares the graph's outputs with those
// that `network` computes on whole tensors. Returns what is wrong, or an empty text if all are
// right.
std::string FindFault(const RandomNetwork& network, MemCtrl& memory, const Records& records,
                      uint32_t seed) {
  std::string order;  // the name of the current one
  if (records.empty()) return "nothing to do\n";
  try {
    std::mt19937 random(seed);
    const auto expected = network.Compute();
    // Throws Fault if an order gives a wrong result on a KIPU with `l1` and `l2` bytes of memory.
    const auto checkOrders = [&](uint32_t l1, uint32_t l2, const std::vector<Order>& orders) {
      TileMachine machine(memory, RunMemoryPlan(memory, l1, l2), network.GetKernel());
      for (const auto& [id, bytes] : network.contents) machine.Set(id, bytes);
      for (const Order& each : orders) {
        order = each.name;
        machine.Run(records, each.urgency, random());
        for (const auto& [id, bytes] : expected) {
          const std::vector<uint8_t> computed = machine.Get(id);
          const auto wrong = std::mismatch(bytes.begin(), bytes.end(), computed.begin()).first;
          if (wrong == bytes.end()) continue;
          throw Fault(fmt::format("{} is wrong from byte {} on. {}", id, wrong - bytes.begin(),
                                  machine.FindRace(records)));
        }
      }
    };
    const std::vector<Order> orders = MakeOrders(records.size(), random);
    checkOrders(network.config.l1Capacity, network.config.l2Capacity, orders);
    checkOrders(0, 0, {orders[0]});  // on a KIPU without any memory of its own
  } catch (const Fault& fault) {
    return fmt::format("{}: {}\n", order, fault.what());
  }
  return "";
}

// A network can fail because its tiles are wrong, or because a record doesn't wait for another one
// that it depends on. To run only this network, set QUIREN_RANDOM_NETWORKS=1, and QUIREN_FIRST as
// in the message.
TEST(TileProofTest, RandomNetworksGiveTheSameResultsInAnyOrder) {
  const char* given = std::getenv("QUIREN_RANDOM_NETWORKS");
  const uint32_t networks = given ? std::atoi(given) : 3000;
  const char* start = std::getenv("QUIREN_FIRST");
  const uint32_t first = start ? std::atoi(start) : 0;

  uint32_t cut = 0, wrong = 0;  // networks with several tiles, and those with wrong results
  for (uint32_t seed = first; seed < first + networks && wrong < 10; ++seed) {
    const RandomNetwork network(seed);
    MemCtrl memory(network.network, network.config);
    host::TakeLogRecords();  // forgets the log of the network before

    // Cut the network into tiles, and execute them.
    const auto plan = BuildTileJobs(memory, network.operations, network.groups);
    std::string fault = "no plan\n";
    if (plan) {
      fault = FindFault(network, memory, plan->copyOps, seed);
      cut += std::any_of(plan->fusions.begin(), plan->fusions.end(),
                         [](const OpFusionConfig& fusion) { return fusion.tileJobs.size() > 1; });
    }

    if (networks == 1 && plan) {
      for (const auto& record : plan->copyOps) std::cout << ToText(network.network, *record);
    }

    // Report a fault together with the errors in the log.
    if (fault.empty()) continue;
    ++wrong;
    for (const host::LogRecord& line : host::TakeLogRecords()) {
      if (line.text.find("ERROR") != std::string::npos) fault += line.text + '\n';
    }
    ADD_FAILURE() << "QUIREN_FIRST=" << seed << ": " << fault << network.Describe();
  }
  // At least a quarter of the networks must have several tiles, or else this test would check too
  // little. This isn't checked if QUIREN_RANDOM_NETWORKS is set: that can be a single network.
  EXPECT_GE(cut, given ? 0 : networks / 4);
}

}  // namespace
}  // namespace quiren::kipu::test
