#include "tests/api/ways/Trial.h"

#include <fmt/format.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <memory>
#include <random>

#include "api/Registrations.h"
#include "tests/api/Surroundings.h"
#include "tests/api/ways/Expectation.h"
#include "tests/api/ways/Ways.h"

namespace quiren::test {
namespace {

constexpr Way kUsualWay = {.name = "as usual"};

// Writes a line to the library's log that tells which run begins there.
void LogHeading(const std::string& heading) { fmt::print(stderr, "---- {}\n", heading); }

// Returns whether all operations of the network are those of vendors. Only the vendor's own code
// computes them, so their results don't depend on the accelerator that the library chooses.
bool HasOnlyVendorOperations(const Network& network) {
  return std::ranges::all_of(network.operations,
                             [](const Operation& operation) { return !operation.vendor.empty(); });
}

// Returns whether an inference was ended because of an endless loop. That is no fault if the loop
// is a random mistake.
bool HasEndlessLoop(const Network& network, const RunResult& result) {
  // Each function that runs a network can return this code.
  return network.hasMistakes &&
         result.message.ends_with(fmt::format(" returned {}", int{QUIREN_MISSED_DEADLINE}));
}

// Runs a workload in different ways, and checks the results. The functions return what is wrong, or
// an empty text.
class Checker {
 public:
  // `usual` is the result of the usual way.
  Checker(const Workload& workload, const RunResult& usual)
      : workload_(workload), usual_(usual), expectation_(workload.network, workload.inputs) {}

  std::string CheckUsualWay() {
    return expectation_.IsKnown() ? expectation_.Compare(usual_.outputs) : "";
  }

  // Runs the workload once, with the steps of all `ways`. Does nothing if they can't be combined.
  std::string CheckCombination(std::initializer_list<const Way*> ways) {
    Workload workload = workload_;
    Way combined;
    for (const Way* way : ways) {
      if (way->rewrite) {
        const std::optional<Workload> rewritten = way->rewrite(workload);
        if (!rewritten) return {};
        workload = *rewritten;
      }
      if (!AddStep(way->create, combined.create) || !AddStep(way->restore, combined.restore) ||
          !AddStep(way->infer, combined.infer)) {
        return {};
      }
      if (*way->options) combined.options = way->options;
      combined.agreement = std::max(combined.agreement, way->agreement);
      combined.mayRefuse |= way->mayRefuse;
    }
    return CheckResult(Run(workload, combined), combined);
  }

 private:
  // Sets a step of the combined way if `step` isn't the usual one. Returns false if another way has
  // set it before.
  template <typename Step>
  static bool AddStep(Step step, Step& combinedStep) {
    if (!step) return true;
    if (combinedStep) return false;
    combinedStep = step;
    return true;
  }

  std::string CheckResult(const RunResult& result, const Way& way) {
    if (result.kind == RunResult::kFailed) {
      return HasEndlessLoop(workload_.network, result) ? "" : result.message;
    }
    if (result.kind == RunResult::kRefused) {
      // The library needn't notice a caller's mistake in all ways.
      const bool mayRefuse = way.mayRefuse || workload_.network.hasMistakes;
      return mayRefuse ? "" : "refused: " + result.message;
    }
    if (result.outputs == usual_.outputs) return {};
    if (expectation_.IsKnown()) {
      const std::string difference = expectation_.Compare(result.outputs, usual_.outputs);
      if (!difference.empty()) return difference;
    }
    const bool mustBeExact =
        way.agreement == Way::kExact || HasOnlyVendorOperations(workload_.network);
    return mustBeExact ? "other bytes than usually" : "";
  }

