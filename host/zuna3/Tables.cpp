#include "host/zuna3/Tables.h"

namespace quiren::host::zuna3 {
namespace {

// A table that is there has an address and is marked as loaded.
template <class Mark, class Field>
void Check(const Packet& packet, Mark mark, Field address) {
  if ((packet.Get(mark) != 0) != (packet.Get(address) != 0)) {
    Refuse(packet, mark, fmt::format("{} is {:#x}", InfoOf(address).name, packet.Get(address)));
  }
}

}  // namespace

void Tables::Load(const Packet& packet) {
  Check(packet, CFLD_CFG::conv_add_upd, CFLD_CONV::add_const_addr);
  Check(packet, CFLD_CFG::conv_mul_upd, CFLD_CONV::mul_const_addr);
  Check(packet, CFLD_CFG::rqu_mul_upd, CFLD_RQU::mul_const_addr);
  Check(packet, CFLD_CFG::rqu_shift_upd, CFLD_RQU::shift_const_addr);
  Check(packet, CFLD_CFG::bn_mul_upd, CFLD_BN::mul_addr);
  Check(packet, CFLD_CFG::prelu_mul_upd, CFLD_PRELU::mul_addr);
  Check(packet, CFLD_CFG::prelu_shift_upd, CFLD_PRELU::shift_addr);
  Check(packet, CFLD_CFG::lut_upd, CFLD_ACT_LUT::lut_addr);
  for (const Command& command : packet.commands) {
    commands_.insert_or_assign(command.info->id, command);
  }
}

}  // namespace quiren::host::zuna3
