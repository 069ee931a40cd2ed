#include "host/zuna3/Job.h"

#include <chrono>

#include "host/platform/StandInLog.h"
#include "host/zuna3/Core.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::host::zuna3 {
namespace {

constexpr char kName[] = "zuna3";

using Clock = std::chrono::steady_clock;
using Metadata = kolvex::Zuna3Metadata;

// The performance counters of a core: writes when each batch was done.
class Counters {
 public:
  // Writes nothing.
  Counters() = default;
  // Writes a record for each batch to `output`. `header` has 8 bytes at least.
  Counters(std::span<uint8_t> header, std::span<uint8_t> output) : output_(output) {
    const uint32_t words[] = {kTicksPerMillisecond, 0};  // 0: each record has 14 counters
    std::memcpy(header.data(), words, sizeof words);
  }

  // Writes the time since the start, when a batch with the identifier `flow` has ended.
  void Record(uint32_t flow) {
    const std::chrono::duration<double, std::milli> time = Clock::now() - start_;
    // The flow, the time, and 14 counters that the simulator doesn't have.
    const uint32_t record[16] = {
        flow, static_cast<uint32_t>(static_cast<uint64_t>(time.count() * kTicksPerMillisecond))};
    if (output_.size() < sizeof record) return;
    std::memcpy(output_.data(), record, sizeof record);
    output_ = output_.subspan(sizeof record);
  }

 private:
  static constexpr uint32_t kTicksPerMillisecond = 100'000;

  Clock::time_point start_ = Clock::now();
  std::span<uint8_t> output_;
};

// Executes a stream, packet by packet.
class StreamJob : public soc::Job {
 public:
  StreamJob(const soc::SubCommand& command, std::span<const uint32_t> stream, Counters counters)
      : core_(command.memory, *command.signals),
        stream_(stream),
        reader_(stream),
        counters_(counters) {}

  State Run() override {
    try {
      for (; packet_ || TakePacket(); packet_.reset()) {
        if (!core_.Execute(*packet_)) return State::kWaiting;
        if (packet_->Get(STE_CFG::flow_end_int_en)) isLast_ = true;
      }
      if (!reader_.Error().empty()) throw CommandError(reader_.Error());
      if (!isLast_) throw CommandError("the stream doesn't end");
      EndBatch();
      return State::kDone;
    } catch (const std::exception& error) {
      LogError(kName, "batch {}: {}", batch_, error.what());
      return State::kFailed;
    }
  }

 private:
  // Reads the next packet into `packet_`. Returns false behind the last one.
  bool TakePacket() {
    packet_ = reader_.Next();
    if (!packet_) return false;
    if (packet_->batch != batch_) EndBatch();
    batch_ = packet_->batch;
    CheckBatchPosition();
    if (packet_->Find(CommandId::CFG_FLOW)) flow_ = GetNumber(*packet_, CFG_FLOW::flow_id);
    return true;
  }

  void EndBatch() {
    core_.FinishStores();
    counters_.Record(flow_);
  }

  // Throws CommandError if the batch reaches across a multiple of 1 MiB in the stream, which the
  // accelerator doesn't allow.
  void CheckBatchPosition() {
    if (packet_->commands.empty()) throw CommandError("a packet is empty");
    constexpr size_t kPartWords = (1 << 20) / sizeof(uint32_t);
    const Command& last = packet_->commands.back();
    // A batch begins with the header of its first packet, a word before the first command.
    if (packet_->position == 0) {
      part_ = (packet_->commands[0].words - 1 - stream_.data()) / kPartWords;
    }
    if ((last.words + last.info->words - 1 - stream_.data()) / kPartWords != part_) {
      throw CommandError("the batch reaches across a multiple of 1 MiB");
    }
  }

  Core core_;
  std::span<const uint32_t> stream_;
  StreamReader reader_;
  Counters counters_;
  std::optional<Packet> packet_;  // the next one to execute
  uint32_t batch_ = 0;            // number of the current batch
  uint32_t flow_ = 0;             // its flow_id
  size_t part_ = 0;               // which part of 1 MiB of the stream the batch is in
  bool isLast_ = false;           // whether a batch was marked as the last one
};

}  // namespace

bool IsForZuna3(const soc::SubCommand& command) {
  return !command.buffers.empty() && command.buffers[0].size() == sizeof(Metadata);
}

std::unique_ptr<soc::Job> StartJob(const soc::SubCommand& command) {
  // The first buffer holds the metadata, the third one the stream.
  const auto& buffers = command.buffers;
  if (buffers.size() < 3) {
    LogError(kName, "the code is missing");
    return nullptr;
  }
  Metadata metadata;
  std::memcpy(&metadata, buffers[0].data(), sizeof metadata);

  // If performance counters are wanted, the metadata hold the numbers of two buffers for them.
  Counters counters;
  if (metadata.counterHeader != 0) {
    const uint32_t header = metadata.counterHeader, output = metadata.counterOutput;
    if (header >= buffers.size() || buffers[header].size() < 8 || output >= buffers.size()) {
      LogError(kName, "the counters have no buffers {} and {}", header, output);
      return nullptr;
    }
    counters = Counters(buffers[header], buffers[output]);
  }

  const std::span<uint8_t> code = buffers[2];
  if (reinterpret_cast<uintptr_t>(code.data()) % alignof(uint32_t) != 0) {
    LogError(kName, "words of code don't begin at {}", static_cast<void*>(code.data()));
    return nullptr;
  }
  return std::make_unique<StreamJob>(
      command,
      std::span(reinterpret_cast<const uint32_t*>(code.data()), code.size() / sizeof(uint32_t)),
      counters);
}

}  // namespace quiren::host::zuna3
