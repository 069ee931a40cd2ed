#pragma once

#include "proprietary/backends/zuna/v3/SBCtx.h"

// How much of the share buffer a link between engines takes: as much as the engine that needs the
// most for its way of walking through the blocks of a tile.

namespace quiren::zuna::V3_0 {

inline constexpr uint64_t kShareBufferSize = 65536;
inline constexpr uint64_t kNoSize = UINT64_MAX;  // the engines can't work like that

// How data lies in the share buffer.
struct BlockLayout {
  TileSize tile;
  uint8_t block = 0;
  BlkWalkerMode walkerMode = BlkWalkerMode::CXY;
};

// For a link that is known to be valid, with another layout than its own.
uint64_t GetShareBufferSize(const SBCtx& context, const BlockLayout& layout);
// For its own layout, or what is cached. Says what is wrong with an invalid one.
uint64_t GetShareBufferSize(const SBCtx& context);
// The same if another engine had made the data.
uint64_t GetShareBufferSize(const SBCtx& context, Engine producer, const EngineData& producerData);

// A resize wants 4, 8, 16 or 32 KB, and never more.
uint64_t RoundForResize(uint64_t size);

}  // namespace quiren::zuna::V3_0
