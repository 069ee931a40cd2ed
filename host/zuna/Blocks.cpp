#include "host/zuna/Blocks.h"

namespace quiren::host::zuna {

std::vector<Block> GetBlocks(const Command& command) {
  // By the number that stands for a block in commands.
  static constexpr Block kBlocks[] = {{8, 4, 16},  {8, 2, 32}, {4, 4, 32},  {8, 1, 64},
                                      {4, 2, 64},  {2, 4, 64}, {4, 1, 128}, {2, 2, 128},
                                      {1, 4, 128}, {16, 8, 4}, {32, 16, 1}};
  // The field has the numbers of eight blocks, in 4 bits each.
  uint32_t numbers = 0;  // has a bit for each number that occurs
  for (uint32_t rest = command[Field::blockShapes], i = 0; i < 8; ++i, rest >>= 4) {
    numbers |= 1 << (rest & 15);
  }
  if (numbers >> std::size(kBlocks)) command.Refuse(Field::blockShapes, "there is no such block");
  std::vector<Block> blocks;
  for (size_t i = 0; i < std::size(kBlocks); ++i) {
    if (numbers >> i & 1) blocks.push_back(kBlocks[i]);
  }
  return blocks;
}

}  // namespace quiren::host::zuna
