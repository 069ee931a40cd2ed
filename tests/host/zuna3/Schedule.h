// Completes streams for the simulator of ZUNA 3.0 that a test has made by hand: fills in the fields
// that only schedule the work, so that tests can leave them out.
#pragma once

#include <gtest/gtest.h>

#include <span>
#include <utility>
#include <vector>

#include "host/zuna3/Fields.h"

namespace quiren::host::zuna3 {

// Writes a field of a command in `stream`, unless the test has given it a value.
inline void FillField(std::span<uint32_t> stream, const Packet& packet, AnyField field,
                      int64_t value) {
  const Command* const command = packet.Find(field.command);
  if (!command || packet.Get(field) != 0) return;
  uint32_t* const words = &stream[command->words - stream.data()];
  EXPECT_TRUE(InfoOf(field).Write(words, value)) << InfoOf(field).name;
}

// Lets CBLD know about the convolution what CONV knows: in what type it reads, and its windows.
inline void FillLoader(std::span<uint32_t> stream, const Packet& loader,
                       const Packet& convolution) {
  const auto get = [&](CONV_CFG::Field field) { return convolution.Get(field); };
  FillField(stream, loader, CBLD_WT::it_mode, get(CONV_CFG::dde_it_mode));
  FillField(stream, loader, CBLD_WT::wt_f_size, get(CONV_CFG::dde_wt_w) * get(CONV_CFG::dde_wt_h));
  FillField(stream, loader, CBLD_CFG::stride_x, get(CONV_CFG::dde_stride_w));
  FillField(stream, loader, CBLD_CFG::stride_y, get(CONV_CFG::dde_stride_h));
}

// Makes the batch of these packets compute all tensors in a single tile.
inline void FillTiles(std::span<uint32_t> stream, const std::vector<Packet>& batch) {
  Packet flow = {}, loader = {}, firstLoader = {}, store = {};
  for (const Packet& packet : batch) {
    if (packet.engine == Engine::CFG) flow = packet;
    if (packet.engine == Engine::STE) store = packet;
    if (packet.engine == Engine::CBLD) loader = packet;
    if (packet.engine == Engine::CONV) FillLoader(stream, loader, packet);
    // A convolution loads the batch's first tensor if nothing else does.
    const bool loadsFirst =
        packet.Find(CommandId::CBLD_ACT) && !packet.Get(CBLD_CFG::fuse_concat_en);
    if (loadsFirst) firstLoader = packet;
    // HSFL keeps whole tensors.
    FillField(stream, packet, HSFL_M::first_tile_end_h, flow.Get(CFG_FLOW::act_h));
    FillField(stream, packet, HSFL_M::first_tile_end_w, flow.Get(CFG_FLOW::act_w));
  }

  // The only tile is the whole tensor. If a convolution loads it, that includes the padding.
  const int64_t top = firstLoader.Get(CBLD_CFG::pad_top),
                bottom = firstLoader.Get(CBLD_CFG::pad_bottom);
  const int64_t left = firstLoader.Get(CBLD_CFG::pad_left),
                right = firstLoader.Get(CBLD_CFG::pad_right);
  FillField(stream, flow, CFG_FLOW::pad_top, top);
  FillField(stream, flow, CFG_FLOW::pad_bottom, bottom);
  FillField(stream, flow, CFG_FLOW::pad_left, left);
  FillField(stream, flow, CFG_FLOW::pad_right, right);
  FillField(stream, flow, CFG_FLOW::first_tile_h, top + flow.Get(CFG_FLOW::act_h) + bottom);
  FillField(stream, flow, CFG_FLOW::first_tile_w, left + flow.Get(CFG_FLOW::act_w) + right);
  FillField(stream, flow, CFG_FLOW::first_tile_c, flow.Get(CFG_FLOW::act_c));
  FillField(stream, store, STE_CFG::flow_end, 1);
}

// Calls FillTiles for each batch of a stream.
inline void FillTiles(std::span<uint32_t> stream) {
  std::vector<Packet> batch;
  for (StreamReader reader(stream); auto packet = reader.Next();) {
    if (packet->position == 0) FillTiles(stream, std::exchange(batch, {}));
    batch.push_back(*std::move(packet));
  }
  FillTiles(stream, batch);
}

}  // namespace quiren::host::zuna3
