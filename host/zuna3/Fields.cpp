// Knows which commands and fields the simulator supports.

#include "host/zuna3/Fields.h"

namespace quiren::host::zuna3 {
namespace {

// Returns whether the simulator can execute the command.
constexpr bool IsKnown(CommandId id) {
  using enum CommandId;
  constexpr CommandId kKnown[] = {
      CFG_FLOW, CFG_VER,      CFLD_CFG,     CFLD_CONV,   CFLD_RQU,     CFLD_PRELU,
      CFLD_BN,  CFLD_ACT_LUT, SBLD_CFG,     SBLD_ACT1,   SBLD_ACT2,    SBLD_TH,
      SBLD_LH,  SBLD_BL,      SBLD_MH,      CBLD_CFG,    CBLD_ACT,     CBLD_LH,
      CBLD_TH,  CBLD_WT,      CONV_CFG,     EWE_CFG,     EWE_ACT_RELU, EWE_REQUANT,
      POOL_CFG, TNPS_CFG,     POOL_FUSE_BL, HSFL_CFG,    HSFL_R,       EWE_ACT_PRELU,
      HSFL_B,   HSFL_M,       STE_CFG,      STE_RESHAPE, WAIT_VID,     CAL_SF};
  return std::ranges::find(kKnown, id) != std::end(kKnown);
}

// Returns whether fields with this name are 0 in every known command. The meaning of most of them
// is unknown.
constexpr bool IsAlways0(std::string_view name) {
  constexpr std::string_view kNames[] = {"act_cb_pitch_h",
                                         "act_pitch_h_3_0",
                                         "add_addr",
                                         "ae_i_type",
                                         "batch_4c1c",
                                         "bn_add_upd",
                                         "breakpoint",
                                         "cbl_act_thr",
                                         "conv_acc40b_shift_zero",
                                         "conv_mulwt_upd",
                                         "dde_insufficient_cb_enable",
                                         "dlf_cb_ring_last_pair",
                                         "dlf_wt_reload",
                                         "ewe_acti_conv",
                                         "ewe_bn_a8_zp",
                                         "ewe_func_order",
                                         "ewe_i_tc",
                                         "ewe_o_tc",
                                         "fp32_en",
                                         "fp_exp_bias",
                                         "hist_en",
                                         "loader",
                                         "mulwt_const_addr",
                                         "offset_const_addr",
                                         "pad_a_mask",
                                         "pad_md",
                                         "padding_back",
                                         "padding_bottom",
                                         "padding_front",
                                         "padding_left",
                                         "padding_right",
                                         "padding_top",
                                         "pool_hsld_en",
                                         "rcp_zero_replica",
                                         "rqu_blk_intlv",
                                         "rqu_offset_upd",
                                         "sub_ver",
                                         "tensor_mode_4c1c",
                                         "wt_fc_table_addr",
                                         "wt_fc_table_size",
                                         "wt_invalid_c"};
  if (std::ranges::find(kNames, name) != std::end(kNames)) return true;
  if (name.starts_with("rvd") || name.starts_with("cbuf_") || name.ends_with("_sw")) return true;
  // A field such as sfx_tile_31_0_idf is set if the field sfx_tile_31_0 holds the number of a
  // register, and not the value itself. In all known commands, only the start and the scale of a
  // resize come from registers. The names of their fields begin with "sfx_" or "sfy_". So all other
  // fields whose names end with "_idf" are always 0.
  if (name.ends_with("_idf")) return !name.starts_with("sfx_") && !name.starts_with("sfy_");
  return name.find("power_index") != name.npos;
}

// Has a mask for each word of each command: the bits of fields that are always 0. This isn't
// constexpr, because the evaluation takes more steps than Clang allows.
constexpr size_t kMaxWords = 19;  // of a command
const auto kAlways0 = [] {
  std::array<std::array<uint32_t, kMaxWords>, kCommands.size()> masks = {};
  for (const CommandInfo& command : kCommands) {
    for (const FieldInfo& field : command.fields) {
      const uint32_t mask = ~0u >> (32 - field.width) << field.bit;
      if (IsAlways0(field.name)) masks[static_cast<size_t>(command.id)].at(field.word) |= mask;
    }
  }
  return masks;
}();

// Refuses the first field of the command that must be 0 and isn't.
void CheckFieldsAre0(const Command& command) {
  // Don't look at each field if all are right. The simulator executes very many commands.
  const auto& masks = kAlways0[static_cast<size_t>(command.info->id)];
  uint32_t wrongBits = 0;
  for (size_t i = 0; i < command.info->words; ++i) wrongBits |= command.words[i] & masks[i];
  if (wrongBits == 0) return;

  for (const FieldInfo& field : command.info->fields) {
    const int64_t value = field.Read(command.words);
    if (value != 0 && IsAlways0(field.name)) {
      throw CommandError(
          fmt::format("{} {} is {:#x}: it is always 0", command.info->name, field.name, value));
    }
  }
}

}  // namespace

// Refuses a packet with something that the simulator doesn't support, and so might execute wrongly.
void CheckIsUnderstood(const Packet& packet) {
  for (const Command& command : packet.commands) {
    const CommandInfo& info = *command.info;
    if (!IsKnown(info.id)) throw CommandError(fmt::format("{} isn't understood", info.name));

    // Only CTRL executes several commands of a kind. Other engines take one configuration.
    if (packet.engine != Engine::CTRL) {
      const Command* const firstOfKind = packet.Find(info.id);
      if (&command != firstOfKind) {
        throw CommandError(fmt::format("the packet has {} twice", info.name));
      }
    }

    CheckFieldsAre0(command);
  }
}

}  // namespace quiren::host::zuna3
