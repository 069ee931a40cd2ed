#pragma once

#include <functional>
#include <string>

#include "tests/api/ways/Network.h"

namespace quiren::test {

// A machine that the test simulates.
struct TrialMachine {
  const char* name;
  const char* devices;  // the "devices" of the JSON file that QUIREN_HOST_DEVICES names
  // The version of the accelerators' driver system. ZUNA 1.5 to 2.1 also work with the first one,
  // in which two cores share the commands that were compiled for one.
  uint32_t kolvexVersion = 2000000;
};
inline constexpr TrialMachine kTrialMachines[] = {
    {"CPU", R"("NEON": {})"},
    {"ZUNA 1.5", R"("NEON": {}, "ZUNA": {"version": 1005000, "amount": 2})"},
    {"ZUNA 1.7", R"("NEON": {}, "ZUNA": {"version": 1007000}, "EDMA": {"version": 2000000})"},
    {"ZUNA 2.0", R"("NEON": {}, "ZUNA": {"version": 2000000}, "EDMA": {"version": 3000000})"},
    {"ZUNA 2.1", R"("ZUNA": {"version": 2001000, "amount": 2})"},
    {"ZUNA 1.7 with Kolvex 1",
     R"("NEON": {}, "ZUNA": {"version": 1007000, "amount": 2}, "EDMA": {"version": 2000000})",
     /*kolvexVersion=*/1000000},
    {"ZUNA 2.0 with Kolvex 1", R"("NEON": {}, "ZUNA": {"version": 2000000, "amount": 2})",
     /*kolvexVersion=*/1000000},
    {"ZUNA 3.0", R"("NEON": {}, "ZUNA": {"version": 3000000, "amount": 2})"},
    {"VPU", R"("VPU": {"version": 2000000, "attributes": {"fpu": true, "cv-support": true}})"},
    {"KIPU", R"("KIPU": {})"},
    {"GPU", R"("GPU": {})"},
    {"IMG", R"("IMG": {}, "NEON": {})"},
    {"everything",
     R"("NEON": {}, "GPU": {}, "KIPU": {}, "EDMA": {"version": 3000000},
        "ZUNA": {"version": 3000000, "amount": 5},
        "VPU": {"version": 3000000, "attributes": {"fpu": true, "cv-support": true}})"},
};
// Network `n` is tried on machine `n % std::size(kTrialMachines)`, and has mistakes if `n` is odd.
// With an even number of machines, half of them would never see a mistake.
static_assert(std::size(kTrialMachines) % 2 == 1);

// What came of trying a network.
struct Outcome {
  // Whether it has run, or has a fault. Otherwise the machine supports none of its operations, or
  // one of its loops doesn't end.
  bool hasRun = false;
  // The first fault: the name of the way in which it has shown, a colon, and what is wrong. Empty
  // if all ways agree.
  std::string fault = {};
};

// Runs a network, and returns what came of it.
using Trial = std::function<Outcome(const Network& network)>;

// Runs the network on a machine in all ways, and then in random pairs of ways, which depend on
// `seed`. Ends at the first fault. Leaves out the operations that the machine doesn't support.
Outcome TryAllWays(Network network, const TrialMachine& machine, uint32_t seed);

// Calls `trial` in a child process, so that a crash or an endless loop becomes a fault, too. The
// calling process must not have called the library before.
Outcome TryInChild(const Network& network, const Trial& trial);

// Returns the network without the operations and outputs that don't matter for its fault. That is,
// the returned network still has a fault in the same way, and `fault` becomes this one.
Network Shrink(Network network, const Trial& trial, std::string& fault);

// ---- For trials

Outcome MakeFault(const std::string& way, const std::string& problem);

// Removes the operations that the library doesn't support on this machine. Returns whether there
// were any.
bool RemoveUnsupported(Network& network);

}  // namespace quiren::test
