// Where the tensors lie that commands load from memory. Stages.h has the same for stored results.
#pragma once

#include "host/zuna3/Fields.h"

namespace quiren::host::zuna3 {

// A tensor in memory: the address that a command holds, and where the elements lie behind it.
template <class Field>
struct TensorPlace {
  FieldAddress<Field> address;
  zuna::TensorMemory layout;
  Type type;
};

// Returns where the first tensor of an operation lies, which the command SBLD_ACT1 loads. `flow` is
// the batch's packet for CFG.
TensorPlace<SBLD_ACT1::Field> GetFirstPlace(const Packet& packet, const Packet& flow,
                                            const soc::Memory& memory);

// Returns where the second tensor of an element-wise operation lies, which the command SBLD_ACT2
// loads. `type` and `extents` are those of the operation's first tensor, to which the second one is
// broadcast.
TensorPlace<SBLD_ACT2::Field> GetSecondPlace(const Packet& packet, const soc::Memory& memory,
                                             Type type, const Extents& extents,
                                             Broadcast broadcast);

// Returns where the input of a convolution lies, or the part of it that comes from memory. `packet`
// has the commands for CBLD, CONV and CFG. `buffered` has the extents of the other part, which is
// in the share buffer, or is nullptr if the whole input comes from memory.
TensorPlace<CBLD_ACT::Field> GetConvolutionPlace(const Packet& packet, const soc::Memory& memory,
                                                 const Extents* buffered);

}  // namespace quiren::host::zuna3
