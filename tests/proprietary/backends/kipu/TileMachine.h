#pragma once

#include <functional>
#include <map>
#include <stdexcept>

#include "proprietary/backends/kipu/MemoryPlan.h"
#include "proprietary/backends/kipu/tiles/TileJobs.h"

// Executes the copies, fills and kernels that BuildTileJobs lists (here called records), on memory
// of the test, in any order that their dependencies allow.

namespace quiren::kipu::test {

// Thrown if a record can't be executed as it stands.
struct Fault : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// A position in a block of four dimensions. If a tensor has fewer, the first ones are added.
using Position = std::array<int32_t, 4>;

Position operator+(const Position& a, const Position& b);
Position operator-(const Position& a, const Position& b);

// Visits all positions of a block, the last dimension fastest.
template <typename Visit>
void ForEachPosition(const Position& extents, Visit visit) {
  Position p;
  for (p[0] = 0; p[0] < extents[0]; ++p[0]) {
    for (p[1] = 0; p[1] < extents[1]; ++p[1]) {
      for (p[2] = 0; p[2] < extents[2]; ++p[2]) {
        for (p[3] = 0; p[3] < extents[3]; ++p[3]) visit(p);
      }
    }
  }
}

// `missing` stands for the dimensions that the shape doesn't have: 1 for extents, 0 for offsets.
Position MakePosition(const Shape& shape, int32_t missing);

// What lies around the data of a tensor. `mode` is a PadMode. With kPadWithValue and
// kPadWithZeroPoint, the border has the same value everywhere, `element`. The other modes repeat
// elements of the data.
struct Border {
  uint32_t mode = 0, element = 0;
};
// Returns which element of the data a border repeats at `position`, which lies outside of the data.
// `mode` is a PadMode that repeats elements, and `extents` are those of the data.
Position FindRepeated(uint32_t mode, Position position, const Position& extents);

// Memory with several buffers. Each buffer is a region of `bytes`, and regions can overlap.
struct Memory {
  struct Region {
    size_t begin = 0, size = 0;
  };

  // Returns the contents of a buffer.
  std::vector<uint8_t> Get(Id handle) const;

  std::vector<uint8_t> bytes;
  std::map<Id, Region> regions;  // by the id of the buffer
  // If set, this function is called before an element is read or written.
  std::function<void(size_t address, uint32_t size, bool isWrite)> onAccess;
};

// A buffer as a block of elements. Throws Fault for elements outside of the block or of the buffer.
class Elements {
 public:
  Elements(Memory& memory, Id handle, const Shape& extents, uint32_t elementBytes);

  uint32_t Read(const Position& position) const;
  // Writes as many of the low bytes of `value` as an element has.
  void Write(const Position& position, uint32_t value) const;

 private:
  size_t Find(const Position& position) const;

  Memory* memory_;
  Id handle_;
  Memory::Region region_;
  Position extents_;
  uint32_t elementBytes_;
};

// One tile of a tensor, as a kernel sees it: by positions in the tensor. Reading outside of the
// tile and its border throws Fault.
class TileView {
 public:
  TileView(Memory& memory, const TileBufferDesc& tile, uint32_t elementBytes);
  // The whole tensor, in memory of its own.
  TileView(Memory& memory, Id tensor, const Shape& shape, uint32_t elementBytes);

  uint32_t Read(const Position& position) const;
  void Write(const Position& position, uint32_t value) const;

  const Position& GetExtents() const { return tensor_.end; }
  // Calls `compute` for each element of the tile except its border, and writes what it returns.
  template <typename Compute>
  void Fill(Compute compute) const {
    const Position& begin = data_.begin;
    ForEachPosition(data_.end - begin, [&](const Position& position) {
      Write(begin + position, compute(begin + position));
    });
  }

  // What lies around the tensor. Only set if the border isn't in the buffer.
  std::optional<Border> border;

 private:
  struct Box {
    bool Contains(const Position& position) const;
    Position begin = {}, end = {};
  };

  Elements elements_;
  Box tensor_, data_, tile_;  // `tile_` is `data_` with its border
  Position tileInBuffer_ = {};
};

// Runs one operation on tiles.
using Kernel = std::function<void(uint32_t operation, const std::vector<TileView>& inputs,
                                  const std::vector<TileView>& outputs)>;
using Records = std::vector<std::unique_ptr<TileOp>>;

class TileMachine {
 public:
  // Every request lies where the plan puts it. Inputs, outputs and constants of the graph have
  // memory of their own.
  TileMachine(const MemCtrl& memory, const MemoryPlan& plan, Kernel kernel);

  // Sets what an input or a constant holds at the beginning of each run.
  void Set(Id tensor, std::vector<uint8_t> bytes) { contents_[tensor] = std::move(bytes); }
  std::vector<uint8_t> Get(Id tensor) const { return memory_.Get(tensor); }

  // Of the records whose `deps` are done, always executes the one with the largest urgency. Memory
  // that no call of Set has filled has random contents at the beginning.
  void Run(const Records& records, const std::vector<uint32_t>& urgency, uint32_t seed);
  // Executes the records in the order of the list.
  void Run(const Records& records, uint32_t seed);

  // Executes the records in the order of the list, and looks for two that access the same byte, one
  // of them to write it, though neither waits for the other. Returns a sentence about the first
  // such case, or an empty text. If a record can't be executed, returns the reason.
  std::string FindRace(const Records& records);

 private:
  void Execute(const TileOp& record);
  void Copy(const DmaCopyOp& copy);
  void Fill(const PadOp& fill);
  void Compute(const KernelOp& kernel);
  void FillMemory(uint32_t seed);

  const NetworkInfo& network_;
  Kernel kernel_;
  Memory memory_;
  std::map<Id, std::vector<uint8_t>> contents_;
};

// Returns a text that says what a record does, in which buffers, and for which records it waits.
std::string ToText(const NetworkInfo& network, const TileOp& record);

// Returns the size of an element in bytes, which is 1 for the constants that operations made.
uint32_t GetElementBytes(const NetworkInfo& network, Id tensor);
size_t GetByteSize(const NetworkInfo& network, Id tensor);

}  // namespace quiren::kipu::test
