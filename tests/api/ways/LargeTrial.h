#pragma once

#include <string>

#include "tests/api/ways/Trial.h"

// Large networks take too long to compute on a simulated accelerator. So each of them is compiled
// for a random machine, and the simulators only follow how the commands schedule their work, such
// as the tiles that a layer is cut into. They refuse commands that a chip couldn't execute.

namespace quiren::test {

// A machine, and options for the compiler.
struct Setting {
  std::string name;     // what matters about the machine
  std::string machine;  // the JSON document that describes it
  std::string options;  // as for QuirenCompilation_setOptimizationString
};

// Returns a random setting, which only depends on `seed`.
Setting DrawSetting(uint32_t seed);

// Compiles the network, and runs it once on zeros. Leaves out the operations that the machine
// doesn't support. Must run in a child process, since it changes how the simulators work.
Outcome FollowSchedule(Network network, const Setting& setting);

}  // namespace quiren::test
