#include "tests/host/xrp/Dsp.h"

#include <list>
#include <utility>

#include "host/soc/Soc.h"

namespace quiren::host::xrp {
namespace {

// Buffers and their device addresses. Each is an allocation of its own, so that sanitizers notice
// if the DSP reads or writes behind its end.
class Buffers {
 public:
  // Adds a buffer with these contents. Returns its device address and its size.
  BufferEntry Add(Bytes bytes) {
    Bytes& added = bytes_.emplace_back(std::move(bytes));
    const BufferEntry entry = {address_, static_cast<uint32_t>(added.size())};
    memory_.Add({added.data(), entry.address, entry.size});
    address_ += (entry.size / kPage + 2) * kPage;  // leaves at least a page between two buffers
    return entry;
  }
  const soc::Memory& memory() const { return memory_; }
  // Returns the contents of the buffer that was added as number `i`, counted from 0.
  const Bytes& Get(size_t i) const { return *std::next(bytes_.begin(), i); }

 private:
  static constexpr uint32_t kPage = 4096;
  std::list<Bytes> bytes_;
  soc::Memory memory_;
  uint32_t address_ = kPage;
};

}  // namespace

Outputs RunRecord(vpu::CommandRecord record, const std::vector<Bytes>& inputs,
                  const std::vector<size_t>& outputSizes, uint8_t filling, const BankSizes& banks) {
  // Add the buffers of the operation. The record refers to them by their numbers in `table`.
  Buffers buffers;
  std::vector<BufferEntry> table;
  const auto add = [&](const Bytes& bytes) {
    table.push_back(buffers.Add(bytes));
    return static_cast<uint16_t>(table.size() - 1);
  };
  for (size_t i = 0; i < outputSizes.size(); ++i) {
    record.outputIndexes[i] = add(Bytes(outputSizes[i], filling));
  }
  for (size_t i = 0; i < inputs.size(); ++i) {
    if (!inputs[i].empty()) record.inputIndexes[i] = add(inputs[i]);
  }

  // Prepare the command, as the driver does: the record, the answer, and the table of buffers.
  const BufferEntry records = buffers.Add(ToBytes<vpu::CommandRecord>({record}));
  const BufferEntry entries = buffers.Add(ToBytes(table));
  const BufferEntry code = buffers.Add(Bytes(sizeof(uint32_t)));
  Request request = {.records = records.address,
                     .recordsSize = records.size,
                     .output = code.address,
                     .outputSize = code.size,
                     .buffers = entries.address,
                     .bufferCount = static_cast<uint32_t>(table.size()),
                     .bankSizes = banks};
  soc::Signals signals;
  const std::unique_ptr<soc::Job> job =
      soc::FindSimulator(soc::AcceleratorType::kVpu)
          ->Start({.type = soc::AcceleratorType::kVpu,
                   .core = 0,
                   .buffers = {{reinterpret_cast<uint8_t*>(&request), sizeof request}},
                   .memory = buffers.memory(),
                   .signals = &signals});
  const bool isDone = job->Run() == soc::Job::State::kDone;

  // The record, the table and the code are the buffers behind those in the table.
  Outputs outputs;
  outputs.code = FromBytes<uint32_t>(buffers.Get(table.size() + 2))[0];
  outputs.record = FromBytes<vpu::CommandRecord>(buffers.Get(table.size()))[0];
  if (isDone != (outputs.code == 0)) outputs.code = ~0u;  // the simulator contradicts itself
  for (size_t i = 0; i < outputSizes.size(); ++i) outputs.buffers.push_back(buffers.Get(i));
  return outputs;
}

}  // namespace quiren::host::xrp
