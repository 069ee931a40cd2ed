#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of CFLD, the engine that loads tables, normally of constants, for the convolution
// engine and for the element-wise engine. The command CFLD_CFG tells in its `…_upd` fields which
// tables are loaded. Further commands have the addresses of these tables.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Sets the field `address` to where the table lies in memory. Does nothing if `table` is null.
template <typename Command>
void SetTable(CommandBuilder<Command>& command, typename Command::Field address, Value table) {
  if (table) SetAddress(command, address, table);
}

// Adds a command that loads a table to the chip. The command has fields for two addresses there,
// which are normally equal. But if each tile loads its own part of the table, the parts go to the
// two addresses in turn.
template <typename Command>
CommandBuilder<Command>& AddLoadCommand(EngineCmdGroup& group, Operation* loader) {
  auto& command = group.Add<Command>();
  SetFromAttrs(command, loader,
               {{Command::sram_startptr_0, annotations::SramPtr0},
                {Command::sram_startptr_1, annotations::SramPtr1}});
  return command;
}

// Adds the command that loads the lookup table of an activation function, and the signals between
// this loader and the element-wise engine, which reads the table.
void AddLookupTable(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg, CfldActLutOp loader) {
  cfg.Set(CFLD_CFG::lut_upd, 1);  // announces the table
  SetFromAttrs(cfg, loader,
               {{CFLD_CFG::wait_ewe_cfld_lut, annotations::ewe_cfld_lut.wait},
                {CFLD_CFG::wakeup_cfld_ewe_lut, annotations::cfld_ewe_lut.wakeup}});
  auto& command = group.Add<CFLD_ACT_LUT>();
  SetFromAttrs(command, loader,
               {{CFLD_ACT_LUT::lut_sel_0, annotations::LutSel0},
                {CFLD_ACT_LUT::lut_sel_1, annotations::LutSel1}});
  SetTable(command, CFLD_ACT_LUT::lut_addr, loader.getInput());
}

// Adds the signals between `loader`, which loads factors or slopes, and the element-wise engine:
// the engine waits for the new table, and the loader waits until the engine has read the old one.
// A loader of factors and a loader of slopes can share `cfg`, and then set the same two fields. So
// this function never sets a field to 0: the other loader may need the signal.
void AddSignalsForFactorsOrSlopes(CommandBuilder<CFLD_CFG>& cfg, Operation* loader) {
  const bool waits = HasAnySignal(loader, {annotations::ewe_cfld_const.wait});
  const bool wakesEngine = HasAnySignal(loader, {annotations::cfld_ewe_const.wakeup});
  if (waits) cfg.Set(CFLD_CFG::wait_ewe_cfld_const, 1);
  if (wakesEngine) cfg.Set(CFLD_CFG::wakeup_cfld_ewe_const, 1);
}

// Adds the command that loads factors: the second operand of an element-wise operation, with one
// value for each channel or one for all.
void AddFactors(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg, CfldBnOp loader) {
  cfg.Set(CFLD_CFG::bn_mul_upd, 1).Set(CFLD_CFG::ewe_xy_broadcasting_en, 1);
  cfg.Set(CFLD_CFG::bn_1ch_en, qir::GetValueShape(loader.getInput()).GetNumElements() == 1);
  AddSignalsForFactorsOrSlopes(cfg, loader);
  SetTable(AddLoadCommand<CFLD_BN>(group, loader), CFLD_BN::mul_addr, loader.getInput());
}

// Adds the command that loads the slopes of a PReLU. Integers also need a table of shifts.
void AddSlopes(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg, CfldPreluOp loader) {
  cfg.Set(CFLD_CFG::prelu_mul_upd, 1).Set(CFLD_CFG::prelu_shift_upd, bool(loader.getShift()));
  AddSignalsForFactorsOrSlopes(cfg, loader);
  auto& command = AddLoadCommand<CFLD_PRELU>(group, loader);
  SetTable(command, CFLD_PRELU::mul_addr, loader.getMul());
  SetTable(command, CFLD_PRELU::shift_addr, loader.getShift());
}

// Returns whether each output channel of a convolution has a scale of its own, for which `loader`
// loads tables. A scale that all channels share is in the convolution's own command instead.
bool HasScaleForEachChannel(CfldConvTablesOp loader) { return bool(loader.getMul()); }

