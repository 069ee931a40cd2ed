#pragma once

#include <span>

#include "compiler/CompilerOptions.h"
#include "compiler/EmissionProgress.h"

namespace quiren::compiler {

// Places the memory objects, except for constants, of a graph that several backends compile. An
// emission is the work of one backend on its part of the graph. Since all emissions are placed
// together, they can share L1, and a tensor in L1 that goes from one to another lies at the same
// place for both.
//
// `emissions` come in the order in which they will run. Each gets memory hints that tell which of
// its objects lie in L1, and where. Returns false and logs an error if an emission has no objects
// to place, or if it hasn't declared an object that it shares with another emission. In that case
// no hints are changed.
bool PlaceGlobally(const CompilerOptions& options, std::span<EmissionProgress* const> emissions);

}  // namespace quiren::compiler
