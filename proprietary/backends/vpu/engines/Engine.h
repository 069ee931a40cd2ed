#pragma once

#include <concepts>
#include <string>
#include <utility>

#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/LocalMemory.h"
#include "qir/Layers.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

class Operands;

// The work of one command: a layer, perhaps with the activation that was fused with it.
//
// The passes have made most 8-bit tensors UInt8-Asymmetric. Exceptions are, for example, the
// tensors of a QLSTMV2Layer, filters with a scale for each channel, and tensors that another
// accelerator writes or reads.
struct Job {
  // The types of operand `i` and of result `i`, with their extents as N, H, W, C.
  qir::Shape GetInput(uint32_t i = 0) const {
    return qir::NormalizeTypeTo4D(layer.GetInput(i)->shape);
  }
  qir::Shape GetOutput(uint32_t i = 0) const {
    return qir::NormalizeTypeTo4D(layer.GetOutput(i)->shape);
  }

  const qir::Layer& layer;
  const LocalMemory& memory;
  Activation activation = Activation::kNone;
};

// The reason why a function couldn't make a command for a layer, as a line for the log. It is empty
// if the function has succeeded.
using Failure = std::string;

// Makes the commands for some kinds of layers. Engines.def lists all engines.
struct Engine {
  const char* name;
  // Writes the DSP's operation for the layer and its parameters into `record`, or returns why the
  // DSP can't compute the layer. Changes nothing but `record`, because this function is also called
  // just to find out whether the DSP can run a layer. All extents of operands and results are known
  // and not 0.
  //
  // Some functions set `record.opType` even if they fail. The log then names this operation as the
  // one that was tried.
  Failure (*plan)(const Job& job, CommandRecord& record);
  // Tells `operands` which tensor the command in `record` reads through which slot. Does the same
  // for tables and for memory for intermediate results, if the command needs any. For a
  // CompositeLayer, `job.layer` is its first member: for example, if a reshape comes before a
  // softmax, the reshape.
  void (*bind)(const Job& job, const CommandRecord& record, Operands& operands);
};

// Returns nullptr for a kind that isn't in Engines.def, such as CompositeLayer.
const Engine* FindEngine(qir::LayerKind kind);

// Overwrites `record` with the command for a layer or a CompositeLayer. The input and output slots
// stay empty. Returns why there is no such command, or an empty text.
Failure PlanCommand(const qir::Layer& layer, const LocalMemory& memory, CommandRecord& record);

// Makes a command as PlanCommand() does, and collects in `operands` what it reads and writes.
// Returns false, and logs why, if there is no command for the layer.
bool BuildCommand(const qir::Layer& layer, const LocalMemory& memory, CommandRecord& record,
                  Operands& operands);

// Writes an operation and its parameters into the record. A `plan` function that succeeds ends with
// this. The version is major * 256 + minor.
template <typename Params>
void SetOperation(CommandRecord& record, OpType type, Params params, uint16_t version = 0x100) {
  if constexpr (requires { params.structSize; }) params.structSize = sizeof(Params);
  record.opType = type;
  record.opVersion = version;
  record.Set(params);
}

inline Dims3 GetDims3(const qir::Dimensions& nhwc) { return {nhwc[3], nhwc[2], nhwc[1]}; }
inline Dims4 GetDims4(const qir::Dimensions& nhwc) { return {nhwc[3], nhwc[2], nhwc[1], nhwc[0]}; }

// Converts numbers to the types of a record's fields, which may be too small for them. Remembers
// whether all numbers have fitted, so that one check after several fields is enough:
//
//   CheckedNarrowing narrow;
//   params.stride = narrow(layer.stride.width);
//   if (!narrow.allFit) return "...";
class CheckedNarrowing {
 public:
  template <typename T>
  struct Checked {
    template <std::integral Field>
    operator Field() const {
      narrowing.allFit &= std::in_range<Field>(value);
      return static_cast<Field>(value);
    }
    CheckedNarrowing& narrowing;
    T value;
  };
  template <std::integral T>
  Checked<T> operator()(T value) {
    return {*this, value};
  }

  bool allFit = true;
};

}  // namespace quiren::vpu
