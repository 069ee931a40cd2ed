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

// What one command computes: a layer, perhaps with the activation behind it. 8-bit numbers are
// UInt8-Asymmetric by then, but for those of plug-ins, of operations on pictures and of the full
// LSTM, and for what comes from other accelerators or goes to them.
struct Job {
  // As N, H, W, C.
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

// What is against a command: a line for the log, or for whoever asks whether the DSP can run the
// layer. Empty when nothing is.
using Failure = std::string;

// Makes the commands of some kinds of layers. The rows stand in Engines.def.
struct Engine {
  const char* name;
  // Fills in operation and parameters, and touches nothing else: also called to find out whether
  // there is a command for a layer. Extents of operands and results are known and not 0. Where one
  // of several operations may compute the layer, it is there after a failure, too.
  Failure (*plan)(const Job& job, CommandRecord& record);
  // Says what lies in the slots of the inputs of a planned command.
  void (*bind)(const Job& job, const CommandRecord& record, Operands& operands);
};

// Null for a kind that has none.
const Engine* FindEngine(qir::LayerKind kind);

// Plans the command for a layer or composite in a fresh record.
Failure PlanCommand(const qir::Layer& layer, const LocalMemory& memory, CommandRecord& record);

// Plans it, logs a failure, and binds its operands.
bool BuildCommand(const qir::Layer& layer, const LocalMemory& memory, CommandRecord& record,
                  Operands& operands);

// For `plan`: what a command is.
template <typename Params>
void SetOperation(CommandRecord& record, OpType type, Params params, uint16_t version = 0x100) {
  if constexpr (requires { params.structSize; }) params.structSize = sizeof(Params);
  record.opType = type;
  record.opVersion = version;
  record.Set(params);
}

inline Dims3 GetDims3(const qir::Dimensions& nhwc) { return {nhwc[3], nhwc[2], nhwc[1]}; }
inline Dims4 GetDims4(const qir::Dimensions& nhwc) { return {nhwc[3], nhwc[2], nhwc[1], nhwc[0]}; }

// For numbers that may be too large for their fields:
//
//   FieldCheck fit;
//   params.stride = fit(layer.stride.width);
//   if (!fit.ok) return "...";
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
