#pragma once

#include <memory>
#include <vector>

#include "proprietary/backends/zuna/v3/dialect/Ops.h"

namespace mlir::zuna::V3_0 {

// Finds the tensors that must be copied before an engine can read them.
//
// Memory and the share buffer consist of lines of 16 bytes. If a tensor is a part of a larger one,
// it can begin in the middle of a line, e.g. behind 2 channels that don't belong to it. Where a
// line holds several pixels, whole pixels can lie before the tensor, too. When engines pass the
// tensor on, it normally keeps this position in a line. Some engines can read it at any position.
// Others can only read it from the start of a line, or need two operands with the same position.
//
// Operations tell the analysis at which position a loaded tensor begins. An operation that can't
// read the tensor there marks it for copying. FlowIOLegalizationPass then inserts the copy, which
// begins at the start of a line.
class BufferAnalysis {
 public:
  enum Mode : uint32_t {
    kAsNeeded = 1,  // copies a tensor only if an engine needs it
    kAlways = 2     // copies every tensor that is declared to begin inside of a line
  };
  // If a tensor is a part of a larger one, it can begin in the middle of a line of 16 bytes. The
  // line then starts with other data of the larger tensor: with some channels of a pixel
  // (kChannel), with whole pixels (kPixel), or with both.
  enum Position : uint8_t { kChannel = 1, kPixel = 2, kAny = kChannel | kPixel };

  // A tensor that a loader reads from memory. If it begins in the middle of a line of 16 bytes, the
  // line starts with other data: `pixel` whole pixels, and then `channel` channels. There are two
  // exceptions: `pixel` is always 0 for a `zuna.CBLD_ACT`, and `channel` is a number of bytes for a
  // `zuna.CFLD_BN`.
  struct LoadedTensor {
    OpOperand* operand = nullptr;  // of the loader
    uint8_t channel = 0, pixel = 0;
    // Why the tensor must be copied: kChannel because of `channel`, kPixel because of `pixel`, or
    // kAny because of both. 0 if the tensor needs no copy.
    uint8_t reasonsForCopy = 0;

    uint8_t Positions() const { return (channel ? kChannel : 0) | (pixel ? kPixel : 0); }
    bool NeedsCopy() const { return reasonsForCopy != 0; }
  };

  explicit BufferAnalysis(Mode mode = kAsNeeded) : mode_(mode) {}

  // Lets the operations of the flow declare their tensors, and mark tensors for copying. Returns
  // whether one of them has marked a tensor.
  bool Analyze(Block& flow);

  const std::vector<std::unique_ptr<LoadedTensor>>& LoadedTensors() const { return loadedTensors_; }
  // Returns whether a value on the chip may begin in the middle of a line of 16 bytes.
  bool IsShifted(Value value) const;

  // Operations call the functions below to tell the analysis where their tensors begin, and which
  // tensors must be copied. If a function returns a bool, this is true if the function has marked a
  // tensor for copying.

  // Declares a tensor that a loader reads from memory. `operand` is the loader's operand for this
  // tensor, and `result` is the loader's result. If the tensor begins in the middle of a line of 16
  // bytes, `pixel` whole pixels and `channel` channels lie before it in this line. For example, 9
  // bytes before it are 2 pixels and 1 channel if each pixel has 4 channels of one byte.
  bool DeclareLoaded(Value result, OpOperand& operand, uint8_t channel, uint8_t pixel);
  // Declares that `result` starts at the beginning of a line of 16 bytes.
  void DeclareAligned(Value result);
  // Declares that `result` begins at the same position in a line of 16 bytes as `inputs`. For
  // example, 2 pixels and 1 channel of other data can lie before each of them in its line. A resize
  // sets `movesPixels`, because it gives pixels new places. RequireAligned and RequireSamePosition
  // then ignore the pixels before `result`, and only look at the channels.
  void InheritPosition(ValueRange inputs, Value result, bool movesPixels = false);
  // Looks at the loaded tensors from which `values` were computed. Marks a tensor for copying if
  // other data lies before it in a line of 16 bytes: channels (kChannel), whole pixels (kPixel), or
  // either of them (kAny). If a value is the result of a resize, pixels before its loaded tensor
  // don't count.
  bool RequireAligned(ValueRange values, Position position);
  // Checks whether all `values` begin at the same position in a line of 16 bytes. If they don't,
  // marks loaded tensors for copying. For example, if one value begins behind 2 channels, and
  // another one at the start of a line, marks the tensor from which the first value was computed.
  // The copy will begin at the start of a line, too.
  bool RequireSamePosition(ValueRange values);

 private:
  // A loaded tensor from which a value was computed.
  struct Origin {
    // Returns `tensor->channel` for kChannel, and `tensor->pixel` for kPixel. Returns 0 if
    // `ignored` contains `position`. Also returns 0 if `tensor->reasonsForCopy` contains
    // `position`: the tensor will be copied then, to the start of a line of 16 bytes.
    uint32_t CountBefore(Position position) const;

    LoadedTensor* tensor;
    uint8_t ignored;  // a set of Positions that don't matter for this value
  };
  // Returns the loaded tensors from which these values were computed.
  SmallVector<Origin> GetOrigins(ValueRange values) const;
  // Marks the loaded tensors of `origins` for copying if other data lies before them in a line of
  // 16 bytes. `positions` says which data counts: channels (kChannel), whole pixels (kPixel) or
  // both. Pixels don't count for an origin whose `ignored` contains kPixel. Returns whether it has
  // marked a tensor.
  static bool RequestCopies(ArrayRef<Origin> origins, uint8_t positions);

  const Mode mode_;
  std::vector<std::unique_ptr<LoadedTensor>> loadedTensors_;
  DenseMap<Value, SmallVector<Origin, 2>> origins_;
  LoadedTensor aligned_;  // stands for all values that DeclareAligned declares
};

}  // namespace mlir::zuna::V3_0
