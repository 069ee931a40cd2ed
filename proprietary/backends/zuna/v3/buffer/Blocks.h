#pragma once

#include <cstdint>
#include <string_view>

// In the share buffer, a tile is divided into blocks. There are many kinds of blocks, with various
// numbers of rows, columns and channels. Each engine supports only some kinds.

namespace quiren::zuna::V3_0 {

// The kinds of blocks. Their names tell which engine or layer they are for: G is for general, DW
// for depthwise convolutions, FC for fully connected layers, Pool for pools, Tnps for the
// transposer. The 8 or 16 behind DW or Pool is the number of bits of an element. This compiler
// never uses GBlk6, GBlk7, GBlk8, GBlk10 or the DW blocks. Its depthwise convolutions write their
// results in blocks of the kind GBlk0.
enum Block : uint8_t {
  kNoBlock,
  kGBlk0,
  kGBlk1,
  kGBlk2,
  kGBlk3,
  kGBlk4,
  kGBlk5,
  kGBlk6,
  kGBlk7,
  kGBlk8,
  kGBlk9,
  kGBlk10,
  kGBlk11,
  kDW8NoFuseBlk0,
  kDW8NoFuseBlk1,
  kDW8FuseBlk0,
  kDW8FuseBlk1,
  kDW16NoFuseBlk0,
  kDW16NoFuseBlk1,
  kDW16FuseBlk0,
  kDW16FuseBlk1,
  kFCBlk0,
  kFCBlk1,
  kFCBlk2,
  kFCBlk3,
  kPool8Blk0,
  kPool8Blk1,
  kPool8Blk2,
  kPool8Blk3,
  kPool16Blk0,
  kPool16Blk1,
  kPool16Blk2,
  kPool16Blk3,
  kPoolBlk4,
  kTnpsBlk0,
  kTnpsBlk1,
  kTnpsBlk2,
  kNumBlocks
};

struct BlockInfo {
  std::string_view name;
  uint16_t h, w, c;  // rows, columns and channels
};
// Returns the name and the extents of a block. They are "Invalid" and 0 for kNoBlock.
const BlockInfo& GetBlockInfo(uint8_t block);

inline bool IsPoolBlock(uint8_t block) { return block >= kPool8Blk0 && block <= kPool16Blk3; }

// A set of kinds of blocks, with a bit for each.
using BlockSet = uint64_t;
// Returns the set of `blocks`.
template <typename... Blocks>
constexpr BlockSet BlockMask(Blocks... blocks) {
  return (BlockSet{0} | ... | (BlockSet{1} << blocks));
}
// Returns the set of all blocks from `first` to `last`.
constexpr BlockSet BlockRange(Block first, Block last) {
  return (BlockSet{2} << last) - (BlockSet{1} << first);
}
inline constexpr BlockSet kAllBlocks = BlockRange(kGBlk0, kTnpsBlk2);

}  // namespace quiren::zuna::V3_0
