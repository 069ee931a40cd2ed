// Makes whole streams of commands for the simulator of ZUNA 3.0, and runs them. A stream consists
// of batches, a batch of packets, and a packet of commands for one engine. The engines of a batch
// hand tensors to each other through a share buffer:
//   CFG         begins a batch
//   CTRL        waits for signals, and computes registers
//   SBLD        loads tensors from memory into the share buffer
//   CFLD        loads tables of constants
//   CBLD, CONV  load the input and the filter of a convolution, and compute it
//   EWE         computes element-wise operations and activations
//   POOL, TNPS  pool or resize images, and exchange columns and channels
//   HSFL        keeps a tensor for later
//   STE         stores a tensor in memory
#pragma once

#include "quiren/proprietary/kolvex/Metadata.h"
#include "tests/host/zuna3/Commands.h"
#include "tests/host/zuna3/Schedule.h"

namespace quiren::host::zuna3 {

using State = soc::Job::State;
using Batch = std::vector<Fields>;  // the fields of each packet

// How many words the buffer has behind the end of a stream.
inline constexpr size_t kWordsBehind = 100;

// Base class for tests of whole streams.
class Zuna3Core : public SimulatorTest {
 protected:
  // The following functions return the fields of packets.

  // Begins a batch that works on one row of 8-bit numbers. 18 is the version of the commands.
  static Fields Flow(int64_t columns, int64_t channels) {
    return {{CFG_FLOW::act_n, 1},        {CFG_FLOW::act_h, 1},      {CFG_FLOW::act_w, columns},
            {CFG_FLOW::act_c, channels}, {CFG_FLOW::data_tc_en, 1}, {CFG_VER::major_ver, 18}};
  }
  // Load a tensor from memory into bank `bank` of the share buffer, as the first or the second
  // operand. `channels` is the distance between its pixels.
  static Fields Load(uint32_t address, int64_t channels, int64_t bank = 0) {
    return {{SBLD_CFG::act1_wsbuf_startaddr, bank},
            {SBLD_ACT1::addr, InUnits(address)},
            {SBLD_ACT1::pitch_c, channels}};
  }
  static Fields LoadSecond(uint32_t address, int64_t channels, int64_t bank) {
    return {{SBLD_CFG::act2_wsbuf_startaddr, bank},
            {SBLD_ACT2::addr, InUnits(address)},
            {SBLD_ACT2::pitch_c, channels}};
  }
  // Stores the tensor in bank `bank` of the share buffer to memory, and then sends signal number
  // `signal`. 255 stands for none.
  static Fields Store(uint32_t address, int64_t channels, int64_t bank = 0, int64_t signal = 255) {
    return {{STE_CFG::rsbuf_startaddr, bank},      {STE_CFG::act_addr, InUnits(address)},
            {STE_CFG::act_pitch_c, channels},      {STE_CFG::wakeup_ste_mrv_id_0, 255},
            {STE_CFG::wakeup_ste_mrv_id_1, 255},   {STE_CFG::wakeup_ste_mrv_id_2, 255},
            {STE_CFG::wakeup_ste_mrv_id_3, 255},   {STE_CFG::wakeup_ste_mrv_id_4, 255},
            {STE_CFG::wakeup_ste_mrv_id_5, 255},   {STE_CFG::wakeup_ste_mrv_id_6, 255},
            {STE_CFG::wakeup_ste_mrv_id_7, signal}};
  }
  // Adds 8-bit numbers. The arguments are banks of the share buffer. The multiplier 1 << 11 stands
  // for a factor of 1.
  static Fields Add(int64_t a, int64_t b, int64_t result) {
    return {{EWE_CFG::ewe_func, ElementWiseFunction::kAdd},
            {EWE_CFG::ewe_requant_en, 1},
            {EWE_CFG::out_tc_en, 1},
            {EWE_CFG::act1_rsbuf_startaddr, a},
            {EWE_CFG::act2_rsbuf_startaddr, b},
            {EWE_CFG::wsbuf_startaddr, result},
            {EWE_REQUANT::act1_mul_const, 1 << 11},
            {EWE_REQUANT::act2_mul_const, 1 << 11}};
  }

  // Waits for the signals with these numbers. 255 stands for none.
  static Fields Wait(int64_t first, int64_t second) {
    return {{WAIT_VID::mrv_id_0, 255},   {WAIT_VID::mrv_id_1, 255},   {WAIT_VID::mrv_id_2, 255},
            {WAIT_VID::mrv_id_3, 255},   {WAIT_VID::mrv_id_4, 255},   {WAIT_VID::mrv_id_5, 255},
            {WAIT_VID::mrv_id_6, first}, {WAIT_VID::mrv_id_7, second}};
  }

  // Returns a stream with these batches. Its last packet says that the stream ends there.
  static std::vector<uint32_t> MakeStream(std::vector<Batch> batches) {
    batches.back().back().emplace_back(STE_CFG::flow_end_int_en, 1);
    std::vector<uint32_t> stream;
    for (const Batch& batch : batches) {
      // A batch begins at a multiple of 16 bytes, which are 4 words.
      stream.resize((stream.size() + 3) / 4 * 4);
      for (size_t i = 0; i < batch.size(); ++i) Commands(batch[i]).Append(stream, i);
    }
    FillSchedule(stream);
    stream.resize(stream.size() + kWordsBehind);  // the buffer may be larger than the stream
    return stream;
  }

  // Returns a job that executes the stream when it is run, or nullptr if the engine refuses it.
  std::unique_ptr<soc::Job> Start(const std::vector<uint32_t>& stream,
                                  const kolvex::Zuna3Metadata& metadata = {}) {
    const auto bytes = [](const soc::Block& block) {
      return std::span(block.host, static_cast<size_t>(block.size));
    };
    const soc::Block first = Allocate(sizeof metadata), code = Allocate(stream.size() * 4);
    std::memcpy(first.host, &metadata, sizeof metadata);
    std::memcpy(code.host, stream.data(), code.size);
    counters_ = Allocate(4096);

    // The buffers are: the metadata, 16 bytes that the simulator doesn't use, the stream, and three
    // for performance counters.
    return soc::FindSimulator(soc::AcceleratorType::kZuna)
        ->Start({soc::AcceleratorType::kZuna,
                 0,
                 {bytes(first), bytes(Allocate(16)), bytes(code), bytes(Allocate(64)),
                  bytes(Allocate(8)), bytes(counters_)},
                 memory,
                 &signals_});
  }
  State Run(const std::vector<Batch>& batches) { return Start(MakeStream(batches))->Run(); }

  // Returns `count` 8-bit numbers from memory.
  std::vector<int> Read(uint32_t address, size_t count) {
    const auto* bytes = reinterpret_cast<int8_t*>(memory.At(address, count));
    return {bytes, bytes + count};
  }

  soc::Signals signals_;
  soc::Block counters_;
};

}  // namespace quiren::host::zuna3
