#pragma once

#include "qir/serialization/CompiledResult.h"

namespace quiren::dla {

// Checks a network that was read from a file, which anybody may have written. Returns false if its
// parts don't fit together, for example if an object in DRAM lies outside its buffer, or if a
// compiled result reads an object that doesn't exist. Code that runs later relies on this and
// doesn't check it again. Commands and sections aren't checked here: only their device knows them.
//
// Also sorts the objects of the memory maps by their ids if they aren't sorted.
bool CheckLoadedNetwork(CompiledNetwork& network);

}  // namespace quiren::dla
