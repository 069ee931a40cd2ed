#pragma once

#include <optional>
#include <span>
#include <string>

#include "tests/api/ways/Network.h"
#include "tests/api/ways/Workload.h"

// The ways to run a network. All of them must compute the same numbers.

namespace quiren::test {

// What came of a workload that was run.
struct RunResult {
  enum Kind {
    kComputed,
    kRefused,  // the network didn't compile, and the log says why
    kFailed    // anything else went wrong
  };
  Kind kind;
  Buffers outputs = {};
  std::string message = {};  // why the network was refused, or what went wrong
  // Whether it was refused because the machine can't run one of its operations. Otherwise, the
  // library has found a mistake in its description.
  bool isUnsupported = false;
};

// A finished compilation. `model` is only set if the network was restored.
struct Compiled {
  ModelPtr model = {};
  CompilationPtr compilation;
};

struct Way {
  const char* name = "";

  // How close the outputs must be to those of the usual way.
  enum Agreement { kExact, kUpToRounding };
  Agreement agreement = kExact;
  // Whether a network may be refused in this way although it runs in the usual one.
  bool mayRefuse = false;

  // The steps in which this way can differ from the usual one. The usual way runs the workload as
  // it is, compiles it with the default settings, and runs it once, on arrays.

  // Returns another workload with the same outputs, or std::nullopt if there is none.
  std::optional<Workload> (*rewrite)(const Workload& workload) = nullptr;
  // Returns a compilation that isn't finished yet.
  CompilationPtr (*create)(const Model& model) = nullptr;
  // Options for the compiler, as for QuirenCompilation_setOptimizationString.
  const char* options = "";
  // Stores the compiled network, and returns it as a caller gets it back later.
  Compiled (*restore)(const Model& model, const Compiled& compiled) = nullptr;
  // Runs the compiled network, and returns its outputs.
  Buffers (*infer)(const Workload& workload, const Compiled& compiled) = nullptr;
};

// Returns all ways but the usual one.
std::span<const Way> GetWays();

// Runs a workload with all steps of `way` but `rewrite`, which the caller applies before.
RunResult Run(const Workload& workload, const Way& way);

}  // namespace quiren::test
