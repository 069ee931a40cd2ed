#pragma once

#include "proprietary/backends/zuna/v3/SBCtx.h"

// Computes how much of the share buffer a link between engines needs, in bytes. Each engine of the
// link needs room for a part of the tile that depends on its way of walking through the blocks. The
// link needs as much as the engine that needs the most.

namespace quiren::zuna::V3_0 {

inline constexpr uint64_t kShareBufferSize = 65536;
inline constexpr uint64_t kNoSize = UINT64_MAX;  // the engines can't work like that

// How data lies in the share buffer.
struct BlockLayout {
  TileSize tile;
  uint8_t block = 0;
  BlkWalkerMode walkerMode = BlkWalkerMode::CXY;
};

// For a valid link, with another layout than its own.
uint64_t GetShareBufferSize(const SBCtx& context, const BlockLayout& layout);
// For the link's own layout. Returns kNoSize if the link is invalid, and logs its description. Uses
// `context.cachedSize` if it is known.
uint64_t GetShareBufferSize(const SBCtx& context);
// For a valid link with its own layout, but as if `producer` had written the data.
uint64_t GetShareBufferSize(const SBCtx& context, Engine producer, const EngineData& producerData);

// Returns the smallest size that a resize can read from and that isn't below `size`: 4, 8, 16 or 32
// KB. Returns kNoSize if `size` is larger.
uint64_t RoundForResize(uint64_t size);

}  // namespace quiren::zuna::V3_0
