/*
 * Turns the names of ZUNA's modules and of their performance events into the numeric codes that
 * its counters use. A constant table holds, for each kind of module, one text list of module names
 * and one of event names, and a code follows from a name's place in its list. A lookup takes two
 * steps: FindPMUModule searches the module lists and returns a PMUModule with the code and the
 * event list of the same family, and FindEvent then searches that list. Both steps share FindCode,
 * which reads a list word by word and keeps no state between calls.
 */
#include "proprietary/platforms/devices/zuna/PMUEvents.h"

#include <charconv>

namespace quiren::platforms {
namespace {

// Modules of ZUNA of one kind, and the names of their events. Both are lists of names with blanks
// between them. The first name of a list has the code 0, and each other name the code of the name
// before it plus 1. An entry like "=9" isn't a name, but sets the code of the next name.
struct Family {
  // The codes of modules don't overlap between families, so a code identifies one module. They can
  // have gaps within a family: "=22 CMDE =38 CMDE1" gives CMDE the code 22 and CMDE1 the code 38.
  std::string_view modules;
  // All modules of the family share this list, and its codes can go back. In the list of CBLD0,
  // for example, cbld_core_work_cyc has the code 12 by counting, and three later names get 12 from
  // an entry "=12". So a name leads to one code, but a code doesn't always lead back to one name.
  // In the table, a list that spans several literals needs a blank at the end of each literal but
  // the last, or two names would merge into one and shift the codes after them.
  std::string_view events;
};

// clang-format off
constexpr Family kFamilies[] = {
    {"BIUS0 BIUS1 BIUS2 BIUS3 BIUS4 BIUS5 BIUS6",
     "bius_read_any bius_read_trans bius_read_stall_slave bius_read_stall_master "
     "bius_read_stall_deadlock_prevent bius_read_stall_qos bius_r_stall_slave bius_r_amount "
     "bius_write_any bius_write_trans bius_write_stall_slave bius_write_stall_master "
     "bius_write_stall_deadlock_prevent bius_write_stall_qos bius_write_channel_stall_slave "
     "bius_w_amount"},
    {"=9 BIUM0 BIUM1 BIUM2 BIUM3",
     "bium_write_amount_ext bium_write_stall bium_write_stall_queue_full "
     "bium_write_channel_stall bium_write_amount_ext_16b =8 bium_read_amount_ext "
     "bium_read_stall bium_read_stall_queue_full bium_r_channel_stall "
     "bium_read_amount_ext_16b bium_r_buffer_full"},
    {"=16 CBLD0 CBLD1 =30 CBLD2 CBLD3",
     "cbld_act_cb_cnt cbld_cb_cnt cbld_ar_req_act_cnt cbld_ar_req_wt_cnt cbld_rdata_act_cnt "
     "cbld_rdata_wt_cnt cbld_ar_wait_queue_stall_cyc cbld_ar_req_act_wait_biu_stall_cyc "
     "cbld_ar_req_wt_wait_biu_stall_cyc cbld2adec_cnt adec2cbld_cnt cbld_fuse_cnt "
     "cbld_core_work_cyc cbld_work_cyc cbld_tile_done_cnt =12 cbld_fuse0_walker_amount "
     "cbld_fuse0_walker_stall_cyc cbld_fuse0_fetcher_amount =12 cbld_fuse1_walker_amount "
     "cbld_fuse1_walker_stall_cyc cbld_fuse1_fetcher_amount =12 cbld2cb_a_tile_cnt "
     "cbld2cb_w_tile_cnt"},
    {"=18 SBLD0 SBLD1",
     "sbld0_work_cyc sbld0_tile_done_cnt sbld0_write_sb_act0_cnt sbld0_write_sb_act1_cnt "
     "sbld0_write_sb_history_b_cnt =6 sbld0_ar_req_act_cnt "
     "sbld0_ar_req_act_wait_biu_stall_cnt sbld0_ar_req_history_cnt "
     "sbld0_ar_req_history_wait_biu_stall_cnt sbld0_rdata_act_wait_blkvld_stall_cnt "
     "sbld0_rdata_act_wait_blkbusy_stall_cnt sbld0_rdata_history_wait_blkvld_stall_cnt "
     "sbld0_rdata_history_wait_blkbusy_stall_cnt sbld0_ar_req_act_bubble_cnt "
     "sbld0_ar_req_history_bubble_cnt =0 sbld1_work_cyc sbld1_tile_done_cnt "
     "sbld1_write_sb_act0_cnt sbld1_write_sb_act1_cnt sbld1_write_sb_history_b_cnt "
     "sbld1_write_sb_history_r_cnt sbld1_ar_req_act_cnt sbld1_ar_req_act_wait_biu_stall_cnt "
     "sbld1_ar_req_history_cnt sbld1_ar_req_history_wait_biu_stall_cnt "
     "sbld1_rdata_act_wait_blkvld_stall_cnt sbld1_rdata_act_wait_blkbusy_stall_cnt "
     "sbld1_rdata_history_wait_blkvld_stall_cnt sbld1_rdata_history_wait_blkbusy_stall_cnt "
     "sbld1_ar_req_act_bubble_cnt sbld1_ar_req_history_bubble_cnt"},
    {"=20 STE0 STE1",
     "ste_work_cyc ste_tile_done_cnt ste_read_sb_act_cnt ste_aw_req_act_cnt "
     "ste_aw_req_act_wait_biu_stall_cnt ste_aw_req_history_cnt "
     "ste_aw_req_history_wait_biu_stall_cnt ste_wdata_act_cnt "
     "ste_wdata_act_wait_biu_stall_cnt ste_wdata_history_cnt "
     "ste_wdata_history_wait_biu_stall_cnt"},
    {"=22 CMDE =38 CMDE1",
     "cmde_cmd_done_cnt cmde_tile_done_cnt cmde_ar_req_cnt cmde_r_data_cnt "
     "cmde_ar_req_stall_cyc cmde_cmd_stall_cyc"},
    {"=23 DDE",
     "dde_work_cyc dde_tile_done_cnt dde_block_cnt dde_wait_cb_act_cnt dde_wait_conv_rdy_cnt "
     "dde_wait_ir_gnt_cnt dde_wait_cfld_cnt dde_pi_throt_cnt dde_active_cnt0 dde_i2m_pi_cnt0 "
     "dde_wait_cb_wt_cnt0 dde_active_cnt1 dde_i2m_pi_cnt1 dde_wait_cb_wt_cnt1 "
     "dde_wait_cb_act_cnt2"},
    {"=24 CONV",
     "conv_work_cyc conv_tile_done_cnt conv_eff_work_cyc conv_eff_dw_work_cyc "
     "conv_eff_fc_work_cyc conv_eff_asym8_work_cyc conv_eff_int8_work_cyc "
     "conv_eff_int16_work_cyc conv_eff_fp16_work_cyc conv_wait_due_to_output "
     "conv_wait_due_to_input conv_eff_dw_int8_work_cyc conv_eff_dw_int16_work_cyc "
     "conv_eff_dw_asym8_work_cyc conv_eff_dw_fp16_work_cyc conv_dde_blk_cnt"},
    {"=25 RQU",
     "rqu_work_cyc rqu_tile_done_cnt rqu_eff_work_cyc rqu_stall_cyc rqu_get_conv_data_amount "
     "rqu_stall_conv_data_cyc rqu_write_sb_act_amount rqu_wait_sb_stall_cycles "
     "rqu_stall_by_pch_sram rqu_read_pch_scale_amount rqu_read_pch_shift_amount"},
    {"=26 POOL",
     "pool_work_cyc pool_tile_done_cnt pool_eff_work_cyc pool_write_sb_act_cnt "
     "pool_read_sb_act_cnt pool_read_lhis_cnt pool_read_this_cnt pool_write_rhis_cnt "
     "pool_write_bhis_cnt pool_wait_sb_rdy_read_act_cnt pool_wait_sb_rdy_write_act_cnt "
     "pool_wait_sb_rdy_read_lhis_cnt pool_wait_sb_rdy_read_this_cnt "
     "pool_wait_STE_rdy_write_history_cnt"},
    {"=27 EWE",
     "ewe_work_cyc ewe_tile_done_cnt ewe_eff_work_cyc ewe_write_sb_l_bank_act_cnt "
     "ewe_write_sb_h_bank_act_cnt ewe_read_sb_l_bank_act_cnt ewe_read_sb_h_bank_act_cnt "
     "ewe_rqu_write_l_bank_act_cnt ewe_rqu_write_h_bank_act_cnt "
     "ewe_rqu_write_l_bank_act_cnt1 ewe_rqu_write_h_bank_act_cnt1 "
     "ewe_wait_sb_l_rdy_read_act_cnt ewe_wait_sb_h_rdy_read_act_cnt "
     "ewe_wait_sb_l_rdy_write_act_cnt ewe_wait_sb_h_rdy_write_act_cnt ewe_non_idle_cnt"},
    {"=28 CFLD",
     "cfld_work_cyc cfld_tile_done_cnt cfld2conv_write_cnt cfld2ewe_write_cnt "
     "cfld_ar_req_cnt cfld_ar_req_wait_biu_stall_cnt cfld_ar_req_ready_from_biu_cnt "
     "cfld_read_data_valid_cnt cfld2conv_mul_write_cnt cfld2rqu_mul_write_cnt "
     "cfld2rqu_shift_write_cnt cfld2rqu_offset_write_cnt cfld_stall_cnt"},
    {"=29 TNPS",
     "tnps_work_cyc tnps_tile_done_cnt tnps_busy_cnt tnps_read_sb_l_bank_act_cnt "
     "tnps_read_sb_h_bank_act_cnt tnps_write_sb_l_bank_act_cnt tnps_write_sb_h_bank_act_cnt "
     "tnps_wait_sb_l_rdy_read_act_cnt tnps_wait_sb_h_rdy_read_act_cnt "
     "tnps_wait_sb_l_rdy_write_act_cnt tnps_wait_sb_h_rdy_write_act_cnt tnps_idle_cnt"},
    {"=32 ADEC0 ADEC1",
     "adec0_tile_cnt adec0_busy_cyc adec0_hd_ar_cnt adec0_dt_ar_cnt adec0_hd_r_cnt "
     "adec0_dt_r_cnt adec0_sb_write_cyc adec0_sb_stall_cyc adec0_cbld0_req_cnt "
     "adec0_cbld1_req_cnt adec0_cbld0_ret_cnt adec0_cbld1_ret_cnt adec0_cbld_stall_cyc "
     "adec0_dec_out_cyc adec0_sram0_access_cyc adec0_sram1_access_cyc =0 adec1_tile_cnt "
     "adec1_busy_cyc adec1_hd_ar_cnt adec1_dt_ar_cnt adec1_hd_r_cnt adec1_dt_r_cnt "
     "adec1_sb_write_cyc adec1_sb_stall_cyc adec1_cbld0_req_cnt adec1_cbld1_req_cnt "
     "adec1_cbld0_ret_cnt adec1_cbld1_ret_cnt adec1_cbld_stall_cyc adec1_dec_out_cyc "
     "adec1_sram0_access_cyc adec1_sram1_access_cyc"},
    {"=34 AENC0 AENC1",
     "aenc0_tile_work_cyc aenc0_work_cyc aenc0_sb_r_stall_cnt aenc0_sb_r_hs_cnt "
     "aenc0_hd_w_hs_cnt aenc0_data_w_hs_cnt aenc0_n_au_w_hsl_cnt aenc0_p_au_w_hs_cnt "
     "aenc0_w_stall_cnt aenc0_w_hs_cnt aenc0_hd_aw_hs_cnt aenc0_data_aw_hs_cnt "
     "aenc0_n_au_aw_hsl_cnt aenc0_p_au_aw_hs_cnt aenc0_aw_stall_cnt aenc0_aw_hs_cnt =0 "
     "aenc1_tile_id_done_cnt aenc1_aw_w_done_cnt aenc1_sb_r_stall_cnt aenc1_sb_r_hs_cnt "
     "aenc1_hd_w_hs_cnt aenc1_data_w_hs_cnt aenc1_n_au_w_hsl_cnt aenc1_p_au_w_hs_cnt "
     "aenc1_w_stall_cnt aenc1_w_hs_cnt aenc1_hd_aw_hs_cnt aenc1_data_aw_hs_cnt "
     "aenc1_n_au_aw_hsl_cnt aenc1_p_au_aw_hs_cnt aenc1_aw_stall_cnt aenc1_aw_hs_cnt"},
    {"=36 HSFL0 HSFL1",
     "hsfl0_work_cyc hsfl0_r_b_write_done_cnt hsfl0_m_write_done_cnt hsfl0_sb_r_right_cnt "
     "hsfl0_sb_r_bottom_cnt hsfl0_sb_r_middle_cnt hsfl0_sb_r_stall_cnt hsfl0_sb_r_hs_cnt "
     "hsfl0_w_stall_cnt hsfl0_w_hs_cnt hsfl0_aw_stall_cnt hsfl0_aw_hs_cnt =0 "
     "hsfl1_tile_work_cyc hsfl1_r_b_write_done_cnt hsfl1_m_write_done_cnt "
     "hsfl1_sb_r_right_cnt hsfl1_sb_r_bottom_cnt hsfl1_sb_r_middle_cnt hsfl1_sb_r_stall_cnt "
     "hsfl1_sb_r_hs_cnt hsfl1_w_stall_cnt hsfl1_w_hs_cnt hsfl1_aw_stall_cnt hsfl1_aw_hs_cnt"},
};
// clang-format on

// Removes the first word from a list of words with blanks between them, and returns it.
std::string_view TakeWord(std::string_view& words) {
  // For the last word, find returns npos, and substr then takes all that is left. The result
  // points into the characters of the list, so it stays valid when `words` is shortened.
  const std::string_view word = words.substr(0, words.find(' '));
  // The 1 is for the blank after the word. The last word has none: for "conv_c", word.size() + 1
  // is 7, but only 6 characters are left, and remove_prefix must not get more than that. Only one
  // blank is removed, so a second one would yield an empty word, which FindCode would count as a
  // name.
  words.remove_prefix(std::min(words.size(), word.size() + 1));
  return word;
}

// Returns the code of the name `wanted`, by which ZUNA's performance counters know a module or an
// event. `names` is a list such as "conv_a conv_b =8 conv_c", where the names have the codes 0, 1
// and 8. Returns std::nullopt if the list doesn't have the name.
std::optional<uint16_t> FindCode(std::string_view names, std::string_view wanted) {
  uint16_t code = 0;  // of the next name
  while (!names.empty()) {
    // This shortens the function's own copy of the view, not the list of the caller.
    const std::string_view word = TakeWord(names);
    if (word.starts_with('=')) {  // such as "=8": the next name has the code 8
      // The end of the word is passed because the list goes on after it without a terminating
      // null. If the digits are missing or don't fit into 16 bits, from_chars leaves `code` as it
      // was.
      std::from_chars(word.data() + 1, word.data() + word.size(), code);
      // Skipping the increment below gives the number itself to the next name. With "=16 CBLD0
      // CBLD1 =30 CBLD2 CBLD3", the codes are 16, 17, 30 and 31.
      continue;
    }
    // Whole words are compared, with regard to case, so "CMDE" doesn't match "CMDE1". An entry
    // such as "=9" never gets here and can't be found as a name.
    if (word == wanted) return code;
    ++code;
  }
  // A missing name needs a result of its own, since 0 is a valid code.
  return std::nullopt;
}

}  // namespace

std::optional<PMUModule> FindPMUModule(std::string_view name) {
  for (const Family& family : kFamilies) {
    // The condition tests whether there is a code, not its value, so BIUS0 with the code 0 is
    // found, too. The event list must come from the same family as the code, because FindEvent
    // searches nothing else.
    if (const auto code = FindCode(family.modules, name)) return PMUModule{*code, family.events};
  }
  return std::nullopt;
}

// The code has a meaning only together with this module: 0 stands for bius_read_any in a BIUS
// module, but for conv_work_cyc in CONV. A name from another family's list gives std::nullopt.
std::optional<uint16_t> PMUModule::FindEvent(std::string_view name) const {
  return FindCode(events, name);
}

}  // namespace quiren::platforms
