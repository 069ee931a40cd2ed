#pragma once

#include <memory>
#include <vector>

#include "proprietary/backends/zuna/v3/dialect/Ops.h"

namespace mlir::zuna::V3_0 {

// Finds the tensors that must be copied before an engine can read them.
//
// Memory and the share buffer consist of lines of 16 bytes. A tensor that is a part of another
// tensor may begin inside of a line: behind some channels and, if lines hold several pixels, behind
// some pixels. It normally keeps this position on its way from engine to engine. To some engines,
// the position doesn't matter. Others need a tensor that begins a line, or two tensors with the
// same position.
//
// Operations that load a tensor can declare its position. Operations that can't read a tensor at
// its position ask for a copy of the loaded tensor. The copy begins a line.
class BufferAnalysis {
 public:
  enum Mode : uint32_t {
    kAsNeeded = 1,  // copies a tensor only if an engine needs it
    kAlways = 2     // copies every tensor that is declared to begin inside of a line
  };
  // What lies before a tensor in the line of 16 bytes in which the tensor begins.
  enum Position : uint8_t { kChannel = 1, kPixel = 2, kAny = kChannel | kPixel };

  // A tensor that a loader reads from memory, with the position that its loader has declared:
  // normally the number of channels and of pixels that lie before the tensor in the line in which
  // it begins.
  struct LoadedTensor {
    OpOperand* operand = nullptr;  // of the loader
    uint8_t channel = 0, pixel = 0;
    // Why the tensor must be copied, as a set of Positions: kChannel if the reason is that channels
    // lie before it in the line of memory in which it begins, and kPixel if pixels do.
    uint8_t reasonsForCopy = 0;

    uint8_t Positions() const { return (channel ? kChannel : 0) | (pixel ? kPixel : 0); }
    bool NeedsCopy() const { return reasonsForCopy != 0; }
  };

  explicit BufferAnalysis(Mode mode = kAsNeeded) : mode_(mode) {}

  // Lets the operations of the flow declare their tensors and ask for copies. Returns whether one
  // of them asked for a copy.
  bool Analyze(Block& flow);

  const std::vector<std::unique_ptr<LoadedTensor>>& LoadedTensors() const { return loadedTensors_; }
  // Returns whether a value on the chip may begin in the middle of a line of 16 bytes.
  bool IsShifted(Value value) const;

  // Operations call the functions below to tell the analysis where their tensors begin, and which
  // tensors must be copied. Functions with a bool return whether they have asked for a copy.

  // Declares `result`, a tensor that a loader reads as `operand`. `channel` channels and `pixel`
  // pixels lie before the tensor in the line of memory in which it begins.
  bool DeclareLoaded(Value result, OpOperand& operand, uint8_t channel, uint8_t pixel);
  // Declares that `result` starts at the beginning of a line of 16 bytes.
  void DeclareAligned(Value result);
  // Declares that `result` begins at the same position in a line of 16 bytes as `inputs`: equally
  // many channels and pixels lie before it in this line. If the engine gives pixels new places, as
  // a resize does, set `movesPixels`. Then the analysis ignores the pixels before `result`.
  void InheritPosition(ValueRange inputs, Value result, bool movesPixels = false);
  // Asks for copies of the loaded tensors from which `values` were computed, if channels
  // (kChannel), pixels (kPixel) or either of them (kAny) lie before the tensor in its first line of
  // memory.
  bool RequireAligned(ValueRange values, Position position);
  // Asks for copies of the loaded tensors from which `values` were computed, unless all `values`
  // begin at the same position in a line of memory. Returns whether it has asked for a copy.
  bool RequireSamePosition(ValueRange values);

 private:
  // A loaded tensor from which a value was computed.
  struct Origin {
    // Returns how many channels (kChannel) or pixels (kPixel) lie before the value in the line of
    // 16 bytes in which it begins. Returns 0 if `ignored` contains `position`. Also returns 0 if
    // these channels or pixels are a reason to copy the loaded tensor: a copy begins a line.
    uint32_t CountBefore(Position position) const;

    LoadedTensor* tensor;
    uint8_t ignored;  // a set of Positions that don't matter for this value
  };
  // Returns the loaded tensors from which these values were computed.
  SmallVector<Origin> GetOrigins(ValueRange values) const;
  // Asks for a copy of each loaded tensor that begins inside of a line of memory, behind channels
  // (if `positions` contains kChannel) or behind pixels (if it contains kPixel). Leaves out what
  // the `ignored` of an origin contains. Returns whether it has asked for a copy.
  static bool RequestCopies(ArrayRef<Origin> origins, uint8_t positions);

  const Mode mode_;
  std::vector<std::unique_ptr<LoadedTensor>> loadedTensors_;
  DenseMap<Value, SmallVector<Origin, 2>> origins_;
  LoadedTensor aligned_;  // stands for all values that DeclareAligned declares
};

}  // namespace mlir::zuna::V3_0
