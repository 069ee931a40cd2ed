#include "tests/host/xrp/Dsp.h"

#include "host/soc/Soc.h"
#include "host/xrp/Request.h"

namespace quiren::host::xrp {
namespace {

struct Memory {
  explicit Memory(size_t size) : block(soc::Allocate(size)) {}
  explicit Memory(const Bytes& bytes) : Memory(bytes.size()) {
    if (!bytes.empty()) std::memcpy(block.host, bytes.data(), bytes.size());
  }
  Memory(Memory&& other) noexcept : block(std::exchange(other.block, {})) {}
  ~Memory() {
    if (block.host) soc::Release(block.host);
  }
  soc::Block block;
};

}  // namespace

Outputs RunRecord(vpu::CommandRecord record, const std::vector<Bytes>& inputs,
                  const std::vector<size_t>& outputSizes) {
  std::vector<Memory> memory;
  std::vector<BufferEntry> table;
  const auto add = [&](Memory added) {
    table.push_back({added.block.address, static_cast<uint32_t>(added.block.size)});
    memory.push_back(std::move(added));
    return static_cast<uint16_t>(table.size() - 1);
  };
  for (size_t i = 0; i < inputs.size(); ++i) {
    if (!inputs[i].empty()) record.inputIndexes[i] = add(Memory(inputs[i]));
  }
  for (size_t i = 0; i < outputSizes.size(); ++i)
    record.outputIndexes[i] = add(Memory(outputSizes[i]));

  const Memory records(ToBytes<vpu::CommandRecord>({record}));
  const Memory entries(ToBytes(table));
  const Memory code(sizeof(uint32_t));
  Request request = {records.block.address, sizeof record,
                     code.block.address,    sizeof(uint32_t),
                     entries.block.address, static_cast<uint32_t>(table.size())};
  soc::Signals signals;
  const std::unique_ptr<soc::Job> job =
      soc::FindEngine(soc::EngineType::kVpu)
          ->Start({soc::EngineType::kVpu,
                   0,
                   {{reinterpret_cast<uint8_t*>(&request), sizeof request}},
                   {},
                   &signals});
  const bool isDone = job->Run() == soc::Job::State::kDone;

  Outputs outputs;
  std::memcpy(&outputs.code, code.block.host, sizeof outputs.code);
  if (isDone != (outputs.code == 0)) outputs.code = ~0u;
  for (size_t i = 0; i < outputSizes.size(); ++i) {
    const soc::Block& block = memory[memory.size() - outputSizes.size() + i].block;
    outputs.buffers.emplace_back(block.host, block.host + block.size);
  }
  return outputs;
}

}  // namespace quiren::host::xrp
