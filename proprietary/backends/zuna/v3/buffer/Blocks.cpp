/*
 * Keeps the names and extents of the kinds of blocks in a constant table, which GetBlockInfo
 * indexes directly with the value of a `Block`.
 */
#include "proprietary/backends/zuna/v3/buffer/Blocks.h"

#include <iterator>

namespace quiren::zuna::V3_0 {
namespace {

// The entries must stand in the order of the enum `Block`, since the position is the only link
// between them. The numbers are rows, columns and channels: kGBlk1 has the value 2, so it finds
// {2, 8, 32}, that is, 2 rows, 8 columns and 32 channels.
constexpr BlockInfo kBlocks[] = {
    {"Invalid", 0, 0, 0},         {"GBlk0", 4, 8, 16},         {"GBlk1", 2, 8, 32},
    {"GBlk2", 4, 4, 32},          {"GBlk3", 1, 8, 64},         {"GBlk4", 2, 4, 64},
    {"GBlk5", 4, 2, 64},          {"GBlk6", 1, 4, 128},        {"GBlk7", 2, 2, 128},
    {"GBlk8", 4, 1, 128},         {"GBlk9", 8, 16, 4},         {"GBlk10", 16, 32, 1},
    {"GBlk11", 4, 16, 8},         {"DW8NoFuseBlk0", 1, 8, 32}, {"DW8NoFuseBlk1", 8, 1, 32},
    {"DW8FuseBlk0", 1, 8, 32},    {"DW8FuseBlk1", 8, 1, 32},   {"DW16NoFuseBlk0", 1, 8, 16},
    {"DW16NoFuseBlk1", 8, 1, 16}, {"DW16FuseBlk0", 1, 8, 16},  {"DW16FuseBlk1", 8, 1, 16},
    {"FCBlk0", 1, 1, 512},        {"FCBlk1", 1, 1, 256},       {"FCBlk2", 1, 1, 128},
    {"FCBlk3", 1, 1, 64},         {"Pool8Blk0", 1, 32, 16},    {"Pool8Blk1", 2, 16, 16},
    {"Pool8Blk2", 4, 8, 16},      {"Pool8Blk3", 1, 1, 512},    {"Pool16Blk0", 1, 32, 8},
    {"Pool16Blk1", 2, 16, 8},     {"Pool16Blk2", 4, 8, 8},     {"Pool16Blk3", 1, 1, 256},
    {"PoolBlk4", 4, 8, 16},       {"TnpsBlk0", 4, 8, 16},      {"TnpsBlk1", 2, 8, 32},
    {"TnpsBlk2", 8, 4, 16},
};
// This catches a kind that was added in only one of the two places, but not entries in a different
// order.
static_assert(std::size(kBlocks) == kNumBlocks);

}  // namespace

// A number from kNumBlocks (37) on gets the entry of kNoBlock, so its extents are 0, and a caller
// that divides by them must rule this out first. The reference stays valid, as the table is never
// destroyed before the program ends.
const BlockInfo& GetBlockInfo(uint8_t block) { return kBlocks[block < kNumBlocks ? block : 0]; }

}  // namespace quiren::zuna::V3_0
