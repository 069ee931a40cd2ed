#include "host/zuna3/Tables.h"

namespace quiren::host::zuna3 {
namespace {

// Refuses the field `isLoaded` unless it agrees with the field `address`: a table that is loaded
// has an address, and only such a table.
template <class Mark, class Field>
void CheckMark(const Packet& packet, Mark isLoaded, Field address) {
  if ((packet.Get(isLoaded) != 0) != (packet.Get(address) != 0)) {
    Refuse(packet, isLoaded, fmt::format("{} is {:#x}", InfoOf(address).name, packet.Get(address)));
  }
}

}  // namespace

void Tables::Load(const Packet& packet) {
  CheckMark(packet, CFLD_CFG::conv_add_upd, CFLD_CONV::add_const_addr);
  CheckMark(packet, CFLD_CFG::conv_mul_upd, CFLD_CONV::mul_const_addr);
  CheckMark(packet, CFLD_CFG::rqu_mul_upd, CFLD_RQU::mul_const_addr);
  CheckMark(packet, CFLD_CFG::rqu_shift_upd, CFLD_RQU::shift_const_addr);
  CheckMark(packet, CFLD_CFG::bn_mul_upd, CFLD_BN::mul_addr);
  CheckMark(packet, CFLD_CFG::prelu_mul_upd, CFLD_PRELU::mul_addr);
  CheckMark(packet, CFLD_CFG::prelu_shift_upd, CFLD_PRELU::shift_addr);
  CheckMark(packet, CFLD_CFG::lut_upd, CFLD_ACT_LUT::lut_addr);
  for (const Command& command : packet.commands) {
    commands_.insert_or_assign(command.info->id, command);
  }
}

}  // namespace quiren::host::zuna3
