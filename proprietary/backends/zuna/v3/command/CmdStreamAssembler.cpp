#include "proprietary/backends/zuna/v3/command/CmdStreamAssembler.h"

#include "common/Log.h"

namespace quiren::zuna::V3_0 {
namespace {

// Batches begin at multiples of 16 bytes. The stream is divided into pieces of 1 MB, and no batch
// may reach from one piece into the next.
constexpr size_t kWordsPerUnit = 16 / sizeof(uint32_t);
constexpr size_t kWordsPerPiece = (1 << 20) / sizeof(uint32_t);

size_t RoundUp(size_t size, size_t unit) { return (size + unit - 1) / unit * unit; }

// Appends `bindings` to `list`. Their offsets count from the beginning of a command or a batch,
// which now begins at word `firstWord` of a batch or a stream. So this position is added to them.
void Append(std::vector<dla::Binding>& list, const std::vector<dla::Binding>& bindings,
            size_t firstWord) {
  for (dla::Binding binding : bindings) {
    binding.mOffset += firstWord * sizeof(uint32_t);
    list.push_back(binding);
  }
}

// Returns how many words the next batch may have if it begins right behind the `words` words that
// the stream already has. Two kinds of boundaries end the room: no batch may reach across a
// multiple of 1 MB, nor across a multiple of 1 MB - 16 bytes. If the stream ends at one of the
// latter, the result is 0, and the batch begins with the next piece of 1 MB. The result is also 0
// for an empty stream, but its first batch begins at once.
size_t GetRoomForBatch(size_t words) {
  constexpr size_t kWordsPerShorterPiece = kWordsPerPiece - kWordsPerUnit;
  const size_t roomInPiece = kWordsPerPiece - words % kWordsPerPiece;
  const size_t roomInShorterPiece = RoundUp(words, kWordsPerShorterPiece) - words;
  return std::min(roomInPiece, roomInShorterPiece);
}

}  // namespace

void EngineCmdGroup::Add(std::unique_ptr<OpBuilderBase> builder) {
  QUIREN_CHECK(builder->Info().engine == engine_) << builder->Info().name;
  builders_.push_back(std::move(builder));
}

void EngineCmdGroup::Emit() const { assembler_.AddPacket(engine_, builders_); }

// Appends the commands of one engine to the open batch, behind a header word that tells their size.
// A batch has the commands that all engines need for one flow, a chain of operations. `builders`
// hold the words of the commands, and the places where addresses must be filled in later.
void CmdStreamAssembler::AddPacket(zuna3::Engine engine,
                                   std::span<const std::unique_ptr<OpBuilderBase>> builders) {
  const size_t header = batch_.size();
  batch_.push_back(0);  // is replaced below, when the number of words is known
  for (const auto& builder : builders) {
    Append(batchBindings_, builder->Bindings(), batch_.size());
    batch_.insert(batch_.end(), builder->Words().begin(), builder->Words().end());
    isSound_ &= builder->IsSound();
  }

  // Write the header. It has few bits for the number of words, and for that of the packet.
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

// Appends the open batch to the stream, which is the program of a core. A batch has the commands
// for one flow, a chain of operations. The stream is divided into pieces of 1 MB, and no batch may
// reach from one into the next. If there isn't enough room in the current piece, zeros fill the
// rest of it, and the batch begins with the next one.
void CmdStreamAssembler::EndBatch() {
  // Fill the batch with zeros up to a multiple of 16 bytes.
  batch_.resize(RoundUp(batch_.size(), kWordsPerUnit));

  // Go on to the next piece if the batch doesn't fit into the rest of this one.
  if (batch_.size() > GetRoomForBatch(words_.size())) {
    words_.resize(RoundUp(words_.size(), kWordsPerPiece));
  }
  if (batch_.size() > kWordsPerPiece) {
    LogError("Batch {} has {} words", numBatches_, batch_.size());
    isSound_ = false;
  }

  // Append the batch with its bindings, which are the places where addresses must be filled in when
  // the compiled network is loaded. Then begin a new batch.
  Append(bindings_, batchBindings_, words_.size());
  words_.insert(words_.end(), batch_.begin(), batch_.end());
  batch_.clear();
  batchBindings_.clear();
  numPackets_ = 0;
  ++numBatches_;
}

}  // namespace quiren::zuna::V3_0