  const Workload& workload_;
  const RunResult& usual_;
  Expectation expectation_;
};

// Returns whether the network compiles with a dynamic batch.
bool CompilesWithDynamicBatch(const Workload& workload) {
  const std::optional<Workload> dynamic = MakeBatchDynamic(workload);
  return dynamic && Run(*dynamic, kUsualWay).kind != RunResult::kRefused;
}

// Checks whether the library had a good reason if it has refused the network as wrong. `usual` is
// the result of the usual way.
Outcome CheckRefusal(const Workload& workload, const RunResult& usual) {
  if (usual.kind != RunResult::kRefused || usual.isUnsupported) return {};
  if (!workload.network.hasMistakes) {
    return MakeFault(kUsualWay.name, "a network without mistakes is refused: " + usual.message);
  }
  // A wrong description doesn't get better if it leaves the batch open. Only the number of rows in
  // the result of a fully connected layer can't be checked then.
  const bool mayBeRows = usual.message.find("FullyConnectedLayer") != std::string::npos;
  if (mayBeRows || !CompilesWithDynamicBatch(workload)) return {};
  return MakeFault("with a dynamic batch", "runs, but is refused with this batch");
}

// Returns the name of the way in which a fault has shown.
std::string GetWayName(const std::string& fault) { return fault.substr(0, fault.find(':')); }

// How long a child process may run, in seconds.
constexpr unsigned kTwoMinutes = 120;

// Tries the network, writes the outcome to a pipe, and ends the process. The first byte of the
// outcome tells whether the network has run, and the others are the fault.
[[noreturn]] void RunChild(const Network& network, const Trial& trial, int pipeEnd) {
  alarm(kTwoMinutes);
  // Run the parts of a network in reverse order, unless the library makes one wait for another.
  setenv("QUIREN_HOST_LAST_FIRST", "", /*overwrite=*/1);
  if (!std::getenv("QUIREN_SHOW_LOG") && !std::freopen("/dev/null", "w", stderr)) _exit(1);
  const Outcome outcome = trial(network);
  const std::string message = (outcome.hasRun ? "1" : "0") + outcome.fault;
  const ssize_t size = message.size();
  _exit(write(pipeEnd, message.data(), size) == size ? 0 : 1);
}

// Returns what a child process writes to a pipe until it ends.
std::string ReadPipe(int pipeEnd) {
  std::string message;
  char buffer[4096];
  for (ssize_t count; (count = read(pipeEnd, buffer, sizeof buffer)) > 0;) {
    message.append(buffer, count);
  }
  return message;
}

}  // namespace

Outcome MakeFault(const std::string& way, const std::string& problem) {
  return {.hasRun = true, .fault = fmt::format("{}: {}", way, problem)};
}

bool RemoveUnsupported(Network& network) {
  const Model model = MakeModel(network);
  const size_t count = network.operations.size();
  const auto isSupported = std::make_unique<bool[]>(count);
  QuirenModel_getSupportedOperations(model.get(), isSupported.get(), count);
  for (size_t i = count; i-- > 0;) {
    if (!isSupported[i]) network = RemoveOperation(std::move(network), i);
  }
  return network.operations.size() != count;
}

Outcome TryAllWays(Network network, const TrialMachine& machine, uint32_t seed) {
  const Machine simulated(fmt::format(
      R"({{"global": {{"kolvex_present": true, "kolvex_version": {}, "tcm_size_kb": 512}},
          "devices": {{{}}}}})",
      machine.kolvexVersion, machine.devices));
  RegisterAll();

  // Run it in the usual way. If it is refused, try again without the unsupported operations.
  Workload workload;
  RunResult usual;
  do {
    if (network.operations.empty()) return {};
    workload = {network, MakeInputs(network, /*seed=*/1)};
    LogHeading(fmt::format("{}:\n{}", kUsualWay.name, network.Print()));
    usual = Run(workload, kUsualWay);
    const Outcome refusal = CheckRefusal(workload, usual);
    if (!refusal.fault.empty()) return refusal;
  } while (usual.kind == RunResult::kRefused && RemoveUnsupported(network));
  if (usual.kind == RunResult::kRefused) {
    return MakeFault(kUsualWay.name, "all operations are supported, but refused: " + usual.message);
  }
  if (usual.kind == RunResult::kFailed) {
    return HasEndlessLoop(network, usual) ? Outcome() : MakeFault(kUsualWay.name, usual.message);
  }
  Checker checker(workload, usual);
  std::string problem = checker.CheckUsualWay();
  if (!problem.empty()) return MakeFault(kUsualWay.name, problem);

  // Run it in each of the other ways.
  std::vector<const Way*> rewritingWays;
  for (const Way& way : GetWays()) {
    LogHeading(way.name);
    problem = checker.CheckCombination({&way});
    if (!problem.empty()) return MakeFault(way.name, problem);
    if (way.rewrite) rewritingWays.push_back(&way);
  }

  // Run it in random pairs of ways. The first way of a pair rewrites the network.
  constexpr int kPairs = 8;
  std::mt19937 random(seed);
  for (int i = 0; i < kPairs; ++i) {
    const Way& first = *rewritingWays[random() % rewritingWays.size()];
    const Way& second = GetWays()[random() % GetWays().size()];
    const std::string name = fmt::format("{}, {}", first.name, second.name);
    LogHeading(name);
    problem = checker.CheckCombination({&first, &second});
    if (!problem.empty()) return MakeFault(name, problem);
  }
  return {.hasRun = true};
}

Outcome TryInChild(const Network& network, const Trial& trial) {
  int pipeEnds[2];  // to read from, and to write to
  if (pipe(pipeEnds) != 0) return {true, "test: no pipe"};
  // The child's files are in a folder of their own, which is removed even if the child crashes.
  const std::filesystem::path folder =
      std::filesystem::temp_directory_path() / fmt::format("quiren-ways-{}", getpid());
  std::filesystem::create_directories(folder);
  const pid_t child = fork();
  if (child == 0) {
    setenv("TMPDIR", folder.c_str(), /*overwrite=*/1);
    RunChild(network, trial, pipeEnds[1]);
  }
  close(pipeEnds[1]);
  const std::string message = ReadPipe(pipeEnds[0]);
  close(pipeEnds[0]);
  int status = 0;
  waitpid(child, &status, 0);
  std::filesystem::remove_all(folder);

  if (WIFSIGNALED(status) && WTERMSIG(status) == SIGALRM) {
    return {true, "hang: still running after two minutes"};
  }
  if (WIFSIGNALED(status)) return {true, fmt::format("crash: {}", strsignal(WTERMSIG(status)))};
  if (status != 0) return {true, fmt::format("crash: exit status {}", WEXITSTATUS(status))};
  return {message[0] == '1', message.substr(1)};
}

Network Shrink(Network network, const Trial& trial, std::string& fault) {
  const std::string way = GetWayName(fault);
  if (way == "hang") return network;  // each attempt would take two minutes again
  // Replaces the network by `smaller` if that has a fault in the same way.
  const auto tryToReplace = [&](Network smaller) {
    if (smaller.operations.empty()) return;
    const std::string smallerFault = TryInChild(smaller, trial).fault;
    if (GetWayName(smallerFault) != way) return;
    network = std::move(smaller);
    fault = smallerFault;
  };
  for (size_t i = network.operations.size(); i-- > 0;) tryToReplace(RemoveOperation(network, i));
  for (size_t i = network.outputs.size(); i-- > 0 && network.outputs.size() > 1;) {
    Network smaller = network;
    smaller.outputs.erase(smaller.outputs.begin() + i);
    tryToReplace(std::move(smaller));
  }
  return network;
}

}  // namespace quiren::test
