#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of CFLD, the engine that loads tables of constants for the convolution engine and
// for the element-wise engine. The command CFLD_CFG tells in its `…_upd` fields which tables are
// loaded. Further commands have the addresses of these tables.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Sets the field `address` to where the table lies in memory. Does nothing if `table` is null.
template <typename Command>
void SetTable(CommandBuilder<Command>& command, typename Command::Field address, Value table) {
  if (!table) return;
  BufferPitch pitch;
  GetPitch(table, pitch);
  SetAddress(command, address, pitch);
}

// Adds a command that loads a table. The annotations of `loader` tell to which two places on the
// chip.
template <typename Command>
CommandBuilder<Command>& AddTable(EngineCmdGroup& group, Operation* loader) {
  auto& command = group.Add<Command>();
  SetFromAttrs(command, loader,
               {{Command::sram_startptr_0, annotations::SramPtr0},
                {Command::sram_startptr_1, annotations::SramPtr1}});
  return command;
}

// Adds the command that loads the lookup table of an activation function, and the signals between
// this loader and the element-wise engine, which reads the table.
void AddLookupTable(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg, CfldActLutOp loader) {
  cfg.Set(CFLD_CFG::lut_upd, 1);
  SetFromAttrs(cfg, loader,
               {{CFLD_CFG::wait_ewe_cfld_lut, annotations::ewe_cfld_lut.wait},
                {CFLD_CFG::wakeup_cfld_ewe_lut, annotations::cfld_ewe_lut.wakeup}});
  auto& command = group.Add<CFLD_ACT_LUT>();
  SetFromAttrs(command, loader,
               {{CFLD_ACT_LUT::lut_sel_0, annotations::LutSel0},
                {CFLD_ACT_LUT::lut_sel_1, annotations::LutSel1}});
  SetTable(command, CFLD_ACT_LUT::lut_addr, loader.getInput());
}

// Adds the command that loads the second operand of an element-wise operation, if it has one value
// for each channel.
void AddFactors(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg, CfldBnOp loader) {
  cfg.Set(CFLD_CFG::bn_mul_upd, 1).Set(CFLD_CFG::ewe_xy_broadcasting_en, 1);
  cfg.Set(CFLD_CFG::bn_1ch_en, qir::GetValueShape(loader.getInput()).GetNumElements() == 1);
  SetTable(AddTable<CFLD_BN>(group, loader), CFLD_BN::mul_addr, loader.getInput());
}

// Adds the command that loads the slopes of a PReLU. Integers also need a table of shifts.
void AddSlopes(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg, CfldPreluOp loader) {
  cfg.Set(CFLD_CFG::prelu_mul_upd, 1).Set(CFLD_CFG::prelu_shift_upd, bool(loader.getShift()));
  auto& command = AddTable<CFLD_PRELU>(group, loader);
  SetTable(command, CFLD_PRELU::mul_addr, loader.getMul());
  SetTable(command, CFLD_PRELU::shift_addr, loader.getShift());
}

// Adds the commands that load the tables of a convolution, which have a value for each output
// channel. Also sets the signals between this loader and the convolution engine. `cfg` is the
// loader's configuration, whose `…_upd` fields say which tables are loaded.
void AddConvolutionTables(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg,
                          CfldConvTablesOp loader) {
  SetFromAttrs(cfg, loader,
               {{CFLD_CFG::wait_conv_cfld, annotations::conv_cfld.wait},
                {CFLD_CFG::wakeup_cfld_conv, annotations::cfld_conv.wakeup}});

  // Load the addends: numbers that are added to the sums, such as the bias.
  cfg.Set(CFLD_CFG::conv_add_upd, bool(loader.getAdd()));
  auto& command = AddTable<CFLD_CONV>(group, loader);
  SetTable(command, CFLD_CONV::add_const_addr, loader.getAdd());
  if (!loader.getMul()) return;

  // If each channel of the filter has a scale of its own, there are also tables of zero points, of
  // multipliers and of shifts.
  cfg.Set(CFLD_CFG::conv_mul_upd, 1).Set(CFLD_CFG::rqu_mul_upd, 1).Set(CFLD_CFG::rqu_shift_upd, 1);
  SetTable(command, CFLD_CONV::mul_const_addr, loader.getMul());
  auto& rescaling = group.Add<CFLD_RQU>();
  SetTable(rescaling, CFLD_RQU::mul_const_addr, loader.getRquMul());
  SetTable(rescaling, CFLD_RQU::shift_const_addr, loader.getRquShift());
}

// Adds the commands of an operation that loads tables for the convolution engine or the
// element-wise engine. `cfg` is the loader's configuration, which says which tables are loaded.
// Reports an error if there is no command for the operation.
LogicalResult AddTables(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg, Operation* loader) {
  if (auto table = dyn_cast<CfldActLutOp>(loader)) {
    AddLookupTable(group, cfg, table);
  } else if (auto factors = dyn_cast<CfldBnOp>(loader)) {
    AddFactors(group, cfg, factors);
  } else if (auto slopes = dyn_cast<CfldPreluOp>(loader)) {
    AddSlopes(group, cfg, slopes);
  } else if (auto tables = dyn_cast<CfldConvTablesOp>(loader)) {
    AddConvolutionTables(group, cfg, tables);
  } else {
    return ReportNoEncoder(loader);
  }
  return success();
}

}  // namespace

// Encodes a configuration of CFLD, the engine that loads tables for other engines, together with
// the operations that use this configuration: each of them loads one or several tables. The
// commands go to `assembler`, which builds the program of a core.
LogicalResult CfldCfgOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CFLD);
  auto& cfg = group.Add<CFLD_CFG>();

  // With PingPongMode, each tile loads its own part of a table, into one of two places in turn.
  cfg.Set(CFLD_CFG::buf_ctrl_mode, !(*this)->hasAttr(annotations::PingPongMode));
  cfg.Set(CFLD_CFG::oc, getOc());
  SetFromAttrs(cfg, *this,
               {{CFLD_CFG::cfld_cnt_dist, annotations::CntDist},
                {CFLD_CFG::wait_ste_cfld, annotations::ste_cfld.wait}});

  // Only tables for the element-wise engine (EWE) need its types.
  if (auto type = getEweInputDataType()) {
    cfg.Set(CFLD_CFG::ewe_i_data_format, GetTypeCode(cast<qir::DataTypeType>(*type).getDataType()));
  }
  if (auto type = getEweOutputDataType()) {
    cfg.Set(CFLD_CFG::ewe_o_data_format, GetTypeCode(cast<qir::DataTypeType>(*type).getDataType()));
  }

  // The tables of factors and of slopes share one signal to the element-wise engine, and one from
  // it. So these fields are set if any of the tables needs them.
  LogicalResult result = success();
  bool waits = false, wakes = false;
  for (Operation* user : detail::GetCfgConsumers(*this)) {
    if (failed(AddTables(group, cfg, user))) result = failure();
    waits |= GetIntAttr(user, annotations::ewe_cfld_const.wait) != 0;
    wakes |= GetIntAttr(user, annotations::cfld_ewe_const.wakeup) != 0;
  }
  cfg.Set(CFLD_CFG::wait_ewe_cfld_const, waits).Set(CFLD_CFG::wakeup_cfld_ewe_const, wakes);
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
