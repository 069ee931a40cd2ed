#include "proprietary/backends/zuna/v3/command/CmdStreamAssembler.h"

#include "common/Arithmetic.h"
#include "common/Log.h"

namespace quiren::zuna::V3_0 {
namespace {

// Batches begin at multiples of 16 bytes. The stream is divided into pieces of 1 MB, and no batch
// may reach from one piece into the next.
constexpr size_t kWordsPerUnit = 16 / sizeof(uint32_t);
constexpr size_t kWordsPerPiece = (1 << 20) / sizeof(uint32_t);

// Appends `bindings` to `list`. A binding is a place in the commands where a value, such as an
// address, is written when it is known. All of these places move by `shift` words.
void AppendShifted(std::vector<dla::Binding>& list, const std::vector<dla::Binding>& bindings,
                   size_t shift) {
  for (dla::Binding binding : bindings) {
    binding.mOffset += shift * sizeof(uint32_t);
    list.push_back(binding);
  }
}

// Appends a command to the words and the bindings of a batch.
void AppendCommand(const OpBuilderBase& command, std::vector<uint32_t>& words,
                   std::vector<dla::Binding>& bindings) {
  const size_t start = words.size();
  AppendShifted(bindings, command.Bindings(), start);
  words.insert(words.end(), command.Words().begin(), command.Words().end());
}

// Returns how many words the next batch may have if it directly follows the stream, which has
// `words` words. For a larger batch, BeginNewPieceIfNeeded first fills up the stream to a multiple
// of 1 MB.
//
// The batch has room up to the next multiple of 1,048,560 bytes, which is 1 MB - 16 bytes, or up to
// the next multiple of 1 MB if that comes first. If the stream has 512 KB, for example, there is
// room for 512 KB - 16 bytes. Returns 0 if the stream is empty, or already ends at a multiple of
// 1,048,560 bytes.
size_t GetRoomForBatch(size_t words) {
  constexpr size_t kWordsPerShorterPiece = kWordsPerPiece - kWordsPerUnit;
  const size_t roomInPiece = kWordsPerPiece - words % kWordsPerPiece;
  const size_t roomInShorterPiece = AlignTo(words, kWordsPerShorterPiece) - words;
  return std::min(roomInPiece, roomInShorterPiece);
}

// Prepares `stream` for a batch of `batchWords` words. If GetRoomForBatch returns fewer words,
// appends zeros to the stream until its size is a multiple of 1 MB.
void BeginNewPieceIfNeeded(std::vector<uint32_t>& stream, size_t batchWords) {
  const bool hasRoom = batchWords <= GetRoomForBatch(stream.size());
  if (!hasRoom) stream.resize(AlignTo(stream.size(), kWordsPerPiece));
}

}  // namespace

void EngineCmdGroup::Add(std::unique_ptr<OpBuilderBase> builder) {
  QUIREN_CHECK(builder->Info().engine == engine_) << builder->Info().name;
  builders_.push_back(std::move(builder));
}

void EngineCmdGroup::Emit() const { assembler_.AddPacket(engine_, builders_); }

// Appends a packet to the open batch: a header, and behind it the commands of one engine.
void CmdStreamAssembler::AddPacket(zuna3::Engine engine,
                                   std::span<const std::unique_ptr<OpBuilderBase>> builders) {
  using Header = zuna3::PacketHeader;
  const size_t headerIndex = batch_.size();
  batch_.push_back(0);  // the header, which is written when the number of words is known
  for (const auto& command : builders) {
    AppendCommand(*command, batch_, batchBindings_);
    if (!command->IsSound()) isSound_ = false;
  }

  const size_t numWords = batch_.size() - headerIndex - 1;
  const bool fitsHeader = numWords <= Header::kMaxWords && numPackets_ < Header::kMaxPackets;
  if (!fitsHeader) {
    LogError("Packet {} of a batch has {} words", numPackets_, numWords);
    isSound_ = false;
    return;
  }
  const Header header = {
      .words = static_cast<uint32_t>(numWords), .engine = engine, .position = numPackets_};
  batch_[headerIndex] = header.Encode();
  ++numPackets_;
}

// Appends the open batch, the commands for a part of a network, to the stream. The stream consists
// of pieces of 1 MB, and each batch must lie within one of them.
void CmdStreamAssembler::EndBatch() {
  batch_.resize(AlignTo(batch_.size(), kWordsPerUnit));  // to a multiple of 16 bytes
  if (batch_.size() > kWordsPerPiece) {
    LogError("Batch {} has {} words", numBatches_, batch_.size());
    isSound_ = false;
  }
  BeginNewPieceIfNeeded(words_, batch_.size());

  // In `batchBindings_`, the offset of each binding counts from the start of the batch. Make it
  // count from the start of the stream.
  const size_t batchStart = words_.size();
  AppendShifted(bindings_, batchBindings_, batchStart);
  words_.insert(words_.end(), batch_.begin(), batch_.end());

  // Begin a new batch.
  batch_.clear();
  batchBindings_.clear();
  numPackets_ = 0;
  ++numBatches_;
}

}  // namespace quiren::zuna::V3_0
