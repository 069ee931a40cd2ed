#pragma once

#include <memory>
#include <vector>

#include "proprietary/backends/zuna/v3/dialect/Ops.h"

namespace mlir::zuna::V3_0 {

// Which tensors must be copied before an engine can read them.
//
// Memory and the shared buffer are made of lines of 16 bytes. A tensor that is a part of another
// one may begin inside of a line, at some channel, and where lines hold several pixels, at some
// pixel. It keeps that position on its way through the engines. Some don't mind; others want their
// tensor to begin a line, or two tensors to begin at the same position. Loaders declare where
// theirs begins, engines ask for a copy where they can't go on with it.
class BufferAnalysis {
 public:
  enum Mode : uint32_t {
    kAsNeeded = 1,
    kAlways = 2  // copies whatever doesn't begin a line
  };
  enum Position : uint8_t { kChannel = 1, kPixel = 2, kAny = kChannel | kPixel };

  // An operand of a loader that reads memory. Its copy begins a line.
  struct Requirement {
    OpOperand* operand = nullptr;
    uint8_t channel = 0, pixel = 0;
    uint8_t requested = 0;  // because of these positions

    uint8_t Positions() const { return (channel ? kChannel : 0) | (pixel ? kPixel : 0); }
    bool NeedsCopy() const { return requested != 0; }
  };

  explicit BufferAnalysis(Mode mode) : mode_(mode) {}

  // Asks all operations of the flow; whether one of them wants a copy.
  bool Analyze(Block& flow);

  const std::vector<std::unique_ptr<Requirement>>& Requirements() const { return requirements_; }
  // Whether the value may begin inside of a line.
  bool IsShifted(Value value) const;

  // --- For operations. All answer whether they want a copy ---

  // The result holds what the operand names, which begins there in its line.
  bool Declare(Value result, OpOperand& operand, uint8_t channel, uint8_t pixel);
  // The result begins a line.
  void DeclareAligned(Value result);
  // The result begins where the inputs do. After a resize pixels lie elsewhere.
  void Link(ValueRange inputs, Value result, bool movesPixels = false);
  // These positions must be the begin of a line.
  bool RequireAligned(ValueRange values, Position position);
  // The values must begin at the same position.
  bool RequireEqual(ValueRange values);

 private:
  struct Record {
    Requirement* requirement;
    uint8_t exempt;  // positions that don't matter any more
  };
  SmallVector<Record> Collect(ValueRange values) const;
  static bool Request(ArrayRef<Record> records, uint8_t positions);

  const Mode mode_;
  std::vector<std::unique_ptr<Requirement>> requirements_;
  DenseMap<Value, SmallVector<Record, 2>> records_;
  Requirement aligned_;
};

}  // namespace mlir::zuna::V3_0
