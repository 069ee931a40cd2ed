#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <regex>
#include <thread>

#include "tests/api/ways/ChangedNetwork.h"
#include "tests/api/ways/LargeTrial.h"
#include "tests/api/ways/RandomNetwork.h"

namespace quiren::test {
namespace {

// Returns the number in an environment variable, or `defaultNumber` if the variable isn't set.
uint32_t ReadNumber(const char* name, uint32_t defaultNumber) {
  const char* text = std::getenv(name);
  return text ? std::strtoul(text, nullptr, 10) : defaultNumber;
}

// Tries a network, and prints its fault, if it has one. `title` tells how to repeat it, and on
// which machine. With QUIREN_ONLY, a regular expression, tries it only if that matches the title
// and the network's description.
Outcome TryNetwork(Network network, const Trial& trial, const std::string& title) {
  const char* wantedText = std::getenv("QUIREN_ONLY");
  if (wantedText && !std::regex_search(title + "\n" + network.Print(), std::regex(wantedText)))
    return {};
  Outcome outcome = TryInChild(network, trial);
  if (!outcome.fault.empty()) {
    network = Shrink(std::move(network), trial, outcome.fault);
    const std::string text = fmt::format("{}, {}\n{}\n", title, outcome.fault, network.Print());
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fflush(stdout);
  }
  return outcome;
}

// Draws the small network with this number, and runs it in all ways on one of the machines.
Outcome TrySmallNetwork(uint32_t number) {
  const TrialMachine& machine = kTrialMachines[number % std::size(kTrialMachines)];
  // There are two networks for each seed: one without mistakes, and one with them.
  Network network = DrawNetwork(/*seed=*/number / 2);
  if (number % 2 == 1) network = MakeMistakes(std::move(network), /*seed=*/number);
  return TryNetwork(
      std::move(network),
      [&](const Network& tried) { return TryAllWays(tried, machine, /*seed=*/number); },
      fmt::format("QUIREN_FIRST={} on {}", number, machine.name));
}

// Draws the large network with this number, and follows its schedule in a random setting.
Outcome TryLargeNetwork(uint32_t number) {
  const Setting setting = DrawSetting(/*seed=*/number);
  return TryNetwork(
      DrawLargeNetwork(/*seed=*/number),
      [&](const Network& tried) { return FollowSchedule(tried, setting); },
      fmt::format("QUIREN_FIRST={}, a large network, on {}, with {}", number, setting.name,
                  setting.options));
}

// Which networks to try.
struct Plan {
  using Clock = std::chrono::steady_clock;

  // `usualCount` is how many networks to try if no environment variable tells it.
  explicit Plan(uint32_t usualCount)
      : count(ReadNumber("QUIREN_RANDOM_NETWORKS", std::getenv("QUIREN_FIRST") ? 1 : usualCount)) {}

  // The number of the first network.
  const uint32_t first = ReadNumber("QUIREN_FIRST", 0);
  // How many networks to try. With QUIREN_FIRST alone, the test repeats a single one.
  const uint32_t count;
  // How long the tests of this program try networks. If this isn't 0, `count` doesn't matter.
  const uint32_t minutes = ReadNumber("QUIREN_MINUTES", 0);
  // When this test ends: all tests that run get the same time.
  const Clock::time_point end =
      Clock::now() +
      std::chrono::seconds(60) * minutes / testing::UnitTest::GetInstance()->test_to_run_count();

  // Returns whether to try network `first + i`.
  bool Includes(uint32_t i) const { return minutes ? Clock::now() < end : i < count; }
};

// Tries the share of one of the processes: each of the `workers` tries every `workers`th network of
// the plan. Returns whether no network has a fault, and at least one has run. None needs to run if
// there is only one, since its machine may not support it, or if QUIREN_ONLY chooses them.
bool TryShare(const Plan& plan, Outcome (*tryNetwork)(uint32_t number), uint32_t worker,
              uint32_t workers) {
  uint32_t tried = 0, run = 0, faults = 0;
  for (uint32_t i = worker; plan.Includes(i); i += workers) {
    const Outcome outcome = tryNetwork(plan.first + i);
    ++tried;
    run += outcome.hasRun;
    faults += !outcome.fault.empty();
  }
  if (plan.minutes) std::printf("%u of %u networks have run, %u have faults\n", run, tried, faults);
  std::fflush(stdout);
  const bool isRepetition = plan.count == 1 && plan.minutes == 0;
  return faults == 0 && (run != 0 || isRepetition || std::getenv("QUIREN_ONLY"));
}

// Calls `tryNetwork` for the numbers of the plan, which are divided among as many processes as
// there are cores.
void TryNetworks(Outcome (*tryNetwork)(uint32_t number), uint32_t usualCount) {
  const Plan plan(usualCount);
  const uint32_t cores = std::max(1u, std::thread::hardware_concurrency());
  const uint32_t workers = plan.minutes ? cores : std::min(plan.count, cores);
  std::fflush(stdout);  // otherwise each process would print what is left in the buffer
  for (uint32_t worker = 0; worker < workers; ++worker) {
    if (fork() == 0) _exit(TryShare(plan, tryNetwork, worker, workers) ? 0 : 1);
  }
  for (uint32_t worker = 0; worker < workers; ++worker) {
    int status = 0;
    wait(&status);
    EXPECT_EQ(status, 0) << "a process has found faults, or run no network";
  }
}

// Draws random networks, and runs each of them in all ways, which must compute the same numbers.
TEST(Ways, GiveTheSameNumbers) { TryNetworks(TrySmallNetwork, /*usualCount=*/300); }

// Draws random networks with extents as in applications. Accelerators must be able to follow their
// schedules, whatever the options of the compiler.
TEST(Ways, LetAcceleratorsFollowSchedulesOfLargeNetworks) {
  TryNetworks(TryLargeNetwork, /*usualCount=*/100);
}

}  // namespace
}  // namespace quiren::test
