#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "runtime/Transit.h"
#include "runtime/WorkGraph.h"

namespace quiren::dla {
struct CompiledGraph;
struct CompiledNetwork;
struct CompiledResult;
}  // namespace quiren::dla

namespace quiren {

class Device;
class MemoryManager;
class Runtime;

// A graph whose compiled results are on their devices, ready to run.
struct PreparedGraph {
  struct Result {
    dla::CompiledResult* result;
    Device* device;
  };
  // A buffer that is the caller's memory.
  struct Loan {
    MemoryManager* manager;
    uint64_t handle;
    uint64_t size;
    bool isCurrent;  // made for the run that comes next
  };

  void AddLoan(MemoryManager& manager, uint64_t handle, uint64_t size);
  // Buffers that were the caller's memory in an earlier run, and aren't in this one, get their own
  // back: the caller's may be gone.
  void EndOldLoans();

  const dla::CompiledGraph* graph = nullptr;
  std::vector<Result> results;
  std::vector<int32_t> numbers;  // of the results, in profiles
  WorkGraph works;
  TransitRecord transit;
  std::vector<Loan> loans;
  // By result and buffer, those that several inputs or outputs lie in: none can be a caller's
  // memory, where the others would find nothing.
  std::set<std::pair<uint32_t, uint64_t>> sharedBuffers;
  std::vector<uint8_t> holdsState;  // for each input, whether the graph itself has updated it
  bool hasAllBuffers = false;       // those that nothing was bound to come with the first run
};

// Creates the devices that the network needs and puts its results onto them. Nothing, and the
// reason in the log, when that can't be done.
std::optional<std::vector<PreparedGraph>> LoadCompiledNetwork(Runtime& runtime,
                                                              dla::CompiledNetwork& network);

}  // namespace quiren
