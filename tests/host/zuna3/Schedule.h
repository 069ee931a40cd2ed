// Completes streams for the simulator of ZUNA 3.0 that a test has made by hand: fills in the fields
// that only schedule the work, so that tests can leave them out.
#pragma once

#include <gtest/gtest.h>

#include <span>
#include <vector>

#include "host/zuna3/ShareBuffer.h"

namespace quiren::host::zuna3 {

// Writes a field of a command in `stream`, unless the test has given it a value.
inline void FillField(std::span<uint32_t> stream, const Packet& packet, AnyField field,
                      int64_t value) {
  const Command* const command = packet.Find(field.command);
  if (!command || packet.Get(field) != 0) return;
  uint32_t* const words = &stream[command->words - stream.data()];
  EXPECT_TRUE(InfoOf(field).Write(words, value)) << InfoOf(field).name;
}

// Fills in the fields in which the packets for CBLD and CONV must agree: the type of the input, the
// windows, and where the input and the filter lie in the convolution buffer.
inline void FillLoader(std::span<uint32_t> stream, const Packet& loader,
                       const Packet& convolution) {
  const auto get = [&](CONV_CFG::Field field) { return convolution.Get(field); };
  FillField(stream, loader, CBLD_WT::it_mode, get(CONV_CFG::dde_it_mode));
  FillField(stream, loader, CBLD_WT::wt_f_size, get(CONV_CFG::dde_wt_w) * get(CONV_CFG::dde_wt_h));
  FillField(stream, loader, CBLD_CFG::stride_x, get(CONV_CFG::dde_stride_w));
  FillField(stream, loader, CBLD_CFG::stride_y, get(CONV_CFG::dde_stride_h));
  FillField(stream, convolution, CONV_CFG::dde_cb_act0_start, loader.Get(CBLD_CFG::act0_start));
  FillField(stream, convolution, CONV_CFG::dde_cb_act1_start, loader.Get(CBLD_CFG::act1_start));
  FillField(stream, convolution, CONV_CFG::dde_cb_wt0_start, loader.Get(CBLD_WT::wt0_start));
  FillField(stream, convolution, CONV_CFG::dde_cb_wt1_start, loader.Get(CBLD_WT::wt1_start));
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

// Completes what the packets of a batch say about the share buffer: each tensor takes a single
// bank, and the packet that writes it tells which engines read it.
inline void FillShareBuffer(std::span<uint32_t> stream, const std::vector<Packet>& batch) {
  for (const Packet& packet : batch) {
    for (const Command& command : packet.commands) {
      for (uint8_t i = 0; i < command.info->fields.size(); ++i) {
        // The field for the last bank comes behind the one for the first bank.
        if (!command.info->fields[i].name.ends_with("buf_startaddr")) continue;
        const int64_t bank = command.info->fields[i].Read(command.words);
        FillField(stream, packet, {command.info->id, static_cast<uint8_t>(i + 1)}, bank);
      }
    }
  }
  try {
    for (const BankedTensor& tensor : FindBankedTensors(batch)) {
      if (!tensor.readersField) continue;
      FillField(stream, *tensor.packet, *tensor.readersField, tensor.readers);
    }
  } catch (const CommandError&) {  // the test has made the batch faulty on purpose
  }
}

// Lets engines wait until others have loaded the tables, or kept the rows and tensors, that they
// need.
inline void FillSignals(std::span<uint32_t> stream, const std::vector<Packet>& batch) {
  const auto hasCommand = [&](CommandId id) {
    return std::ranges::any_of(batch, [&](const Packet& packet) { return packet.Find(id); });
  };
  for (const Packet& packet : batch) {
    const auto fillIf = [&](bool condition, AnyField field) {
      if (condition) FillField(stream, packet, field, 1);
    };
    fillIf(true, CFLD_CFG::buf_ctrl_mode);  // tables aren't double-buffered
    fillIf(packet.Find(CommandId::CFLD_CONV), CFLD_CFG::wakeup_cfld_conv);
    fillIf(hasCommand(CommandId::CFLD_CONV), CONV_CFG::dde_wait_cfld_conv);
    fillIf(packet.Find(CommandId::CFLD_PRELU), CFLD_CFG::wakeup_cfld_ewe_const);
    fillIf(packet.Get(EWE_CFG::prelu_const_channelwise_en), EWE_CFG::wait_cfld_ewe_const);
    fillIf(packet.Find(CommandId::HSFL_B), HSFL_CFG::wakeup_hsfl_cbld);
    fillIf(packet.Find(CommandId::CBLD_TH), CBLD_CFG::wait_hsfl_cbld);
    fillIf(packet.Find(CommandId::HSFL_M), HSFL_CFG::wakeup_hsfl_m_sbld);
    fillIf(packet.Find(CommandId::SBLD_MH), SBLD_CFG::wait_hsfl_m_sbld);
  }
}

// Completes all batches of a stream.
inline void FillSchedule(std::span<uint32_t> stream) {
  std::vector<Packet> batch;
  const auto fill = [&] {
    FillTiles(stream, batch);
    FillShareBuffer(stream, batch);
    FillSignals(stream, batch);
    batch.clear();
  };
  for (StreamReader reader(stream); auto packet = reader.Next();) {
    if (packet->position == 0) fill();
    batch.push_back(*std::move(packet));
  }
  fill();
}

}  // namespace quiren::host::zuna3
