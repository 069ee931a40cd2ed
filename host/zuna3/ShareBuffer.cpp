#include "host/zuna3/ShareBuffer.h"

#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

bool LoadsFirstTensor(const Packet& packet) { return packet.Find(CommandId::SBLD_ACT1); }
bool LoadsSecondTensor(const Packet& packet) {
  return packet.Find(CommandId::SBLD_ACT2) || packet.Find(CommandId::SBLD_MH);
}

// The banks that packets read.
struct Reading {
  AnyField first, last;
  int64_t reader;  // the bit that stands for the engine in fields such as POOL_CFG::wsbuf_consumer
  bool (*isUsed)(const Packet&) = nullptr;  // whether a packet reads these banks; nullptr: always
};
constexpr Reading kReadings[] = {
    {POOL_CFG::rsbuf_startaddr, POOL_CFG::rsbuf_endaddr, 1},
    {EWE_CFG::act1_rsbuf_startaddr, EWE_CFG::act1_rsbuf_endaddr, 2,
     // Otherwise CONV hands its result directly to EWE.
     [](const Packet& packet) { return packet.Get(EWE_CFG::rqu_acti_link) == 0; }},
    {EWE_CFG::act2_rsbuf_startaddr, EWE_CFG::act2_rsbuf_endaddr, 2, HasSecondTensor},
    {STE_CFG::rsbuf_startaddr, STE_CFG::rsbuf_endaddr, 4},
    {CBLD_CFG::rsbuf_startaddr, CBLD_CFG::rsbuf_endaddr, 8,
     // Otherwise CBLD loads the whole input from memory.
     [](const Packet& packet) {
       return packet.Get(CBLD_CFG::af_src) != 0 || packet.Get(CBLD_CFG::fuse_concat_en) != 0;
     }},
    {TNPS_CFG::rsbuf_startaddr, TNPS_CFG::rsbuf_endaddr, 16},
    {HSFL_CFG::rsbuf_startaddr, HSFL_CFG::rsbuf_endaddr, 32}};

// The banks that packets write.
struct Writing {
  AnyField first, last;
  AnyField readers;                         // which engines read them
  bool (*isUsed)(const Packet&) = nullptr;  // whether a packet writes these banks; nullptr: always
};
constexpr Writing kWritings[] = {
    {SBLD_CFG::act1_wsbuf_startaddr, SBLD_CFG::act1_wsbuf_endaddr, SBLD_CFG::wsbuf_consumer,
     LoadsFirstTensor},
    {SBLD_CFG::act2_wsbuf_startaddr, SBLD_CFG::act2_wsbuf_endaddr, SBLD_CFG::wsbuf_consumer,
     LoadsSecondTensor},
    {CONV_CFG::rqu_wsbuf_startaddr, CONV_CFG::rqu_wsbuf_endaddr, CONV_CFG::rqu_wsbuf_consumer,
     [](const Packet& packet) { return packet.Get(CONV_CFG::rqu_direct2ewe) == 0; }},
    {EWE_CFG::wsbuf_startaddr, EWE_CFG::wsbuf_endaddr, EWE_CFG::wsbuf_consumer},
    {POOL_CFG::wsbuf_startaddr, POOL_CFG::wsbuf_endaddr, POOL_CFG::wsbuf_consumer},
    {TNPS_CFG::wsbuf_startaddr, TNPS_CFG::wsbuf_endaddr, TNPS_CFG::wsbuf_consumer}};

// Returns whether a packet uses the banks of a Reading or a Writing.
bool Uses(const Packet& packet, const auto& banks) {
  return packet.Find(CommandOf(banks.first)) && (!banks.isUsed || banks.isUsed(packet));
}

std::string_view GetName(Engine engine) { return kEngineNames[static_cast<size_t>(engine)]; }

// Returns the number that stands for an engine in the field wait_prev_flow_engine_id.
int64_t GetNumberOfWriter(Engine engine) {
  switch (engine) {
    case Engine::EWE:
      return 2;
    case Engine::POOL:
      return 3;
    case Engine::CONV:
      return 4;
    case Engine::SBLD:
      return 5;
    default:  // TNPS
      return 6;
  }
}

}  // namespace

