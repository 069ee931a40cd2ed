#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>
#include <llvm/ADT/ilist.h>

#include <array>
#include <memory>
#include <optional>
#include <unordered_map>

#include "common/TargetId.h"
#include "qir/Graph.h"

// The commands of ZUNA 1.5 to 2.1 before they are encoded. Lowering makes a list of them from a
// graph; passes over the list edit their views, tile them, and let neighbours write where a copy
// would have put the data.

namespace quiren::zuna::V1_X {

namespace tile {
struct TilingResult;
}

namespace ci {

// What a command walks over: the four extents of a tensor's NHWC view. An open batch counts as 1.
struct CIShape {
  qir::DataType type = qir::DataType::Invalid;
  uint16_t n = 0;
  uint16_t h = 0;
  uint16_t w = 0;
  uint32_t c = 0;

  bool operator==(const CIShape&) const = default;
};
// Unknown rows, columns and channels become 0, and so do batches, rows and columns that need more
// than 16 bits: there are no tiles for such a command.
CIShape MakeCIShape(const qir::Shape& shape);

// How a tensor lies in memory: its extents with the room between pixels and rows.
struct TensorPitch {
  uint32_t w = 0;
  uint32_t h = 0;
  uint32_t c = 0;

  bool operator==(const TensorPitch&) const = default;
};

// What a command reads or writes of a tensor.
struct TensorView {
  explicit operator bool() const { return tensor != nullptr; }

  qir::Tensor* tensor = nullptr;                     // null: the command has no such operand
  std::array<uint32_t, 4> offset = {};               // N, H, W, C of the first element
  std::optional<TensorPitch> pitch;                  // once it is known
  qir::DataType pitchType = qir::DataType::Invalid;  // of the tensor that the pitch was made for
  // Steps over rows, batches and columns, in this order: 2, 1, 1 takes every second row.
  std::array<int32_t, 3> pitchMultiplier = {1, 1, 1};
  bool isTransposed = false;  // rows and columns are exchanged
  // The read begins so many channels and columns early, where an address is aligned.
  uint8_t invalidC = 0;
  uint8_t invalidX = 0;
  bool isOnChip = false;  // a trial has placed the tensor there
};

class CommandInfoList;

struct CommandInfo : llvm::ilist_node<CommandInfo> {
  enum Operand { kInput, kSecond, kOutput, kWeight };

  CommandInfo();
  ~CommandInfo();

  TensorView& input() { return views[kInput]; }
  TensorView& second() { return views[kSecond]; }
  TensorView& output() { return views[kOutput]; }
  TensorView& weight() { return views[kWeight]; }  // only when the network computes it
  const TensorView& input() const { return views[kInput]; }
  const TensorView& second() const { return views[kSecond]; }
  const TensorView& output() const { return views[kOutput]; }
  const TensorView& weight() const { return views[kWeight]; }

  std::array<TensorView, 4> views;
  qir::Layer* layer = nullptr;  // a composite when several run in this command
  CIShape inputShape;
  CIShape outputShape;
  CIShape reshapeShape;        // the result is written as this, when it has a type
  bool writesDensely = false;  // side by side, whatever the pitch of the output
  uint32_t boxIndex = 0;       // which box a crop takes
  NNSize boxStart = {0, 0};    // of that, in its picture
  bool readsTransposed = false;
  bool writesTransposed = false;
  uint8_t accumulatorShift = 0;  // sums lose so many bits before the bias comes on top

  // A group of two hands the first one's result to the second on the chip.
  bool isFusedWithNext = false;
  bool isFusedWithPrevious = false;

  std::unique_ptr<tile::TilingResult> tiling;

 private:
  friend class CommandInfoList;
  llvm::SmallVector<const qir::Tensor*, 4> indexedTensors_;  // some of them perhaps twice
};

// Commands in the order in which they run, and who reads and writes each tensor. Whoever gives a
// view another tensor enters the command again; it stays under the old one, too, until it is
// erased.
class CommandInfoList {
 public:
  using Commands = llvm::iplist<CommandInfo>;
  using iterator = Commands::iterator;

  explicit CommandInfoList(compiler::TargetId::Kind kind) : target(kind) {}

  iterator begin() { return commands_.begin(); }
  iterator end() { return commands_.end(); }
  auto begin() const { return commands_.begin(); }
  auto end() const { return commands_.end(); }
  bool empty() const { return commands_.empty(); }
  size_t size() const { return commands_.size(); }

  // A command at the end of the list that reads `first` and perhaps `second`, and writes the
  // layer's first result.
  CommandInfo& Make(qir::Layer& layer, qir::Tensor& first, qir::Tensor* second = nullptr);
  // Answers the command behind it.
  iterator Erase(CommandInfo& command);

  void AddReaders(CommandInfo& command) {
    Enter(readers_, command.input(), command);
    Enter(readers_, command.second(), command);
  }
  void AddWriter(CommandInfo& command) { Enter(writers_, command.output(), command); }
  void AddWeightUser(CommandInfo& command) { Enter(weightUsers_, command.weight(), command); }

  // Each command once, in the order of their entry. Empty for a tensor that nobody names.
  llvm::ArrayRef<CommandInfo*> ReadersOf(const qir::Tensor& tensor) const {
    return Find(readers_, tensor);
  }
  llvm::ArrayRef<CommandInfo*> WritersOf(const qir::Tensor& tensor) const {
    return Find(writers_, tensor);
  }
  llvm::ArrayRef<CommandInfo*> WeightUsersOf(const qir::Tensor& tensor) const {
    return Find(weightUsers_, tensor);
  }

  // With the room between pixels and rows; 0 when an extent is open. The pitch must be known.
  uint64_t GetByteSize(const qir::Tensor& tensor) const;
  // Where the view begins in its tensor's memory. The tensor's pitch must be known.
  uint32_t GetByteOffset(const TensorView& view) const;

  const compiler::TargetId::Kind target;
  std::unordered_map<const qir::Tensor*, TensorPitch> pitches;  // once they are calculated

 private:
  using Index = std::unordered_map<const qir::Tensor*, llvm::SmallVector<CommandInfo*, 2>>;

  static void Enter(Index& index, const TensorView& view, CommandInfo& command);
  static llvm::ArrayRef<CommandInfo*> Find(const Index& index, const qir::Tensor& tensor);

  Commands commands_;
  Index readers_;
  Index writers_;
  Index weightUsers_;
};

}  // namespace ci
}  // namespace quiren::zuna::V1_X
