#include "host/zuna3/ShareBuffer.h"

#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

bool LoadsFirstTensor(const Packet& packet) { return packet.Find(CommandId::SBLD_ACT1); }
bool LoadsSecondTensor(const Packet& packet) {
  return packet.Find(CommandId::SBLD_ACT2) || packet.Find(CommandId::SBLD_MH);
}

// Two fields that tell from which banks an engine reads a tensor.
struct Reading {
  AnyField first, last;  // the first and the last bank
  int64_t reader;  // the bit that stands for the engine in fields such as POOL_CFG::wsbuf_consumer
  // Returns whether a packet reads these banks. nullptr if every packet with the fields does.
  bool (*isUsed)(const Packet&) = nullptr;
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

// Two fields that tell to which banks an engine writes a tensor.
struct Writing {
  AnyField first, last;  // the first and the last bank
  AnyField readers;      // the field with a bit for each engine that reads the tensor
  // Returns whether a packet writes to these banks. nullptr if every packet with the fields does.
  bool (*isUsed)(const Packet&) = nullptr;
};
constexpr Writing kWritings[] = {
    {SBLD_CFG::act1_wsbuf_startaddr, SBLD_CFG::act1_wsbuf_endaddr, SBLD_CFG::wsbuf_consumer,
     LoadsFirstTensor},
    {SBLD_CFG::act2_wsbuf_startaddr, SBLD_CFG::act2_wsbuf_endaddr, SBLD_CFG::wsbuf_consumer,
     LoadsSecondTensor},
    {CONV_CFG::rqu_wsbuf_startaddr, CONV_CFG::rqu_wsbuf_endaddr, CONV_CFG::rqu_wsbuf_consumer,
     // Otherwise CONV hands its result directly to EWE.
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
      const auto tensor =
          std::find_if(tensors.rbegin(), tensors.rend(), [&](const BankedTensor& t) {
            return t.GetFirstBank() == first && t.GetLastBank() == last;
          });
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

// Checks that a tensor doesn't overwrite `before`, which was written earlier in the same batch.
void CheckOverwritesNothing(const BankedTensor& tensor, const BankedTensor& before) {
  const int64_t first = tensor.GetFirstBank(), last = tensor.GetLastBank();
  const int64_t firstBefore = before.GetFirstBank(), lastBefore = before.GetLastBank();
  const bool overlap = first <= lastBefore && firstBefore <= last;
  if (!overlap) return;

  // All engines work at the same time, each on a tile of its own. So `before` is normally still
  // needed, even if the packets that read it come first. There are two exceptions: an engine can
  // write several results to the same banks, and it can write its result where it reads its input.
  const bool areSameBanks = first == firstBefore && last == lastBefore;
  const bool haveSameWriter = tensor.firstField == before.firstField;
  if (areSameBanks && (haveSameWriter || tensor.replacesOperand)) return;
  Refuse(*tensor.packet, tensor.firstField,
         fmt::format("{} uses the banks from {} to {}", GetName(before.packet->engine), firstBefore,
                     lastBefore));
}

}  // namespace

void ShareBuffer::CheckBatch(std::span<const Packet> batch) {
  const std::vector<BankedTensor> tensors = FindBankedTensors(batch);
  Writers writers;
  for (size_t i = 0; i < tensors.size(); ++i) {
    const BankedTensor& tensor = tensors[i];
    const int64_t first = tensor.GetFirstBank(), last = tensor.GetLastBank();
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
  if (flow != batch.end()) CheckWaitsForBatchBefore(*flow, writers);
  writers_ = writers;
  lastWriter_ = tensors.back().packet->engine;
}

void ShareBuffer::CheckWaitsForBatchBefore(const Packet& flow, const Writers& writers) const {
  if (!lastWriter_) return;  // this is the first batch

  // Two batches can only work at the same time if each bank has the same writer in both.
  const bool waits = flow.Get(CFG_FLOW::wait_prev_flow_done) != 0;
  if (!waits && writers != writers_) {
    Refuse(flow, CFG_FLOW::wait_prev_flow_done,
           "the batch before uses the share buffer in another way");
  }
  // A batch that waits must name the engine that is the last one to write there.
  if (waits && flow.Get(CFG_FLOW::wait_prev_flow_engine_id) != GetNumberOfWriter(*lastWriter_)) {
    Refuse(flow, CFG_FLOW::wait_prev_flow_engine_id,
           fmt::format("the last one that wrote there was {}", GetName(*lastWriter_)));
  }
}

}  // namespace quiren::host::zuna3
