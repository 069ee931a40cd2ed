#pragma once

#include <cstdint>
#include <string_view>

// The units in which tensors lie in the share buffer. Engines differ in those that they read and
// write.

namespace quiren::zuna::V3_0 {

// G: general. DW, FC, Pool, Tnps: made by depthwise and fully connected layers, pools, transposers.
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
  uint16_t h, w, c;
};
const BlockInfo& GetBlockInfo(uint8_t block);

inline bool IsPoolBlock(uint8_t block) { return block >= kPool8Blk0 && block <= kPool16Blk3; }

// Several of them, a bit for each.
using BlockSet = uint64_t;
template <typename... Blocks>
constexpr BlockSet BlockMask(Blocks... blocks) {
  return (BlockSet{0} | ... | (BlockSet{1} << blocks));
}
constexpr BlockSet BlockRange(Block first, Block last) {
  return (BlockSet{2} << last) - (BlockSet{1} << first);
}
inline constexpr BlockSet kAllBlocks = BlockRange(kGBlk0, kTnpsBlk2);

}  // namespace quiren::zuna::V3_0
