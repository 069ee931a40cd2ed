#pragma once

#include <memory>
#include <vector>

#include "proprietary/backends/zuna/v3/dialect/Ops.h"

namespace mlir::zuna::V3_0 {

// Finds the tensors that must be copied before an engine can read them.
//
// Memory and the share buffer consist of lines of 16 bytes. A tensor that is a part of another
// tensor may begin inside of a line: behind some channels and, if lines hold several pixels, behind
// some pixels. It keeps this position on its way from engine to engine. Some engines don't mind.
// Others need a tensor that begins a line, or two tensors that begin at the same position.
//
// Operations that load a tensor declare where it begins. Operations that can't go on with such a
// tensor ask for a copy, which begins a line.
class BufferAnalysis {
 public:
  enum Mode : uint32_t {
    kAsNeeded = 1,  // copies a tensor only if an engine needs it
    kAlways = 2     // copies every tensor that doesn't begin a line
  };
  // What lies before a tensor in its first line.
  enum Position : uint8_t { kChannel = 1, kPixel = 2, kAny = kChannel | kPixel };

  // A tensor that a loader reads from memory.
  struct Requirement {
    OpOperand* operand = nullptr;    // of the loader
    uint8_t channel = 0, pixel = 0;  // how many of them lie before the tensor in its line
    uint8_t requested = 0;           // which of these positions an engine can't go on with

    uint8_t Positions() const { return (channel ? kChannel : 0) | (pixel ? kPixel : 0); }
    bool NeedsCopy() const { return requested != 0; }
  };

  explicit BufferAnalysis(Mode mode) : mode_(mode) {}

  // Lets the operations of the flow declare their tensors and ask for copies. Returns whether one
  // of them asked for a copy.
  bool Analyze(Block& flow);

  const std::vector<std::unique_ptr<Requirement>>& Requirements() const { return requirements_; }
  // Returns whether the value may begin inside of a line.
  bool IsShifted(Value value) const;

  // --- For operations. A function that returns a bool returns whether it asked for a copy ---

  // Declares `result`, the tensor that a loader reads as `operand`. `channel` channels and `pixel`
  // pixels lie before it in its first line.
  bool Declare(Value result, OpOperand& operand, uint8_t channel, uint8_t pixel);
  // Declares a result that begins a line.
  void DeclareAligned(Value result);
  // Declares a result that begins at the same position as the inputs. With `movesPixels`, pixels
  // get new places, so that only the channels before the input still matter.
  void Link(ValueRange inputs, Value result, bool movesPixels = false);
  // Asks for copies of tensors that have such a `position` before them.
  bool RequireAligned(ValueRange values, Position position);
  // Asks for copies unless all loaded tensors from which the values come begin at the same
  // position.
  bool RequireEqual(ValueRange values);

 private:
  // A loaded tensor from which a value was computed.
  struct Record {
    Requirement* requirement;
    uint8_t exempt;  // positions that don't matter any more for this value
  };
  // Returns the records of all these values.
  SmallVector<Record> Collect(ValueRange values) const;
  // Asks for copies of the tensors that have one of `positions` before them.
  static bool Request(ArrayRef<Record> records, uint8_t positions);

  const Mode mode_;
  std::vector<std::unique_ptr<Requirement>> requirements_;
  DenseMap<Value, SmallVector<Record, 2>> records_;
  Requirement aligned_;  // stands for all values that begin a line
};

}  // namespace mlir::zuna::V3_0
