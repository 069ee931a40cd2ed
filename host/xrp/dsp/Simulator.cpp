#include <algorithm>
#include <chrono>
#include <cstring>

#include "host/platform/StandInLog.h"
#include "host/soc/Soc.h"
#include "host/xrp/Request.h"
#include "host/xrp/dsp/Operations.h"
#include "quiren/proprietary/vpu/Xrp.h"

namespace quiren::host::xrp {
namespace {

using vpu::CommandRecord;
using vpu::OpType;
using vpu::xrp::Outcome;
using Clock = std::chrono::steady_clock;

constexpr char kName[] = "vpu";

// Executes a command for the vision DSP: a list of records, each of which describes an operation. A
// command can also ask about the DSP or its operations instead.
class RecordsJob : public soc::Job {
 public:
  RecordsJob(const Request& request, const soc::Memory& memory, std::span<uint8_t> records,
             std::span<uint8_t> output)
      : request_(request), memory_(memory), records_(records), output_(output) {}

  State Run() override {
    const Code code = RunRecords();
    std::memcpy(output_.data(), &code, sizeof code);
    return code == Code::kDone ? State::kDone : State::kFailed;
  }

 private:
  size_t Count() const { return records_.size() / sizeof(CommandRecord); }

  // Executes the operations of all records, until one fails. If the records ask instead about
  // the DSP or its operations, answers that. Returns Code::kDone, or the code of a failure.
  Code RunRecords() {
    if (records_.size() % sizeof(CommandRecord) != 0) return Code::kInvalidArgument;
    switch (ReadRecord(0).opType) {
      case OpType::GET_ALGO_INFO:
        return DescribeAlgorithms();
      case OpType::GET_DETAILED_OP_INFO:
        return DescribeOperations();
      default:
        break;
    }

    // If the output has room, the DSP writes behind the outcome how many cycles each operation
    // took. Here, a cycle is a nanosecond.
    const bool hasCycles = output_.size() >= sizeof(Outcome) + Count() * sizeof(uint32_t);
    Outcome outcome = {.cyclesOffset = sizeof(Outcome), .cyclesStride = sizeof(uint32_t)};
    for (size_t i = 0; i < Count(); ++i) {
      const Clock::time_point start = Clock::now();
      const Code code = RunRecord(i);
      if (code != Code::kDone) return code;
      if (!hasCycles) continue;
      const std::chrono::nanoseconds time = Clock::now() - start;
      const auto cycles = static_cast<uint32_t>(std::min<int64_t>(time.count(), ~uint32_t{0}));
      std::memcpy(&output_[sizeof outcome + i * sizeof cycles], &cycles, sizeof cycles);
    }
    outcome.hasCycles = hasCycles;
    std::memcpy(output_.data(), &outcome, std::min(output_.size(), sizeof outcome));
    return Code::kDone;
  }

  // Executes the operation that record number `i` describes. Returns Code::kDone, or logs why the
  // operation failed and returns the code for that.
  Code RunRecord(size_t i) {
    CommandRecord record = ReadRecord(i);
    const auto fail = [&](Code code, const char* reason) {
      LogError(kName, "operation {} of {}, type {}, answers {}: {}", i + 1, Count(),
               static_cast<uint32_t>(record.opType), static_cast<uint32_t>(code), reason);
      return code;
    };
    const Operation* operation = FindOperation(record.opType);
    if (!operation) return fail(Code::kMissingOperation, "there is no such operation");

    try {
      Call call = {record, {}, {}, request_.bankSizes};
      for (size_t slot = 0; slot < vpu::kSlots; ++slot) {
        call.inputs[slot] = GetBuffer(record.inputIndexes[slot]);
        call.outputs[slot] = GetBuffer(record.outputIndexes[slot]);
      }
      operation->function(call);
      WriteRecord(i, record);
      return Code::kDone;
    } catch (const Failure& failure) {
      return fail(failure.code, failure.what());
    } catch (const std::exception& error) {  // such as std::bad_alloc
      return fail(Code::kInvalidArgument, error.what());
    }
  }