// Sets the fields of `cfg` that tell which tables are loaded for a convolution. Also sets those for
// the signals between the convolution engine and CFLD, the engine that loads the tables.
void AnnounceConvolutionTables(CommandBuilder<CFLD_CFG>& cfg, CfldConvTablesOp loader) {
  // Each field `…_upd` stands for a table, and is 1 if the table is loaded.
  if (loader.getAdd()) cfg.Set(CFLD_CFG::conv_add_upd, 1);  // addends, such as the bias
  if (HasScaleForEachChannel(loader)) {
    cfg.Set(CFLD_CFG::conv_mul_upd, 1);   // zero points of the filter
    cfg.Set(CFLD_CFG::rqu_mul_upd, 1);    // multipliers that rescale the sums
    cfg.Set(CFLD_CFG::rqu_shift_upd, 1);  // shifts that rescale the sums
  }
  // CFLD wakes the convolution engine when the tables have been loaded, and waits until the engine
  // has read earlier ones.
  SetFromAttrs(cfg, loader,
               {{CFLD_CFG::wakeup_cfld_conv, annotations::cfld_conv.wakeup},
                {CFLD_CFG::wait_conv_cfld, annotations::conv_cfld.wait}});
}

// Adds the commands that load the tables of a convolution, which normally have a value for each
// output channel. `cfg` is the command before them. It tells which tables they load.
void AddConvolutionTables(EngineCmdGroup& group, CommandBuilder<CFLD_CFG>& cfg,
                          CfldConvTablesOp loader) {
  AnnounceConvolutionTables(cfg, loader);

  // Load up to two tables: the numbers that the convolution adds to its sums, such as the bias, and
  // the zero points of its filter, whose address is in `mul_const_addr`.
  auto& command = AddLoadCommand<CFLD_CONV>(group, loader);
  SetTable(command, CFLD_CONV::add_const_addr, loader.getAdd());
  SetTable(command, CFLD_CONV::mul_const_addr, loader.getMul());

  // Load the multipliers and shifts by which the convolution rescales its sums.
  if (HasScaleForEachChannel(loader)) {
    auto& rescaling = group.Add<CFLD_RQU>();
    SetTable(rescaling, CFLD_RQU::mul_const_addr, loader.getRquMul());
    SetTable(rescaling, CFLD_RQU::shift_const_addr, loader.getRquShift());
  }
}

// Adds the commands of `loader`, which loads one or more tables for another engine. Also sets
// fields of `cfg`, the command before them: they tell which tables are loaded, and by which signals
// the two engines wait for each other. Reports an error if there is no command for `loader`.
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

// Sets the element types with which the element-wise engine (EWE) computes. Does nothing if the
// configuration is for tables of another engine, and so has no such types.
void SetElementTypes(CommandBuilder<CFLD_CFG>& cfg, CfldCfgOp configuration) {
  if (auto type = configuration.getEweInputDataType()) {
    cfg.Set(CFLD_CFG::ewe_i_data_format, GetTypeCode(cast<qir::DataTypeType>(*type).getDataType()));
  }
  if (auto type = configuration.getEweOutputDataType()) {
    cfg.Set(CFLD_CFG::ewe_o_data_format, GetTypeCode(cast<qir::DataTypeType>(*type).getDataType()));
  }
}

// Sets the fields that say when the tables of a configuration are loaded.
void SetLoadingOrder(CommandBuilder<CFLD_CFG>& cfg, CfldCfgOp configuration) {
  // With PingPongMode, each tile loads its own part of a table, into one of two places in turn.
  cfg.Set(CFLD_CFG::buf_ctrl_mode, !configuration->hasAttr(annotations::PingPongMode));
  // If the network computes a table, CFLD may have to wait until the store engine (STE) has written
  // this table to memory.
  SetFromAttrs(cfg, configuration, {{CFLD_CFG::wait_ste_cfld, annotations::ste_cfld.wait}});
  // cfld_cnt_dist depends on whether lookup tables are loaded later than other tables (see
  // AnnotateOrderOfTables).
  SetFromAttrs(cfg, configuration, {{CFLD_CFG::cfld_cnt_dist, annotations::CntDist}});
}

}  // namespace

// Encodes a configuration of CFLD, the engine that loads tables for other engines. Also encodes the
// operations that use this configuration, which load the tables.
LogicalResult CfldCfgOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CFLD);
  auto& cfg = group.Add<CFLD_CFG>();
  SetLoadingOrder(cfg, *this);
  // Normally, `oc` is the number of output channels. For a transposed convolution, `oc` can be
  // greater than this number, because the tables can have several values for each channel.
  cfg.Set(CFLD_CFG::oc, getOc());
  SetElementTypes(cfg, *this);

  // Add the commands that load the tables. This also sets the fields of `cfg` that depend on the
  // kinds of tables. Go on after an error, to report further ones. The compiler discards all
  // commands then.
  LogicalResult result = success();
  for (Operation* loader : detail::GetCfgConsumers(*this)) {
    if (failed(AddTables(group, cfg, loader))) result = failure();
  }
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
