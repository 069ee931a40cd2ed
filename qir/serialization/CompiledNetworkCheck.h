#pragma once

#include "qir/serialization/CompiledResult.h"

namespace quiren::dla {

// Checks a network that was read from bytes that anybody may have written. Returns false if devices
// would access memory outside a buffer, or an object that doesn't exist, when they load or run it.
// Code behind the loader relies on this and doesn't check again.
//
// Sorts the objects of the memory maps by their ids, if they aren't.
bool CheckLoadedNetwork(CompiledNetwork& network);

}  // namespace quiren::dla
