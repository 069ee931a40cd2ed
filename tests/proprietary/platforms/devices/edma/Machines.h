#pragma once

#include <string>

#include "api/Registrations.h"
#include "tests/api/Surroundings.h"

namespace quiren::test {

// A CPU, an accelerator system, the copy engine in this version if any, and others.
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