  CommandRecord ReadRecord(size_t i) const {
    CommandRecord record;
    std::memcpy(&record, &records_[i * sizeof record], sizeof record);
    return record;
  }
  void WriteRecord(size_t i, const CommandRecord& record) {
    std::memcpy(&records_[i * sizeof record], &record, sizeof record);
  }

  // Returns the memory of the buffer that records refer to by `index`, or an empty span if there is
  // none. The driver's table of buffers has its address.
  std::span<uint8_t> GetBuffer(uint16_t index) const {
    if (index >= request_.bufferCount) return {};
    BufferEntry entry;
    const uint64_t address = request_.buffers + uint64_t{index} * sizeof entry;
    const uint8_t* stored = memory_.At(static_cast<uint32_t>(address), sizeof entry);
    if (address > ~0u || !stored) return {};
    std::memcpy(&entry, stored, sizeof entry);
    uint8_t* data = entry.size > 0 ? memory_.At(entry.address, entry.size) : nullptr;
    return {data, data ? entry.size : 0};
  }

  // Answers GET_ALGO_INFO: how much memory the DSP has, its versions, and how large its records
  // are.
  Code DescribeAlgorithms() {
    constexpr uint32_t kVersion = 21450301;  // the one that the compiler asks for
    vpu::xrp::AlgorithmInfo info;
    if (output_.size() < sizeof info) return Code::kOutsideOfBuffer;
    info.format = 9;
    info.runsCustomOperations = 1;
    info.hasFpu = 1;
    info.bankCount = 2;
    info.banksAreContiguous = 1;
    std::ranges::copy(request_.bankSizes, info.freeBytes);
    info.version = info.lowestCompilerVersion = kVersion;
    info.operationSize = sizeof(CommandRecord);
    info.parameterSize = vpu::kParameterBytes;
    info.inputCount = info.outputCount = vpu::kSlots;
    std::memcpy(output_.data(), &info, sizeof info);
    return Code::kDone;
  }

  // Answers GET_DETAILED_OP_INFO: each record asks which version the DSP has of an operation, and
  // the answer is written into the record.
  Code DescribeOperations() {
    Code code = Code::kDone;
    for (size_t i = 0; i < Count(); ++i) {
      CommandRecord record = ReadRecord(i);
      auto info = record.Get<vpu::xrp::OperationInfo>();
      const Operation* operation = FindOperation(static_cast<OpType>(info.type));
      info.version = operation ? operation->version : 0xFFFF;
      if (!operation) code = Code::kNoVariant;
      record.Set(info);
      WriteRecord(i, record);
    }
    return code;
  }

  Request request_;
  soc::Memory memory_;
  std::span<uint8_t> records_, output_;
};

// The job of a core that has nothing to do.
struct IdleJob : soc::Job {
  State Run() override { return State::kDone; }
};

class DspSimulator : public soc::Simulator {
 public:
  // Returns the job for a command that the driver has prepared. The command's first buffer is a
  // Request, which tells where everything else is.
  std::unique_ptr<soc::Job> Start(const soc::SubCommand& command) override {
    Request request;
    if (command.buffers.empty() || command.buffers[0].size() < sizeof request) {
      LogError(kName, "this is no prepared command");
      return nullptr;
    }
    std::memcpy(&request, command.buffers[0].data(), sizeof request);
    if (request.recordsSize == 0) return std::make_unique<IdleJob>();
    uint8_t* records = command.memory.At(request.records, request.recordsSize);
    uint8_t* output = command.memory.At(request.output, request.outputSize);
    if (!records || !output || request.outputSize < sizeof(Code)) return nullptr;
    return std::make_unique<RecordsJob>(request, command.memory,
                                        std::span(records, request.recordsSize),
                                        std::span(output, request.outputSize));
  }
};

}  // namespace
}  // namespace quiren::host::xrp

quiren::host::soc::Simulator* quirenSimulator() {
  // Never destroyed, since other threads may still use it while the process ends.
  static auto& simulator = *new quiren::host::xrp::DspSimulator;
  return &simulator;
}
