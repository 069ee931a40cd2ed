#pragma once

#include <vector>

#include "common/Log.h"
#include "proprietary/backends/edma/Transfers.h"
#include "qir/serialization/MemoryMap.h"

namespace quiren::edma::V3_0 {

// Writes the descriptors of transfers one behind the other, as the engine reads them, and notes
// where it has to find addresses.
class DescriptorWriter {
 public:
  // False when no descriptor can hold the transfer; what has been written is of no use then. The
  // job's number is for those who look at the engine.
  bool Write(const Transfer& transfer, uint8_t job);

  std::vector<uint32_t> words;
  uint32_t count = 0;  // of descriptors
  dla::BindingList bindings;

 private:
  enum Code : uint32_t {
    kBasic = 0xA0,
    kPattern = 0xA1,
    kSemaphore = 0xA2,
    kPlanes = 0xA5,
    kExtended = 0xAF
  };

  bool Add(const StridedCopy& copy, uint32_t job);
  bool Add(const ChannelChange& change, uint32_t job);
  bool Add(const BlockTransfer& transfer, uint32_t job);
  bool Add(const SemaphoreTransfer& semaphore, uint32_t job);
  bool Add(const FrameStrip& strip, uint32_t job);
  bool Add(const BayerTransfer& transfer, uint32_t job);
  // WholePictures.cpp
  bool Add(const DataCopy& copy, uint32_t job);
  bool Add(const ColourConversion& conversion, uint32_t job);
  bool Add(const BlockCopy& copy, uint32_t job);
  bool Add(const Rotation& rotation, uint32_t job);
  bool Add(const Padding& padding, uint32_t job);
  bool Add(const PreparedDescriptor& descriptor, uint32_t job);

  static constexpr uint32_t Pair(uint32_t low, uint32_t high) { return low | high << 16; }

  template <typename... Args>
  static bool Refuse(std::string_view function, fmt::format_string<Args...> format,
                     Args&&... args) {
    fmt::print("[edma][error]{}: {}\n", function, fmt::format(format, std::forward<Args>(args)...));
    return false;
  }

  // Which bytes of a pixel go where, for descriptors that change their number.
  static constexpr uint32_t kPixelPattern = 0x84218421, kPlanePattern = 0x84218142;
  // Of an extended descriptor: one stream in, one out.
  static constexpr uint32_t kCopyAll = 0x11000011;

  // Where the words of a stream begin. Only the longer descriptors have a second one.
  static constexpr uint32_t kFirst = 7, kSecond = 23;

  bool AddDepthToSpace(const BlockTransfer& transfer, uint32_t job);
  void AddSpaceToDepth(const BlockTransfer& transfer, uint32_t job);
  void AddRowByRow(const BlockTransfer& transfer, uint32_t job);

  // Appends an empty descriptor, which the functions below fill.
  void Begin(Code code, uint32_t job = 0);
  uint32_t& Word(uint32_t i) { return words[begin_ + i]; }
  void SetSource(const Place& place, const Walk& walk, uint32_t stream = kFirst) {
    SetSide(stream, 0, place, walk);
  }
  void SetDestination(const Place& place, const Walk& walk, uint32_t stream = kFirst) {
    SetSide(stream, 1, place, walk);
  }
  void SetSide(uint32_t stream, uint32_t side, const Place& place, const Walk& walk);

  size_t begin_ = 0;  // of the latest descriptor
  bool fits_ = true;
};

}  // namespace quiren::edma::V3_0
