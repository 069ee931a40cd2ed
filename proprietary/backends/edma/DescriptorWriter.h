#pragma once

#include <span>
#include <vector>

#include "common/Log.h"
#include "proprietary/backends/edma/Transfers.h"
#include "qir/serialization/MemoryMap.h"

namespace quiren::edma::V3_0 {

// A part of an image. Its position and its extents are in pixels.
struct ImageTile {
  uint32_t x, y, columns, rows;
};

// A word of a descriptor, and the value that it must have for a kind of transfer.
struct Setting {
  uint32_t word, value;
};

// Writes the descriptors of transfers, one behind the other. A descriptor has 16, 32 or 64 words:
//
//   word 0              the code of the descriptor, and the number of the job in bits 8 to 15
//   words 1 and 2       what the engine does with the data
//   words 7 to 15       the first stream: where data is read and written, see SetSide
//   words 23 to 31      the second stream, if the transfer has two sources or two destinations
//   other words         settings that only some kinds of transfers have
//
// What the bits of most settings mean isn't known, only which values each kind of transfer needs.
// So they are written as plain numbers.
class DescriptorWriter {
 public:
  // Appends the descriptors of a transfer. Returns false if the transfer is invalid, or too large
  // for a descriptor; the content of this object can't be used then. Most kinds of descriptors
  // store the number `job`.
  bool Write(const Transfer& transfer, uint8_t job);

  std::vector<uint32_t> words;
  uint32_t count = 0;         // of descriptors
  dla::BindingList bindings;  // where in `words` the addresses of objects go

 private:
  enum Code : uint32_t {
    kBasic = 0xA0,
    kPattern = 0xA1,
    kSemaphore = 0xA2,
    kPlanes = 0xA5,
    kExtended = 0xAF
  };
  enum Side : uint32_t { kSource, kDestination };

  // Each function appends the descriptors of one kind of transfer. It returns false if the engine
  // can't do the transfer.
  bool Add(const StridedCopy& copy, uint32_t job);
  bool Add(const ChannelChange& change, uint32_t job);
  bool Add(const BlockTransfer& transfer, uint32_t job);
  bool Add(const SemaphoreTransfer& semaphore, uint32_t job);
  bool Add(const FrameStrip& strip, uint32_t job);
  bool Add(const BayerTransfer& transfer, uint32_t job);
  // The next six functions are defined in WholeImages.cpp. No layer uses their transfers yet.
  bool Add(const DataCopy& copy, uint32_t job);
  bool Add(const ColourConversion& conversion, uint32_t job);
  bool Add(const BlockCopy& copy, uint32_t job);
  bool Add(const Rotation& rotation, uint32_t job);
  bool Add(const Padding& padding, uint32_t job);
  bool Add(const PreparedDescriptor& descriptor, uint32_t job);

  // Returns a word that holds two numbers of 16 bits.
  static constexpr uint32_t Pair(uint32_t low, uint32_t high) { return low | high << 16; }

  // Prints why a transfer is impossible, and returns false.
  template <typename... Args>
  static bool Refuse(std::string_view function, fmt::format_string<Args...> format,
                     Args&&... args) {
    fmt::print("[edma][error]{}: {}\n", function, fmt::format(format, std::forward<Args>(args)...));
    return false;
  }

  // Words of a descriptor, and their values. Which values a descriptor needs depends on the kind of
  // transfer.
  static constexpr uint32_t kOperation = 1;
  static constexpr uint32_t kWriteToEngine = 0xB00;   // to the engine's own memory
  static constexpr uint32_t kReadFromEngine = 0x700;  // from the engine's own memory
  static constexpr uint32_t kChannelPattern = 2;
  static constexpr uint32_t kPixelPattern = 0x84218421, kPlanePattern = 0x84218142;
  static constexpr uint32_t kStreams = 38;  // only in extended descriptors
  static constexpr uint32_t kOneSourceOneDestination = 0x11000011;
  static constexpr uint32_t kTwoSources = 0x13000012, kTwoDestinations = 0x31000021;

  // The first words of the two streams. Descriptors of 16 words have only the first stream.
  static constexpr uint32_t kFirstStream = 7, kSecondStream = 23;

  void SetSourcesOfFourChannels(const ChannelChange& change);
  bool AddDepthToSpace(const BlockTransfer& transfer, uint32_t job);
  void AddSpaceToDepth(const BlockTransfer& transfer, uint32_t job);
  void AddRowByRow(const BlockTransfer& transfer, uint32_t job);
  void SetBayerToPixels(const BayerTransfer& transfer);
  void SetPixelsToBayer(const BayerTransfer& transfer);
  void AddRotatedTile(const Rotation& rotation, const ImageTile& tile);
  void RotateIntoEngine(const Rotation& rotation, const ImageTile& tile);
  void CopyFromEngine(const Rotation& rotation, const ImageTile& tile);
  void AddConstantBorder(const Padding& padding, uint32_t job);
  void AddEdgeBorder(const Padding& padding, uint32_t job);

  // Appends a descriptor in which only word 0 is set. The functions below set its other words.
  void Begin(Code code, uint32_t job = 0);
  uint32_t& Word(uint32_t i) { return words[begin_ + i]; }
  void ApplySettings(std::span<const Setting> settings) {
    for (const auto& [word, value] : settings) Word(word) = value;
  }
  // Sets the two words of an extended descriptor that depend on the size of the rows that the
  // engine writes.
  void SetWrittenRowSize(uint32_t bytes);
  void SetSource(const Place& place, const Walk& walk, uint32_t stream = kFirstStream) {
    SetSide(stream, kSource, place, walk);
  }
  void SetDestination(const Place& place, const Walk& walk, uint32_t stream = kFirstStream) {
    SetSide(stream, kDestination, place, walk);
  }
  // Sets where a stream reads or writes. `stream` is the stream's first word.
  void SetSide(uint32_t stream, Side side, const Place& place, const Walk& walk);

  size_t begin_ = 0;  // the index of the last descriptor's first word
  bool fits_ = true;  // false once an extent was too large for its field
};

}  // namespace quiren::edma::V3_0
