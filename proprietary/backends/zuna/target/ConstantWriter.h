#pragma once

#include "proprietary/backends/zuna/ci/CommandInfo.h"
#include "qir/Tensor.h"

namespace quiren::zuna::V1_X {

// An ERROR line, and false, for a type that the accelerator doesn't read.
bool CanWriteConstant(const qir::Constant& constant);

// In the accelerator's layout: with this room between pixels and rows, and floats as halves. Writes
// every byte.
void WriteConstant(const qir::Constant& constant, const ci::TensorPitch& pitch,
                   uint8_t* destination, uint64_t size);

}  // namespace quiren::zuna::V1_X
