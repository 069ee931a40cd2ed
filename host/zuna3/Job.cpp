// Executes a stream of commands for a core of ZUNA 3.0, and can record when each batch ends.

#include "host/zuna3/Job.h"

#include <chrono>

#include "host/platform/StandInLog.h"
#include "host/zuna3/ConvolutionBuffer.h"
#include "host/zuna3/Core.h"
#include "host/zuna3/EngineSignals.h"
#include "host/zuna3/Order.h"
#include "host/zuna3/ShareBuffer.h"
#include "host/zuna3/TableMemory.h"
#include "host/zuna3/Tiles.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::host::zuna3 {
namespace {

constexpr char kName[] = "zuna3";  // in the log

using Clock = std::chrono::steady_clock;
using Metadata = kolvex::Zuna3Metadata;

// Simulates the performance counters of a core. They write a record to memory when a batch of
// packets is done. Callers use these records to report how long each operation takes.
class Counters {
 public:
  static constexpr size_t kHeaderBytes = 8;

  // Creates counters that are switched off.
  Counters() = default;
  // Creates counters that write a record for each batch to `output`, as long as it has room.
  // `header` gets their settings. It must have at least kHeaderBytes.
  Counters(std::span<uint8_t> header, std::span<uint8_t> output) : output_(output) {
    const uint32_t words[] = {kTicksPerMillisecond, 0};  // 0: each record has 14 counters
    static_assert(sizeof words == kHeaderBytes);
    std::memcpy(header.data(), words, sizeof words);
  }

