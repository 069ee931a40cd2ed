#include "host/zuna3/Tables.h"

namespace quiren::host::zuna3 {
namespace {

// Checks that the field `isLoaded` of a table is set if the table has an address, and only then.
// Throws CommandError if not.
template <class Mark, class Field>
void CheckIsMarked(const Packet& packet, Mark isLoaded, Field address) {
  if ((packet.Get(isLoaded) != 0) != (packet.Get(address) != 0)) {
    Refuse(packet, isLoaded, fmt::format("{} is {:#x}", InfoOf(address).name, packet.Get(address)));
  }
}

}  // namespace

// Executes a packet for the engine CFLD, which loads tables of constants. Only remembers its
// commands, which hold the addresses of the tables: a table is read when another engine needs it.
void Tables::Load(const Packet& packet) {
  // For each table, one field says whether the table is loaded, and another field holds its
  // address. Check that both fields are 0, or neither.
  CheckIsMarked(packet, CFLD_CFG::conv_add_upd, CFLD_CONV::add_const_addr);
  CheckIsMarked(packet, CFLD_CFG::conv_mul_upd, CFLD_CONV::mul_const_addr);
  CheckIsMarked(packet, CFLD_CFG::rqu_mul_upd, CFLD_RQU::mul_const_addr);
  CheckIsMarked(packet, CFLD_CFG::rqu_shift_upd, CFLD_RQU::shift_const_addr);
  CheckIsMarked(packet, CFLD_CFG::bn_mul_upd, CFLD_BN::mul_addr);
  CheckIsMarked(packet, CFLD_CFG::prelu_mul_upd, CFLD_PRELU::mul_addr);
  CheckIsMarked(packet, CFLD_CFG::prelu_shift_upd, CFLD_PRELU::shift_addr);
  CheckIsMarked(packet, CFLD_CFG::lut_upd, CFLD_ACT_LUT::lut_addr);
  for (const Command& command : packet.commands) {
    commands_.insert_or_assign(command.info->id, command);
  }
}

}  // namespace quiren::host::zuna3
