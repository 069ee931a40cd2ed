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

// The commands of ZUNA 1.5 to 2.1 before they are encoded. Lowering turns a graph into a list of
// commands. Passes over the list then remove copies, choose how each tensor lies in memory, and cut
// the commands into tiles.

namespace quiren::zuna::V1_X {

namespace tile {
struct TilingResult;
}

namespace ci {

// The type and the extents of what a command reads or writes. A dynamic batch counts as 1.
struct CIShape {
  qir::DataType type = qir::DataType::Invalid;
  uint16_t n = 0;
  uint16_t h = 0;
  uint16_t w = 0;
  uint32_t c = 0;

  bool operator==(const CIShape&) const = default;
};
// Returns the type and the extents of a tensor as a command has them. Replaces an extent by 0 if no
// command can have it: dynamic rows, columns and channels, and a batch, rows or columns above
// 65,535. All extents are 0 for a tensor of more than four axes if one of them is dynamic.
// MakeTileLayerInfo refuses commands with such an extent.
CIShape MakeCIShape(const qir::Shape& shape);

// The extents of a tensor in memory, with the padding that follows each pixel and row.
struct TensorPitch {
  uint32_t w = 0;  // pixels from one row to the next
  uint32_t h = 0;  // rows from one feature map of the batch to the next
  uint32_t c = 0;  // elements from one pixel to the next

  bool operator==(const TensorPitch&) const = default;
};

// The part of a tensor that a command reads or writes.
struct TensorView {
  // Whether the command has this operand.
  explicit operator bool() const { return tensor != nullptr; }

  qir::Tensor* tensor = nullptr;                     // nullptr if the command has no such operand
  std::array<uint32_t, 4> offset = {};               // N, H, W, C where the view begins
  std::optional<TensorPitch> pitch;                  // first set by the pass CalculatePitch
  qir::DataType pitchType = qir::DataType::Invalid;  // the tensor's type when `pitch` was set
  // Step sizes over rows, batch and columns, in this order: {2, 1, 1} takes every second row.
  std::array<int32_t, 3> pitchMultiplier = {1, 1, 1};
  // Reads should begin at a multiple of 16 bytes. So the command also reads this many channels and
  // columns that lie before the first element it needs.
  uint8_t leadingChannels = 0;
  uint8_t leadingColumns = 0;
  bool isOnChip = false;  // whether BufferMappingDrill expects that the tensor lies on the chip
};

class CommandInfoList;

// One command: the layers that it runs, the tensors that it reads and writes, and its tiles.
struct CommandInfo : llvm::ilist_node<CommandInfo> {
  enum Operand { kInput, kSecond, kOutput, kWeight };

  CommandInfo();
  ~CommandInfo();

  TensorView& input() { return views[kInput]; }
  TensorView& second() { return views[kSecond]; }  // the other input, such as that of an addition
  TensorView& output() { return views[kOutput]; }
  TensorView& weight() { return views[kWeight]; }  // a filter that isn't constant
  const TensorView& input() const { return views[kInput]; }
  const TensorView& second() const { return views[kSecond]; }
  const TensorView& output() const { return views[kOutput]; }
  const TensorView& weight() const { return views[kWeight]; }

  std::array<TensorView, 4> views;
  qir::Layer* layer = nullptr;  // a CompositeLayer if the command runs several layers
  CIShape inputShape;
  CIShape outputShape;
  // The extents in which a reshape writes the result. Its type is Invalid if there is no reshape.
  CIShape reshapeShape;
  bool writesDensely = false;  // leaves no padding between the pixels and rows of the result
  uint32_t boxIndex = 0;       // the box that a CropAndResizeLayer's command computes
  // Only for a CropAndResizeLayer: how many rows of the image lie above the command's box, and how
  // many columns lie to the left of the box. The command doesn't read these rows and columns, but
  // `inputShape` counts them.
  uint32_t rowsBeforeBox = 0, columnsBeforeBox = 0;
  bool readsTransposed = false;
  bool writesTransposed = false;
  uint8_t accumulatorShift = 0;  // how many bits sums are shifted right before the bias is added

  // Two fused commands run as one: the first hands its result to the second on the chip.
  bool isFusedWithNext = false;
  bool isFusedWithPrevious = false;

  std::unique_ptr<tile::TilingResult> tiling;  // nullptr until the pass Tiling has run

 private:
  friend class CommandInfoList;
  // The tensors for which CommandInfoList lists this command as a reader, writer or weight user.
  // Erase needs them to remove the command there. A tensor that the command both reads and writes
  // is here twice.
  llvm::SmallVector<const qir::Tensor*, 4> indexedTensors_;
};

// Commands in the order in which they run, with indexes that tell which commands read and write a
// tensor.
//
// A pass that makes a command read or write another tensor must then call AddReaders, AddWriter or
// AddWeightUser for this command. Until the command is erased, the indexes also list it under its
// former tensor.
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

  // Appends a command that reads `first` and, unless it is nullptr, `second`, and writes the
  // layer's first result.
  CommandInfo& Make(qir::Layer& layer, qir::Tensor& first, qir::Tensor* second = nullptr);
  // Deletes the command. Returns the position of the one behind it, or end().
  iterator Erase(CommandInfo& command);

  void AddReaders(CommandInfo& command) {
    AddToIndex(readers_, command.input(), command);
    AddToIndex(readers_, command.second(), command);
  }
  void AddWriter(CommandInfo& command) { AddToIndex(writers_, command.output(), command); }
  void AddWeightUser(CommandInfo& command) { AddToIndex(weightUsers_, command.weight(), command); }

  // The commands that use the tensor, each once, in the order in which they were added.
  llvm::ArrayRef<CommandInfo*> ReadersOf(const qir::Tensor& tensor) const {
    return Find(readers_, tensor);
  }
  llvm::ArrayRef<CommandInfo*> WritersOf(const qir::Tensor& tensor) const {
    return Find(writers_, tensor);
  }
  llvm::ArrayRef<CommandInfo*> WeightUsersOf(const qir::Tensor& tensor) const {
    return Find(weightUsers_, tensor);
  }

  // Returns the size in memory, with the padding behind pixels and rows, or 0 if an extent is
  // dynamic. `pitches` must have the tensor.
  uint64_t GetByteSize(const qir::Tensor& tensor) const;
  // Returns where the view begins in its tensor's memory. `pitches` must have the tensor.
  uint32_t GetByteOffset(const TensorView& view) const;

  const compiler::TargetId::Kind target;
  std::unordered_map<const qir::Tensor*, TensorPitch> pitches;  // first set by CalculatePitch

 private:
  using Index = std::unordered_map<const qir::Tensor*, llvm::SmallVector<CommandInfo*, 2>>;

  static void AddToIndex(Index& index, const TensorView& view, CommandInfo& command);
  static llvm::ArrayRef<CommandInfo*> Find(const Index& index, const qir::Tensor& tensor);

  Commands commands_;
  Index readers_;
  Index writers_;
  Index weightUsers_;
};

}  // namespace ci
}  // namespace quiren::zuna::V1_X
