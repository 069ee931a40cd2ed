#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "compiler/graphite/Ranges.h"

// What a caller can tell the agents to do. Each reads its own record, and some have nothing to do
// without. A layer goes by the operation of the caller's model that it comes from.

namespace quiren::compiler::graphite {

// How to cut a layer's result: along each axis the sizes of the tiles.
struct OutputTiling {
  int64_t layerId = 0;
  std::array<std::vector<uint32_t>, 4> sizes = {};
};

struct ConfigOrder {
  struct Supernode {
    int64_t frontId = 0, backId = 0;
    std::vector<OutputTiling> outputs = {};
  };
  std::vector<Supernode> supernodes;
};

struct DirectCoupleOrder {
  struct Tiling {
    int64_t layerId = 0;
    std::vector<uint32_t> hSizes, wSizes;
  };
  struct Couple {
    int64_t frontId = 0, backId = 0;
    std::vector<Tiling> tilings = {};
  };
  std::vector<Couple> couples;
};

struct NDFConfig {
  std::string minTile = "1:8:8:1";  // N:H:W:C. An axis is cut while it is at least as long
  uint32_t maxFusionLength = 1000;  // layers of a supernode
};

struct SMPConfig {
  std::string minTile = "1:24:24:24";
  bool fusion = true;  // else every supernode has one layer
  bool unalignedChannels = false;
  uint32_t channelGranule = 16;  // unless they are unaligned
  uint32_t maxFusionLength = 1000;
};

struct SplitOrder {
  std::optional<Grid> defaultSplit;  // of every output: how many tiles
  std::vector<OutputTiling> outputs;
};

struct SliceOrder {
  struct Slice {
    int64_t layerId = 0;
    std::array<Range, 4> part = {};
  };
  std::vector<Slice> slices;
};

struct Orders {
  std::optional<ConfigOrder> config = {};
  std::optional<DirectCoupleOrder> directCouple = {};
  std::optional<NDFConfig> ndf = {};
  std::optional<SMPConfig> smp = {};
  std::optional<SplitOrder> split = {};
  std::optional<SliceOrder> slice = {};
};

// Nothing when the text doesn't have four numbers.
std::optional<Grid> ParseTileString(const std::string& text);

}  // namespace quiren::compiler::graphite
