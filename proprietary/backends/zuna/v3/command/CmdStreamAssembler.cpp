#include "proprietary/backends/zuna/v3/command/CmdStreamAssembler.h"

#include "common/Log.h"

namespace quiren::zuna::V3_0 {
namespace {

// Batches begin at multiples of 16 bytes. The stream is divided into pieces of 1 MB, and no batch
// may reach from one piece into the next.
constexpr size_t kWordsPerUnit = 16 / sizeof(uint32_t);
constexpr size_t kWordsPerPiece = (1 << 20) / sizeof(uint32_t);

size_t RoundUp(size_t size, size_t unit) { return (size + unit - 1) / unit * unit; }

// Appends `bindings` to `list`. Their words begin at `firstWord` of the words that `list` belongs
// to.
void Append(std::vector<dla::Binding>& list, const std::vector<dla::Binding>& bindings,
            size_t firstWord) {
  for (dla::Binding binding : bindings) {
    binding.mOffset += firstWord * sizeof(uint32_t);
    list.push_back(binding);
  }
}

}  // namespace

void EngineCmdGroup::Add(std::unique_ptr<OpBuilderBase> builder) {
  QUIREN_CHECK(builder->Info().engine == engine_) << builder->Info().name;
  builders_.push_back(std::move(builder));
}

void EngineCmdGroup::Emit() const { assembler_.AddPacket(engine_, builders_); }

void CmdStreamAssembler::AddPacket(zuna3::Engine engine,
                                   std::span<const std::unique_ptr<OpBuilderBase>> builders) {
  const size_t header = batch_.size();
  batch_.push_back(0);  // the header is known once all commands are there
  for (const auto& builder : builders) {
    Append(batchBindings_, builder->Bindings(), batch_.size());
    batch_.insert(batch_.end(), builder->Words().begin(), builder->Words().end());
    isSound_ &= builder->IsSound();
  }

  const size_t numWords = batch_.size() - header - 1;
  if (numWords > zuna3::PacketHeader::kMaxWords ||
      numPackets_ >= zuna3::PacketHeader::kMaxPackets) {
    LogError("Packet {} of a batch has {} words", numPackets_, numWords);
    isSound_ = false;
    return;
  }
  batch_[header] =
      zuna3::PacketHeader{static_cast<uint32_t>(numWords), engine, numPackets_++}.Encode();
}

void CmdStreamAssembler::EndBatch() {
  batch_.resize(RoundUp(batch_.size(), kWordsPerUnit));
  // If the batch doesn't fit into the rest of the piece, it begins with the next one. The last unit
  // of the first piece stays free, the last two of the second piece, and so on.
  const size_t room =
      std::min(RoundUp(words_.size(), kWordsPerPiece - kWordsPerUnit) - words_.size(),
               kWordsPerPiece - words_.size() % kWordsPerPiece);
  if (batch_.size() > room) words_.resize(RoundUp(words_.size(), kWordsPerPiece));
  if (batch_.size() > kWordsPerPiece) {
    LogError("Batch {} has {} words", numBatches_, batch_.size());
    isSound_ = false;
  }

  Append(bindings_, batchBindings_, words_.size());
  words_.insert(words_.end(), batch_.begin(), batch_.end());
  batch_.clear();
  batchBindings_.clear();
  numPackets_ = 0;
  ++numBatches_;
}

}  // namespace quiren::zuna::V3_0
