#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "compiler/graphite/Ranges.h"

// The orders that a caller can give to agents, the parts of the compiler that cut graphs into
// tiles. Each kind of order is for one agent. Some agents only carry out orders, and do nothing
// without one. BMPAgent and CapsAgent take no orders. Log texts call orders USI or USO.
//
// Layers are named by the operation of the caller's model that they come from: see GetOperation.

namespace quiren::compiler::graphite {

// How to cut a layer's result: the sizes of the tiles along each axis.
struct OutputTiling {
  int64_t layerId = 0;
  std::array<std::vector<uint32_t>, 4> sizes = {};
};

// For ConfigAgent: the supernodes to make.
struct ConfigOrder {
  struct Supernode {
    int64_t frontId = 0, backId = 0;         // the first and the last layer
    std::vector<OutputTiling> outputs = {};  // for each result that is read outside the supernode
  };
  std::vector<Supernode> supernodes;
};

// For DCAgent: the layers that work together with the image processor.
struct DirectCoupleOrder {
  struct Tiling {
    int64_t layerId = 0;
    std::vector<uint32_t> hSizes, wSizes;  // of the tiles along H and W
  };
  struct Couple {
    int64_t frontId = 0, backId = 0;  // the first and the last layer
    std::vector<Tiling> tilings = {};
  };
  std::vector<Couple> couples;
};

// For NDFAgent: how to search for runs of layers that take less time in tiles.
struct NDFConfig {
  // The smallest extents that may still be cut, as N:H:W:C. With 8 for H, a tile of 8 rows can be
  // cut into shorter ones, but a tile of 7 rows can't.
  std::string minTile = "1:8:8:1";
  uint32_t maxFusionLength = 1000;  // how many layers a supernode may have
};

// For SMPAgent, which shares runs of layers among several cores: how it cuts them.
struct SMPConfig {
  std::string minTile = "1:24:24:24";  // as in NDFConfig
  bool fusion = true;                  // if false, every supernode has one layer
  bool unalignedChannels = false;      // if true, tiles may have any number of channels
  uint32_t channelGranule = 16;        // otherwise, all tiles but the last have multiples of this
  uint32_t maxFusionLength = 1000;     // how many layers a supernode may have
};

// For SplitAgent: how to cut the outputs of the graph.
struct SplitOrder {
  std::optional<Grid> defaultSplit;   // how many tiles every output has along each axis
  std::vector<OutputTiling> outputs;  // for single outputs, in place of `defaultSplit`
};

// For SliceAgent: which part of each output to compute.
struct SliceOrder {
  struct Slice {
    int64_t layerId = 0;
    std::array<Range, 4> part = {};  // by axis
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

// Reads the four numbers of a text such as "1:8:8:1". Returns std::nullopt if one of them can't be
// read.
std::optional<Grid> ParseTileString(const std::string& text);

}  // namespace quiren::compiler::graphite
