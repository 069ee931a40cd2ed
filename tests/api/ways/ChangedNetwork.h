#pragma once

#include "tests/api/ways/Network.h"

namespace quiren::test {

// Returns the network with one to three random mistakes that a caller could make, such as a wrong
// type or extent, or a missing input. The library must refuse the network, or compute the same
// numbers in all ways.
Network MakeMistakes(Network network, uint32_t seed);

}  // namespace quiren::test