  // Writes the time since the counters were created. To be called when a batch has ended, whose
  // flow_id is `flow`.
  void Record(uint32_t flow) {
    const std::chrono::duration<double, std::milli> time = Clock::now() - start_;
    // A record has the flow, the time, and 14 counters. These stay 0, since the simulator doesn't
    // count.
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

// Executes a stream of commands, packet by packet.
class StreamJob : public soc::Job {
 public:
  StreamJob(const soc::SubCommand& command, std::span<const uint32_t> stream, Counters counters)
      : core_(command.memory, *command.signals),
        order_(command.memory, command.signals, stream),
        stream_(stream),
        reader_(stream),
        counters_(counters) {}

  // Executes packets until the stream ends, or until one waits for a signal. In that case the next
  // call goes on with it.
  State Run() override {
    try {
      while (isWaiting_ || TakePacket()) {
        const Packet& packet = packets_.back();
        isWaiting_ = !core_.Execute(packet);
        if (isWaiting_) return State::kWaiting;
        if (packet.Get(STE_CFG::flow_end_int_en)) isLast_ = true;
      }
      if (!reader_.Error().empty()) throw CommandError(reader_.Error());
      if (!isLast_) throw CommandError("the stream doesn't end");
      EndBatch();
      order_.Finish();
      return State::kDone;
    } catch (const std::exception& error) {
      LogError(kName, "batch {}: {}", batch_, error.what());
      return State::kFailed;
    }
  }

 private:
  // Appends the next packet to `packets_`. If it begins a new batch, calls EndBatch for the
  // previous one. Returns false after the last packet, or if `reader_` has found an error.
  bool TakePacket() {
    std::optional<Packet> packet = reader_.Next();
    if (!packet) return false;
    if (packet->batch != batch_) EndBatch();
    batch_ = packet->batch;
    CheckBatchPosition(*packet);
    if (packet->Find(CommandId::CFG_FLOW)) flow_ = GetNumber(*packet, CFG_FLOW::flow_id);
    packets_.push_back(*std::move(packet));
    return true;
  }

  // Ends the execution of a batch, and checks how the batch has scheduled its work. The checks are
  // skipped if the same commands have passed them before.
  void EndBatch() {
    core_.FinishStores();
    if (!order_.HasPassedBefore()) {
      const std::vector<Step> steps = InferTiles(packets_);
      shareBuffer_.CheckBatch(packets_);
      CheckConvolutionBuffer(steps);
      CheckTableMemory(steps);
      CheckEngineSignals(steps);
      order_.CheckBatch(steps);
    }
    packets_.clear();
    counters_.Record(flow_);
  }

  // Throws CommandError if the packet is empty, or if the batch reaches across a multiple of 1 MiB
  // in the stream, which the accelerator doesn't allow.
  void CheckBatchPosition(const Packet& packet) {
    if (packet.commands.empty()) throw CommandError("a packet is empty");
    constexpr size_t kPartWords = (1 << 20) / sizeof(uint32_t);
    const Command& last = packet.commands.back();
    // The packet at position 0 begins the batch. Its header is the word before its first command.
    // Compute in which MiB of the stream this header lies.
    if (packet.position == 0) {
      partOfStream_ = (packet.commands[0].words - 1 - stream_.data()) / kPartWords;
    }
    if ((last.words + last.info->words - 1 - stream_.data()) / kPartWords != partOfStream_) {
      throw CommandError("the batch reaches across a multiple of 1 MiB");
    }
  }

  Core core_;
  ShareBuffer shareBuffer_;
  Order order_;
  std::span<const uint32_t> stream_;
  StreamReader reader_;
  Counters counters_;
  std::vector<Packet> packets_;  // those of the current batch, up to the next one to execute
  bool isWaiting_ = false;       // whether the last one has to wait for a signal
  uint32_t batch_ = 0;           // number of the current batch
  uint32_t flow_ = 0;            // its flow_id
  size_t partOfStream_ = 0;      // index of the MiB of the stream that the batch is in
  bool isLast_ = false;          // whether a batch was marked as the last one
};

// Returns the performance counters of a sub-command. They write their settings to the buffer with
// the index `counterHeader`, and their records to the one with the index `counterOutput`. If
// `counterHeader` is 0, the counters are switched off. If a buffer is missing, or too small for the
// settings, logs an error and returns std::nullopt.
std::optional<Counters> CreateCounters(const soc::SubCommand& command, const Metadata& metadata) {
  if (metadata.counterHeader == 0) return Counters();

  const auto& buffers = command.buffers;
  const uint32_t header = metadata.counterHeader, output = metadata.counterOutput;
  const bool hasHeader =
      header < buffers.size() && buffers[header].size() >= Counters::kHeaderBytes;
  const bool hasOutput = output < buffers.size();  // can be small: counters stop when it is full
  if (!hasHeader || !hasOutput) {
    LogError(kName, "the counters have no buffers {} and {}", header, output);
    return std::nullopt;
  }
  return Counters(buffers[header], buffers[output]);
}

}  // namespace

bool IsForZuna3(const soc::SubCommand& command) {
  return !command.buffers.empty() && command.buffers[0].size() == sizeof(Metadata);
}

// Returns a job that executes the sub-command, or nullptr if its buffers are faulty. The first
// buffer holds metadata, and the third one the stream of commands to execute.
std::unique_ptr<soc::Job> CreateJob(const soc::SubCommand& command) {
  constexpr size_t kMetadataBuffer = 0, kStreamBuffer = 2;
  if (command.buffers.size() <= kStreamBuffer) {
    LogError(kName, "the code is missing");
    return nullptr;
  }

  // The metadata can ask for performance counters, which the job writes to certain buffers. If
  // these buffers are faulty, CreateCounters logs an error.
  Metadata metadata;
  std::memcpy(&metadata, command.buffers[kMetadataBuffer].data(), sizeof metadata);
  const std::optional<Counters> counters = CreateCounters(command, metadata);
  if (!counters) return nullptr;

  // The stream consists of words of 32 bits, so its address must be a multiple of 4.
  const std::span<uint8_t> bytes = command.buffers[kStreamBuffer];
  if (reinterpret_cast<uintptr_t>(bytes.data()) % alignof(uint32_t) != 0) {
    LogError(kName, "words of code don't begin at {}", static_cast<void*>(bytes.data()));
    return nullptr;
  }
  const std::span stream(reinterpret_cast<const uint32_t*>(bytes.data()),
                         bytes.size() / sizeof(uint32_t));
  return std::make_unique<StreamJob>(command, stream, *counters);
}

}  // namespace quiren::host::zuna3
