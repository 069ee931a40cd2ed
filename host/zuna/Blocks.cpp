#include "host/zuna/Blocks.h"

#include <bitset>

namespace quiren::host::zuna {

std::vector<Block> GetBlockShapes(const Command& command) {
  // Width, height and channels of each block. Commands name a block by its index in this table.
  static constexpr Block kBlocks[] = {{8, 4, 16},  {8, 2, 32}, {4, 4, 32},  {8, 1, 64},
                                      {4, 2, 64},  {2, 4, 64}, {4, 1, 128}, {2, 2, 128},
                                      {1, 4, 128}, {16, 8, 4}, {32, 16, 1}};

  // The field blockShapes holds eight indices of 4 bits, because the last tiles along an axis can
  // have other blocks than the tiles before them.
  constexpr int kIndices = 8, kBitsOfIndex = 4;
  std::bitset<1 << kBitsOfIndex> isUsed;  // by the block's index
  for (int i = 0; i < kIndices; ++i) {
    const int64_t index = command[Field::blockShapes] >> (i * kBitsOfIndex) & 15;
    isUsed.set(index);
  }

  std::vector<Block> blocks;
  for (size_t index = 0; index < isUsed.size(); ++index) {
    if (!isUsed[index]) continue;
    if (index >= std::size(kBlocks)) {
      command.Refuse(Field::blockShapes, "there is no such block");
    }
    blocks.push_back(kBlocks[index]);
  }
  return blocks;
}

}  // namespace quiren::host::zuna
