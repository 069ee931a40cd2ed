#pragma once

#include "qir/serialization/CompiledResult.h"

namespace quiren::dla {

// Whether a network that was just read can be loaded and run without reaching past a buffer or for
// an object that isn't there. Sorts the objects of its memory maps where they aren't.
bool CheckLoadedNetwork(CompiledNetwork& network);

}  // namespace quiren::dla
