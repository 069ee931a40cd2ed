#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "host/soc/Soc.h"

namespace quiren::host::edma {

// How a descriptor goes through memory: X bytes by Y rows by Z planes. Distances are in bytes, and
// may be negative.
struct Walk {
  uint32_t address = 0;
  uint32_t x = 0, y = 0, z = 0;
  int64_t rowDistance = 0, planeDistance = 0;
  bool isInOwnMemory = false;  // which begins at address 0
};

// Why a descriptor can't be executed.
[[noreturn]] void Refuse(const std::string& reason);

// The bytes of a walk, one behind the other.
class Stream {
 public:
  Stream() = default;
  // Refuses a walk that leaves its memory.
  Stream(const Walk& walk, const soc::Memory& memory, std::span<uint8_t> ownMemory);

  uint64_t GetSize() const { return axes_[0].count * axes_[1].count * axes_[2].count; }
  // From its lowest byte to its highest.
  std::span<uint8_t> GetReach() const { return reach_; }

  uint8_t* GetPosition() const {
    return first_ + (at_[2] * axes_[2].distance + at_[1] * axes_[1].distance +
                     static_cast<ptrdiff_t>(at_[0]));
  }
  // How many bytes lie there without a gap.
  size_t GetPiece() const { return axes_[0].count - at_[0]; }

  // These three go on behind what they touch.
  void Skip(size_t size);  // at most the piece
  void Read(uint8_t* to, size_t size);
  void Write(const uint8_t* from, size_t size);

 private:
  struct Axis {
    uint64_t count = 1;
    ptrdiff_t distance = 0;
  };

  void GoOn(size_t rows);
  template <class F>
  void ForEachPart(size_t size, F f);

  // The first is a run of bytes. Axes without a gap between them are one.
  Axis axes_[3];
  ptrdiff_t at_[3] = {};
  uint8_t* first_ = nullptr;
  std::span<uint8_t> reach_;
};

}  // namespace quiren::host::edma
