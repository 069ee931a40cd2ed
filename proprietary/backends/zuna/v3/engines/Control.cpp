#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The command of the transposer, and the commands that a core executes by itself, without an
// engine: they can also stand between flows.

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

LogicalResult WaitOp::encode(CmdStreamAssembler& assembler) {
  SmallVector<Operation*, kMaxSignalsOfCommand> signals;
  for (Value input : getInputs()) signals.push_back(input.getDefiningOp());
  // An operation without inputs waits for a signal of the graph, whose number it has itself.
  if (signals.empty()) {
    if (!(*this)->hasAttr(notes::hseId)) return ReportNoEncoder(*this);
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

LogicalResult CalSfOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CTRL);
  auto& command = group.Add<CAL_SF>();
  // The registers that get the results.
  command.Set(CAL_SF::rd0, getScalingFactor());
  command.Set(CAL_SF::rd1, getLayerStartLow());
  command.Set(CAL_SF::rd2, getLayerStartHigh());
  // The columns or rows of the image, and of the result.
  command.Set(CAL_SF::imm1, getInputLen());
  command.Set(CAL_SF::imm2, getOutputLen());
  BufferPitch pitch;
  GetPitch(getInput(), pitch);
  SetAddress(command, CAL_SF::addr, pitch);
  group.Emit();
  return success();
}

}  // namespace mlir::zuna::V3_0
