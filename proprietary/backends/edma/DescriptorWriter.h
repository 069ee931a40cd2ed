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
//   word 0              the code of the descriptor, and often the job's number in bits 8 to 15
//   words 1 and 2       what the engine does with the data
//   words 7 to 15       the first stream: where data is read and written, see StreamWord
//   words 23 to 31      the second stream, if the transfer has two sources or two destinations
//   other words         settings that only some kinds of transfers have
//
// What the bits of most settings mean isn't known, only which values each kind of transfer needs.
// So they are written as plain numbers.
class DescriptorWriter {
 public:
  // Appends the descriptors of a transfer. Returns false if the transfer is invalid, or too large
  // for a descriptor; the content of this object can't be used then. Not all kinds of transfers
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
    kLong = 0xA5,     // 32 words
    kExtended = 0xAF  // 64 words
  };
  // How many sources and destinations an extended descriptor has.
  enum Sides : uint32_t {
    kOneSourceOneDestination = 0x11000011,
    kTwoSources = 0x13000012,
    kTwoDestinations = 0x31000021
  };
  // Word 1 of a descriptor that rotates a tile by way of the engine's own memory.
  enum Operation : uint32_t { kReadFromEngine = 0x700, kWriteToEngine = 0xB00 };
  // The words of a stream. Each of the last three holds two values: the one for the source in its
  // lower half, and the one for the destination in its upper half.
  enum StreamWord : uint32_t {
    kSourceAddress,
    kDestinationAddress,
    kSourceRowStride,
    kDestinationRowStride,
    kSourcePlaneStride,
    kDestinationPlaneStride,
    kRowSizes,
    kRowCounts,
    kPlaneCounts
  };

  // Each function appends the descriptors of one kind of transfer, or calls Refuse() if it finds
  // that the engine can't do the transfer. Most extents that are too large are only found while a
  // descriptor is written, see `fits_`.
  void Add(const StridedCopy& copy);
  void Add(const ChannelChange& change);
  void Add(const BlockTransfer& transfer);
  void Add(const SemaphoreTransfer& semaphore);
  void Add(const FrameTransfer& transfer);
  void Add(const BayerTransfer& transfer);
  // The next six functions are defined in WholeImages.cpp. No layer uses their transfers yet.
  void Add(const DataCopy& copy);
  void Add(const ColourConversion& conversion);
  void Add(const BlockCopy& copy);
  void Add(const Rotation& rotation);
  void Add(const BorderedCopy& copy);
  void Add(const PreparedDescriptor& descriptor);

  // Returns a word that holds two numbers of 16 bits.
  static constexpr uint32_t Pair(uint32_t low, uint32_t high) { return low | high << 16; }

  // Prints why the transfer is impossible. Write() then returns false.
  template <typename... Args>
  void Refuse(std::string_view function, fmt::format_string<Args...> format, Args&&... args) {
    fmt::print("[edma][error]{}: {}\n", function, fmt::format(format, std::forward<Args>(args)...));
    isRefused_ = true;
  }

  // The first words of the two streams. Descriptors of 16 words have only the first stream.
  static constexpr uint32_t kFirstStream = 7, kSecondStream = 23;

  void SetSourcesOfFourChannels(const ChannelChange& change);
  void AddDepthToSpace(const BlockTransfer& transfer);
  void AddSpaceToDepth(const BlockTransfer& transfer);
  void AddRowOfSquares(const BlockTransfer& transfer, uint32_t row);
  void SetFrame(const FrameTransfer& transfer);
  void AddBayerToPixels(const BayerTransfer& transfer);
  void AddPixelsToBayer(const BayerTransfer& transfer);
  void AddRotatedTile(const Rotation& rotation, const ImageTile& tile);
  void RotateIntoEngine(const Rotation& rotation, const ImageTile& tile);
  void CopyFromEngine(const Rotation& rotation, const ImageTile& tile);
  void AddConstantBorder(const BorderedCopy& copy);
  void AddEdgeBorder(const BorderedCopy& copy);

  // Appends a descriptor in which only word 0 is set. The functions below set its other words.
  void Begin(Code code, uint32_t job = 0);
  // Appends an extended descriptor, the longest kind.
  void BeginExtended(Sides sides, uint32_t job = 0) {
    Begin(kExtended, job);
    Word(38) = sides;
  }
  uint32_t& Word(uint32_t i) { return words[begin_ + i]; }
  void SetOperation(Operation operation) { Word(1) = operation; }
  void ApplySettings(std::span<const Setting> settings) {
    for (const auto& [word, value] : settings) Word(word) = value;
  }

  // Set where the last descriptor reads or writes data. `stream` is kFirstStream, or kSecondStream
  // for the second source or destination of a transfer that has two.
  void SetSource(const Place& place, const Walk& walk, uint32_t stream = kFirstStream);
  void SetDestination(const Place& place, const Walk& walk, uint32_t stream = kFirstStream);
  void SetSecondSource(const Place& place, const Walk& walk) {
    SetSource(place, walk, kSecondStream);
  }
  void SetSecondDestination(const Place& place, const Walk& walk) {
    SetDestination(place, walk, kSecondStream);
  }
  // Sets where an extended descriptor writes data in small pieces, such as single pixels. Each row
  // of `pieces` is a piece.
  void SetPiecewiseDestination(const Place& place, const Walk& pieces);
  // Set only the address of the first stream's source or destination.
  void SetSourceAddress(const Place& place) { SetAddress(kFirstStream + kSourceAddress, place); }
  void SetDestinationAddress(const Place& place) {
    SetAddress(kFirstStream + kDestinationAddress, place);
  }
  void SetAddress(uint32_t word, const Place& place);
  void SetLowerHalf(uint32_t word, uint32_t value);
  void SetUpperHalf(uint32_t word, uint32_t value);

  size_t begin_ = 0;        // the index of the last descriptor's first word
  uint32_t job_ = 0;        // the number that the next descriptor stores, if it stores one
  bool isRefused_ = false;  // whether the last transfer was refused
  bool fits_ = true;        // false once an extent was too large for its field
};

}  // namespace quiren::edma::V3_0
