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

// A graph whose compiled results, the parts that run on one device each, are loaded onto their
// devices and ready to run.
struct PreparedGraph {
  struct Result {
    dla::CompiledResult* result;
    Device* device;
  };
  // Says that a buffer may lie in memory that the caller has lent for a run, instead of its own.
  struct Loan {
    MemoryManager* manager;
    uint64_t handle;  // of the buffer
    uint64_t size;    // of the buffer, in bytes
    bool isCurrent;   // whether the memory is lent for the next run, too, not only for earlier ones
  };

  // Records that a buffer may lie in the caller's memory for the next run.
  void AddLoan(MemoryManager& manager, uint64_t handle, uint64_t size);
  // Called once for each run, when it begins. Some buffers may still use memory that the caller
  // lent only for earlier runs, and that he may have freed since. These buffers stop using it.
  // Returns false if one of them can't. Then nothing may run.
  bool EndOldLoans();

  const dla::CompiledGraph* compiled = nullptr;
  std::vector<Result> results;
  std::vector<int32_t> profileNumbers;  // for each result, its number in the profiler's reports
  WorkGraph workGraph;                  // which results wait for which others
  TransitRecord transit;                // how tensors get from one result to another
  std::vector<Loan> loans;
  // The buffers that contain several inputs or outputs, as {position of the result in the graph,
  // position of the buffer in the result}. If the caller binds memory to one of these inputs or
  // outputs, the buffer can't lie in this memory, which has no room for the others.
  std::set<std::pair<uint32_t, uint64_t>> sharedBuffers;
  std::vector<uint8_t> holdsState;  // for each input, whether it keeps its value for later runs
  // Whether all buffers have memory. Those of inputs and outputs that the caller hasn't bound get
  // theirs in the first run.
  bool hasAllBuffers = false;
};

// Creates the devices that the network needs, loads its compiled results onto them, and lets graph
// passes replace results in `network`. Returns a PreparedGraph for each graph of the network, or
// std::nullopt if that fails.
std::optional<std::vector<PreparedGraph>> LoadCompiledNetwork(Runtime& runtime,
                                                              dla::CompiledNetwork& network);

}  // namespace quiren
