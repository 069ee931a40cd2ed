// Every operation of the vision DSP. Those of a family stand in one file, under the family's name.
#pragma once

#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

struct Operation {
  vpu::OpType type;
  uint16_t version;  // major * 256 + minor
  Function function;
};

const Operation* FindOperation(vpu::OpType type);  // null: there is none

// Activations.cpp
void Relu(const vpu::ReluParams& params, const Call& call);

// cv/CvOperations.cpp: the operation that the head of the parameters names, from a table of their
// own.
void RunCvOperation(const Call& call);

}  // namespace quiren::host::xrp
