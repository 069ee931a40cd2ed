#pragma once

#include "proprietary/backends/zuna/v3/SBCtx.h"

// Computes how many bytes of the share buffer a connection between engines needs. The buffer
// usually doesn't hold a whole tile, but only the blocks that an engine works on at a time. Their
// number depends on the engine, on the kind of the blocks and on their order. The connection needs
// as much room as the most demanding of its engines.

namespace quiren::zuna::V3_0 {

inline constexpr uint64_t kShareBufferSize = 65536;
inline constexpr uint64_t kNoSize = UINT64_MAX;  // for example, if an engine can't use the layout

// The layout of data in the share buffer.
struct BlockLayout {
  TileSize tile;
  uint8_t block = 0;                              // a Block (see Blocks.h)
  BlkWalkerMode walkerMode = BlkWalkerMode::CXY;  // the order of the blocks
};

// Returns how many bytes of the share buffer a connection needs if its data has this layout. The
// connection must be valid.
uint64_t GetShareBufferSize(const SBCtx& context, const BlockLayout& layout);
// Returns how many bytes of the share buffer a connection needs with the layout that was chosen for
// it. If `cachedSize` is set, returns this size, which is rounded up. If the connection is invalid,
// logs its description and returns kNoSize.
uint64_t GetShareBufferSize(const SBCtx& context);
// Returns how many bytes of the share buffer a connection would need if `producer` wrote its data.
// The connection must be valid.
uint64_t GetShareBufferSize(const SBCtx& context, Engine producer, const EngineData& producerData);

// A resize can only read a part of the share buffer that has 4, 8, 16 or 32 KB. Returns the
// smallest of these sizes, in bytes, that isn't below `size`. Returns kNoSize if `size` is larger
// than 32 KB.
uint64_t RoundForResize(uint64_t size);

}  // namespace quiren::zuna::V3_0
