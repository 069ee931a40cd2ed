#pragma once

#include "tests/api/ways/Network.h"

namespace quiren::test {

// Returns a network of one to six random operations, which only depends on `seed`. Every network is
// one that a caller may describe, though not every machine can run it.
Network DrawNetwork(uint32_t seed);

// Returns a network with images and feature maps as large as in applications. Most of its
// operations follow each other as in published networks.
Network DrawLargeNetwork(uint32_t seed);

}  // namespace quiren::test
