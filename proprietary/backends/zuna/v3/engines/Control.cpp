#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The command of the transposer, and the commands that a core executes by itself, without one of
// its engines. The latter can also stand between the flows of a program.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

LogicalResult TnpsOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::TNPS);
  auto& cfg = group.Add<TNPS_CFG>();
  SetReadBanks(cfg, *this);
  SetWrittenBanks(cfg, *this);
  group.Emit();
  return success();
}

// Encodes an operation that lets a core wait for signals of other cores or accelerators. A command
// has room for eight signals, so more of them take several commands.
LogicalResult WaitOp::encode(CmdStreamAssembler& assembler) {
  // Normally, the inputs come from the operations that give the signals.
  SmallVector<Operation*, kMaxSignalsOfCommand> signals;
  for (Value input : getInputs()) signals.push_back(input.getDefiningOp());
  // Without inputs, the operation waits for a signal that the graph itself names. Its annotation
  // `hseId` has the number of this signal.
  if (signals.empty()) {
    if (!(*this)->hasAttr(annotations::hseId)) return ReportNoEncoder(*this);
    signals.push_back(*this);
  }

  EngineCmdGroup group = assembler.NewGroup(Engine::CTRL);
  for (ArrayRef<Operation*> rest = signals; !rest.empty();) {
    const ArrayRef<Operation*> next = rest.take_front(kMaxSignalsOfCommand);
    SetSignals(group.Add<WAIT_VID>(), WAIT_VID::mrv_id_0, next);
    rest = rest.drop_front(next.size());
  }
  group.Emit();
  return success();
}

// Encodes an operation that lets a core compute the scale and the start of a resize, along one
// axis. This is for boxes that are cut out of an image and resized: the network computes their
// edges, so the compiler doesn't know them. The core reads the edges from memory, and writes the
// results to registers.
LogicalResult CalSfOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CTRL);
  auto& command = group.Add<CAL_SF>();
  // Name the registers that get the results.
  command.Set(CAL_SF::rd0, getScalingFactor());
  command.Set(CAL_SF::rd1, getLayerStartLow());
  command.Set(CAL_SF::rd2, getLayerStartHigh());
  // Set the number of columns, or rows, of the image and of the result.
  command.Set(CAL_SF::imm1, getInputLen());
  command.Set(CAL_SF::imm2, getOutputLen());
  // Tell where the edges of the box lie.
  BufferPitch pitch;
  GetPitch(getInput(), pitch);
  SetAddress(command, CAL_SF::addr, pitch);
  group.Emit();
  return success();
}

}  // namespace mlir::zuna::V3_0
