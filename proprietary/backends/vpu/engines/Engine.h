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
// The passes have made 8-bit tensors UInt8-Asymmetric, except those of plug-ins, of operations on
// images and of a QLSTMV2Layer, filters with a scale for each channel, and tensors that another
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

// Why there is no command for a layer, as a line for the log. Empty when there is one.
using Failure = std::string;

// Makes the commands for some kinds of layers. Engines.def lists all engines.
struct Engine {
  const char* name;
  // Writes the operation and its parameters into the record. It changes nothing else, because it is
  // also called to find out whether the DSP can run a layer. All extents of operands and results
  // are known and not 0. Where several operations can compute a layer, `record.opType` tells after
  // a failure which one was tried.
  Failure (*plan)(const Job& job, CommandRecord& record);
  // Binds the inputs of a planned command to its slots.
  void (*bind)(const Job& job, const CommandRecord& record, Operands& operands);
};

// Returns nullptr for a kind that no engine makes commands for.
const Engine* FindEngine(qir::LayerKind kind);

// Makes a fresh record and plans the command for a layer or a CompositeLayer in it.
Failure PlanCommand(const qir::Layer& layer, const LocalMemory& memory, CommandRecord& record);

// Plans the command and binds its operands. Returns false, and logs why, if there is no command.
bool BuildCommand(const qir::Layer& layer, const LocalMemory& memory, CommandRecord& record,
                  Operands& operands);

// Writes an operation and its parameters into the record: the last step of each `plan` function.
// The version is major * 256 + minor.
template <typename Params>
void SetOperation(CommandRecord& record, OpType type, Params params, uint16_t version = 0x100) {
  if constexpr (requires { params.structSize; }) params.structSize = sizeof(Params);
  record.opType = type;
  record.opVersion = version;
  record.Set(params);
}

inline Dims3 GetDims3(const qir::Dimensions& nhwc) { return {nhwc[3], nhwc[2], nhwc[1]}; }
inline Dims4 GetDims4(const qir::Dimensions& nhwc) { return {nhwc[3], nhwc[2], nhwc[1], nhwc[0]}; }

// Assigns numbers to fields that may be too small for them, and remembers whether all have fitted:
//
//   FieldCheck toField;
//   params.stride = toField(layer.stride.width);
//   if (!toField.ok) return "...";
class FieldCheck {
 public:
  template <typename T>
  struct Checked {
    template <std::integral Field>
    operator Field() const {
      check.ok &= std::in_range<Field>(value);
      return static_cast<Field>(value);
    }
    FieldCheck& check;
    T value;
  };
  template <std::integral T>
  Checked<T> operator()(T value) {
    return {*this, value};
  }

  bool ok = true;
};

}  // namespace quiren::vpu
