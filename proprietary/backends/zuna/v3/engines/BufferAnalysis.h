#pragma once

#include <memory>
#include <vector>

#include "proprietary/backends/zuna/v3/dialect/Ops.h"

namespace mlir::zuna::V3_0 {

// Finds the tensors that must be copied before an engine can read them.
//
// Memory and the share buffer consist of lines of 16 bytes. A tensor that is a part of another
// tensor may begin inside of a line: behind some channels and, if lines hold several pixels, behind
// some pixels. It keeps this position on its way from engine to engine. To some engines, the
// position doesn't matter. Others need a tensor that begins a line, or two tensors with the same
// position.
//
// Operations that load a tensor declare its position. Operations that can't read a tensor at its
// position ask for a copy of the loaded tensor. The copy begins a line.
class BufferAnalysis {
 public:
  enum Mode : uint32_t {
    kAsNeeded = 1,  // copies a tensor only if an engine needs it
    kAlways = 2     // copies every declared tensor that doesn't begin a line
  };
  // What lies before a tensor in the line of 16 bytes in which the tensor begins.
  enum Position : uint8_t { kChannel = 1, kPixel = 2, kAny = kChannel | kPixel };

  // A tensor that a loader reads from memory, with its position: the number of channels and of
  // pixels that lie before the tensor in the line in which it begins.
  struct LoadedTensor {
    OpOperand* operand = nullptr;  // of the loader
    uint8_t channel = 0, pixel = 0;
    // A set of Positions. It contains kChannel if the tensor must be copied because channels lie
    // before it, and kPixel if it must be copied because pixels do.
    uint8_t reasonsForCopy = 0;

    uint8_t Positions() const { return (channel ? kChannel : 0) | (pixel ? kPixel : 0); }
    bool NeedsCopy() const { return reasonsForCopy != 0; }
  };

  explicit BufferAnalysis(Mode mode = kAsNeeded) : mode_(mode) {}

  // Lets the operations of the flow declare their tensors and ask for copies. Returns whether one
  // of them asked for a copy.
  bool Analyze(Block& flow);

  const std::vector<std::unique_ptr<LoadedTensor>>& LoadedTensors() const { return loadedTensors_; }
  // Returns whether the value may begin inside of a line.
  bool IsShifted(Value value) const;

  // Operations call the functions below to tell the analysis where their tensors begin, and which
  // tensors must be copied. Functions with a bool return whether they have asked for a copy.

  // Declares `result`, a tensor that a loader reads as `operand`. `channel` channels and `pixel`
  // pixels lie before the tensor in the line of memory in which it begins.
  bool DeclareLoaded(Value result, OpOperand& operand, uint8_t channel, uint8_t pixel);
  // Declares a result that begins a line.
  void DeclareAligned(Value result);
  // Declares that `result` begins at the same position in a line as `inputs`, behind as many
  // channels and pixels. With `movesPixels`, the engine gives pixels new places. Then only the
  // number of channels is the same, and pixels don't count.
  void InheritPosition(ValueRange inputs, Value result, bool movesPixels = false);
  // Asks for copies of those `values` that begin inside of a line of memory, behind channels
  // (kChannel), pixels (kPixel) or either of them (kAny).
  bool RequireAligned(ValueRange values, Position position);
  // Asks for copies unless all `values` begin at the same position in a line of memory.
  bool RequireSamePosition(ValueRange values);

 private:
  // A loaded tensor from which a value was computed.
  struct Origin {
    // Returns how many channels (kChannel) or pixels (kPixel) lie before the value in the line in
    // which it begins. Returns 0 if they don't matter, or if the tensor will be copied because of
    // them.
    uint32_t CountBefore(Position position) const;

    LoadedTensor* tensor;
    uint8_t ignored;  // a set of Positions that don't matter for this value
  };
  // Returns the loaded tensors from which these values were computed.
  SmallVector<Origin> GetOrigins(ValueRange values) const;
  // Asks for copies of the tensors that begin inside of a line, behind channels or pixels, as
  // `positions` says. Returns whether it has asked for any.
  static bool RequestCopies(ArrayRef<Origin> origins, uint8_t positions);

  const Mode mode_;
  std::vector<std::unique_ptr<LoadedTensor>> loadedTensors_;
  DenseMap<Value, SmallVector<Origin, 2>> origins_;
  LoadedTensor aligned_;  // stands for all values that begin a line
};

}  // namespace mlir::zuna::V3_0
