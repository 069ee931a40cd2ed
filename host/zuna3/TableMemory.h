#pragma once

#include "host/zuna3/Tiles.h"

namespace quiren::host::zuna3 {

// Checks where the engine CFLD puts the tables of a batch on the chip. Throws CommandError if a
// table doesn't fit into its memory, or if it overwrites another one that is still needed.
//
// The simulator's engines don't use these positions. They take the tables from `Tables`.
void CheckTableMemory(std::span<const Step> batch);

}  // namespace quiren::host::zuna3
