#pragma once

#include <string>

#include "api/Registrations.h"
#include "tests/api/Surroundings.h"

namespace quiren::test {

// A machine with a CPU, Kolvex and EDMA, the copy engine. `version` is EDMA's version in the form
// of the device configuration, such as "3000000" for EDMA 3.0. If it is empty, the machine has no
// EDMA. `others` lists more devices in JSON, beginning with a comma.
struct EdmaMachine : Machine {
  explicit EdmaMachine(const std::string& version, const std::string& others = "")
      : Machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                    "devices": {"NEON": {"version": 1000000})" +
                others + (version.empty() ? "" : R"(, "EDMA": {"version": )" + version + "}") +
                "}}") {
    RegisterAll();
  }
};

}  // namespace quiren::test