std::vector<BankedTensor> FindBankedTensors(std::span<const Packet> batch) {
  std::vector<BankedTensor> tensors;
  for (const Packet& packet : batch) {
    for (const Reading& reading : kReadings) {
      if (!Uses(packet, reading)) continue;
      // Find the tensor that was last written to these banks.
      const int64_t first = packet.Get(reading.first), last = packet.Get(reading.last);
      const auto tensor = std::find_if(
          tensors.rbegin(), tensors.rend(),
          [&](const BankedTensor& t) { return t.GetFirst() == first && t.GetLast() == last; });
      if (tensor == tensors.rend()) {
        Refuse(packet, reading.first,
               fmt::format("nothing was written to the banks up to {}", last));
      }
      tensor->readers |= reading.reader;
    }

    for (const Writing& writing : kWritings) {
      if (!Uses(packet, writing)) continue;
      const bool replacesOperand = std::ranges::any_of(kReadings, [&](const Reading& reading) {
        return Uses(packet, reading) && packet.Get(reading.first) == packet.Get(writing.first) &&
               packet.Get(reading.last) == packet.Get(writing.last);
      });
      tensors.push_back({.packet = &packet,
                         .firstField = writing.first,
                         .lastField = writing.last,
                         .replacesOperand = replacesOperand});
      // If SBLD loads two tensors, it only names the readers of the second one.
      const bool isFirstOfTwo = writing.isUsed == LoadsFirstTensor && LoadsSecondTensor(packet);
      if (!isFirstOfTwo) tensors.back().readersField = writing.readers;
    }
  }
  return tensors;
}

namespace {

// Checks that a tensor doesn't overwrite one that was written before it in the same batch.
void CheckOverwritesNothing(const BankedTensor& tensor, const BankedTensor& before) {
  const bool overlap =
      tensor.GetFirst() <= before.GetLast() && before.GetFirst() <= tensor.GetLast();
  if (!overlap) return;
  // All engines work at the same time, each on a tile of its own, so they can't share banks. But an
  // engine can use the same banks for several results, and write where it reads.
  const bool areSameBanks =
      tensor.GetFirst() == before.GetFirst() && tensor.GetLast() == before.GetLast();
  const bool belongToEngine = tensor.firstField == before.firstField || tensor.replacesOperand;
  if (areSameBanks && belongToEngine) return;
  Refuse(*tensor.packet, tensor.firstField,
         fmt::format("{} uses the banks from {} to {}", GetName(before.packet->engine),
                     before.GetFirst(), before.GetLast()));
}

}  // namespace

void ShareBuffer::Check(std::span<const Packet> batch) {
  const std::vector<BankedTensor> tensors = FindBankedTensors(batch);
  Writers writers;
  for (size_t i = 0; i < tensors.size(); ++i) {
    const BankedTensor& tensor = tensors[i];
    const int64_t first = tensor.GetFirst(), last = tensor.GetLast();
    if (first > last) {
      Refuse(*tensor.packet, tensor.lastField, fmt::format("the first bank is {}", first));
    }
    for (size_t j = 0; j < i; ++j) CheckOverwritesNothing(tensor, tensors[j]);
    std::fill(&writers[first], &writers[last] + 1, tensor.packet->engine);

    if (tensor.readersField && tensor.packet->Get(*tensor.readersField) != tensor.readers) {
      Refuse(*tensor.packet, *tensor.readersField,
             fmt::format("the engines that read it are {:#x}", tensor.readers));
    }
  }
  if (tensors.empty()) return;

  const auto flow = std::ranges::find(batch, Engine::CFG, &Packet::engine);
  if (flow != batch.end()) CheckWaits(*flow, writers);
  writers_ = writers;
  lastWriter_ = tensors.back().packet->engine;
}

void ShareBuffer::CheckWaits(const Packet& flow, const Writers& writers) const {
  if (!lastWriter_) return;  // this is the first batch
  const bool waits = flow.Get(CFG_FLOW::wait_prev_flow_done) != 0;
  if (!waits && writers != writers_) {
    Refuse(flow, CFG_FLOW::wait_prev_flow_done,
           "the batch before uses the share buffer in another way");
  }
  if (waits && flow.Get(CFG_FLOW::wait_prev_flow_engine_id) != GetNumberOfWriter(*lastWriter_)) {
    Refuse(flow, CFG_FLOW::wait_prev_flow_engine_id,
           fmt::format("the last one that wrote there was {}", GetName(*lastWriter_)));
  }
}

}  // namespace quiren::host::zuna3
