#pragma once

#include <span>

#include "compiler/CompilerOptions.h"
#include "compiler/EmissionProgress.h"

namespace quiren::compiler {

// Places the memory objects of a graph that several backends compile. An emission is the work of
// one backend on its part of the graph. Since all emissions are placed together, a tensor that goes
// from one to another lies at the same place for both, and the emissions can share L1.
//
// `emissions` come in the order in which they will run. Each waits for memory hints, and gets those
// that tell where its objects go. Returns false, and logs an error, if an emission has no objects
// or passes on one that it hasn't declared. Then no hint is changed.
bool PlaceGlobally(const CompilerOptions& options, std::span<EmissionProgress* const> emissions);

}  // namespace quiren::compiler
