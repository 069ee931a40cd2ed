#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of CFLD, which loads tables of constants for the convolution engine and for the
// element-wise engine. `…_upd` fields of CFLD_CFG tell which tables are loaded.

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

// Adds a command that loads tables to the places on the chip that stand on `loader`.
template <typename Command>
CommandBuilder<Command>& AddTable(EngineCmdGroup& group, Operation* loader) {
  auto& command = group.Add<Command>();
  SetFromAttrs(
      command, loader,
      {{Command::sram_startptr_0, notes::SramPtr0}, {Command::sram_startptr_1, notes::SramPtr1}});
  return command;
}

void AddLookupTable(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg, CfldActLutOp loader) {
  cfg.Set(CFLD_CFG::lut_upd, 1);
  SetFromAttrs(cfg, loader,
               {{CFLD_CFG::wait_ewe_cfld_lut, notes::ewe_cfld_lut.wait},
                {CFLD_CFG::wakeup_cfld_ewe_lut, notes::cfld_ewe_lut.wakeup}});
  auto& command = group.Add<CFLD_ACT_LUT>();
  SetFromAttrs(
      command, loader,
      {{CFLD_ACT_LUT::lut_sel_0, notes::LutSel0}, {CFLD_ACT_LUT::lut_sel_1, notes::LutSel1}});
  SetTable(command, CFLD_ACT_LUT::lut_addr, loader.getInput());
}

void AddFactors(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg, CfldBnOp loader) {
  cfg.Set(CFLD_CFG::bn_mul_upd, 1).Set(CFLD_CFG::ewe_xy_broadcasting_en, 1);
  cfg.Set(CFLD_CFG::bn_1ch_en, qir::GetValueShape(loader.getInput()).GetNumElements() == 1);
  SetTable(AddTable<CFLD_BN>(group, loader), CFLD_BN::mul_addr, loader.getInput());
}

void AddSlopes(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg, CfldPreluOp loader) {
  cfg.Set(CFLD_CFG::prelu_mul_upd, 1).Set(CFLD_CFG::prelu_shift_upd, bool(loader.getShift()));
  auto& command = AddTable<CFLD_PRELU>(group, loader);
  SetTable(command, CFLD_PRELU::mul_addr, loader.getMul());
  SetTable(command, CFLD_PRELU::shift_addr, loader.getShift());
}

void AddConvolutionTables(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg,
                          CfldConvTablesOp loader) {
  SetFromAttrs(cfg, loader,
               {{CFLD_CFG::wait_conv_cfld, notes::conv_cfld.wait},
                {CFLD_CFG::wakeup_cfld_conv, notes::cfld_conv.wakeup}});
  cfg.Set(CFLD_CFG::conv_add_upd, bool(loader.getAdd()));
  auto& command = AddTable<CFLD_CONV>(group, loader);
  SetTable(command, CFLD_CONV::add_const_addr, loader.getAdd());
  if (!loader.getMul()) return;

  // A filter that is quantised per channel also needs a zero point, a factor and a shift for each
  // output.
  cfg.Set(CFLD_CFG::conv_mul_upd, 1).Set(CFLD_CFG::rqu_mul_upd, 1).Set(CFLD_CFG::rqu_shift_upd, 1);
  SetTable(command, CFLD_CONV::mul_const_addr, loader.getMul());
  auto& rescaling = group.Add<CFLD_RQU>();
  SetTable(rescaling, CFLD_RQU::mul_const_addr, loader.getRquMul());
  SetTable(rescaling, CFLD_RQU::shift_const_addr, loader.getRquShift());
}

}  // namespace

LogicalResult CfldCfgOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CFLD);
  auto& cfg = group.Add<CFLD_CFG>();
  cfg.Set(CFLD_CFG::buf_ctrl_mode, !(*this)->hasAttr(notes::PingPongMode));
  cfg.Set(CFLD_CFG::oc, getOc());
  SetFromAttrs(
      cfg, *this,
      {{CFLD_CFG::cfld_cnt_dist, notes::CntDist}, {CFLD_CFG::wait_ste_cfld, notes::ste_cfld.wait}});
  if (auto type = getEweInputDataType()) {
    cfg.Set(CFLD_CFG::ewe_i_data_format, GetTypeCode(cast<qir::DataTypeType>(*type).getDataType()));
  }
  if (auto type = getEweOutputDataType()) {
    cfg.Set(CFLD_CFG::ewe_o_data_format, GetTypeCode(cast<qir::DataTypeType>(*type).getDataType()));
  }

  LogicalResult result = success();
  bool waits = false, wakes = false;
  for (Operation* user : detail::GetCfgConsumers(*this)) {
    if (auto table = dyn_cast<CfldActLutOp>(user)) {
      AddLookupTable(group, cfg, table);
    } else if (auto factors = dyn_cast<CfldBnOp>(user)) {
      AddFactors(group, cfg, factors);
    } else if (auto slopes = dyn_cast<CfldPreluOp>(user)) {
      AddSlopes(group, cfg, slopes);
    } else if (auto tables = dyn_cast<CfldConvTablesOp>(user)) {
      AddConvolutionTables(group, cfg, tables);
    } else {
      result = ReportNoEncoder(user);
    }
    waits |= GetIntAttr(user, notes::ewe_cfld_const.wait) != 0;
    wakes |= GetIntAttr(user, notes::cfld_ewe_const.wakeup) != 0;
  }
  cfg.Set(CFLD_CFG::wait_ewe_cfld_const, waits).Set(CFLD_CFG::wakeup_cfld_ewe_const, wakes);
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
