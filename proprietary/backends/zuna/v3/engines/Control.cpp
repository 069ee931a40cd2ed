#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The command of the transposer, and the commands that a core executes by itself, without one of
// its engines. Commands without an engine can also stand between the flows of a program.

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

// Returns the operations that give the signals for which `wait` waits. If another accelerator gives
// the signal, there is no such operation, and the list has `wait` itself instead.
static SmallVector<Operation*, kMaxSignalsOfCommand> GetSignals(WaitOp wait) {
  SmallVector<Operation*, kMaxSignalsOfCommand> signals;
  for (Value input : wait.getInputs()) signals.push_back(input.getDefiningOp());
  // Without inputs, `wait` waits for another accelerator. The number of the signal is then in the
  // annotation `hseId` of `wait`, where SetSignals reads it.
  if (signals.empty() && wait->hasAttr(annotations::hseId)) signals.push_back(wait);
  return signals;
}

// Lets a core wait for signals of other cores or accelerators.
LogicalResult WaitOp::encode(CmdStreamAssembler& assembler) {
  // Each of these operations stands for a signal for which the core must wait.
  const SmallVector<Operation*, kMaxSignalsOfCommand> signals = GetSignals(*this);
  if (signals.empty()) return ReportNoEncoder(*this);  // there is no signal to wait for

  EngineCmdGroup group = assembler.NewGroup(Engine::CTRL);
  ArrayRef<Operation*> remaining = signals;  // a command has room for eight
  while (!remaining.empty()) {
    const size_t count = std::min(remaining.size(), kMaxSignalsOfCommand);
    SetSignals(group.Add<WAIT_VID>(), /*first=*/WAIT_VID::mrv_id_0, remaining.take_front(count));
    remaining = remaining.drop_front(count);
  }
  group.Emit();
  return success();
}

// Some networks compute which box of an image they resize. For one axis, this command reads the
// edges of the box when the network runs, and computes the scale and the start of the resize.
LogicalResult CalSfOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CTRL);
  auto& command = group.Add<CAL_SF>();
  const Value edgesOfBox = getInput();
  SetAddress(command, CAL_SF::addr, edgesOfBox);
  command.Set(CAL_SF::imm1, getInputLen());   // the extent of the whole image along this axis
  command.Set(CAL_SF::imm2, getOutputLen());  // the extent of the resized box

  // The numbers of the registers for the results: one for the scale of the resize, and two for its
  // start, which is the position in the image of the first resized column or row.
  command.Set(CAL_SF::rd0, getScalingFactor());
  command.Set(CAL_SF::rd1, getLayerStartLow());
  command.Set(CAL_SF::rd2, getLayerStartHigh());
  group.Emit();
  return success();
}

}  // namespace mlir::zuna::V3_0
